// Messages of peers with anything in them: the library drops what it can't use and goes on.
#include "PeerFixture.h"

#include "LibraryMsg.h"

#include <random>

namespace {

class HostileMessagesTest : public PeerFixture {
  protected:
    // One of each kind that is more than a header to the library.
    static std::vector<WireMsg> Samples()
    {
        std::vector<WireMsg> samples;
        const auto Add = [&](std::uint32_t un32MsgId, std::size_t size) -> WireMsg& {
            WireMsg& msg = samples.emplace_back();
            msg.Resize(size);
            if (size > 96)
                msg.Word(96, 5);
            msg.Header().MsgId = un32MsgId;
            return msg;
        };
        Add(TEST_MSG_ID, 104);
        Add(TEST_MSG_ID, 200).Header().un16Fragment = 1;
        Add(TEST_MSG_ID, 120).Header().un16Fragment = 0x8002;
        Add(DUZ_MSG_ID_GW_OP_HOST_ACK, 96).Header().un32AckedRxSequence = 3u;
        Add(DUZ_MSG_ID_GW_OP_HOST_FILTER_CLEAR, 616);
        Add(DUZ_MSG_ID_GW_OP_HOST_FILTER_CREATE, 112 + 3 * 48).Word(104, 1).Word(108, 3);
        Add(DUZ_MSG_ID_GW_OP_HOST_FILTER_DESTROY, 104).Word(100, 1);
        Add(DUZ_MSG_ID_GW_OP_HOST_FILTER_DONE, 104);
        Add(DUZ_MSG_ID_GW_OP_HOST_ECHO_VALUE, 104);
        Add(DUZ_MSG_ID_GW_OP_ADAPTER_MSG_DELAY, 112);
        Add(DUZ_MSG_ID_GW_OP_HOST_CONNECTED_LIST, 112 + 2 * 512).Word(96, 1).Word(100, 2).Word(104, 2);
        return samples;
    }

    // Numbers, sizes and offsets that are wrong in all the usual ways.
    void Mutate(WireMsg& msg)
    {
        static constexpr std::uint32_t VALUES[] = {0,          1,          7,          88,        0x7FFFFFFF,
                                                   0x80000000, 0xFFFFFFF8, 0xFFFFFFFF, 0x01000000};
        for (std::uint32_t n = Random(3); n > 0; --n) {
            std::vector<std::uint8_t>& image = msg.Image();
            switch (Random(4)) {
            case 0:
                image[Random(image.size())] = static_cast<std::uint8_t>(Random(256));
                break;
            case 1:
                msg.Word(Random(image.size() / 4) * 4, VALUES[Random(std::size(VALUES))]);
                break;
            case 2:
                msg.Word(Random(22) * 4, Random(300));
                break;
            default:
                image.resize(88 + Random(image.size() - 87));
                break;
            }
        }
    }

    std::minstd_rand mEngine{7};
    std::uint32_t Random(std::size_t limit) { return static_cast<std::uint32_t>(mEngine() % limit); }
};

TEST_F(HostileMessagesTest, LeaveTheLibraryWorking)
{
    const DUZ_FILTER_HANDLE hFilter = FilterFor();
    const std::vector<WireMsg> samples = Samples();
    // Short rounds: a wrong connection count makes the library refuse the rest.
    for (int round = 0; round < 2000; ++round) {
        AdapterUp();
        HostUp();
        for (std::uint32_t i = 1; i <= 20; ++i) {
            WireMsg msg = samples[Random(samples.size())];
            msg.Number(i);
            Mutate(msg);
            gateway.Receive(i % 2 == 0 ? ADAPTER : HOST, Random(2) == 0, {msg});
        }
        TakeMarks(hFilter);
        gateway.Report(ADAPTER, AdapterRecord("AB123456"), false, false);
        gateway.Report(HOST, HostRecord("host", "app", 0x0A00000800000009), false, false);
        EXPECT_EQ(NbAllocated(lib), 0u);
    }
    AdapterUp();
    gateway.Receive(ADAPTER, true, {Marked(1, 11), Marked(2, 22)});
    EXPECT_EQ(TakeMarks(hFilter), (std::vector<std::uint32_t>{11, 22}));
}

} // namespace
