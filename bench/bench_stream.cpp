// Messages one way from one host to another, as fast as they go: ours against ZeroMQ's PUSH to PULL, and
// against a plain TCP connection on which each message follows its length.
//
// A sender writes the whole payload of each message, a receiver reads all of it, and each uses one call a
// message. Sizes are those of the payload, so that our headers are a part of what is measured.
#include "HostApplication.h"
#include "Hosts.h"
#include "Measure.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>
#include <zmq.h>

#include <cstring>
#include <optional>

namespace {

constexpr int RUNS = 3;
constexpr std::uint16_t PORT = 12358;

struct Ours {
    class Receiver {
      public:
        Receiver(const Hosts& hosts, std::uint32_t un32Size, const Line& line) : mun32Size(un32Size)
        {
            line.Put(true);
            mHost.emplace(HostApplication::Place{hosts.Address(1), PORT + 1},
                          std::vector{HostApplication::Place{hosts.Address(0), PORT}}, un32Size);
        }
        std::uint64_t Receive()
        {
            const DUZ_MSG_HANDLE hMsg = mHost->Receive();
            const std::uint64_t un64Sum = Sum(hMsg->Payload(), mun32Size);
            mHost->Release(hMsg);
            return un64Sum;
        }

      private:
        std::uint32_t mun32Size;
        std::optional<HostApplication> mHost;
    };

    class Sender {
      public:
        Sender(const Hosts& hosts, std::uint32_t un32Size)
            : mun32Size(un32Size), mHost({hosts.Address(0), PORT}, {{hosts.Address(1), PORT + 1}}, un32Size)
        {
        }
        void Send(std::uint64_t un64Value)
        {
            const DUZ_MSG_HANDLE hMsg = mHost.NewMsg(mHost.Others()[0], DUZ_MSG_TYPE_NOTIFICATION);
            Fill(hMsg->Payload(), mun32Size, un64Value);
            mHost.Send(hMsg);
        }

      private:
        std::uint32_t mun32Size;
        HostApplication mHost;
    };
};

struct ZeroMq {
    class Socket {
      public:
        Socket(int nType, std::uint32_t un32Size)
            : mpContext(zmq_ctx_new()), mpSocket(zmq_socket(mpContext, nType))
        {
            const auto nQueue = static_cast<int>(QueueLength(un32Size));
            zmq_setsockopt(mpSocket, ZMQ_SNDHWM, &nQueue, sizeof(nQueue));
            zmq_setsockopt(mpSocket, ZMQ_RCVHWM, &nQueue, sizeof(nQueue));
        }
        ~Socket()
        {
            zmq_close(mpSocket);
            zmq_ctx_term(mpContext);
        }
        Socket(const Socket&) = delete;
        Socket& operator=(const Socket&) = delete;
        void* Get() const { return mpSocket; }

      private:
        void* mpContext;
        void* mpSocket;
    };
    static std::string Endpoint(const Hosts& hosts)
    {
        return "tcp://" + hosts.Address(1) + ":" + std::to_string(PORT);
    }

    class Receiver {
      public:
        Receiver(const Hosts& hosts, std::uint32_t un32Size, const Line& line)
            : mun32Size(un32Size), mSocket(ZMQ_PULL, un32Size)
        {
            Check(zmq_bind(mSocket.Get(), Endpoint(hosts).c_str()) == 0, "zmq_bind");
            line.Put(true);
        }
        std::uint64_t Receive()
        {
            zmq_msg_t msg;
            zmq_msg_init(&msg);
            Check(zmq_msg_recv(&msg, mSocket.Get(), 0) == static_cast<int>(mun32Size), "zmq_msg_recv");
            const std::uint64_t un64Sum = Sum(zmq_msg_data(&msg), mun32Size);
            zmq_msg_close(&msg);
            return un64Sum;
        }

      private:
        std::uint32_t mun32Size;
        Socket mSocket;
    };

