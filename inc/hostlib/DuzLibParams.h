// The one record that configures a host library, and what can be asked of an open one about itself.
#pragma once

#include "hostlib/DuzMsgHeader.h"
#include "utillib/DuzResult.h"

#include <cstdint>
#include <cstdio>

constexpr std::uint32_t DUZ_BUILD_NUMBER = 0x02070A01;
#define DUZ_VERSION_STRING "RELEASE_V2_7_10_RC1"

constexpr std::uint32_t DUZ_API_MAX_PREALLOC_BUF_POOLS = 8;
constexpr std::uint32_t DUZ_MAX_EXTRA_GW_ADDR = 256;
constexpr std::uint32_t DUZ_MAX_GW_PORTS = 17;
constexpr std::uint32_t DUZ_ADAPTER_TYPE_HOST = 6;
constexpr std::uint32_t DUZ_TRANSPORT_TYPE_GATEWAY = 1;

struct _DUZ_NETWORK_REDUNDANCY_PARAMETERS {
    std::uint32_t fConfigured; // 0: the library fills in its defaults
    std::uint32_t un32PollDelayMs;
    std::uint32_t un32NetworkDownDelayMs;
    std::uint32_t un32AdapterDownDelayMs;
    std::uint32_t fGw0Enabled;
    std::uint32_t fGw1Enabled;
    std::uint32_t un32PreferredGateway;
    std::uint32_t un32FlowControlMode; // above 0 it divides the flow-control limits
};

// A gateway to probe beside those that answer a broadcast.
struct _DUZ_EXTRA_GW_ADDR {
    char szFirst[64];  // an address on gw0, or a host name
    char szSecond[64]; // an address on gw1, or an application name; may be empty
    std::uint32_t un32Gw0Address;
    std::uint32_t un32Gw1Address;
    std::uint16_t un16Port; // 0: disabled, or the library's port while the list is being read
    std::uint16_t un16Reserved;
};
static_assert(sizeof(_DUZ_EXTRA_GW_ADDR) == 140);

struct _DUZ_PREALLOC_BUF_POOL {
    std::uint32_t un32BufSize;
    std::uint32_t un32NbBuf;
};

enum _DUZ_LIB_ERROR_CAUSE : std::uint32_t {
    DUZ_LIB_ERROR_CAUSE_RX_FIFO_FULL = 1,
    DUZ_LIB_ERROR_CAUSE_TX_FIFO_FULL = 2,
    DUZ_LIB_ERROR_CAUSE_RX_HIGH_WATERMARK = 4,
    DUZ_LIB_ERROR_CAUSE_TX_HIGH_WATERMARK = 5,
};

struct _DUZ_LIB_ERROR_INFO {
    std::uint32_t un32Cause;
    std::uint32_t aun32Info[8]; // messages waiting, then what the cause tells beside it
};

enum _DUZ_LIB_ERROR_ACTION : std::uint32_t {
    DUZ_LIB_ERROR_ACTION_NONE = 0,
    DUZ_LIB_ERROR_ACTION_DISCONNECT = 1,
    DUZ_LIB_ERROR_ACTION_FLUSH_AND_DISCONNECT = 2,
    DUZ_LIB_ERROR_ACTION_SLEEP = 3,
    DUZ_LIB_ERROR_ACTION_BLOCK = 16,
};

// Called for one line at a time, with the library's outputs locked. It must not wait for a thread that uses
// the library. What the library logs because of it goes to the file, not to the callback again.
using DUZ_PRINT_FCT = void (*)(void* in_pContext, DUZ_LIB_HANDLE in_hLib, const char* in_pszText);
using DUZ_ERROR_HANDLER_FCT = void (*)(void* in_pContext, DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                       const _DUZ_LIB_ERROR_INFO* in_pInfo, std::uint32_t* io_pun32Action);
// Runs under the library's main lock and must not block.
using DUZ_MSG_TAKEN_FCT = void (*)(void* in_pContext, DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg);

