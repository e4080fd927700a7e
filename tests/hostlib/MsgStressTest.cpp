// Everything at once: what many threads send arrives once and in order, and nothing blocks for ever.
// DUZ_STRESS_MESSAGES sets how many messages pass.
#include "LibContext.h"
#include "LocalMessages.h"

#include <array>
#include <cstdlib>
#include <memory>

namespace {

constexpr std::uint32_t NB_SENDERS = 8;
constexpr std::uint32_t NB_READERS = 8;
constexpr std::uint32_t NB_READ_FILTERS = 6; // two of them have two readers
constexpr std::uint32_t NB_CALLBACK_FILTERS = 12;
constexpr std::uint32_t NB_FILTERS = NB_READ_FILTERS + NB_CALLBACK_FILTERS;
constexpr std::uint64_t WINDOW = 20'000; // messages that may wait at a time

std::uint64_t NbMessages()
{
    const char* const pszNumber = std::getenv("DUZ_STRESS_MESSAGES");
    return pszNumber ? std::strtoull(pszNumber, nullptr, 10) : 300'000;
}

// What one thread receives: of each sender the numbers must rise.
struct Receiver {
    explicit Receiver(std::atomic<std::uint64_t>& io_un64Total) : un64Total(io_un64Total) {}

    void Take(DUZ_LIB_HANDLE hLib, DUZ_MSG_HANDLE* io_phMsg)
    {
        const std::uint64_t un64Value = TakeValue(hLib, io_phMsg);
        std::uint64_t& un64Last = aun64Last[un64Value >> 56];
        const std::uint64_t un64Number = un64Value & 0xFFFFFFFFFFFFFF;
        nbOutOfOrder += un64Number <= un64Last;
        un64Last = un64Number;
        un64Sum += un64Number;
        un64Total.fetch_add(1, std::memory_order_relaxed);
    }
    static void Callback(void* pContext, DUZ_LIB_HANDLE hLib, DUZ_FILTER_HANDLE, std::uint32_t* io_pun32Nb,
                         DUZ_MSG_HANDLE* io_ahMsg)
    {
        for (std::uint32_t i = 0; i < *io_pun32Nb; ++i)
            static_cast<Receiver*>(pContext)->Take(hLib, &io_ahMsg[i]);
        *io_pun32Nb = 0;
    }

    std::atomic<std::uint64_t>& un64Total;
    std::array<std::uint64_t, NB_SENDERS> aun64Last{};
    std::uint64_t un64Sum = 0;
    std::uint64_t nbOutOfOrder = 0;
};

} // namespace

