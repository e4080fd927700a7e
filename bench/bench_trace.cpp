// Recording packets of 60 to 300 bytes: a simulated board sends them to the tool as fast as it takes them,
// and `tcpdump -w` captures UDP packets of the same sizes on loopback.
//
// CPU time is that of the recording process alone. tcpdump gets a large ring, and a filter that spares it the
// second copy of each loopback packet. It may lose packets all the same; then a line says so, and its CPU
// time is divided by those that it has recorded.
#include "../tests/sigtrace/ToolProcess.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::size_t PACKETS = 1'000'000;
constexpr std::size_t RUNS = 5;

struct Measure {
    double PacketsPerSecond;
    double UsPerPacket;
};

void Check(bool fOk, const std::string& what)
{
    if (fOk)
        return;
    std::fprintf(stderr, "bench_trace: %s\n", what.c_str());
    std::exit(1);
}

// The records of a capture file, in either byte order.
std::size_t NbRecords(const std::string& capture)
{
    const bool fBig = !capture.empty() && capture[0] == '\xA1';
    std::size_t count = 0;
    for (std::size_t offset = 24; offset + 16 <= capture.size(); ++count) {
        std::uint32_t un32Size = 0;
        for (std::size_t i = 0; i < 4; ++i)
            un32Size = un32Size << 8 | static_cast<std::uint8_t>(capture[offset + 8 + (fBig ? i : 3 - i)]);
        offset += 16 + un32Size;
    }
    return count;
}

std::size_t NbRecordsIn(const WorkFolder& folder)
{
    std::size_t count = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder.Path()))
        if (entry.path().extension() == ".cap")
            count += NbRecords(ReadFile(entry.path()));
    return count;
}

// Reads a stream to its end, as an analyser does.
class Reader {
  public:
    explicit Reader(ChildProcess& recorder) : mThread([this, &recorder] { mStream = recorder.ReadOutput(); })
    {
    }
    const std::string& Finish()
    {
        mThread.join();
        return mStream;
    }

  private:
    std::string mStream;
    std::thread mThread;
};

Measure MeasureOf(const ChildProcess& recorder, Clock::duration time)
{
    return {static_cast<double>(PACKETS) / std::chrono::duration<double>(time).count(),
            static_cast<double>(recorder.CpuTime().count()) / static_cast<double>(PACKETS)};
}

Measure RunOurs(bool fPipe)
{
    const WorkFolder folder;
    board::BoardProcess board;
    ToolProcess tool(folder.Path(), board.udpPort(),
                     fPipe ? std::vector<std::string>{"-ss7", "-stdout"} : std::vector<std::string>{"-ss7"});
    Reader reader(tool);
    Check(board.waitFor("traces=2").empty(), "the tool doesn't trace");
    const auto start = Clock::now();
    board.command("flood ss7 " + std::to_string(PACKETS));
    Check(board.waitFor("sources=0", 300000).empty(), "the board couldn't send");
    tool.Signal(SIGTERM); // it ends when the last packet is recorded
    Check(tool.Wait() == 0, "the tool has failed");
    const auto time = Clock::now() - start;
    const std::string& stream = reader.Finish();
    const std::size_t count = fPipe ? NbRecords(stream) : NbRecordsIn(folder);
    Check(count == PACKETS, "only " + std::to_string(count) + " packets were recorded");
    return MeasureOf(tool, time);
}

// UDP packets of 60 to 300 bytes, each with the headers of Ethernet, IP and UDP.
class Sender {
  public:
    Sender()
    {
        mReceiver = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        mSender = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof(address);
        auto* const pAddress = reinterpret_cast<sockaddr*>(&address);
        Check(bind(mReceiver, pAddress, length) == 0 && getsockname(mReceiver, pAddress, &length) == 0 &&
                  connect(mSender, pAddress, length) == 0,
              "no loopback");
        mun16Port = ntohs(address.sin_port);
        for (std::size_t i = 0; i < mMessages.size(); ++i) {
            mPieces[i] = {mBytes.data(), 60 - HEADERS + i};
            mMessages[i].msg_hdr.msg_iov = &mPieces[i];
            mMessages[i].msg_hdr.msg_iovlen = 1;
        }
    }
    ~Sender()
    {
        close(mReceiver);
        close(mSender);
    }
    Sender(const Sender&) = delete;
    Sender& operator=(const Sender&) = delete;

