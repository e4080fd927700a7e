#include "LibContext.h"
#include "OpenLibrary.h"

#include <cstring>

namespace {

_DUZ_LIB_PARAMS Minimal()
{
    _DUZ_LIB_PARAMS params{};
    params.un32TransportType = DUZ_TRANSPORT_TYPE_GATEWAY;
    return params;
}

TEST(ValidateLibParams, CompletesARecordOfZeros)
{
    _DUZ_LIB_PARAMS params = Minimal();
    ASSERT_EQ(DUZValidateLibParams(nullptr, &params), DUZ_RESULT_API_OK);
    EXPECT_EQ(params.un32SendFifoSize, 32768u);
    EXPECT_EQ(params.un32ReceiveFifoSize, 32768u);
    EXPECT_EQ(params.un32RemoteFilterEchoValue, 1u);
    EXPECT_EQ(params.un32TraceMode, 1u);
    const _DUZ_NETWORK_REDUNDANCY_PARAMETERS& redundancy = params.NetworkRedundancy;
    EXPECT_EQ(redundancy.fConfigured, 0u);
    EXPECT_EQ(redundancy.un32PollDelayMs, 2000u);
    EXPECT_EQ(redundancy.un32NetworkDownDelayMs, 4500u);
    EXPECT_EQ(redundancy.un32AdapterDownDelayMs, 10000u);
    EXPECT_TRUE(redundancy.fGw0Enabled && redundancy.fGw1Enabled);
}

struct ValidationCase {
    void (*pFctChange)(_DUZ_LIB_PARAMS& params);
    DUZ_RESULT result;
    const char* pszText; // part of what is written
};

void SetDelays(_DUZ_LIB_PARAMS& params, std::uint32_t un32Poll, std::uint32_t un32NetworkDown,
               std::uint32_t un32AdapterDown)
{
    params.NetworkRedundancy = {1, un32Poll, un32NetworkDown, un32AdapterDown, 1, 1, 0, 0};
}

constexpr const char* POLL_PERIOD = "Delay(s) is/are smaller than polling period";
constexpr ValidationCase VALIDATION_CASES[] = {
    {[](auto& p) { p.un32TransportType = 2; }, 0x8201020D, "DUZ_RESULT_API_INVALID_TRANSPORT_TYPE"},
    {[](auto& p) { p.un32NbExtraGwAddr = 257; }, 0x82010006, "un32NbExtraGwAddr is too big"},
    {[](auto& p) { p.un32RxThreadPriority = 2; }, 0x82010216, "DUZ_RESULT_API_INVALID_RX_THREAD_PRIO"},
    {[](auto& p) { p.un32SendFifoSize = 1; }, 0x82010217, "DUZ_RESULT_API_INVALID_SEND_FIFO_SIZE"},
    {[](auto& p) { p.un32SendFifoSize = 65535; }, DUZ_RESULT_API_OK, ""},
    {[](auto& p) { p.un32SendFifoSize = 65536; }, 0x82010217, "DUZ_RESULT_API_INVALID_SEND_FIFO_SIZE"},
    {[](auto& p) { p.un32ReceiveFifoSize = 512000; }, DUZ_RESULT_API_OK, ""},
    {[](auto& p) { p.un32ReceiveFifoSize = 512001; }, 0x8201021A, "DUZ_RESULT_API_INVALID_RECV_FIFO_SIZE"},
    {[](auto& p) { p.un32NbPreAllocBufferPools = 9; }, 0x8201021C, "INVALID_NB_PREALLOC_BUF_POOLS"},
    {[](auto& p) { p.HostType = 5; }, 0x8201000A, "DUZ_ADAPTER_TYPE_HOST should be used"},
    {[](auto& p) { SetDelays(p, 50, 0, 0); }, DUZ_RESULT_API_OK, "too small (50ms). Will use 100ms"},
    {[](auto& p) { SetDelays(p, 6000, 5000, 14000); }, DUZ_RESULT_API_OK,
     "too big (6000ms). Will use 5000ms"},
    {[](auto& p) { SetDelays(p, 2000, 1999, 10000); }, 0x8201000A, POLL_PERIOD},
    {[](auto& p) { SetDelays(p, 2000, 3000, 1999); }, 0x8201000A, POLL_PERIOD},
    {[](auto& p) { SetDelays(p, 100, 499, 10000); }, 0x8201000A, "un32NetworkDownDelayMs too small"},
    {[](auto& p) { SetDelays(p, 2000, 5000, 10000); }, 0x8201000A, "must be more than 2 times"},
    {[](auto& p) { SetDelays(p, 2000, 0x80000000, 10000); }, 0x8201000A, "must be more than 2 times"},
    {[](auto& p) { SetDelays(p, 2000, 7000, 15000); }, DUZ_RESULT_API_OK, ""},
    {[](auto& p) { SetDelays(p, 2000, 7000, 15001); }, 0x8201000A, "must be smaller or equal to"},
    {[](auto& p) { SetDelays(p, 0, 0, 0); }, DUZ_RESULT_API_OK, ""},
    {[](auto& p) {
         SetDelays(p, 2000, 4500, 10000);
         p.NetworkRedundancy.un32PreferredGateway = 2;
     },
     0x8201000A, "un32PreferredGateway must be 0 or 1"},
    {[](auto& p) {
         SetDelays(p, 2000, 4500, 10000);
         p.NetworkRedundancy.fGw0Enabled = p.NetworkRedundancy.fGw1Enabled = 0;
     },
     0x8201000A, "Both gw are disabled!"},
};

TEST(ValidateLibParams, AcceptsWhatLiesWithinTheLimits)
{
    for (const ValidationCase& row : VALIDATION_CASES) {
        SCOPED_TRACE(&row - VALIDATION_CASES);
        _DUZ_LIB_PARAMS params = Minimal();
        row.pFctChange(params);
        testing::internal::CaptureStderr();
        EXPECT_EQ(DUZValidateLibParams(nullptr, &params), row.result);
        const std::string text = testing::internal::GetCapturedStderr();
        EXPECT_NE(text.find(row.pszText), std::string::npos) << text;
        EXPECT_EQ(text.empty(), *row.pszText == '\0') << text;
    }
}

TEST(ValidateLibParams, CorrectsTheFlowControlMode)
{
    for (const auto& [un32Given, un32Used] :
         {std::pair{16u, 16u}, {20u, 16u}, {40u, 0u}, {0xFFFFFFFFu, 16u}}) {
        _DUZ_LIB_PARAMS params = Minimal();
        params.NetworkRedundancy.un32FlowControlMode = un32Given;
        EXPECT_EQ(DUZValidateLibParams(nullptr, &params), DUZ_RESULT_API_OK);
        EXPECT_EQ(params.NetworkRedundancy.un32FlowControlMode, un32Used);
    }
}

TEST(LibParams, AreReadBack)
{
    OpenLibrary lib;
    _DUZ_LIB_PARAMS params;
    ASSERT_EQ(DUZGetLibParams(lib, &params), DUZ_RESULT_API_OK);
    EXPECT_STREQ(params.szGwAddress0, "ANY");
    EXPECT_STREQ(params.szGwAddress1, "ANY");
    EXPECT_STREQ(params.szHostName, lib.Params.szHostName);
    EXPECT_EQ(DUZGetLibParams(nullptr, &params), DUZ_RESULT_API_INVALID_LIB_HANDLE);
    EXPECT_EQ(DUZGetLibParams(lib, nullptr), DUZ_RESULT_API_NULL_PARAM);

    _DUZ_LIB_INFO info;
    ASSERT_EQ(DUZGetLibInfo(nullptr, &info), DUZ_RESULT_API_OK);
    EXPECT_EQ(info.un32BuildNumber, 0x02070A01u);
    EXPECT_EQ(info.Params.un32TransportType, DUZ_TRANSPORT_TYPE_GATEWAY);
    EXPECT_EQ(info.hHost, 0u);
}

TEST(ModifLibParams, MovesTheOutputs)
{
    OpenLibrary lib;
    LineCollector errors;
    LineCollector traces;
    _DUZ_LIB_PARAMS params = lib.Params;
    params.pErrorPrintContext = &errors;
    params.pFctTracePrint = OpenLibrary::Collect;
    params.pTracePrintContext = &traces;
    params.un32TraceLevel = 5;
    EXPECT_FALSE(DuzTracesLevel(lib, 5));
    ASSERT_EQ(DUZModifLibParams(lib, &params), DUZ_RESULT_API_OK);
    EXPECT_TRUE(DuzTracesLevel(lib, 5));
    EXPECT_FALSE(DuzTracesLevel(lib, 4));
    DUZ_LOG_ERR(lib, "new error\n");
    DUZ_LOG_TRC(lib, 5, "new trace\n");
    EXPECT_TRUE(errors.Wait("new error"));
    EXPECT_TRUE(traces.Wait("new trace"));
    EXPECT_EQ(lib.Errors.Count("new error"), 0u);
    lib.Close();
}

// The list of an open library can be read, changed and given back, although it then refers to the memory
// that the change replaces.
TEST(ModifLibParams, ReplacesPortsGatewaysAndPools)
{
    _DUZ_EXTRA_GW_ADDR aEntries[2]{};
    std::strcpy(aEntries[0].szFirst, "10.0.0.1");
    std::strcpy(aEntries[1].szFirst, "10.0.0.2");
    OpenLibrary lib([&](_DUZ_LIB_PARAMS& params) {
        params.un32NbExtraGwAddr = 2;
        params.paExtraGwAddr = aEntries;
    });
    _DUZ_LIB_PARAMS params;
    ASSERT_EQ(DUZGetLibParams(lib, &params), DUZ_RESULT_API_OK);
    params.un32NbExtraGwAddr = 1;
    params.aun16GwPorts[0] = 0;
    params.aun16GwPorts[3] = 4000;
    params.un32NbPreAllocBufferPools = 1;
    params.aun32PreAllocBufferPools[0] = {512, 3};
    params.un32SendFifoSize = 77; // fixed at open
    ASSERT_EQ(DUZModifLibParams(lib, &params), DUZ_RESULT_API_OK);
    EXPECT_EQ(params.aun16GwPorts[0], 12358);

    _DUZ_LIB_PARAMS changed;
    ASSERT_EQ(DUZGetLibParams(lib, &changed), DUZ_RESULT_API_OK);
    ASSERT_EQ(changed.un32NbExtraGwAddr, 1u);
    EXPECT_STREQ(changed.paExtraGwAddr[0].szFirst, "10.0.0.1");
    EXPECT_EQ(changed.aun16GwPorts[3], 4000);
    EXPECT_EQ(changed.un32SendFifoSize, 32768u);
    _DUZ_LIB_STATS stats;
    ASSERT_EQ(DUZLibGetStats(lib, &stats), DUZ_RESULT_API_OK);
    EXPECT_EQ(stats.un32NbPools, 1u);

    params.HostType = 1;
    EXPECT_EQ(DUZModifLibParams(lib, &params), DUZ_RESULT_API_INVALID_PARAM);
    EXPECT_TRUE(lib.Errors.Wait("DUZModifLibParams: DUZValidateLibParams failed\n"));
}

// The record that opened the library, with other settings in it, must not disable the gateways that it names
// without a port. Nor may the library's own list enable those that are disabled.
TEST(ModifLibParams, KeepsTheGatewaysPorts)
{
    _DUZ_EXTRA_GW_ADDR aEntries[2]{};
    std::strcpy(aEntries[0].szFirst, "10.0.0.1");
    std::strcpy(aEntries[1].szFirst, "10.0.0.2");
    aEntries[1].un16Port = 999;
    OpenLibrary lib([&](_DUZ_LIB_PARAMS& params) {
        params.un32NbExtraGwAddr = 2;
        params.paExtraGwAddr = aEntries;
        params.fExtraGwLibPortOnly = 1;
    });
    _DUZ_LIB_PARAMS own;
    ASSERT_EQ(DUZGetLibParams(lib, &own), DUZ_RESULT_API_OK);
    for (_DUZ_LIB_PARAMS* const pParams : {&lib.Params, &own}) {
        ASSERT_EQ(DUZModifLibParams(lib, pParams), DUZ_RESULT_API_OK);
        ASSERT_EQ(lib->Params.un32NbExtraGwAddr, 2u);
        EXPECT_EQ(lib->Params.paExtraGwAddr[0].un16Port, 12358);
        EXPECT_EQ(lib->Params.paExtraGwAddr[1].un16Port, 0);
    }
}

} // namespace
