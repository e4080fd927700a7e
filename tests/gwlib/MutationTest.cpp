// Whatever comes over the networks, an instance stands and serves the next peer that is sound.
#include "StreamOwner.h"
#include "TestNetwork.h"

#include <sys/ioctl.h>

#include <algorithm>
#include <chrono>
#include <random>
#include <thread>

namespace {

constexpr std::uint32_t SOUND_ID = 999999;

template <typename Record> Bytes BytesOf(const Record& in_Record)
{
    const auto* const pun8Begin = reinterpret_cast<const std::uint8_t*>(&in_Record);
    return {pun8Begin, pun8Begin + sizeof(in_Record)};
}

class Mutation : public TestNetwork, public testing::WithParamInterface<Family> {
  protected:
    bool IsAdapter() const { return GetParam() == Family::Adapters; }

    // What introduces a peer, in datagrams and on a connection.
    Bytes Record(std::uint32_t in_un32Id, std::uint16_t in_un16Port = 9) const
    {
        if (IsAdapter()) {
            _DUZ_GW_ADAPTER_RECORD record =
                AdapterRecord(("XY" + std::to_string(in_un32Id)).c_str(), GW0 | 9, 0);
            record.un32TcpPort = in_un16Port;
            return BytesOf(record);
        }
        return BytesOf(HostRecord(GW0 | 9, 0, in_un32Id));
    }
    Bytes Datagram(std::uint32_t in_un32Id) const
    {
        const _DUZ_GW_LIB_PARAMS& Params = mOwner.Lib()->Params;
        switch (in_un32Id % 8) {
        case 0:
            return BytesOf(_DUZ_GW_WHO_IS_THERE{Params.un32GwDiscoveryId});
        case 1: {
            _DUZ_GW_ARE_YOU areYou{};
            areYou.un32Id = Params.un32GwDiscoverySpecificId;
            std::ranges::copy(Params.HostGwParms.szHostName, areYou.szHostName);
            std::ranges::copy(Params.HostGwParms.szApplicationName, areYou.szApplicationName);
            return BytesOf(areYou);
        }
        case 2: {
            _DUZ_GW_POLL poll{};
            poll.un32Id = Params.un32GwPollId;
            return BytesOf(poll);
        }
        default:
            return Record(in_un32Id);
        }
    }
    // Returns when the instance has read it, lest some are lost.
    void SendDatagram(const Bytes& in_Bytes)
    {
        mFar.Send(GW0 | 1, PORT, in_Bytes.data(), in_Bytes.size());
        const int nSocket = mOwner.Lib()->UdpSockets[0].Get();
        for (int nWaiting = 1; ioctl(nSocket, FIONREAD, &nWaiting) == 0 && nWaiting > 0;)
            std::this_thread::yield();
    }

    // A connection of a peer: as a host application opens it, or as an adapter that was found takes it.
    FarEnd Connect(
        std::uint32_t in_un32Id, const std::function<void(Bytes&)>& in_Change = [](Bytes&) {})
    {
        Bytes Opening(4);
        if (IsAdapter()) {
            SendDatagram(Record(in_un32Id, mListener.Port()));
            FarEnd far = mListener.Accept();
            far.Send(Opening);
            return far;
        }
        Append(Opening, Record(in_un32Id));
        StoreBe32(Opening.data(), static_cast<std::uint32_t>(Opening.size() - 4));
        in_Change(Opening);
        FarEnd far = FarEnd::Connect(mOwner.AcceptPort());
        far.Send(Opening);
        return far;
    }

