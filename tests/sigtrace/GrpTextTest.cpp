// Groups that write text.
#include "GrpFixture.h"

#include <cstring>
#include <sstream>

namespace {

class GrpText : public GrpFixture {
  protected:
    // The file of a group of one entity, without its header and end.
    template <typename WRITE>
    std::string Text(_ZUZERIZAZU_ENTITY_TYPE type, WRITE Write, const char* pszEntityName = "link")
    {
        std::filesystem::remove("G_000.log");
        {
            CZUZerIzazuGrp group;
            SetUpGroup(group, type, false);
            group.mEntities.front()->mstrEntityName = pszEntityName;
            Write(group, *group.mEntities.front());
        }
        const std::string text = Content("G_000.log");
        const std::string end = "\n\n[END]\n";
        const std::size_t start = text.find("\n\n\n\n");
        EXPECT_NE(start, std::string::npos);
        EXPECT_TRUE(text.ends_with(end));
        mHeader = text.substr(0, start + 4);
        return text.substr(start + 4, text.size() - end.size() - start - 4);
    }
    // Times differ; their shape doesn't.
    static std::string Shape(std::string text)
    {
        for (char& c : text) {
            if (c >= '0' && c <= '9')
                c = '9';
            else if (c == '+')
                c = '-';
        }
        return text;
    }
    static std::string WithoutTimes(const std::string& text)
    {
        constexpr std::size_t TIME_SIZE = 17;
        std::string result;
        std::istringstream lines(text);
        for (std::string line; std::getline(lines, line);) {
            EXPECT_EQ(Shape(line.substr(0, TIME_SIZE)), "99:99:99.999-9999");
            result += "@" + line.substr(std::min(line.size(), TIME_SIZE)) + "\n";
        }
        return result;
    }

