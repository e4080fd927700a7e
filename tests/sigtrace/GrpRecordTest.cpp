// What each kind of packet looks like in a capture, byte by byte.
#include "GrpFixture.h"

#include "IpHeaders.h"
#include "utillib/DuzText.h"

#include <cstring>

namespace {

class GrpRecord : public GrpFixture {
  protected:
    // The only record of a new group.
    template <typename WRITE>
    CapRecord Record(_ZUZERIZAZU_ENTITY_TYPE type, std::uint32_t un32LinkType, WRITE Write, bool fOld = false)
    {
        std::filesystem::remove("G_000.cap");
        {
            CZUZerIzazuGrp group;
            SetUpGroup(group, type, true);
            group.mfOldIsdn = fOld;
            EXPECT_EQ(Write(group, *group.mEntities.front()), DUZ_RESULT_OK);
        }
        const std::vector<CapRecord> records = ReadCapture(Content("G_000.cap"), un32LinkType);
        EXPECT_EQ(records.size(), 1u);
        return records.empty() ? CapRecord{} : records[0];
    }
    static std::string Hex(const std::string& data)
    {
        std::string hex(2 * data.size() + 1, '\0');
        ByteArrayToHexString(Bytes(data).data(), static_cast<std::uint32_t>(data.size()), hex.data());
        hex.pop_back();
        for (char& c : hex)
            c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
        return hex;
    }
};

TEST_F(GrpRecord, Ss7HasItsPseudoHeaderAndIsCut)
{
    const std::string frame(400, '\x55');
    const CapRecord record = Record(ZUZERIZAZU_ENTITY_TYPE_SS7, 139, [&](auto& group, auto& entity) {
        return group.WriteSs7PacketData(entity, 0x102, 7, 1, 1, 1, Bytes(frame));
    });
    EXPECT_EQ(record.un32Original, 404u);
    EXPECT_EQ(record.mData, std::string("\1\1\1\2", 4) + frame.substr(0, 300));
}

TEST_F(GrpRecord, IsdnInIuaForm)
{
    const auto Write = [&](std::uint32_t un32Direction, const char* pszInfo, const char* pszAddress,
                           const std::string& frame) {
        return Record(ZUZERIZAZU_ENTITY_TYPE_ISDN, 1, [&](auto& group, auto& entity) {
            entity.mun32Trunk = 0x10005;
            entity.mstrEthPort = pszInfo;
            entity.mstrIpMask = pszAddress;
            return group.WriteIsdnPacketData(entity, un32Direction, 1, Bytes(frame));
        });
    };
    const std::string ethernet = "0000000000000000000000000800";
    const std::string sctp = "000000000000000000000000";

    // Sent, from the board's address; the name is padded, so that the data begins aligned.
    CapRecord record = Write(1, "trunk", "10.0.0.1", "\x02\x01\x04\x06\x08\x02");
    EXPECT_EQ(record.un32Original, 104u);
    EXPECT_EQ(Hex(record.mData), ethernet + "4500005A000000004084" + "70200A00000100000000" + sctp +
                                     "0003003A00000000000500000000000"
                                     "1"
                                     "010005010000002A"
                                     "0001000800010005"
                                     "0005000802010406"
                                     "000400097472756E6B000000"
                                     "000E00060802");

    // Received; too short for data, and even for its own header.
    record = Write(0, "", "10.0.0.1", "\x02\x01\x73");
    EXPECT_EQ(record.un32Original, 90u);
    EXPECT_EQ(Hex(record.mData), ethernet + "4500004C000000004084" + "702E000000000A000001" + sctp +
                                     "0003002C000000000005000000000001"
                                     "010005020000001C"
                                     "0001000800010005"
                                     "0005000802017300"
                                     "00040004");

    // A link of no known board, and a frame that is cut.
    record = Write(1, "", "", std::string(320, 'x'));
    EXPECT_EQ(record.un32Original, 410u);
    EXPECT_EQ(record.mData.size(), 390u);
    EXPECT_EQ(Hex(record.mData.substr(26, 8)), "0000000000000000");

    // A name of any length fits.
    record = Write(1, std::string(10000, 'n').c_str(), "", std::string(320, 'x'));
    EXPECT_EQ(record.mData.size(), 390u + 4096u);
}

TEST_F(GrpRecord, IsdnInOldForm)
{
    const auto Write = [&](std::uint32_t un32Direction) {
        return Record(
            ZUZERIZAZU_ENTITY_TYPE_LAPD, 177,
            [&](auto& group, auto& entity) {
                return group.WriteIsdnPacketData(entity, un32Direction, 0x101, Bytes("\x02\x01\x7F"));
            },
            true);
    };
    EXPECT_EQ(Hex(Write(1).mData), "0004000000030100000000000000003002017F");
    EXPECT_EQ(Hex(Write(0).mData), "0000000000030100000000000000003002017F");
}

TEST_F(GrpRecord, IpTraffic)
{
    _KPB_TUCL_NOTIF_TRACE notif{};
    std::strcpy(notif.szRemoteAddress, "10.0.0.2");
    std::memcpy(notif.szLocalAddress, "255.255.255.2540", 16); // no NUL, and no address
    notif.un32LocalPort = 5060;
    notif.un32RemotePort = 5070;
    const auto Write = [&](std::uint32_t un32Direction, std::uint32_t un32Transport,
                           std::uint32_t un32Protocol, const std::string& packet) {
        notif.un32Direction = un32Direction;
        notif.un32Transport = un32Transport;
        notif.un32Protocol = un32Protocol;
        return Record(ZUZERIZAZU_ENTITY_TYPE_SIP, 1, [&](auto& group, auto& entity) {
            return group.WriteTuclPacketData(entity, notif, Bytes(packet));
        });
    };
    const std::string ethernet = "0202020202020101010101010800";
    EXPECT_EQ(Hex(Write(1, 1, 1, "BYE").mData),
              ethernet + "4500001F00000000401170CD0A000002FFFFFFFF13CE13C4000B0000425945");
    std::strcpy(notif.szLocalAddress, "10.0.0.1");
    EXPECT_EQ(Hex(Write(2, 2, 2, "BYE").mData),
              ethernet + "4500001F00000000401166CC0A0000010A00000213C413CE000B0000425945");
    // Brings its own transport header.
    EXPECT_EQ(Hex(Write(2, 3, 2, "BYE").mData), ethernet + "4500001700000000408466610A0000010A000002425945");
    EXPECT_EQ(Hex(Write(2, 3, 1, "").mData), ethernet + "4500001400000000401166D70A0000010A000002");

    const CapRecord record = Write(2, 1, 1, std::string(6000, 'x'));
    EXPECT_EQ(record.un32Original, 6042u);
    EXPECT_EQ(record.mData.size(), 5042u);
}

TEST_F(GrpRecord, H248BetweenGatewayAndController)
{
    const auto Write = [&](std::uint32_t un32Direction) {
        return Hex(Record(ZUZERIZAZU_ENTITY_TYPE_H248, 1, [&](auto& group, auto& entity) {
                       return group.WriteH248PacketData(entity, un32Direction, Bytes("!"));
                   }).mData);
    };
    EXPECT_EQ(Write(1), "02020202020201010101010108004500001D000000004011F97CC0A80001C0A80002"
                        "0B800B810009000021");
    EXPECT_EQ(Write(2), "01010101010102020202020208004500001D000000004011F97CC0A80002C0A80001"
                        "0B810B800009000021");
}

} // namespace