TEST(MsgStress, EveryMessageArrivesOnceAndInOrder)
{
    OpenLibrary lib;
    const std::uint64_t un64PerSender = NbMessages() / NB_SENDERS;
    std::atomic<std::uint64_t> un64Received = 0;
    std::vector<std::unique_ptr<Receiver>> receivers;
    std::vector<DUZ_FILTER_HANDLE> filters;
    for (std::uint32_t i = 0; i < NB_FILTERS; ++i)
        filters.push_back(OpenFilter(lib, TEST_GROUP + i));
    for (std::uint32_t i = 0; i < NB_CALLBACK_FILTERS; ++i) {
        receivers.push_back(std::make_unique<Receiver>(un64Received));
        SetCallback(lib, filters[NB_READ_FILTERS + i], Receiver::Callback, receivers.back().get(), 64);
    }

    std::vector<std::jthread> readers;
    for (std::uint32_t i = 0; i < NB_READERS; ++i) {
        receivers.push_back(std::make_unique<Receiver>(un64Received));
        readers.emplace_back(
            [&lib, hFilter = filters[i % NB_READ_FILTERS], &receiver = *receivers.back(), i] {
                std::array<DUZ_MSG_HANDLE, DUZ_RECEIVE_MULTIPLE_MAX> ahMsg{};
                for (;;) {
                    std::uint32_t un32Nb = 1;
                    const DUZ_RESULT result =
                        i % 2 == 0 ? DUZReceiveMsg(lib, hFilter, DUZ_INFINITE, ahMsg.data())
                                   : DUZReceiveMsgMultiple(lib, hFilter, DUZ_INFINITE, &un32Nb, ahMsg.data());
                    if (result == DUZ_RESULT_API_FILTER_AWAKENED)
                        return;
                    ASSERT_EQ(result, DUZ_RESULT_API_OK);
                    for (std::uint32_t n = 0; n < un32Nb; ++n)
                        receiver.Take(lib, &ahMsg[n]);
                }
            });
    }

    std::atomic<std::uint64_t> un64Sent = 0;
    {
        std::vector<std::jthread> senders;
        for (std::uint64_t s = 0; s < NB_SENDERS; ++s)
            senders.emplace_back([&, s] {
                for (std::uint64_t n = 1; n <= un64PerSender; ++n) {
                    while (un64Sent - un64Received > WINDOW)
                        std::this_thread::yield();
                    SendValue(lib, s << 56 | n,
                              TEST_GROUP + static_cast<std::uint32_t>((s + n) % NB_FILTERS));
                    ++un64Sent;
                }
            });
    }
    EXPECT_TRUE(Await([&] { return un64Received == un64PerSender * NB_SENDERS; }));
    for (std::uint32_t i = 0; i < NB_READ_FILTERS; ++i) {
        // Both readers of a filter have to be there to be woken.
        EXPECT_TRUE(Await([&] {
            DuzMainGuard guard(lib);
            return filters[i]->un32NbBlocked == (i < NB_READERS - NB_READ_FILTERS ? 2u : 1u);
        }));
        EXPECT_EQ(DUZWakeMsgFilter(lib, filters[i]), DUZ_RESULT_API_OK);
    }
    readers.clear();
    for (DUZ_FILTER_HANDLE hFilter : filters)
        EXPECT_EQ(DUZDestroyMsgFilterEx(lib, &hFilter), DUZ_RESULT_API_OK);

    std::uint64_t un64Sum = 0;
    for (const auto& pReceiver : receivers) {
        EXPECT_EQ(pReceiver->nbOutOfOrder, 0u);
        un64Sum += pReceiver->un64Sum;
    }
    EXPECT_EQ(un64Sum, NB_SENDERS * (un64PerSender * (un64PerSender + 1) / 2));
    EXPECT_EQ(NbAllocated(lib), 0u);
}

TEST(MsgStress, CloseReturnsFromEveryBlockingCall)
{
    constexpr DUZ_ADAPTER_HANDLE HOST = 0xCB000001;
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hDestroyed = OpenFilter(lib);
    DUZ_FILTER_HANDLE hLeft = OpenFilter(lib);
    {
        DuzMainGuard guard(lib);
        _DUZ_PEER_CONTEXT* const pPeer = DuzPeerCreate(lib, HOST, "peer");
        ASSERT_NE(pPeer, nullptr);
        pPeer->fAnnounced = true;
        pPeer->SendFifo.ahMsg = std::make_unique<DUZ_MSG_HANDLE[]>(1);
        pPeer->SendFifo.un32Capacity = 1;
    }
    const auto Send = [hLib = lib.hLib] {
        DUZ_MSG_HANDLE hMsg = NewMsg(hLib);
        hMsg->hAdapter = HOST;
        return DUZSendMsgEx(hLib, &hMsg, nullptr);
    };
    ASSERT_EQ(Send(), DUZ_RESULT_API_OK);

    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&lib, hFilter = i % 2 ? hDestroyed : hLeft, hLib = lib.hLib] {
            DUZ_MSG_HANDLE hMsg = nullptr;
            EXPECT_TRUE(DuzFailed(DUZReceiveMsg(hLib, hFilter, DUZ_INFINITE, &hMsg)));
        });
        threads.emplace_back([&] { EXPECT_TRUE(DuzFailed(Send())); });
    }
    threads.emplace_back([hLib = lib.hLib] { EXPECT_TRUE(DuzFailed(DUZWaitSentMsg(hLib, DUZ_INFINITE))); });
    ASSERT_TRUE(Await([&] {
        DuzMainGuard guard(lib);
        return hDestroyed->un32NbBlocked == 2 && hLeft->un32NbBlocked == 2 &&
               lib->Send.un32NbBlockedSenders == 4 && lib->Send.un32WaitSentMsgEventUseCount == 1;
    }));

    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(DUZDestroyMsgFilterEx(lib, &hDestroyed), DUZ_RESULT_API_OK);
    lib.Close();
    threads.clear();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}
