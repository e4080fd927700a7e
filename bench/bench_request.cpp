// A request from one host to another and its answer, one after the other: ours against nng's REQ to REP.
//
// The answer carries what the request did, and both sides write and read the whole payload.
#include "HostApplication.h"
#include "Hosts.h"
#include "Measure.h"
#include "utillib/DuzPlatform.h"

#include <nng/nng.h>
#include <nng/protocol/reqrep0/rep.h>
#include <nng/protocol/reqrep0/req.h>

#include <optional>

namespace {

constexpr int RUNS = 5;
constexpr std::uint16_t PORT = 12358;
constexpr std::uint32_t PAYLOAD = 96;
constexpr std::uint64_t REQUESTS = 3000;
constexpr std::uint64_t WARM_UP = REQUESTS / 10;

struct Ours {
    class Server {
      public:
        Server(const Hosts& hosts, const Line& line)
        {
            line.Put(true);
            mHost.emplace(HostApplication::Place{hosts.Address(1), PORT + 1},
                          std::vector{HostApplication::Place{hosts.Address(0), PORT}}, PAYLOAD);
        }
        void Answer()
        {
            const DUZ_MSG_HANDLE hRequest = mHost->Receive();
            const DUZ_MSG_HANDLE hAnswer = mHost->NewMsg(hRequest->hAdapter, DUZ_MSG_TYPE_RESPONSE);
            hAnswer->un32SerialNumber = hRequest->un32SerialNumber;
            Fill(hAnswer->Payload(), PAYLOAD, Sum(hRequest->Payload(), PAYLOAD));
            mHost->Release(hRequest);
            mHost->Send(hAnswer);
        }

      private:
        std::optional<HostApplication> mHost;
    };

    class Client {
      public:
        explicit Client(const Hosts& hosts)
            : mHost({hosts.Address(0), PORT}, {{hosts.Address(1), PORT + 1}}, PAYLOAD)
        {
        }
        std::uint64_t Ask(std::uint64_t un64Value)
        {
            DUZ_MSG_HANDLE hMsg = mHost.NewMsg(mHost.Others()[0], DUZ_MSG_TYPE_OPERATION);
            Fill(hMsg->Payload(), PAYLOAD, un64Value);
            DUZ_FILTER_HANDLE hAnswers = nullptr;
            Check(!DuzFailed(DUZSendMsg(mHost.Lib(), &hMsg, &hAnswers)), "DUZSendMsg");
            Check(!DuzFailed(DUZReceiveMsg(mHost.Lib(), hAnswers, DUZ_INFINITE, &hMsg)), "DUZReceiveMsg");
            const std::uint64_t un64Sum = Sum(hMsg->Payload(), PAYLOAD);
            mHost.Release(hMsg);
            DUZDestroyMsgFilter(mHost.Lib(), &hAnswers);
            return un64Sum;
        }

      private:
        HostApplication mHost;
    };
};

struct Nng {
    static std::string Endpoint(const Hosts& hosts)
    {
        return "tcp://" + hosts.Address(1) + ":" + std::to_string(PORT);
    }
    static nng_msg* Receive(nng_socket socket)
    {
        nng_msg* pMsg = nullptr;
        Check(nng_recvmsg(socket, &pMsg, 0) == 0 && nng_msg_len(pMsg) == PAYLOAD, "nng_recvmsg");
        return pMsg;
    }
    static void Send(nng_socket socket, std::uint64_t un64Value)
    {
        nng_msg* pMsg = nullptr;
        Check(nng_msg_alloc(&pMsg, PAYLOAD) == 0, "nng_msg_alloc");
        Fill(nng_msg_body(pMsg), PAYLOAD, un64Value);
        Check(nng_sendmsg(socket, pMsg, 0) == 0, "nng_sendmsg");
    }
    static std::uint64_t Take(nng_socket socket)
    {
        nng_msg* const pMsg = Receive(socket);
        const std::uint64_t un64Sum = Sum(nng_msg_body(pMsg), PAYLOAD);
        nng_msg_free(pMsg);
        return un64Sum;
    }

    class Server {
      public:
        Server(const Hosts& hosts, const Line& line)
        {
            Check(nng_rep0_open(&mSocket) == 0, "nng_rep0_open");
            Check(nng_listen(mSocket, Endpoint(hosts).c_str(), nullptr, 0) == 0, "nng_listen");
            line.Put(true);
        }
        ~Server() { nng_close(mSocket); }
        Server(const Server&) = delete;
        Server& operator=(const Server&) = delete;
        void Answer() { Send(mSocket, Take(mSocket)); }

      private:
        nng_socket mSocket{};
    };

    class Client {
      public:
        explicit Client(const Hosts& hosts)
        {
            Check(nng_req0_open(&mSocket) == 0, "nng_req0_open");
            Check(nng_dial(mSocket, Endpoint(hosts).c_str(), nullptr, 0) == 0, "nng_dial");
        }
        ~Client() { nng_close(mSocket); }
        Client(const Client&) = delete;
        Client& operator=(const Client&) = delete;
        std::uint64_t Ask(std::uint64_t un64Value)
        {
            Send(mSocket, un64Value);
            return Take(mSocket);
        }

      private:
        nng_socket mSocket{};
    };
};

struct Latency { // in microseconds
    double dP50;
    double dP99;
};

template <typename Transport> Latency Run(const Hosts& hosts)
{
    const Process serving = hosts.Start(1, [&](const Line& line) {
        typename Transport::Server server(hosts, line); // says when it can be connected to
        for (std::uint64_t i = 0; i < WARM_UP + REQUESTS; ++i)
            server.Answer();
        line.Get<bool>(); // the last answer may still be on its way
    });
    const Process asking = hosts.Start(0, [&](const Line& line) {
        serving.line.Get<bool>();
        typename Transport::Client client(hosts);
        std::vector<double> times;
        times.reserve(REQUESTS);
        for (std::uint64_t i = 0; i < WARM_UP + REQUESTS; ++i) {
            const auto start = std::chrono::steady_clock::now();
            const std::uint64_t un64Answer = client.Ask(i);
            const double dMicroseconds = SecondsSince(start) * 1e6;
            Check(un64Answer == i * (PAYLOAD / 8) * (PAYLOAD / 8), "comparing the answer");
            if (i >= WARM_UP)
                times.push_back(dMicroseconds);
        }
        line.Put(Latency{Percentile(times, 50), Percentile(times, 99)});
        serving.line.Put(true);
    });
    return asking.line.Get<Latency>();
}

struct Results {
    std::vector<double> P50;
    std::vector<double> P99;
    void Add(const Latency& latency)
    {
        P50.push_back(latency.dP50);
        P99.push_back(latency.dP99);
    }
};

// Less is better, so the ratio is the other way round than that of rates.
void Print(const char* pszCase, const std::vector<double>& ours, const std::vector<double>& peer)
{
    const double dOurs = Median(ours);
    const double dPeer = Median(peer);
    std::printf("request %u B %s against nng: ours %.1f us, peer %.1f us, ratio %.2f\n", PAYLOAD, pszCase,
                dOurs, dPeer, dPeer / dOurs);
}

} // namespace

int main()
{
    const Hosts hosts;
    Results ours;
    Results nng;
    for (int i = 0; i < RUNS; ++i) { // in turn, so that both see the same machine
        ours.Add(Run<Ours>(hosts));
        nng.Add(Run<Nng>(hosts));
    }
    Print("p50", ours.P50, nng.P50);
    Print("p99", ours.P99, nng.P99);
}
