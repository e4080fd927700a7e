#include "hostlib/DuzErrorText.h"

#include <gtest/gtest.h>

#include <string>

namespace {

TEST(ErrorText, Describes)
{
    const struct {
        DUZ_RESULT result;
        const char* pszText;
    } CASES[] = {
        {0x82010003, "DUZ_RESULT_TIMEOUT : Delay expired"},
        {0x02000000, "DUZ_RESULT_OK : Success"},
        {0x82000022, "DUZ_RESULT_OPERATION_INCOMPLETE : Operation incomplete "},
        {0x82000200, "DUZ_RESULT_API_FAILED_DISCOVERY_PROCESS : Failed to discover the DUZ gateway"},
        {0x82010203, "DUZ_RESULT_API_INCOMPLETE : List retrieved is incomplete because array is too small"},
        {0x82010219, "Unkown error code"},
        {0x8201001B, "Unkown error code"},
        {0x8201021D, "Unkown error code"},
        {0x84170001, "Error class not supported by this function"},
    };
    for (const auto& test : CASES) {
        const char* pszText = nullptr;
        EXPECT_EQ(DUZGetErrorDescription(test.result, &pszText), DUZ_RESULT_API_OK);
        EXPECT_STREQ(pszText, test.pszText);
    }
    EXPECT_EQ(DUZGetErrorDescription(0, nullptr), DUZ_RESULT_API_NULL_PARAM);
}

TEST(ErrorText, Names)
{
    const struct {
        DUZ_RESULT result;
        const char* pszName;
    } CASES[] = {
        {0x82000012, "DUZ_RESULT_NOT_ENOUGH_MEMORY"},
        {0x82010003, "DUZ_RESULT_API_TIMEOUT"},
        {0x82010210, "DUZ_RESULT_API_FILTER_AWAKENED"},
        {0x42010203, "DUZ_RESULT_API_INCOMPLETE"},
        {0x82010203, "DUZ_API.0x82010203"},
        {0x82010219, "DUZ_API.0x82010219"},
        {0x8200001B, "DUZ_COMMON.0x8200001B"},
        {0x02000001, "DUZ_COMMON.FAIL"},
        {0x820D0003, "DUZ_GW.TIMEOUT"},
        {0x820DABCD, "DUZ_GW.0x820DABCD"},
        {0x04000000, "KPB_CONTROLLER_CTBUS.OK"},
        {0x8FFF0001, ".FAIL"},
        {0x8FFFABCD, "0x8FFFABCD"},
        {0x84170003, "KPB_RESULT_BOOTMGR_TIMEOUT: Timeout"},
        {0x04170000, "KPB_RESULT_BOOTMGR_OK: Success"},
        {0x04170003, "UnkErrorCode"},
        {0x84170208, "UnkErrorCode"},
        {0x84160022, "KPB_RESULT_VPMGR_OPERATION_INCOMPLETE: OpIncomplete"},
        {0x04160249, "KPB_RESULT_VPMGR_NVPARAMS_EFFECTIVE_AFTER_REBOOT: "},
        {0x84200001, "KPB_RESULT_SS7MGR_FAIL: Fail"},
        {0x84206201, "KPB_RESULT_SS7_TCAP_MANDATORY_COMPONENT_MISSING: "},
        {0x84360200, "KPB_RESULT_BERTMGR_FEATURE_NOT_AVAILABLE: FeatureNotAvailable"},
    };
    for (const auto& test : CASES) {
        char buffer[127];
        EXPECT_EQ(DUZGetErrorString(test.result, sizeof(buffer), buffer), DUZ_RESULT_API_OK);
        EXPECT_STREQ(buffer, test.pszName);
    }
}

TEST(ErrorText, CutsNamesToTheBuffer)
{
    for (const DUZ_RESULT result : {0x82010003u, 0x84170003u, 0x820D0003u, 0x8FFFABCDu}) {
        std::string full(127, '\0');
        DUZGetErrorString(result, 127, full.data());
        for (const std::uint32_t un32Size : {1u, 5u}) {
            char buffer[6] = "#####";
            EXPECT_EQ(DUZGetErrorString(result, un32Size, buffer), DUZ_RESULT_API_OK);
            EXPECT_EQ(buffer, full.substr(0, un32Size - 1));
        }
    }
    char cUntouched = '#';
    EXPECT_EQ(DUZGetErrorString(0, 0, &cUntouched), DUZ_RESULT_API_INVALID_PARAM);
    EXPECT_EQ(DUZGetErrorString(0, 127, nullptr), DUZ_RESULT_API_NULL_PARAM);
    EXPECT_EQ(cUntouched, '#');
}

} // namespace
