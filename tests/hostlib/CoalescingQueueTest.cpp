#include "hostlib/DuzCoalescingQueue.h"

#include "LocalMessages.h"

#include <array>

namespace {

std::uint32_t NbWaiting(DUZ_LIB_HANDLE hLib, DUZ_FILTER_HANDLE hFilter)
{
    std::uint32_t un32Nb = 0;
    (void)DUZWaitMsg(hLib, hFilter, 0, &un32Nb);
    return un32Nb;
}

} // namespace

TEST(CoalescingQueue, SendsTogetherAndReceives)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hFilter = OpenFilter(lib);
    DUZ_CRITICAL_SECTION hMutex = nullptr;
    ASSERT_EQ(DUZ_CRITICAL_SECTION_CREATE(&hMutex), DUZ_RESULT_OK);
    const _DUZ_COALESCING_QUEUE_PARAMS params{2, hFilter, hMutex};
    const DUZ_COALESCING_QUEUE hQueue = DuzApiCoalescingQueueCreate(lib, &params);
    ASSERT_NE(hQueue, nullptr);
    const auto NbPending = [&] {
        std::uint32_t un32Nb = 0;
        EXPECT_EQ(DuzApiCoalescingRetrieveMsgsToSend(lib, hQueue, &un32Nb, nullptr), DUZ_RESULT_API_OK);
        return un32Nb;
    };

    for (std::uint64_t i = 1; i <= 3; ++i)
        EXPECT_EQ(DuzApiCoalescingAddMsgInternal(lib, hQueue, NewMsg(lib, i)), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbPending(), 1u);
    EXPECT_EQ(NbWaiting(lib, hFilter), 2u);

    std::array<DUZ_MSG_HANDLE, 8> ahMsg{};
    std::uint32_t un32Nb = 8;
    {
        DuzSectionGuard owner(hMutex);
        EXPECT_EQ(DuzApiCoalescingReceiveMsgInternal(lib, hQueue, 1000, &un32Nb, ahMsg.data()),
                  DUZ_RESULT_API_OK);
        ASSERT_EQ(un32Nb, 3u);
        for (std::uint32_t i = 0; i < 3; ++i)
            EXPECT_EQ(TakeValue(lib, &ahMsg[i]), i + 1);

        // Another thread of the owner gets the mutex while this one waits.
        std::jthread other([&] {
            DuzSectionGuard guard(hMutex);
            EXPECT_EQ(DuzApiCoalescingAddMsgInternal(lib, hQueue, NewMsg(lib, 4)), DUZ_RESULT_API_OK);
            EXPECT_EQ(DuzApiCoalescingKickInternal(lib, hQueue), DUZ_RESULT_API_OK);
        });
        un32Nb = 8;
        EXPECT_EQ(DuzApiCoalescingReceiveMsgInternal(lib, hQueue, DUZ_INFINITE, &un32Nb, ahMsg.data()),
                  DUZ_RESULT_API_OK);
        ASSERT_EQ(un32Nb, 1u);
        EXPECT_EQ(TakeValue(lib, &ahMsg[0]), 4u);
    }

    EXPECT_EQ(DuzApiCoalescingAddMsgInternal(lib, hQueue, NewMsg(lib, 5)), DUZ_RESULT_API_OK);
    EXPECT_EQ(DuzApiCoalescingRetrieveMsgsToSend(lib, hQueue, &un32Nb, ahMsg.data()), DUZ_RESULT_API_OK);
    ASSERT_EQ(un32Nb, 1u);
    EXPECT_EQ(TakeValue(lib, &ahMsg[0]), 5u);
    EXPECT_EQ(NbPending(), 0u);

    EXPECT_EQ(DuzApiCoalescingAddMsgInternal(lib, hQueue, NewMsg(lib, 6)), DUZ_RESULT_API_OK);
    EXPECT_EQ(DuzApiCoalescingQueueDestroy(lib, hQueue), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbAllocated(lib), 0u);
    EXPECT_EQ(DUZ_CRITICAL_SECTION_DESTROY(hMutex), DUZ_RESULT_OK);

    const _DUZ_COALESCING_QUEUE_PARAMS empty{0, hFilter, nullptr};
    EXPECT_EQ(DuzApiCoalescingQueueCreate(lib, &empty), nullptr);
}