    std::string mHeader;
};

TEST_F(GrpText, BeginsWithItsNameAndEntities)
{
    const auto Nothing = [](auto& group, auto& entity) { group.WriteH248PacketData(entity, 1, {}); };
    Text(ZUZERIZAZU_ENTITY_TYPE_SIP, Nothing);
    EXPECT_EQ(Shape(mHeader), "// Creation date: 9999-99-99 99:99:99-9999\n"
                              "// Group name: G, type: SIP\n//               board:link\n\n\n\n");
    Text(ZUZERIZAZU_ENTITY_TYPE_H248, Nothing);
    EXPECT_NE(mHeader.find("type: H248\n//               link\n"), std::string::npos) << mHeader;
}

TEST_F(GrpText, Packets)
{
    const std::string text = Text(
        ZUZERIZAZU_ENTITY_TYPE_ISDN,
        [](auto& group, auto& entity) {
            group.WriteIsdnPacketData(entity, 1, 0, Bytes(std::string(33, '\xAB')));
            group.WriteIsdnPacketData(entity, 0, 0, {});
        },
        "isdn_trk_00_0000FFFE_ff");
    const std::string group = "ABABABABABABABAB ";
    EXPECT_EQ(Shape(text.substr(0, 33)), "9999-99-99_99:99:99.999-9999  // ");
    EXPECT_NE(text.find("  //                  isdn_trk_00_0000FFFE_ff ----->  length=33\n" + group + group +
                        group + group + "\nAB\n\n"),
              std::string::npos)
        << text;
    EXPECT_TRUE(text.ends_with("isdn_trk_00_0000FFFE_ff <-----  length=0\n\n\n")) << text;
}

TEST_F(GrpText, IpTraffic)
{
    _KPB_TUCL_NOTIF_TRACE notif{};
    std::strcpy(notif.szInterface, "gw0");
    std::strcpy(notif.szRemoteAddress, "10.0.0.2");
    std::memcpy(notif.szLocalAddress, "123.123.123.1234", 16); // no NUL
    notif.un32Direction = 1;
    notif.un32Protocol = 1;
    notif.un32LocalPort = 5060;
    notif.un32RemotePort = 5070;
    notif.un32CaptureTimeMs = 12;
    const std::string text = Text(ZUZERIZAZU_ENTITY_TYPE_SIP, [&](auto& group, auto& entity) {
        group.WriteTuclPacketData(entity, notif, Bytes("BYE a\r\n\r\n\x01\xFF~\n"));
        notif.un32Protocol = 2;
        group.WriteTuclPacketData(entity, notif, Bytes("\x01\xFF"));
    });
    const std::string interface =
        "    If:gw0   Lcl:123.123.123.1234:5060  Rem:10.0.0.2:5070  Captured time: 12 ms\n";
    EXPECT_NE(text.find(" <-----  length=13\n" + interface + "BYE a\n01FF~\n\n\n"), std::string::npos)
        << text;
    EXPECT_TRUE(text.ends_with(interface + "01FF\n\n")) << text;
}

TEST_F(GrpText, H248)
{
    const std::string text = Text(ZUZERIZAZU_ENTITY_TYPE_H248, [&](auto& group, auto& entity) {
        group.WriteH248PacketData(entity, 1, Bytes("a\r\n"));
        group.WriteH248PacketData(entity, 2, Bytes("b"));
        EXPECT_EQ(group.mun32TxPackets, 1u);
        EXPECT_EQ(entity.mun32RxPackets, 1u);
    });
    EXPECT_NE(text.find("----->  length=3\nMG -> MGC a\n\n"), std::string::npos) << text;
    EXPECT_TRUE(text.ends_with("<-----  length=1\nMGC -> MG b\n\n")) << text;
}

TEST_F(GrpText, CasR2Events)
{
    _KPB_SIGTRACE_NOTIF_CASR2_CAS_BITS bits{};
    bits.un32Timeslot = 5;
    bits.un32TimeStamp = 812;
    bits.un32Direction = 1;
    std::memcpy(bits.aun8Previous, "\1\0\0\1", 4);
    std::memcpy(bits.aun8New, "\1\1\0\1", 4);
    bits.un32FirstTime = 100;
    bits.un32SecondTime = 120;
    bits.un32Count = 1;

    _KPB_SIGTRACE_NOTIF_CASR2_TONE tone{};
    tone.un32Timeslot = 31;
    tone.un32Direction = 2;
    tone.Digit.un32Level = static_cast<std::uint32_t>(-17);
    tone.un32Value = static_cast<std::uint32_t>(-1);

    _KPB_SIGTRACE_NOTIF_EXTENDED_STATE state{};
    state.un32CallState = 8;
    state.un32InternalCallState = 23;

    const std::string text = WithoutTimes(Text(
        ZUZERIZAZU_ENTITY_TYPE_CASR2,
        [&](CZUZerIzazuGrp& group, CZUZerIzazuEntityParams& entity) {
            group.WriteCasr2CasBitsData(entity, bits);
            bits.un32SecondTime = 99;
            bits.un32Direction = 0;
            group.WriteCasr2CasBitsData(entity, bits);
            for (const std::uint32_t un32Code : {39, 42, 55, 59, 74, 75, 200}) {
                tone.Digit.un32Code = un32Code;
                group.WriteCasr2ToneData(entity, tone);
            }
            group.WriteCasr2ExtendedStateData(entity, state);
            state.un32CallState = 12;
            state.un32InternalCallState = 0xFFFFFFFF;
            group.WriteCasr2ExtendedStateData(entity, state);
            EXPECT_EQ(group.mun32RxPackets, 1u);
            EXPECT_EQ(group.mun32TxPackets, 7u);
            EXPECT_EQ(entity.mun32OtherPackets, 3u);
        },
        "casr2_trk_01"));
    const std::string toneStart = "@ casr2_trk_01  TS=31  OUT T=         0, ";
    EXPECT_EQ(text, "@ casr2_trk_01  TS= 5  IN  T=       812, 1001->1101, DBT=        20, DBC=1\n"
                    "@ casr2_trk_01  TS= 5  --- T=       812, 1001->1101, DBT=4294967295, DBC=1\n" +
                        toneStart + "Unknown    ( 39) lvl=-17, V=-1\n" + toneStart +
                        "MFR2_FWD4  ( 42) lvl=-17, V=-1\n" + toneStart + "Unknown    ( 55) lvl=-17, V=-1\n" +
                        toneStart + "Unknown    ( 59) lvl=-17, V=-1\n" + toneStart +
                        "MFR2_BCK15 ( 74) lvl=-17, V=-1\n" + toneStart + "Unknown    ( 75) lvl=-17, V=-1\n" +
                        toneStart + "CUSTOM     (200) lvl=-17, , Custom=  0   0   0   0,  V=-1\n" +
                        "@ casr2_trk_01  TS= 0  --- T=         0, CS= 8 (BWD_SIGNALING_GROUP_B), "
                        "IS=23 (              FWD_METERING)\n"
                        "@ casr2_trk_01  TS= 0  --- T=         0, CS=12 (              Unknown), "
                        "IS=4294967295 (                   Unknown)\n");
}

} // namespace
