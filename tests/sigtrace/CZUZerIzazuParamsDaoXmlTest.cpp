#include "CZUZerIzazuParamsDaoXml.h"

#include "../classes/cfg/TempDir.h"
#include "../classes/common/LogCapture.h"
#include "classes/cfg/CKPCAFCfgFileXml.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>

namespace {

std::string Describe(const CZUZerIzazuEntityParams& e)
{
    char aText[1024];
    std::snprintf(aText, sizeof(aText), "%u %s/%s %s cap=%u ext=%u %u:%08X-%02X %s %s:%u/%u\n", e.mun32Type,
                  e.mstrAdapterName.c_str(), e.mstrGroupName.c_str(), e.mstrEntityName.c_str(), e.mfCapFile,
                  e.mfExtended, e.mun32Trunk, e.mun32TimeslotMask, e.mun8TimeslotBitMask,
                  e.mstrEthPort.c_str(), e.mstrIpMask.c_str(), e.mun32Port, e.mun32Transport);
    return aText;
}

// Files are checked against the document type that the tool brings along.
class CZUZerIzazuParamsDaoXmlTest : public testing::Test {
  protected:
    // The text stands from line 2 on.
    std::string Read(const std::string& signaling, const std::string& docType = "")
    {
        return ReadDocument(docType + "<zuzerizazu><signaling>\n" + signaling + "</signaling></zuzerizazu>");
    }
    std::string ReadDocument(const std::string& document)
    {
        mpFile->SetDbName(mDir.Write("my.xml", document).c_str());
        EXPECT_EQ(mpFile->Open(CKPCAF_CFG_MODE_READ), DUZ_RESULT_OK);
        CZUZerIzazuParams params;
        mResult = mReader.GetParams(params);
        std::string text;
        for (const CZUZerIzazuEntityParams& entity : params.mEntities)
            text += Describe(entity);
        return text;
    }

    TempDir mDir;
    LogCapture mLog;
    CKPCAFPtr<IKPCAFCfgFile> mpFile{new CKPCAFCfgFileXml("", 1)};
    CZUZerIzazuParamsDaoXml mReader{mpFile, "zuzerizazu"};
    DUZ_RESULT mResult = 0;
};

} // namespace

TEST_F(CZUZerIzazuParamsDaoXmlTest, ReadsEverySection)
{
    EXPECT_EQ(
        Read("<h248 capfile='no'/>"
             "<sip adapter='b' transport='Tcp' port='any' grpname='g'/>"
             "<ip adapter='board_1' ethport='ETH0' transport='UDP' ipmask='10.0.0.0' port='5060' "
             "capfile='no'/>"
             "<lapd adapter='b'><trunk idx='9' timeslot='0' mask='0x1FE'/></lapd>"
             "<casr2 adapter='b' extended='1'><trunk idx='1'/><trunk idx='2'/></casr2>"
             "<isdn adapter='b' capfile='1'><trunk idx='3' timeslot='31'/></isdn>"
             "<ss7 adapter='none'/>"
             "<ss7 adapter='board_1'><trunk idx='1' timeslot='16' mask='255'/>"
             "<trunk idx='2' timeslot='16' mask='0xFE'/></ss7>"
             "<sysmgr name='link' capfile='0'/><sysmgr grpname='g'/>"),
        "1 /LINK LINK cap=0 ext=0 0:00000000-FF  :0/0\n"
        "1 /g  cap=1 ext=0 0:00000000-FF  :0/0\n"
        "2 BOARD_1/BOARD_1_ss7_trk_01_00010000_ff ss7_trk_01_00010000_ff cap=1 ext=0 1:00010000-FF  :0/0\n"
        "2 BOARD_1/BOARD_1_ss7_trk_01_00010000_ff ss7_trk_02_00010000_fe cap=1 ext=0 2:00010000-FE  :0/0\n"
        "3 B/B_isdn_trk_03_80000000_ff isdn_trk_03_80000000_ff cap=0 ext=0 3:80000000-FF  :0/0\n"
        "5 B/B_casr2_trk_01 casr2_trk_01 cap=0 ext=1 1:00000000-FF  :0/0\n"
        "5 B/B_casr2_trk_01 casr2_trk_02 cap=0 ext=1 2:00000000-FF  :0/0\n"
        "7 B/B_lapd_trk_09_00000001_fe lapd_trk_09_00000001_fe cap=1 ext=0 9:00000001-FE  :0/0\n"
        "4 BOARD_1/BOARD_1_sip_eth0_10.0.0.0_5060 sip_eth0_10.0.0.0_5060 cap=0 ext=0 0:00000000-FF "
        "eth0 10.0.0.0:5060/1\n"
        "4 B/g sip_any_255.255.255.255_0 cap=1 ext=0 0:00000000-FF any 255.255.255.255:0/2\n"
        "6 /  cap=0 ext=0 0:00000000-FF  :0/0\n");
    EXPECT_EQ(mResult, DUZ_RESULT_OK);
    EXPECT_TRUE(mReader.IsComplete());
    EXPECT_EQ(mLog.Text(), "");
}

