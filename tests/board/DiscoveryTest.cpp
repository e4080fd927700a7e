#include "BoardProcess.h"
#include "TestHost.h"

#include <array>
#include <string>
#include <vector>

namespace board {
namespace {

class DiscoveryTest : public testing::Test {
  protected:
    DiscoveryTest() : m_socket(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0))
    {
        const timeval limit{.tv_sec = 20, .tv_usec = 0};
        setsockopt(m_socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        const int on = 1;
        setsockopt(m_socket, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
    }
    ~DiscoveryTest() override { ::close(m_socket); }

    void ask(const char* address, Bytes datagram)
    {
        const sockaddr_in to = socketAddress(address, m_board.udpPort());
        ASSERT_EQ(sendto(m_socket, datagram.data(), datagram.size(), 0,
                         reinterpret_cast<const sockaddr*>(&to), sizeof to),
                  static_cast<ssize_t>(datagram.size()));
    }

    std::vector<std::uint8_t> receive(std::string& from)
    {
        std::vector<std::uint8_t> datagram(1464);
        sockaddr_in address{};
        socklen_t size = sizeof address;
        const ssize_t count = recvfrom(m_socket, datagram.data(), datagram.size(), 0,
                                       reinterpret_cast<sockaddr*>(&address), &size);
        datagram.resize(count < 0 ? 0 : static_cast<std::size_t>(count));
        from = inet_ntoa(address.sin_addr);
        return datagram;
    }

    std::vector<std::uint8_t> expectedRecord() const
    {
        std::vector<std::uint8_t> record(560);
        const auto put = [&record](std::size_t offset, const std::string& bytes) {
            std::copy(bytes.begin(), bytes.end(), record.begin() + static_cast<std::ptrdiff_t>(offset));
        };
        put(0, "GWPA");
        record[7] = 1;
        record[10] = static_cast<std::uint8_t>(m_board.tcpPort() >> 8);
        record[11] = static_cast<std::uint8_t>(m_board.tcpPort());
        put(12, std::string("\x11\x11\x11\x11\x22\x22\x22\x22\x33\x33\x33\x33"));
        put(24, "Edge");
        put(152, "AB123456");
        record[283] = 3;
        put(284, "127.0.0.2");
        put(348, "127.0.0.3");
        record[415] = 1;
        record[419] = 1;
        put(420, std::string("\x02\x07\x0A\x01", 4));
        record[431] = 9;
        put(432, "Other");
        return record;
    }

    BoardProcess m_board{
        {"--name", "Edge", "--serial", "AB123456", "--alternate-name", "Other", "--type", "9"}};
    int m_socket;
};

std::vector<std::uint8_t> areYou(const std::string& name)
{
    std::vector<std::uint8_t> datagram(264);
    std::copy_n("GWDS", 4, datagram.begin());
    std::copy(name.begin(), name.end(), datagram.begin() + 8);
    return datagram;
}

const std::vector<std::uint8_t> WHO_IS_THERE{'G', 'W', 'D', 'I'};

TEST_F(DiscoveryTest, AnswersWithItsRecordFromTheAskedNetwork)
{
    std::string from;
    ask("127.0.0.2", WHO_IS_THERE);
    EXPECT_EQ(receive(from), expectedRecord());
    EXPECT_EQ(from, "127.0.0.2");

    std::vector<std::uint8_t> poll(32);
    std::copy_n("GWPI", 4, poll.begin());
    for (const auto& question : {areYou("AB123456"), areYou("Edge"), poll}) {
        ask("127.0.0.3", question);
        EXPECT_EQ(receive(from), expectedRecord());
        EXPECT_EQ(from, "127.0.0.3");
    }

    // A broadcast reaches the board on each network.
    ask("127.255.255.255", WHO_IS_THERE);
    std::array<std::string, 2> sources;
    for (std::string& source : sources) {
        EXPECT_EQ(receive(source), expectedRecord());
    }
    EXPECT_NE(sources[0], sources[1]);
}

TEST_F(DiscoveryTest, IgnoresWhatIsNotForIt)
{
    const std::vector<std::uint8_t> other{'H', 'L', 'D', 'I'};
    const std::vector<std::uint8_t> cut{'G', 'W', 'D'};
    std::vector<std::uint8_t> shortQuestion = areYou("Edge");
    shortQuestion.resize(263);
    for (const auto& datagram : {other, cut, areYou("Edgeware"), areYou("Other"), shortQuestion}) {
        ask("127.0.0.2", datagram);
    }
    // Datagrams keep their order here, so the answer to the last question proves the silence before.
    ask("127.0.0.2", WHO_IS_THERE);
    std::string from;
    EXPECT_EQ(receive(from), expectedRecord());
    EXPECT_EQ(recv(m_socket, nullptr, 0, MSG_DONTWAIT), -1);
}

} // namespace
} // namespace board