    class Sender {
      public:
        Sender(const Hosts& hosts, std::uint32_t un32Size) : mun32Size(un32Size), mSocket(ZMQ_PUSH, un32Size)
        {
            Check(zmq_connect(mSocket.Get(), Endpoint(hosts).c_str()) == 0, "zmq_connect");
        }
        void Send(std::uint64_t un64Value)
        {
            zmq_msg_t msg;
            Check(zmq_msg_init_size(&msg, mun32Size) == 0, "zmq_msg_init_size");
            Fill(zmq_msg_data(&msg), mun32Size, un64Value);
            Check(zmq_msg_send(&msg, mSocket.Get(), 0) == static_cast<int>(mun32Size), "zmq_msg_send");
        }

      private:
        std::uint32_t mun32Size;
        Socket mSocket;
    };
};

struct Tcp {
    static sockaddr_in Endpoint(const Hosts& hosts)
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(PORT);
        address.sin_addr.s_addr = inet_addr(hosts.Address(1).c_str());
        return address;
    }

    class Receiver {
      public:
        Receiver(const Hosts& hosts, std::uint32_t, const Line& line) : mBuffer(0x4000)
        {
            const int nListener = socket(AF_INET, SOCK_STREAM, 0);
            const int nOn = 1;
            setsockopt(nListener, SOL_SOCKET, SO_REUSEADDR, &nOn, sizeof(nOn));
            const sockaddr_in address = Endpoint(hosts);
            Check(bind(nListener, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0, "bind");
            Check(listen(nListener, 1) == 0, "listen");
            line.Put(true);
            mnSocket = accept(nListener, nullptr, nullptr);
            Check(mnSocket >= 0, "accept");
            close(nListener);
        }
        ~Receiver() { close(mnSocket); }
        Receiver(const Receiver&) = delete;
        Receiver& operator=(const Receiver&) = delete;

        std::uint64_t Receive()
        {
            std::uint32_t un32Size = 0;
            Read(&un32Size, sizeof(un32Size));
            mMessage.resize(un32Size / 8);
            Read(mMessage.data(), un32Size);
            return Sum(mMessage.data(), un32Size);
        }

      private:
        void Read(void* pTarget, std::size_t size)
        {
            auto* pun8Target = static_cast<std::uint8_t*>(pTarget);
            while (size > 0) {
                const std::size_t taken = std::min(size, mEnd - mBegin);
                std::memcpy(pun8Target, &mBuffer[mBegin], taken);
                mBegin += taken;
                pun8Target += taken;
                size -= taken;
                if (size >= mBuffer.size() / 2) { // a large message needs no way round
                    Check(recv(mnSocket, pun8Target, size, MSG_WAITALL) == static_cast<ssize_t>(size),
                          "recv");
                    return;
                }
                if (size > 0) {
                    const ssize_t nRead = recv(mnSocket, mBuffer.data(), mBuffer.size(), 0);
                    Check(nRead > 0, "recv");
                    mBegin = 0;
                    mEnd = static_cast<std::size_t>(nRead);
                }
            }
        }

        int mnSocket;
        std::vector<std::uint8_t> mBuffer;
        std::size_t mBegin = 0;
        std::size_t mEnd = 0;
        std::vector<std::uint64_t> mMessage;
    };