// Zero it first, then set what differs: zero is a default nearly everywhere.
struct _DUZ_LIB_PARAMS {
    std::uint32_t un32ParamsVersion;
    char szHostName[128];
    char szApplicationName[128];
    char szGwAddress0[64];
    char szGwAddress1[64];
    std::uint16_t aun16GwPorts[DUZ_MAX_GW_PORTS]; // the library's own port, then further discovery ports
    std::uint32_t un32NbExtraGwAddr;
    _DUZ_EXTRA_GW_ADDR* paExtraGwAddr;
    std::uint32_t fExtraGwLibPortOnly;
    std::uint32_t fDisableAutoDiscovery;
    std::uint32_t fEnableHostComm;
    std::uint32_t fDisableAdapterComm;
    std::uint32_t aun32HostParams[4];
    std::uint32_t aun32Reserved[2];
    std::uint32_t un32TransportType; // must be DUZ_TRANSPORT_TYPE_GATEWAY
    _DUZ_NETWORK_REDUNDANCY_PARAMETERS NetworkRedundancy;
    std::uint32_t un32RxThreadPriority;
    std::uint32_t un32ReceiveFifoSize;
    std::uint32_t un32SendFifoSize;
    std::uint32_t un32NbPreAllocBufferPools;
    _DUZ_PREALLOC_BUF_POOL aun32PreAllocBufferPools[DUZ_API_MAX_PREALLOC_BUF_POOLS];
    std::uint32_t un32RemoteFilterEchoValue;
    std::FILE* pErrorFile;
    std::FILE* pTraceFile;
    DUZ_PRINT_FCT pFctErrorPrint;
    void* pErrorPrintContext;
    DUZ_PRINT_FCT pFctTracePrint;
    void* pTracePrintContext;
    std::uint32_t un32TraceLevel;
    std::uint32_t un32TraceMode; // 1: printed by the library's trace thread, else by the caller
    DUZ_ERROR_HANDLER_FCT pFctErrorHandler;
    void* pErrorHandlerContext;
    DUZ_MSG_TAKEN_FCT pFctMsgTaken;
    void* pMsgTakenContext;
    std::uint32_t fMsgTakenIncludeAdapters;
    std::uint32_t HostType; // 0, or DUZ_ADAPTER_TYPE_HOST
    std::uint32_t un32BuildNumber;
    char szVersion[128];
    std::uint32_t un32Reserved;
    std::uint64_t un64HostId;
};

struct _DUZ_LIB_INFO {
    std::uint32_t un32Reserved0;
    std::uint32_t un32InfoVersion;
    std::uint32_t un32Reserved1;
    std::uint32_t un32BuildNumber;
    std::uint32_t un32Reserved2;
    std::uint32_t un32BuildNumber2;
    char szVersion[128];
    _DUZ_LIB_PARAMS Params;
    std::uint32_t un32HostInfoVersion;
    DUZ_ADAPTER_HANDLE hHost;
    std::uint32_t aun32HostParams[4];
    char szGwAddress0[64];
    char szGwAddress1[64];
    char szHostName[128];
    char szApplicationName[128];
    std::uint32_t un32HostBuildNumber;
    std::uint32_t un32Reserved3;
    std::uint64_t un64HostId;
};

// Checks a record and completes it in place. in_hLib may be null: texts then go to standard error.
DUZ_RESULT DUZValidateLibParams(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_PARAMS* io_pParams);
// paExtraGwAddr then is the library's own list, which lasts until DUZModifLibParams replaces it.
DUZ_RESULT DUZGetLibParams(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_PARAMS* out_pParams);
DUZ_RESULT DUZModifLibParams(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_PARAMS* io_pParams);
DUZ_RESULT DUZGetLibInfo(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_INFO* out_pInfo);
DUZ_RESULT DUZConfigureNetworkRedundancy(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hAdapter,
                                         _DUZ_NETWORK_REDUNDANCY_PARAMETERS* io_pRedundancy);
DUZ_RESULT DUZGetNetworkRedundancyState(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hAdapter,
                                        _DUZ_NETWORK_REDUNDANCY_PARAMETERS* out_pRedundancy,
                                        std::uint32_t* out_pfGw0Up, std::uint32_t* out_pfGw1Up);
