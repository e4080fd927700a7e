// Damaged messages: whatever bytes a peer sends, nothing outside them is touched and every walk ends. The
// messages lie in blocks of exactly their size, so AddressSanitizer reports any step outside.
#include "MsgElementFixture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace {

using SET = _DUZ_MSG_ELEMENT_SET;

struct Record {
    be64 un64Reserved;
    SET Flat;
    SET Nested; // of elements that start with a set head themselves
};

constexpr int NB_ROUNDS = 40000;

class MsgElementMutation : public testing::TestWithParam<bool> {
  protected:
    // A sound message with some room left, for each round to damage.
    MsgElementMutation()
    {
        (GetParam() ? DUZMsgElementInit32 : DUZMsgElementInit)(mSound.Handle(), sizeof(Record));
        auto* pRecord = mSound.Payload<Record>();
        for (const std::uint32_t un32Size : {3u, 0u, 17u, 8u}) {
            void* pElement = nullptr;
            void* pOuter = nullptr;
            EXPECT_EQ(DUZMsgElementAlloc(mSound.Handle(), &pRecord->Flat, un32Size, &pElement),
                      DUZ_RESULT_OK);
            EXPECT_EQ(DUZMsgElementAlloc(mSound.Handle(), &pRecord->Nested, 12, &pOuter), DUZ_RESULT_OK);
            for (int i = 0; i < 2; i++)
                EXPECT_EQ(DUZMsgElementAlloc(mSound.Handle(), static_cast<SET*>(pOuter), 5, &pElement),
                          DUZ_RESULT_OK);
        }
    }

    std::uint32_t Random(std::size_t nbBelow) { return static_cast<std::uint32_t>(mRandom() % nbBelow); }

    void Damage(std::span<std::uint8_t> bytes)
    {
        for (std::uint32_t nbHits = 1 + Random(4); nbHits > 0; nbHits--) {
            std::uint8_t* const p = &bytes[Random(bytes.size() / 4) * 4];
            switch (Random(4)) {
            case 0:
                p[Random(4)] = static_cast<std::uint8_t>(mRandom());
                break;
            case 1: // a length, count or distance a little off
                StoreBe16(p + 2 * Random(2), static_cast<std::uint16_t>(Random(128)));
                break;
            case 2:
                StoreBe32(p, Random(512));
                break;
            case 3: // at the limits, where sums wrap
                StoreBe32(p, (Random(2) ? 0x80000000 : 0) - 1 - Random(16));
                break;
            }
        }
    }

    // Touches every byte of every element, and returns the number of elements.
    std::size_t Walk(const DuzMsgElementReader& reader, const SET* pSet, std::size_t nbMax, bool fNested)
    {
        std::size_t nbElements = 0;
        for (DuzMsgElement e = reader.GetNext(pSet); e; e = reader.GetNext(pSet, e.pData)) {
            const auto* p = static_cast<const std::uint8_t*>(e.pData);
            mnbSum += std::count(p, p + e.un32Size, 0);
            if (++nbElements > nbMax) {
                ADD_FAILURE() << "a list of more elements than the message can hold";
                break;
            }
            if (const SET* pInner = fNested ? e.As<SET>() : nullptr)
                mnbInner += Walk(reader, pInner, nbMax, false);
        }
        const std::uint32_t un32Count = reader.Count(pSet);
        EXPECT_LE(un32Count, nbElements);
        EXPECT_EQ(bool(reader.Get(pSet, 0)), un32Count > 0);
        EXPECT_TRUE(un32Count == 0 || reader.Get(pSet, un32Count - 1));
        return nbElements;
    }

    const TestMsg mSound{900};
    std::mt19937 mRandom{20261224};
    std::ptrdiff_t mnbSum = 0;
    std::size_t mnbInner = 0;
};
INSTANTIATE_TEST_SUITE_P(, MsgElementMutation, testing::Values(false, true),
                         [](const auto& form) { return form.param ? "Form32" : "Form16"; });

TEST_P(MsgElementMutation, ReaderStaysInsideTheReceivedBytes)
{
    const std::size_t nbUsed = DUZ_MSG_HEADER_SIZE + mSound.Handle()->un32PayloadLength;
    int nbWhole = 0;
    int nbBroken = 0;
    for (int nRound = 0; nRound < NB_ROUNDS && !HasFailure(); nRound++) {
        // Every fourth message lost its end.
        const TestMsg msg(mSound.Image().first(nRound % 4 ? nbUsed : Random(nbUsed + 1)));
        const auto bytes = msg.Image();
        // Half of the rounds leave the header alone, or few would get past it.
        const std::size_t nbSpared = nRound % 2 ? std::size_t{DUZ_MSG_HEADER_SIZE} : 0;
        if (bytes.size() >= nbSpared + 4)
            Damage(bytes.subspan(nbSpared));
        const DuzMsgElementReader reader(msg.Handle(), bytes.size());
        const auto* pRecord = reader.Payload<Record>();
        if (!pRecord)
            continue;
        const std::size_t nbFlat = Walk(reader, &pRecord->Flat, bytes.size() / 8, false);
        const std::size_t nbNested = Walk(reader, &pRecord->Nested, bytes.size() / 8, true);
        (nbFlat == 4 && nbNested == 4 ? nbWhole : nbBroken)++;
    }
    // The damage has to leave enough to walk, and hit enough, for this to mean anything.
    EXPECT_GT(nbWhole, NB_ROUNDS / 10);
    EXPECT_GT(nbBroken, NB_ROUNDS / 10);
    EXPECT_GT(mnbInner, 0u);
    EXPECT_GT(mnbSum, 0);
}

// An application may add to a message that it received: the lengths in its header were checked on
// reception, its payload was not.
TEST_P(MsgElementMutation, AppendingToADamagedPayloadStaysInsideTheMessage)
{
    int nbAdded = 0;
    int nbRefused = 0;
    for (int nRound = 0; nRound < NB_ROUNDS && !HasFailure(); nRound++) {
        const TestMsg msg(mSound.Image());
        auto* pRecord = msg.Payload<Record>();
        Damage(msg.Image().subspan(DUZ_MSG_HEADER_SIZE, msg.Handle()->un32PayloadLength));
        for (SET* pSet : {&pRecord->Flat, &pRecord->Nested}) {
            const auto before = msg.Copy();
            void* pElement = nullptr;
            if (DUZMsgElementAlloc(msg.Handle(), pSet, Random(40), &pElement) == DUZ_RESULT_OK) {
                nbAdded++;
            } else {
                nbRefused++;
                EXPECT_EQ(msg.Copy(), before);
            }
        }
    }
    EXPECT_GT(nbAdded, NB_ROUNDS / 10);
    EXPECT_GT(nbRefused, NB_ROUNDS / 10);
}

} // namespace
