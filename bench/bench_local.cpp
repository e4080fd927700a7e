// Messages between threads of one process: from senders through a filter to one receiver, against ZeroMQ's
// "inproc" PUSH to PULL.
//
// Both sides allocate each message, write all of its payload, hand it over, read all of it and free it, one
// call a message. Neither limits its queue by itself, so that both run with the same window of unread
// messages: without one a faster sender would measure how quickly memory can be filled.
#include "hostlib/DuzLib.h"
#include "hostlib/DuzPlainApi.h"
#include "utillib/DuzPlatform.h"

#include <sys/resource.h>
#include <zmq.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace {

constexpr std::uint32_t PAYLOAD = 1024;
constexpr std::uint32_t MESSAGES = 1'000'000;
constexpr std::uint32_t WINDOW = 1000;
constexpr int RUNS = 7;

void Check(bool fOk, const char* pszWhat)
{
    if (!fOk) {
        std::fprintf(stderr, "%s failed\n", pszWhat);
        std::exit(1);
    }
}

void Fill(void* pPayload, std::uint64_t un64Value)
{
    std::fill_n(static_cast<std::uint64_t*>(pPayload), PAYLOAD / 8, un64Value);
}
std::uint64_t Read(const void* pPayload)
{
    const auto* const pun64 = static_cast<const std::uint64_t*>(pPayload);
    std::uint64_t un64Sum = 0;
    for (std::uint32_t i = 0; i < PAYLOAD / 8; ++i)
        un64Sum += pun64[i];
    return un64Sum;
}

class Ours {
  public:
    Ours()
    {
        auto params = std::make_unique<_DUZ_LIB_PARAMS>();
        params->un32TransportType = DUZ_TRANSPORT_TYPE_GATEWAY;
        params->fDisableAdapterComm = 1;
        // As an application does that sends much: buffers for all messages that may wait.
        params->un32NbPreAllocBufferPools = 1;
        params->aun32PreAllocBufferPools[0] = {PAYLOAD + 128, 2 * WINDOW};
        Check(!DuzFailed(DUZOpenLib(params.get(), &mhLib)), "DUZOpenLib");
        _DUZ_FILTER_PARAMS criterion{};
        criterion.un32Version = 1;
        criterion.un32FilterMask = DUZ_FILTER_MSG_GROUP;
        criterion.MsgGroup = 0x0701;
        Check(!DuzFailed(DUZCreateMsgFilterEx(mhLib, 1, &criterion, &mhFilter)), "DUZCreateMsgFilter");
    }
    ~Ours()
    {
        DUZDestroyMsgFilterEx(mhLib, &mhFilter);
        DUZCloseLibEx(&mhLib);
    }

    class Sender {
      public:
        explicit Sender(Ours& ours) : mhLib(ours.mhLib) {}
        void Send(std::uint64_t un64Value)
        {
            DUZ_MSG_HANDLE hMsg = nullptr;
            Check(!DuzFailed(DUZGetMsg(mhLib, PAYLOAD, &hMsg)), "DUZGetMsg");
            hMsg->MsgId = 0x07010001;
            hMsg->MsgType = DUZ_MSG_TYPE_NOTIFICATION;
            hMsg->hAdapter = DUZ_HOSTLIB_ADAPTER_HANDLE;
            hMsg->un32PayloadLength = PAYLOAD;
            Fill(hMsg->Payload(), un64Value);
            Check(!DuzFailed(DUZSendMsgEx(mhLib, &hMsg, nullptr)), "DUZSendMsg");
        }

      private:
        DUZ_LIB_HANDLE mhLib;
    };

    std::uint64_t Receive()
    {
        DUZ_MSG_HANDLE hMsg = nullptr;
        Check(!DuzFailed(DUZReceiveMsg(mhLib, mhFilter, DUZ_INFINITE, &hMsg)), "DUZReceiveMsg");
        const std::uint64_t un64Sum = Read(hMsg->Payload());
        DUZReleaseMsgEx(mhLib, &hMsg);
        return un64Sum;
    }

  private:
    DUZ_LIB_HANDLE mhLib = nullptr;
    DUZ_FILTER_HANDLE mhFilter = nullptr;
};

class Peer {
  public:
    Peer() : mpContext(zmq_ctx_new()), mpSocket(MakeSocket(ZMQ_PULL))
    {
        Check(zmq_bind(mpSocket, "inproc://local") == 0, "zmq_bind");
    }
    ~Peer()
    {
        zmq_close(mpSocket);
        zmq_ctx_term(mpContext);
    }

    class Sender {
      public:
        explicit Sender(Peer& peer) : mpSocket(peer.MakeSocket(ZMQ_PUSH))
        {
            Check(zmq_connect(mpSocket, "inproc://local") == 0, "zmq_connect");
        }
        ~Sender() { zmq_close(mpSocket); }
        void Send(std::uint64_t un64Value)
        {
            zmq_msg_t msg;
            Check(zmq_msg_init_size(&msg, PAYLOAD) == 0, "zmq_msg_init_size");
            Fill(zmq_msg_data(&msg), un64Value);
            Check(zmq_msg_send(&msg, mpSocket, 0) == PAYLOAD, "zmq_msg_send");
        }