    class Sender {
      public:
        Sender(const Hosts& hosts, std::uint32_t un32Size)
            : mnSocket(socket(AF_INET, SOCK_STREAM, 0)), mMessage(un32Size / 8)
        {
            const sockaddr_in address = Endpoint(hosts);
            Check(connect(mnSocket, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0,
                  "connect");
            const int nOn = 1;
            setsockopt(mnSocket, IPPROTO_TCP, TCP_NODELAY, &nOn, sizeof(nOn));
        }
        ~Sender() { close(mnSocket); }
        Sender(const Sender&) = delete;
        Sender& operator=(const Sender&) = delete;

        void Send(std::uint64_t un64Value)
        {
            auto un32Size = static_cast<std::uint32_t>(mMessage.size() * 8);
            Fill(mMessage.data(), un32Size, un64Value);
            const iovec aPieces[] = {{&un32Size, sizeof(un32Size)}, {mMessage.data(), un32Size}};
            Check(writev(mnSocket, aPieces, 2) == static_cast<ssize_t>(sizeof(un32Size) + un32Size),
                  "writev");
        }

      private:
        int mnSocket;
        std::vector<std::uint64_t> mMessage;
    };
};

struct Rates {
    double dWall; // messages a second
    double dCpu;  // messages a second of processor time, of both processes
};

template <typename Transport> Rates Run(const Hosts& hosts, std::uint32_t un32Size, std::uint64_t un64Count)
{
    const std::uint64_t aun64Counts[] = {un64Count / 10, un64Count}; // the first to get warm
    const Process receiving = hosts.Start(1, [&](const Line& line) {
        typename Transport::Receiver receiver(hosts, un32Size, line); // says when it can be connected to
        line.Put(true);
        for (const std::uint64_t un64Nb : aun64Counts) {
            const double dCpuStart = CpuSeconds();
            std::uint64_t un64Sum = 0;
            for (std::uint64_t i = 0; i < un64Nb; ++i)
                un64Sum += receiver.Receive();
            Check(un64Sum == un64Nb * (un64Nb - 1) / 2 * (un32Size / 8), "comparing what arrived");
            line.Put(CpuSeconds() - dCpuStart);
        }
        line.Get<bool>();
    });
    const Process sending = hosts.Start(0, [&](const Line& line) {
        receiving.line.Get<bool>();
        typename Transport::Sender sender(hosts, un32Size);
        receiving.line.Get<bool>();
        Rates rates{};
        for (const std::uint64_t un64Nb : aun64Counts) {
            const double dCpuStart = CpuSeconds();
            const auto start = std::chrono::steady_clock::now();
            for (std::uint64_t i = 0; i < un64Nb; ++i)
                sender.Send(i);
            const auto dReceiversCpu = receiving.line.Get<double>();
            rates.dWall = static_cast<double>(un64Nb) / SecondsSince(start);
            rates.dCpu = static_cast<double>(un64Nb) / (CpuSeconds() - dCpuStart + dReceiversCpu);
        }
        line.Put(rates);
        receiving.line.Put(true);
    });
    return sending.line.Get<Rates>();
}

struct Results {
    std::vector<double> Wall;
    std::vector<double> Cpu;
    void Add(const Rates& rates)
    {
        Wall.push_back(rates.dWall);
        Cpu.push_back(rates.dCpu);
    }
};

void Print(const std::string& strCase, const Results& ours, const Results& peer)
{
    PrintRates("stream " + strCase, Median(ours.Wall), Median(peer.Wall));
    PrintRates("stream " + strCase + ", per CPU second", Median(ours.Cpu), Median(peer.Cpu));
}

struct Case {
    const char* pszName;
    std::uint32_t un32Size;
    std::uint64_t un64Count;
};

} // namespace

int main()
{
    const Hosts hosts;
    for (const Case& each :
         {Case{"96 B", 96, 1'000'000}, Case{"1 KB", 1024, 500'000}, Case{"64 KB", 65536, 20'000}}) {
        Results ours;
        Results zeroMq;
        Results tcp;
        for (int i = 0; i < RUNS; ++i) { // in turn, so that all see the same machine
            ours.Add(Run<Ours>(hosts, each.un32Size, each.un64Count));
            zeroMq.Add(Run<ZeroMq>(hosts, each.un32Size, each.un64Count));
            tcp.Add(Run<Tcp>(hosts, each.un32Size, each.un64Count));
        }
        Print(std::string(each.pszName) + " against ZeroMQ", ours, zeroMq);
        Print(std::string(each.pszName) + " against plain TCP", ours, tcp);
    }
}
