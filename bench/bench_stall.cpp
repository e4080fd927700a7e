// One host application sends to twenty others, of which one has stopped: what the other nineteen still get,
// against what they get when the twentieth is well and idle.
//
// The one that has stopped has a sending thread of its own, which waits for it as long as it takes.
#include "HostApplication.h"
#include "Hosts.h"
#include "Measure.h"

#include <unistd.h>

#include <atomic>
#include <csignal>
#include <deque>
#include <optional>
#include <thread>

namespace {

constexpr int RUNS = 3;
constexpr std::uint16_t PORT = 12400;
constexpr std::uint32_t PAYLOAD = 1024;
constexpr std::uint16_t PEERS = 20;
// To each. A peer that is silent for 10 seconds is given up, and a run must be over well before.
constexpr std::uint64_t MESSAGES = 3000;

enum Content : std::uint64_t { DATA, ANSWER_THIS, END };

void Send(const HostApplication& host, DUZ_ADAPTER_HANDLE hTo, std::uint64_t un64Value)
{
    const DUZ_MSG_HANDLE hMsg = host.NewMsg(hTo, DUZ_MSG_TYPE_NOTIFICATION);
    Fill(hMsg->Payload(), PAYLOAD, un64Value);
    host.Send(hMsg);
}

struct Received {
    DUZ_ADAPTER_HANDLE hFrom;
    std::uint64_t un64Value;
};
Received Receive(const HostApplication& host)
{
    const DUZ_MSG_HANDLE hMsg = host.Receive();
    const Received received{hMsg->hAdapter, Sum(hMsg->Payload(), PAYLOAD) / (PAYLOAD / 8)};
    host.Release(hMsg);
    return received;
}

// Tells its process id first.
class Peer {
  public:
    Peer(const Hosts& hosts, std::uint16_t un16Port)
        : mProcess(hosts.Start(1, [&](const Line& line) {
              const HostApplication host({hosts.Address(1), un16Port}, {{hosts.Address(0), PORT}}, PAYLOAD);
              Send(host, host.Others()[0], static_cast<std::uint64_t>(getpid()));
              for (std::uint64_t un64Value = DATA; un64Value != END;) {
                  un64Value = Receive(host).un64Value;
                  if (un64Value == ANSWER_THIS)
                      Send(host, host.Others()[0], DATA);
              }
              line.Put(true);
          }))
    {
    }
    void WaitForEnd() const { mProcess.line.Get<bool>(); }

  private:
    Process mProcess;
};

// Stops a peer, and keeps a thread busy with sending to it.
class Stall {
  public:
    Stall(const HostApplication& host, DUZ_ADAPTER_HANDLE hPeer, pid_t pid) : mPid(pid)
    {
        Check(kill(mPid, SIGSTOP) == 0, "stopping a peer");
        mThread = std::thread([this, &host, hPeer] {
            while (!mfEnd) {
                Send(host, hPeer, DATA);
                ++mun64Nb;
            }
        });
        // All queues on the way are full when nothing moves any more.
        std::uint64_t un64Before = 0;
        do {
            un64Before = mun64Nb;
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
        } while (un64Before < QueueLength(PAYLOAD) || mun64Nb != un64Before);
    }
    ~Stall()
    {
        mfEnd = true;
        Check(kill(mPid, SIGCONT) == 0, "continuing a peer");
        mThread.join();
    }
    Stall(const Stall&) = delete;
    Stall& operator=(const Stall&) = delete;

  private:
    pid_t mPid;
    std::atomic<std::uint64_t> mun64Nb = 0;
    std::atomic<bool> mfEnd = false;
    std::thread mThread;
};

// Messages a second, to all of them together.
double Rate(const HostApplication& host, const std::vector<DUZ_ADAPTER_HANDLE>& peers, std::uint64_t un64Nb)
{
    const auto start = std::chrono::steady_clock::now();
    for (std::uint64_t i = 1; i <= un64Nb; ++i)
        for (const DUZ_ADAPTER_HANDLE hPeer : peers)
            Send(host, hPeer, i < un64Nb ? DATA : ANSWER_THIS);
    for (std::size_t i = 0; i < peers.size(); ++i)
        Receive(host);
    return static_cast<double>(un64Nb * peers.size()) / SecondsSince(start);
}

double Run(const Hosts& hosts, bool fStall)
{
    std::vector<HostApplication::Place> places;
    std::deque<Peer> peers;
    for (std::uint16_t un16Port = PORT + 1; un16Port <= PORT + PEERS; ++un16Port) {
        places.push_back({hosts.Address(1), un16Port});
        peers.emplace_back(hosts, un16Port);
    }
    const Process sending = hosts.Start(0, [&](const Line& line) {
        const HostApplication host({hosts.Address(0), PORT}, places, PAYLOAD);
        std::vector<DUZ_ADAPTER_HANDLE> others;
        Received last{};
        for (std::size_t i = 0; i < PEERS; ++i) {
            last = Receive(host);
            others.push_back(last.hFrom);
        }
        others.pop_back();
        Rate(host, others, MESSAGES / 10); // to get warm
        {
            std::optional<Stall> stall;
            if (fStall)
                stall.emplace(host, last.hFrom, static_cast<pid_t>(last.un64Value));
            line.Put(Rate(host, others, MESSAGES));
        }
        for (const DUZ_ADAPTER_HANDLE hPeer : host.Others())
            Send(host, hPeer, END);
        for (const Peer& peer : peers)
            peer.WaitForEnd();
    });
    return sending.line.Get<double>();
}

} // namespace

int main()
{
    const Hosts hosts;
    std::vector<double> with;
    std::vector<double> without;
    for (int i = 0; i < RUNS; ++i) { // in turn, so that both see the same machine
        with.push_back(Run(hosts, true));
        without.push_back(Run(hosts, false));
    }
    PrintRates("stall, 19 peers beside a stopped one against 19 beside an idle one", Median(with),
               Median(without));
}