      private:
        void* mpSocket;
    };

    std::uint64_t Receive()
    {
        zmq_msg_t msg;
        zmq_msg_init(&msg);
        Check(zmq_msg_recv(&msg, mpSocket, 0) == PAYLOAD, "zmq_msg_recv");
        const std::uint64_t un64Sum = Read(zmq_msg_data(&msg));
        zmq_msg_close(&msg);
        return un64Sum;
    }

  private:
    void* MakeSocket(int nType)
    {
        void* const pSocket = zmq_socket(mpContext, nType);
        Check(pSocket != nullptr, "zmq_socket");
        const int nNoLimit = 0;
        zmq_setsockopt(pSocket, ZMQ_SNDHWM, &nNoLimit, sizeof(nNoLimit));
        zmq_setsockopt(pSocket, ZMQ_RCVHWM, &nNoLimit, sizeof(nNoLimit));
        return pSocket;
    }

    void* mpContext;
    void* mpSocket;
};

double CpuSeconds()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    const auto Seconds = [](const timeval& time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    return Seconds(usage.ru_utime) + Seconds(usage.ru_stime);
}

struct Rates {
    double dWall; // messages a second
    double dCpu;  // messages a second of processor time
};

template <typename Transport> Rates Run(std::uint32_t un32NbSenders)
{
    Transport transport;
    const std::uint32_t un32PerSender = MESSAGES / un32NbSenders;
    alignas(64) std::atomic<std::uint64_t> un64Received = 0;
    alignas(64) std::atomic<std::uint32_t> un32Ready = 0;
    std::atomic<bool> fGo = false;

    std::vector<std::jthread> senders;
    for (std::uint32_t s = 0; s < un32NbSenders; ++s)
        senders.emplace_back([&] {
            typename Transport::Sender sender(transport);
            ++un32Ready;
            fGo.wait(false);
            for (std::uint64_t i = 0; i < un32PerSender; ++i) {
                while (i * un32NbSenders > un64Received.load(std::memory_order_relaxed) + WINDOW)
                    std::this_thread::sleep_for(std::chrono::microseconds(20));
                sender.Send(i);
            }
        });
    while (un32Ready != un32NbSenders)
        std::this_thread::yield();

    const double dCpuStart = CpuSeconds();
    const auto start = std::chrono::steady_clock::now();
    fGo = true;
    fGo.notify_all();
    std::uint64_t un64Sum = 0;
    const std::uint64_t un64Total = std::uint64_t{un32PerSender} * un32NbSenders;
    for (std::uint64_t i = 1; i <= un64Total; ++i) {
        un64Sum += transport.Receive();
        if (i % 64 == 0 || i == un64Total)
            un64Received.store(i, std::memory_order_relaxed);
    }
    const std::chrono::duration<double> wall = std::chrono::steady_clock::now() - start;
    const double dCpu = CpuSeconds() - dCpuStart;
    const std::uint64_t un64One = std::uint64_t{un32PerSender} * (un32PerSender - 1) / 2;
    Check(un64Sum == un64One * un32NbSenders * (PAYLOAD / 8), "comparing what arrived");
    return {static_cast<double>(un64Total) / wall.count(), static_cast<double>(un64Total) / dCpu};
}

double Median(std::array<double, RUNS> values)
{
    std::ranges::nth_element(values, values.begin() + RUNS / 2);
    return values[RUNS / 2];
}

void PrintResult(const std::string& strCase, const std::array<double, RUNS>& ours,
                 const std::array<double, RUNS>& peer)
{
    const double dOurs = Median(ours);
    const double dPeer = Median(peer);
    std::printf("local %s: ours %.0f msg/s, peer %.0f msg/s, ratio %.2f\n", strCase.c_str(), dOurs, dPeer,
                dOurs / dPeer);
}

} // namespace

int main()
{
    for (const std::uint32_t un32NbSenders : {1u, 4u}) {
        std::array<double, RUNS> oursWall{};
        std::array<double, RUNS> oursCpu{};
        std::array<double, RUNS> peerWall{};
        std::array<double, RUNS> peerCpu{};
        for (std::size_t i = 0; i < RUNS; ++i) { // in turn, so that both see the same machine
            const Rates ours = Run<Ours>(un32NbSenders);
            const Rates peer = Run<Peer>(un32NbSenders);
            oursWall[i] = ours.dWall;
            oursCpu[i] = ours.dCpu;
            peerWall[i] = peer.dWall;
            peerCpu[i] = peer.dCpu;
        }
        const std::string strCase = un32NbSenders == 1 ? "1 sender" : "4 senders";
        PrintResult(strCase, oursWall, peerWall);
        PrintResult(strCase + ", per CPU second", oursCpu, peerCpu);
    }
}
