// How a peer shows itself to applications: the records of the queries, which the life-cycle events carry
// too, and the identifiers of those events.
#pragma once

#include "hostlib/DuzMsgHeader.h"
#include "utillib/BigEndian.h"
#include "utillib/DuzResult.h"

struct _DUZ_ADAPTER_INFO {
    be32 un32Version; // 1
    be32 hAdapter;
    be32 un32AdapterType;
    be32 aun32Info[3];
    char szIpAddress0[64];
    char szIpAddress1[64];
    char szName[128];
    char szAdapterName[128]; // the serial number; a host acting as an adapter shows its host name
    be32 un32BuildNumber;
};
static_assert(sizeof(_DUZ_ADAPTER_INFO) == 412);
static_assert(offsetof(_DUZ_ADAPTER_INFO, szIpAddress0) == 24);
static_assert(offsetof(_DUZ_ADAPTER_INFO, szAdapterName) == 280);
static_assert(offsetof(_DUZ_ADAPTER_INFO, un32BuildNumber) == 408);

struct _DUZ_ADAPTER_INFO_MORE {
    be32 un32Version; // 1
    char szAlternateName[128];
};
static_assert(sizeof(_DUZ_ADAPTER_INFO_MORE) == 132);

struct _DUZ_HOST_INFO {
    be32 un32Version; // 1
    be32 hHost;
    be32 aun32HostParams[4];
    char szIpAddress0[64];
    char szIpAddress1[64];
    char szHostName[128];
    char szApplicationName[128];
    be32 un32BuildNumber;
    be32 un32Reserved;
    be64 un64HostId;
};
static_assert(sizeof(_DUZ_HOST_INFO) == 424);
static_assert(offsetof(_DUZ_HOST_INFO, szHostName) == 152);
static_assert(offsetof(_DUZ_HOST_INFO, un32BuildNumber) == 408);
static_assert(offsetof(_DUZ_HOST_INFO, un64HostId) == 416);

constexpr std::uint32_t DUZ_MSG_ID_API_NOTIF_ADAPTER_ADDED = 0x02010001;
constexpr std::uint32_t DUZ_MSG_ID_API_NOTIF_ADAPTER_REMOVED = 0x02010002;
constexpr std::uint32_t DUZ_MSG_ID_API_NOTIF_ADAPTER_GW_UP = 0x02010003;
constexpr std::uint32_t DUZ_MSG_ID_API_NOTIF_ADAPTER_GW_DOWN = 0x02010004;
constexpr std::uint32_t DUZ_MSG_ID_API_NOTIF_REMOTE_HOST_ADDED = 0x02010011;
constexpr std::uint32_t DUZ_MSG_ID_API_NOTIF_REMOTE_HOST_REMOVED = 0x02010012;
constexpr std::uint32_t DUZ_MSG_ID_API_NOTIF_REMOTE_HOST_GW_UP = 0x02010013;
constexpr std::uint32_t DUZ_MSG_ID_API_NOTIF_REMOTE_HOST_GW_DOWN = 0x02010014;

// The list calls return DUZ_RESULT_API_INCOMPLETE, a success, when the array was too small.
DUZ_RESULT DUZGetAdapterInfo(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hAdapter,
                             _DUZ_ADAPTER_INFO* out_pInfo);
DUZ_RESULT DUZGetAdapterInfoMore(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hAdapter,
                                 _DUZ_ADAPTER_INFO_MORE* out_pInfo);
DUZ_RESULT DUZFindAdapter(DUZ_LIB_HANDLE in_hLib, const char* in_pszAdapter, _DUZ_ADAPTER_INFO* out_pInfo);
DUZ_RESULT DUZGetRemoteHostInfo(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hHost,
                                _DUZ_HOST_INFO* out_pInfo);
DUZ_RESULT DUZFindRemoteHostById(DUZ_LIB_HANDLE in_hLib, std::uint64_t in_un64HostId,
                                 _DUZ_HOST_INFO* out_pInfo);
DUZ_RESULT DUZAdapterMsgDelay(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hAdapter,
                              std::uint32_t in_un32Delay);
