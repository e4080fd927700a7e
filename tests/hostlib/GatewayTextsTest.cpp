// The texts that configure the networks, and the addresses that are made of them.
#include "GatewayTexts.h"

#include "LibContext.h"
#include "OpenLibrary.h"
#include "hostlib/DuzGwAddr.h"

#include <cstdlib>
#include <string>

namespace {

class GatewayEnvironment : public testing::Test {
  protected:
    ~GatewayEnvironment() override
    {
        for (const char* const pszName : mSet)
            unsetenv(pszName);
    }
    void Set(const char* pszName, const char* pszValue)
    {
        setenv(pszName, pszValue, 1);
        mSet.push_back(pszName);
    }

  private:
    std::vector<const char*> mSet;
};

TEST(ExtraGateways, AreReadGroupByGroup)
{
    _DUZ_EXTRA_GW_ADDR aEntries[4];
    char szError[DUZ_GW_ADDR_ERROR_SIZE];
    std::uint32_t un32Count = 4;
    ASSERT_EQ(DUZParseExtraGwAddr("(10.0.0.1/10.1.0.1:12358), (host / app : 0x3046 ) (alone:010)", &un32Count,
                                  aEntries, szError),
              DUZ_RESULT_API_OK);
    ASSERT_EQ(un32Count, 3u);
    EXPECT_STREQ(aEntries[0].szFirst, "10.0.0.1");
    EXPECT_STREQ(aEntries[0].szSecond, "10.1.0.1");
    EXPECT_EQ(aEntries[0].un16Port, 12358);
    EXPECT_STREQ(aEntries[1].szSecond, "app");
    EXPECT_EQ(aEntries[1].un16Port, 12358);
    EXPECT_STREQ(aEntries[2].szSecond, "");
    EXPECT_EQ(aEntries[2].un16Port, 8);

    un32Count = 1;
    EXPECT_EQ(DUZParseExtraGwAddr("(a:1)(b:2)", &un32Count, aEntries, szError), DUZ_RESULT_API_OK);
    EXPECT_EQ(un32Count, 1u);
    EXPECT_EQ(DUZParseExtraGwAddr("none", &un32Count, nullptr, szError), DUZ_RESULT_OK);
    EXPECT_EQ(un32Count, 0u);
}

TEST(ExtraGateways, TellWhatIsWrong)
{
    const struct {
        const char* pszText;
        const char* pszError;
    } CASES[] = {
        {"(a:1)(", "DUZ_GW_REMOTE_ADDR: Missing an opening parenthesis \n"},
        {"(a:1)()", "DUZ_GW_REMOTE_ADDR: Missing a : between () \n"},
        {"(a:1)((", "DUZ_GW_REMOTE_ADDR: Double-opening parenthesis \n"},
        {"(a:1)(b:1", "DUZ_GW_REMOTE_ADDR: Missing a closing parenthesis \n"},
        {"(a:1)(b)", "DUZ_GW_REMOTE_ADDR: Missing a : between () , String is: 'b'\n"},
        {"(a:1)(b/c/d:1)", "DUZ_GW_REMOTE_ADDR: More than on / between () , String is: 'b/c/d:1'\n"},
        {"(a:1)(b:1:2)", "DUZ_GW_REMOTE_ADDR: More than on : between () , String is: 'b:1:2'\n"},
        {"(a:1)(0.0.0.0:1)",
         "DUZ_GW_REMOTE_ADDR: Invalid 'first IP address' (0.0.0.0), String is: '0.0.0.0:1'\n"},
        {"(a:1)(b/255.255.255.255:1)", "DUZ_GW_REMOTE_ADDR: Invalid 'second IP address' (255.255.255.255), "
                                       "String is: 'b/255.255.255.255:1'\n"},
        {"(a:1)(b:1 x)", "DUZ_GW_REMOTE_ADDR: Unexpect characters after 'Port' (x), String is: 'b:1 x'\n"},
    };
    for (const auto& test : CASES) {
        SCOPED_TRACE(test.pszText);
        char szError[DUZ_GW_ADDR_ERROR_SIZE];
        std::uint32_t un32Count = 0;
        EXPECT_EQ(DUZParseExtraGwAddr(test.pszText, &un32Count, nullptr, szError),
                  DUZ_RESULT_API_INVALID_PARAM);
        EXPECT_EQ(un32Count, 1u);
        EXPECT_STREQ(szError, test.pszError);
    }
}

TEST(Subnets, AreAListThatCanBeNegated)
{
    using List = std::vector<std::uint32_t>;
    bool fNegate = false;
    EXPECT_EQ(DuzHostParseGwSubnets(" \"! (10.0.0.0 , 127.0.0.1,10.1.0.0)", &fNegate),
              (List{0x0A000000, 0x0A010000}));
    EXPECT_TRUE(fNegate);
    EXPECT_EQ(DuzHostParseGwSubnets("(10.0.0.0 10.1.0.0)", &fNegate), List{0x0A000000});
    EXPECT_FALSE(fNegate);
    EXPECT_TRUE(DuzHostParseGwSubnets("10.0.0.0", &fNegate).empty());
    EXPECT_TRUE(DuzHostParseGwSubnets(nullptr, &fNegate).empty());
}

TEST_F(GatewayEnvironment, ServesApplicationsThatSayNothing)
{
    Set("DUZ_GW_PORT", "0x1234");
    Set("DUZ_GW_ADDRESS_0", "203.0.113.7");
    Set("DUZ_GW_REMOTE_ADDR", "(203.0.113.9:0)(203.0.113.10:99)(bad");
    {
        OpenLibrary lib;
        EXPECT_EQ(lib->Params.aun16GwPorts[0], 0x1234);
        ASSERT_EQ(lib->Params.un32NbExtraGwAddr, 2u);
        EXPECT_EQ(lib->Params.paExtraGwAddr[0].un16Port, 0x1234);
        EXPECT_EQ(lib->Params.paExtraGwAddr[1].un16Port, 99);
        EXPECT_EQ(lib.Params.paExtraGwAddr, nullptr); // the library's list would not outlive it
        EXPECT_FALSE(lib->Network.fLocalGw0Resolved);
        EXPECT_TRUE(lib->Network.fLocalGw1Resolved);
        EXPECT_STREQ(lib->Network.szLocalGw0, "");
        EXPECT_TRUE(lib.Errors.Wait("Missing a closing parenthesis"));
        EXPECT_TRUE(lib.Errors.Wait("WARNING: DUZ_GW_ADDRESS_0 is set to '203.0.113.7', which is not an "
                                    "available local IP address!)\n"));
    }
    OpenLibrary lib([](_DUZ_LIB_PARAMS& params) { params.aun16GwPorts[0] = 77; });
    EXPECT_EQ(lib->Params.aun16GwPorts[0], 77);
}

} // namespace
