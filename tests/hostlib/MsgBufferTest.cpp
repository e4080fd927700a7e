#include "MsgBuffer.h"

#include "LibContext.h"
#include "MsgBufferCache.h"
#include "OpenLibrary.h"
#include "hostlib/DuzPlainApi.h"

#include <algorithm>
#include <barrier>
#include <set>
#include <thread>

namespace {

constexpr std::uint32_t LARGEST_PAYLOAD = 0xA00000 - DUZ_MSG_HEADER_SIZE;

_DUZ_LIB_STATS StatsOf(DUZ_LIB_HANDLE hLib)
{
    _DUZ_LIB_STATS Stats{};
    DuzBufGetCounters(hLib, &Stats, nullptr);
    return Stats;
}

DUZ_MSG_HANDLE Get(DUZ_LIB_HANDLE hLib, std::uint32_t un32PayloadSize)
{
    DUZ_MSG_HANDLE hMsg = nullptr;
    EXPECT_EQ(DUZGetMsg(hLib, un32PayloadSize, &hMsg), DUZ_RESULT_API_OK);
    return hMsg;
}

std::vector<DUZ_MSG_HANDLE> GetMany(DUZ_LIB_HANDLE hLib, std::uint32_t un32PayloadSize, std::size_t number)
{
    std::vector<DUZ_MSG_HANDLE> messages(number);
    std::ranges::generate(messages, [&] { return Get(hLib, un32PayloadSize); });
    return messages;
}

void ReleaseAll(DUZ_LIB_HANDLE hLib, std::vector<DUZ_MSG_HANDLE> messages)
{
    for (DUZ_MSG_HANDLE& hMsg : messages)
        EXPECT_EQ(DUZReleaseMsgEx(hLib, &hMsg), DUZ_RESULT_OK);
}

// One pool for payloads of up to 152 bytes, one for up to 920.
void TwoPools(_DUZ_LIB_PARAMS& io_Params)
{
    io_Params.un32NbPreAllocBufferPools = 2;
    io_Params.aun32PreAllocBufferPools[0] = {256, 64};
    io_Params.aun32PreAllocBufferPools[1] = {1024, 20};
}

TEST(MsgBuffer, GivesFreshMessages)
{
    const OpenLibrary Library;
    const struct {
        std::uint32_t un32PayloadSize;
        std::uint32_t un32Length;
    } aCases[] = {{0, 96}, {8, 96}, {9, 97}, {1000, 1088}, {LARGEST_PAYLOAD, 0xA00000}};
    std::uint32_t un32Serial = 0;
    for (const auto& [un32PayloadSize, un32Length] : aCases) {
        // What an earlier message has left in the block must not show.
        DUZ_MSG_HANDLE hMsg = Get(Library, un32PayloadSize);
        std::fill_n(reinterpret_cast<std::uint8_t*>(hMsg), un32Length, std::uint8_t{0xFF});
        EXPECT_EQ(DUZReleaseMsgEx(Library, &hMsg), DUZ_RESULT_OK);
        EXPECT_EQ(hMsg, nullptr);

        hMsg = Get(Library, un32PayloadSize);
        _DUZ_MSG_HEADER Expected{};
        Expected.MsgId = 0x0201DEAD;
        Expected.un32Length = un32Length;
        Expected.un32PayloadMaxLength = un32Length - 88;
        Expected.un32PayloadStart = 88;
        Expected.un32SerialNumber = un32Serial += 2;
        Expected.un32DebugTag = 1;
        Expected.un32Format = 1;
        EXPECT_EQ(std::memcmp(hMsg, &Expected, sizeof(Expected)), 0) << un32PayloadSize;
        DUZReleaseMsgEx(Library, &hMsg);
    }
    std::uint32_t un32Given = 0;
    DuzBufGetCounters(Library, nullptr, &un32Given);
    EXPECT_EQ(un32Given, un32Serial);
}

TEST(MsgBuffer, RefusesWrongArguments)
{
    OpenLibrary Library;
    const struct {
        std::uint32_t un32PayloadSize;
        DUZ_RESULT Result;
        const char* pszText;
    } aCases[] = {
        {LARGEST_PAYLOAD + 1, DUZ_RESULT_API_MSGSZ_NOT_SUPPORTED,
         "DuzMsgAllocate: This message size is not supported\n"},
        {0xFFFFFFFF, DUZ_RESULT_API_MSGSZ_INVALID, "DuzMsgAllocate: This message size is invalid\n"},
    };
    _DUZ_MSG_HEADER Anything{};
    for (const auto& [un32PayloadSize, Result, pszText] : aCases) {
        DUZ_MSG_HANDLE hMsg = &Anything;
        EXPECT_EQ(DUZGetMsg(Library, un32PayloadSize, &hMsg), Result);
        EXPECT_EQ(hMsg, nullptr);
        EXPECT_TRUE(Library.Errors.Wait(pszText));
    }
    DUZ_MSG_HANDLE hMsg = nullptr;
    EXPECT_EQ(DUZGetMsg(nullptr, 0, &hMsg), DUZ_RESULT_API_INVALID_LIB_HANDLE);
    EXPECT_EQ(DUZGetMsg(Library, 0, nullptr), DUZ_RESULT_API_NULL_PARAM);
    EXPECT_EQ(DUZReleaseMsgEx(nullptr, &hMsg), DUZ_RESULT_API_INVALID_LIB_HANDLE);
    EXPECT_EQ(DUZReleaseMsgEx(Library, &hMsg), DUZ_RESULT_API_INVALID_MSG_HANDLE);
    EXPECT_TRUE(Library.Errors.Wait("DUZReleaseMsg: DUZ_RESULT_API_INVALID_MSG_HANDLE\n"));
}

TEST(MsgBuffer, ChoosesPoolsByTheReceiveFifo)
{
    const struct {
        std::uint32_t un32FifoSize;
        std::uint32_t un32NbPools;
        std::uint32_t un32NbSmallest;
    } aCases[] = {{32768, 5, 256}, {127999, 5, 256}, {128000, 6, 2048}, {511999, 6, 2048}, {512000, 6, 8192}};
    for (const auto& [un32FifoSize, un32NbPools, un32NbSmallest] : aCases) {
        const OpenLibrary Library(
            [&](_DUZ_LIB_PARAMS& params) { params.un32ReceiveFifoSize = un32FifoSize; });
        _DUZ_LIB_PARAMS Params{};
        ASSERT_EQ(DUZGetLibParams(Library, &Params), DUZ_RESULT_API_OK);
        EXPECT_EQ(Params.un32NbPreAllocBufferPools, un32NbPools);
        EXPECT_EQ(Params.aun32PreAllocBufferPools[0].un32BufSize, 384u);
        EXPECT_EQ(Params.aun32PreAllocBufferPools[0].un32NbBuf, un32NbSmallest);
    }
}

TEST(MsgBuffer, TakesFromTheHeapWhatThePoolsCannotGive)
{
    const OpenLibrary Library(TwoPools);
    std::vector<DUZ_MSG_HANDLE> messages = GetMany(Library, 152, 70);
    std::ranges::copy(GetMany(Library, 153, 3), std::back_inserter(messages));
    std::ranges::copy(GetMany(Library, 5000, 2), std::back_inserter(messages));

    _DUZ_LIB_STATS Stats = StatsOf(Library);
    EXPECT_EQ(Stats.aPools[0].un64Hit, 64u);
    EXPECT_EQ(Stats.aPools[0].un64MissMalloc, 6u);
    EXPECT_EQ(Stats.aPools[0].un32NbFree, 0u);
    EXPECT_EQ(Stats.aPools[1].un64Hit, 3u);
    EXPECT_EQ(Stats.aPools[1].un32NbFree, 17u);
    EXPECT_EQ(Stats.un64BufPoolHit, 67u);
    EXPECT_EQ(Stats.un64BufPoolMissMalloc, 8u);
    EXPECT_EQ(Stats.un32CurrentAllocated, 75u);

    ReleaseAll(Library, messages);
    Stats = StatsOf(Library);
    EXPECT_EQ(Stats.aPools[0].un64HitRelease, 64u);
    EXPECT_EQ(Stats.aPools[0].un64MissFree, 6u);
    EXPECT_EQ(Stats.aPools[0].un32NbFree, 64u);
    EXPECT_EQ(Stats.aPools[1].un32NbFree, 20u);
    EXPECT_EQ(Stats.un64BufPoolMissFree, 8u);
    EXPECT_EQ(Stats.un32CurrentAllocated, 0u);
}

TEST(MsgBuffer, TakesFromOnePoolAloneWhenTheSizeMustFit)
{
    const OpenLibrary Library(TwoPools);
    EXPECT_EQ(DuzBufMalloc(Library, 232, true), nullptr);
    EXPECT_EQ(DuzBufMalloc(Library, 5000, true), nullptr);
    std::vector<DUZ_MSG_HANDLE> buffers;
    while (void* const pBuffer = DuzBufMalloc(Library, 240, true))
        buffers.push_back(static_cast<DUZ_MSG_HANDLE>(pBuffer));
    EXPECT_EQ(buffers.size(), 64u);
    EXPECT_EQ(StatsOf(Library).un64BufPoolMissMalloc, 0u);
    EXPECT_EQ(DuzBufFreeMultiple(Library, buffers), DUZ_RESULT_OK);
    EXPECT_EQ(StatsOf(Library).un32CurrentAllocated, 0u);
    EXPECT_EQ(DuzBufFreeMultiple(Library, {}), DUZ_RESULT_OK);
}

TEST(MsgBuffer, FreesAMessageOnce)
{
    OpenLibrary Library(TwoPools);
    for (const std::uint32_t un32PayloadSize : {100u, 2000u}) { // from a pool and from the heap
        DUZ_MSG_HANDLE hMsg = Get(Library, un32PayloadSize);
        DUZ_MSG_HANDLE hStale = hMsg;
        EXPECT_EQ(DUZReleaseMsgEx(Library, &hMsg), DUZ_RESULT_OK);
        EXPECT_EQ(DUZReleaseMsgEx(Library, &hStale), DUZ_RESULT_API_FAIL);
        EXPECT_EQ(hStale, nullptr);
        const DUZ_MSG_HANDLE hFirst = Get(Library, un32PayloadSize);
        const DUZ_MSG_HANDLE hSecond = Get(Library, un32PayloadSize);
        EXPECT_NE(hFirst, hSecond);
        EXPECT_EQ(DuzBufFree(Library, hFirst), DUZ_RESULT_OK);
        EXPECT_EQ(DuzBufFree(Library, hFirst), DUZ_RESULT_API_FAIL);
        EXPECT_EQ(DuzBufMarkSent(Library, hFirst), DUZ_RESULT_API_FAIL);
        EXPECT_EQ(DuzBufFree(Library, hSecond), DUZ_RESULT_OK);
    }
    EXPECT_TRUE(Library.Errors.Wait("DuzBufFree: Corrupted buffer 0x", 4));
    EXPECT_TRUE(Library.Errors.Wait("DuzBufMarkSent: Corrupted buffer 0x", 2));
    EXPECT_EQ(StatsOf(Library).un32CurrentAllocated, 0u);
}

TEST(MsgBuffer, LeavesASentMessageToTheLibrary)
{
    OpenLibrary Library;
    const DUZ_MSG_HANDLE hMsg = Get(Library, 100);
    EXPECT_EQ(DuzBufMarkSent(Library, hMsg), DUZ_RESULT_OK);
    EXPECT_EQ(DuzBufMarkSent(Library, hMsg), DUZ_RESULT_API_FAIL);
    DUZ_MSG_HANDLE hStale = hMsg;
    EXPECT_EQ(DUZReleaseMsgEx(Library, &hStale), DUZ_RESULT_API_FAIL);
    EXPECT_TRUE(Library.Errors.Wait("Trying to free already sent buffer", 2));
    DuzBufMarkReceived(hMsg);
    EXPECT_EQ(DuzBufMarkSent(Library, hMsg), DUZ_RESULT_OK);
    EXPECT_EQ(DuzBufFree(Library, hMsg), DUZ_RESULT_OK);
}

TEST(MsgBuffer, LetsOneThreadWinAMessage)
{
    const OpenLibrary Library(TwoPools);
    constexpr int ROUNDS = 3000;
    DUZ_MSG_HANDLE hMsg = nullptr;
    std::atomic<int> nWon = 0;
    std::barrier barrier(3);
    const auto Compete = [&](bool fSend) {
        for (int i = 0; i < ROUNDS; ++i) {
            barrier.arrive_and_wait();
            DUZ_MSG_HANDLE hMine = hMsg;
            if (fSend && DuzBufMarkSent(Library, hMine) == DUZ_RESULT_OK) {
                ++nWon;
                DuzBufFree(Library, hMine);
            } else if (!fSend && DUZReleaseMsgEx(Library, &hMine) == DUZ_RESULT_OK) {
                ++nWon;
            }
            barrier.arrive_and_wait();
        }
    };
    {
        std::jthread sender(Compete, true);
        std::jthread releaser(Compete, false);
        for (int i = 0; i < ROUNDS; ++i) {
            hMsg = Get(Library, 100);
            barrier.arrive_and_wait();
            barrier.arrive_and_wait();
        }
    }
    EXPECT_EQ(nWon, ROUNDS);
    EXPECT_EQ(StatsOf(Library).un32CurrentAllocated, 0u);
}

TEST(MsgBuffer, CopiesTheWholeImage)
{
    const OpenLibrary Library;
    for (const std::uint32_t un32PayloadSize : {0u, 1000u, LARGEST_PAYLOAD}) {
        const DUZ_MSG_HANDLE hMsg = Get(Library, un32PayloadSize);
        hMsg->MsgId = 0x07010001;
        hMsg->un64UserContext1 = 0x1122334455667788;
        std::fill_n(hMsg->Payload(), hMsg->un32PayloadMaxLength, std::uint8_t{0x5A});
        if (un32PayloadSize == 0) { // as an image without payload comes from the network
            hMsg->un32Length = DUZ_MSG_HEADER_SIZE;
            hMsg->un32PayloadMaxLength = 0;
        }
        const DUZ_MSG_HANDLE hCopy = DuzMsgCopyCreate(Library, hMsg);
        ASSERT_NE(hCopy, nullptr);
        EXPECT_EQ(hCopy->un32SerialNumber, hMsg->un32SerialNumber + 1);
        hCopy->un32SerialNumber = hMsg->un32SerialNumber.Get();
        EXPECT_EQ(std::memcmp(hCopy, hMsg, hMsg->un32Length), 0);
        EXPECT_EQ(DuzBufFree(Library, hCopy), DUZ_RESULT_OK);
        EXPECT_EQ(DuzBufFree(Library, hMsg), DUZ_RESULT_OK);
    }
    const DUZ_MSG_HANDLE hMsg = Get(Library, 1000);
    hMsg->un32Length = 0x10000; // overwritten by its owner
    EXPECT_EQ(DuzMsgCopyCreate(Library, hMsg), nullptr);
    DuzBufFree(Library, hMsg);
}

TEST(MsgBuffer, KeepsEveryBlockWhenThePoolsChange)
{
    const OpenLibrary Library(TwoPools);
    const auto Change = [&](std::uint32_t un32NbOf256) {
        Library->Params.un32NbPreAllocBufferPools = 2;
        Library->Params.aun32PreAllocBufferPools[0] = {256, un32NbOf256};
        Library->Params.aun32PreAllocBufferPools[1] = {512, 10};
        EXPECT_EQ(DUZUpdatePreAllocPoolsList(Library), DUZ_RESULT_OK);
    };
    const auto NbFree = [&](std::uint32_t i) { return StatsOf(Library).aPools[i].un32NbFree; };

    // The library's own threads would free some of the blocks and keep them until they run again.
    const DuzMainGuard guard(Library);
    ReleaseAll(Library, GetMany(Library, 100, 40));
    std::vector<DUZ_MSG_HANDLE> small = GetMany(Library, 100, 30);
    std::vector<DUZ_MSG_HANDLE> large = GetMany(Library, 900, 5); // of a pool that goes away
    Change(100);
    DUZ_MSG_HANDLE hMsg = Get(Library, 100); // brings this thread's blocks over
    EXPECT_EQ(DUZReleaseMsgEx(Library, &hMsg), DUZ_RESULT_OK);
    EXPECT_EQ(NbFree(0), 70u);
    EXPECT_EQ(NbFree(1), 10u);
    ReleaseAll(Library, small);
    ReleaseAll(Library, large);
    EXPECT_EQ(NbFree(0), 100u);

    // A pool that has become smaller takes no more than it shall hold.
    small = GetMany(Library, 100, 90);
    Change(16);
    ReleaseAll(Library, small);
    EXPECT_EQ(NbFree(0), 16u);
    EXPECT_EQ(StatsOf(Library).un32CurrentAllocated, 0u);
}

TEST(MsgBuffer, GetsBackWhatThreadsKeep)
{
    auto first = std::make_unique<OpenLibrary>(TwoPools);
    const OpenLibrary Second(TwoPools);
    const DuzBufCache* pEnded = nullptr;
    std::jthread([&] {
        pEnded = &duzbuf::tCache;
        ReleaseAll(*first, GetMany(*first, 100, 40));
        ReleaseAll(Second, GetMany(Second, 100, 40)); // the thread turns to another library
        ReleaseAll(*first, GetMany(*first, 2000, 40));
    }).join();
    {
        const DuzSectionGuard guard(first->hLib->Buffers.hBufferCriticalSection);
        for (const DuzBufCache* pCache = first->hLib->Buffers.pFirstCache; pCache; pCache = pCache->pNext)
            EXPECT_NE(pCache, pEnded);
    }
    for (const DUZ_LIB_HANDLE hLib : {first->hLib, Second.hLib}) {
        EXPECT_EQ(StatsOf(hLib).aPools[0].un32NbFree, 64u);
        EXPECT_EQ(StatsOf(hLib).un32CurrentAllocated, 0u);
    }

    // The library closes while this thread keeps blocks of it; the sanitizer sees a leak or a late access.
    ReleaseAll(*first, GetMany(*first, 100, 40));
    first.reset();
    ReleaseAll(Second, GetMany(Second, 100, 40));
}

// A library that closes takes back what threads keep of it, whatever they do meanwhile with another one.
TEST(MsgBuffer, TakesBackWhatAnotherThreadKeeps)
{
    const OpenLibrary Second(TwoPools);
    OpenLibrary first(TwoPools);
    std::atomic<bool> fKept = false;
    std::atomic<bool> fClosed = false;
    std::jthread thread([&, hFirst = first.hLib] {
        ReleaseAll(hFirst, GetMany(hFirst, 100, 40));
        fKept = true;
        // Orders nothing, so that the thread sanitizer sees how the close and the next call meet.
        while (!fClosed.load(std::memory_order_relaxed))
            std::this_thread::yield();
        ReleaseAll(Second, GetMany(Second, 100, 40));
    });
    while (!fKept)
        std::this_thread::yield();
    first.Close();
    fClosed.store(true, std::memory_order_relaxed);
    thread.join();
    EXPECT_EQ(StatsOf(Second).un32CurrentAllocated, 0u);
}

// Messages wander between the threads, more of them than the pool holds, and nobody else may write in one.
TEST(MsgBuffer, GivesNoBlockToTwoOwners)
{
    const OpenLibrary Library(TwoPools);
    constexpr std::uint32_t THREADS = 4;
    constexpr std::uint32_t ROUNDS = 20000;
    std::array<std::atomic<DUZ_MSG_HANDLE>, 40 * THREADS> aExchange{};
    std::atomic<std::uint32_t> un32NbWrong = 0;
    std::array<std::set<std::uint32_t>, THREADS> aSerials;
    const auto Release = [&](DUZ_MSG_HANDLE hMsg) {
        if (!hMsg)
            return;
        const std::uint32_t un32Serial = hMsg->un32SerialNumber;
        un32NbWrong += !std::all_of(hMsg->Payload(), hMsg->Payload() + hMsg->un32PayloadMaxLength,
                                    [&](std::uint8_t un8) { return un8 == (un32Serial & 0xFF); });
        un32NbWrong += DUZReleaseMsgEx(Library, &hMsg) != DUZ_RESULT_OK;
    };
    {
        std::vector<std::jthread> threads;
        for (std::uint32_t t = 0; t < THREADS; ++t)
            threads.emplace_back([&, t] {
                for (std::uint32_t i = 0; i < ROUNDS; ++i) {
                    const DUZ_MSG_HANDLE hMsg = Get(Library, i % 8 == 0 ? 1000 : 100);
                    const std::uint32_t un32Serial = hMsg->un32SerialNumber;
                    aSerials[t].insert(un32Serial);
                    std::fill_n(hMsg->Payload(), hMsg->un32PayloadMaxLength,
                                static_cast<std::uint8_t>(un32Serial));
                    Release(aExchange[(i * 7 + t * 13) % aExchange.size()].exchange(hMsg));
                    if (i % 50 == 0)
                        DuzMainGuard guard(Library);
                }
            });
    }
    for (std::atomic<DUZ_MSG_HANDLE>& hMsg : aExchange)
        Release(hMsg);
    EXPECT_EQ(un32NbWrong, 0u);
    std::set<std::uint32_t> all;
    for (std::set<std::uint32_t>& serials : aSerials)
        all.merge(serials);
    EXPECT_EQ(all.size(), THREADS * ROUNDS);
    const _DUZ_LIB_STATS Stats = StatsOf(Library);
    EXPECT_EQ(Stats.un32CurrentAllocated, 0u);
    EXPECT_EQ(Stats.aPools[0].un32NbFree, 64u);
}

} // namespace