    void Mutate(Bytes& io_Bytes)
    {
        const auto below = [this](std::size_t limit) { return mRandom() % limit; };
        for (std::size_t n = below(5); n > 0; --n) {
            // Every other one near the begin, where lengths and counts are.
            const std::size_t where =
                below(n % 2 ? std::min<std::size_t>(io_Bytes.size(), 600) : io_Bytes.size());
            io_Bytes[where] = static_cast<std::uint8_t>(mRandom());
        }
        if (below(4) == 0) { // texts without an end
            const std::size_t from = below(io_Bytes.size());
            std::fill_n(&io_Bytes[from], std::min(below(500), io_Bytes.size() - from), std::uint8_t{'5'});
        }
        if (below(4) == 0)
            io_Bytes.resize(1 + below(io_Bytes.size()));
    }

    void ExpectServesSoundPeer()
    {
        SendDatagram(Record(SOUND_ID));
        FarEnd far = Connect(SOUND_ID);
        const Bytes Mark = Pattern(77, 77);
        far.Send(Batch({Mark}));
        ASSERT_TRUE(
            mOwner.Wait([&] { return std::ranges::find(mOwner.Received, Mark) != mOwner.Received.end(); }));
        DUZ_GW_PEER_HANDLE hPeer = 0;
        {
            const DuzGwGuard guard(mOwner.Lib());
            const auto& Peers = mOwner.Lib()->Peers;
            const auto found = std::ranges::find_if(Peers, [this](const auto& pPeer) {
                return pPeer->strName == (IsAdapter() ? "XY" : "host9.app") + std::to_string(SOUND_ID);
            });
            ASSERT_NE(found, Peers.end());
            hPeer = (*found)->hPeer;
        }
        ASSERT_EQ(mOwner.Send(hPeer, {Mark}), DUZ_RESULT_OK);
        if (!IsAdapter()) {
            EXPECT_EQ(far.ReceiveBatch(), std::vector<Bytes>{Mark});
            return;
        }
        Bytes Answer = far.Receive(Mark.size());
        while (LoadBe32(Answer.data()) == 0) { // polls come first
            Append(Answer, far.Receive(sizeof(DuzGwAdapterPoll)));
            Answer.erase(Answer.begin(), Answer.begin() + sizeof(DuzGwAdapterPoll));
        }
        EXPECT_EQ(Answer, Mark);
    }

    std::mt19937 mRandom{20261225};
    // Its own parameters leave datagrams out.
    StreamOwner mOwner{GetParam(), 1, [](_DUZ_GW_LIB_PARAMS& io_Params) {
                           const _DUZ_GW_CALLBACKS Callbacks = io_Params.Callbacks;
                           io_Params = io_Params.fDetectAdapters ? AdapterParams() : HostParams();
                           io_Params.Callbacks = Callbacks;
                       }};
    FarSocket mFar{GW0 | 9, 0};
    Listener mListener{"10.90.0.9"};
};

TEST_P(Mutation, OfDatagrams)
{
    for (std::uint32_t i = 0; i < 3000; ++i) {
        Bytes Each = Datagram(i);
        Mutate(Each);
        SendDatagram(Each);
    }
    ExpectServesSoundPeer();
}

TEST_P(Mutation, OfConnections)
{
    // Only so many adapters are known at a time, and one that was lost is not connected to again at once.
    const std::uint32_t un32NbPeers = IsAdapter() ? 40 : 100;
    for (std::uint32_t i = 0; i < un32NbPeers; ++i) {
        FarEnd far = Connect(100000 + (IsAdapter() ? i : i % 3), [&](Bytes& io_Opening) {
            if (i % 2 == 0)
                Mutate(io_Opening);
        });
        Bytes Stream;
        for (int n = 0; n < 5; ++n) {
            Append(Stream, Batch({Pattern(mRandom() % 300 + 1, i), Pattern(mRandom() % 20000 + 1, i)}));
            Append(Stream, Bytes(64, 0));
        }
        Mutate(Stream);
        far.Send(Stream);
    }
    ExpectServesSoundPeer();
}

INSTANTIATE_TEST_SUITE_P(Families, Mutation, testing::Values(Family::Adapters, Family::Hosts),
                         [](const auto& family) {
                             return family.param == Family::Adapters ? "Adapters" : "Hosts";
                         });

} // namespace