TEST_F(CZUZerIzazuParamsDaoXmlTest, ErrorsNameTheLineAndLeaveTheRest)
{
    // The entities are given by their types.
    const struct {
        const char* pszText;
        const char* pszError;
        DUZ_RESULT Result;
        const char* pszTypes;
    } CASES[] = {
        {"<sysmgr/>\n<ss7 adapter='a'><trunk idx='1' timeslot='1'/></ss7>\n<ss7/>\n<lapd/><ip adapter='a'/>",
         "ss7 'adapter' value missing (%s:4)", DUZ_RESULT_FAIL, "12"},
        {"\n<casr2 adapter=''/>", "casr2 'adapter' value missing (%s:3)", DUZ_RESULT_FAIL, ""},
        {"<isdn adapter='a'>\n<trunk timeslot='1'/></isdn><h248/>",
         "problem with a isdn:trunk 'idx' value (%s:3)", DUZ_RESULT_NOT_FOUND, ""},
        {"<lapd adapter='a'>\n<trunk idx='1'/></lapd>", "problem with a lapd:trunk 'timeslot' value (%s:3)",
         DUZ_RESULT_NOT_FOUND, ""},
        // No such link: only the one is left out.
        {"<ss7 adapter='a'><trunk idx='1' timeslot='32'/>\n<trunk idx='1' timeslot='64'/>"
         "<trunk idx='1' timeslot='1'/></ss7><h248/>",
         "ss7:trunk 'timeslot' value invalid (%s:3)", DUZ_RESULT_OK, "26"},
        // Only the rest of the section is left out.
        {"<ip adapter='a'/>\n<ip adapter='a' ethport='eth2'/><ip adapter='b'/><sip adapter='c'/><h248/>",
         "sip 'ethport' value invalid (%s:3)", DUZ_RESULT_OK, "446"},
        {"<ip adapter='a' ipmask='255.255.255.255/0'/>", "problem with a sip 'ipmask' value (%s:2)",
         DUZ_RESULT_OK, ""},
        {"<sip/>", "sip 'adapter' value missing (%s:2)", DUZ_RESULT_OK, ""},
    };
    for (const auto& test : CASES) {
        const std::string text = Read(test.pszText);
        std::string types;
        for (std::size_t at = 0; at < text.size(); at = text.find('\n', at) + 1)
            types += text[at];
        EXPECT_EQ(types, test.pszTypes) << test.pszText;
        EXPECT_EQ(mResult, test.Result) << test.pszText;
        EXPECT_FALSE(mReader.IsComplete());
        std::string error = test.pszError;
        error.replace(error.find("%s"), 2, mpFile->GetDbName());
        EXPECT_TRUE(mLog.Contains(("Invalid xml file : " + error).c_str())) << mLog.Text();
        mLog.Text();
    }
}

TEST_F(CZUZerIzazuParamsDaoXmlTest, WhatIsAbsentMeansNothingToTrace)
{
    for (const char* const pszDocument :
         {"<zuzerizazu/>", "<zuzerizazu><signaling/></zuzerizazu>",
          "<zuzerizazu><signaling/><signaling><h248/></signaling></zuzerizazu>",
          "<zuzerizazu><signaling><h248/><h248/></signaling><params/></zuzerizazu>"}) {
        EXPECT_EQ(ReadDocument(pszDocument), "");
        EXPECT_EQ(mResult, DUZ_RESULT_OK);
        EXPECT_TRUE(mReader.IsComplete());
    }
    EXPECT_EQ(mLog.Text(), "");

    mpFile->Close();
    EXPECT_EQ(mReader.Init(), DUZ_RESULT_INVALID_STATE);
    CZUZerIzazuParams params;
    EXPECT_EQ(mReader.GetParams(params), DUZ_RESULT_INVALID_STATE);
    EXPECT_FALSE(mReader.IsComplete());
    EXPECT_EQ(CZUZerIzazuParamsDaoXml({}, "zuzerizazu").Init(), DUZ_RESULT_INVALID_STATE);
}

// Files written for their own document type load like all others.
TEST_F(CZUZerIzazuParamsDaoXmlTest, ADocumentTypeInTheFileTakesNoDefaultsAway)
{
    EXPECT_EQ(Read("<ss7 adapter='a'><trunk idx='1' timeslot='&slot;'/></ss7>",
                   "<!DOCTYPE zuzerizazu [<!ELEMENT zuzerizazu (signaling)><!ELEMENT signaling (ss7)>"
                   "<!ELEMENT ss7 (trunk*)><!ELEMENT trunk EMPTY><!ENTITY slot '2'>"
                   "<!ATTLIST ss7 adapter CDATA #REQUIRED capfile CDATA #IMPLIED grpname CDATA 'own'>"
                   "<!ATTLIST trunk idx CDATA #REQUIRED timeslot CDATA #REQUIRED mask CDATA #IMPLIED>]>"),
              "2 A/own ss7_trk_01_00000004_ff cap=1 ext=0 1:00000004-FF  :0/0\n");
    EXPECT_EQ(mLog.Text(), "");
}