    std::uint16_t Port() const { return mun16Port; }
    // One of each size. Nobody takes them.
    void Send() { sendmmsg(mSender, mMessages.data(), static_cast<unsigned>(mMessages.size()), 0); }

  private:
    static constexpr std::size_t HEADERS = 42;

    int mReceiver;
    int mSender;
    std::uint16_t mun16Port = 0;
    std::array<char, 300> mBytes{};
    std::array<iovec, 241> mPieces{};
    std::array<mmsghdr, 241> mMessages{};
};

Measure RunPeer(bool fPipe)
{
    const WorkFolder folder;
    Sender sender;
    std::vector<std::string> words{"tcpdump", "-i",
                                   "lo",      "-n",
                                   "-Z",      "root",
                                   "-B",      "262144",
                                   "-c",      std::to_string(PACKETS),
                                   "-w",      fPipe ? "-" : "peer.cap"};
    if (fPipe)
        words.push_back("-U"); // as ours, each packet at once
    words.push_back("inbound and udp dst port " + std::to_string(sender.Port()));
    ChildProcess tcpdump(folder.Path(), words);
    Reader reader(tcpdump);
    while (ReadFile(folder / "stderr").find("listening on") == std::string::npos)
        Check(tcpdump.Wait(std::chrono::milliseconds(5)) == -1, ReadFile(folder / "stderr"));

    const auto start = Clock::now();
    std::atomic<bool> fEnded = false;
    std::thread sending([&] {
        while (!fEnded)
            sender.Send();
    });
    const int nStatus = tcpdump.Wait(std::chrono::minutes(5)); // it ends by itself, when it has enough
    const auto time = Clock::now() - start;
    fEnded = true;
    sending.join();
    reader.Finish();
    const std::string report = ReadFile(folder / "stderr");
    Check(nStatus == 0, report);
    if (report.find("\n0 packets dropped by kernel") == std::string::npos)
        std::printf("(tcpdump has lost packets: %s)\n", report.substr(report.rfind("filter\n") + 7).c_str());
    return MeasureOf(tcpdump, time);
}

double Median(const std::array<Measure, RUNS>& measures, double Measure::*pValue)
{
    std::array<double, RUNS> values;
    std::ranges::transform(measures, values.begin(), [&](const Measure& measure) { return measure.*pValue; });
    std::ranges::nth_element(values, values.begin() + RUNS / 2);
    return values[RUNS / 2];
}

void Compare(const char* pszCase, bool fPipe)
{
    std::array<Measure, RUNS> ours, peer;
    for (std::size_t i = 0; i < RUNS; ++i) {
        ours[i] = RunOurs(fPipe);
        peer[i] = RunPeer(fPipe);
    }
    const double rate = Median(ours, &Measure::PacketsPerSecond);
    const double peerRate = Median(peer, &Measure::PacketsPerSecond);
    const double cpu = Median(ours, &Measure::UsPerPacket);
    const double peerCpu = Median(peer, &Measure::UsPerPacket);
    std::printf("trace %s: ours %.0f packets/s, peer %.0f packets/s, ratio %.2f\n", pszCase, rate, peerRate,
                rate / peerRate);
    std::printf("trace %s, CPU time: ours %.3f us/packet, peer %.3f us/packet, ratio %.2f\n", pszCase, cpu,
                peerCpu, peerCpu / cpu);
}

} // namespace

int main()
{
    Compare("to files", false);
    Compare("to a pipe", true);
}
