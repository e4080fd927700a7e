// What applications include for messages and filters. Each call takes the caller's file and line by itself
// and hands them to the debug layer.
//
// DuzPlainApi.h declares the library's own calls under some of the same names, so a source file includes one
// of the two.
#pragma once

#ifdef DUZ_API_PLAIN
#error "DuzPlainApi.h is already included: it declares these calls without the caller's position"
#endif
#define DUZ_API_WITH_CALLER

#include "hostlib/DuzDebugApi.h"

inline DUZ_RESULT DUZCloseLib(DUZ_LIB_HANDLE* io_phLib, const char* in_pszFile = __builtin_FILE(),
                              std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZCloseLibDbg(io_phLib, in_pszFile, in_un32Line);
}

// --- Messages ------------------------------------------------------------------------------------
inline DUZ_RESULT DUZGetMsg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32PayloadSize,
                            DUZ_MSG_HANDLE* out_phMsg, const char* in_pszFile = __builtin_FILE(),
                            std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZGetMsgDbg(in_hLib, in_un32PayloadSize, out_phMsg, in_pszFile, in_un32Line);
}
inline DUZ_RESULT DUZGetMsgFromPool(DUZ_LIB_HANDLE in_hLib, DUZ_POOL_OF_MESSAGES in_hPool,
                                    std::uint32_t in_un32PayloadSize, DUZ_MSG_HANDLE* out_phMsg,
                                    const char* in_pszFile = __builtin_FILE(),
                                    std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZGetMsgFromPoolDbg(in_hLib, in_hPool, in_un32PayloadSize, out_phMsg, in_pszFile, in_un32Line);
}
inline DUZ_RESULT DUZReleaseMsg(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                                const char* in_pszFile = __builtin_FILE(),
                                std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZReleaseMsgDbg(in_hLib, io_phMsg, in_pszFile, in_un32Line);
}

// --- Sending: takes the message in every case, success or failure --------------------------------
inline DUZ_RESULT DUZSendMsg(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                             DUZ_FILTER_HANDLE* out_phImplicitFilter,
                             const char* in_pszFile = __builtin_FILE(),
                             std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZSendMsgDbg(in_hLib, io_phMsg, out_phImplicitFilter, in_pszFile, in_un32Line);
}
inline DUZ_RESULT DUZSendMsg2(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                              const _DUZ_SEND_OPTIONS* in_pOptions, const char* in_pszFile = __builtin_FILE(),
                              std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZSendMsg2Dbg(in_hLib, io_phMsg, in_pOptions, in_pszFile, in_un32Line);
}
inline DUZ_RESULT DUZSendMsgMultiple(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsg,
                                     DUZ_MSG_HANDLE* io_ahMsg, const char* in_pszFile = __builtin_FILE(),
                                     std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZSendMsgMultipleDbg(in_hLib, in_un32NbMsg, io_ahMsg, in_pszFile, in_un32Line);
}

// --- Receiving -----------------------------------------------------------------------------------
inline DUZ_RESULT DUZReceiveMsg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                std::uint32_t in_un32TimeoutMs, DUZ_MSG_HANDLE* out_phMsg,
                                const char* in_pszFile = __builtin_FILE(),
                                std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZReceiveMsgDbg(in_hLib, in_hFilter, in_un32TimeoutMs, out_phMsg, in_pszFile, in_un32Line);
}
// out_ahMsg has DUZ_RECEIVE_MULTIPLE_MAX entries.
inline DUZ_RESULT DUZReceiveMsgMultiple(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                        std::uint32_t in_un32TimeoutMs, std::uint32_t* out_pun32NbMsg,
                                        DUZ_MSG_HANDLE* out_ahMsg, const char* in_pszFile = __builtin_FILE(),
                                        std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZReceiveMsgMultipleDbg(in_hLib, in_hFilter, in_un32TimeoutMs, out_pun32NbMsg, out_ahMsg,
                                    in_pszFile, in_un32Line);
}
inline DUZ_RESULT DUZSendReceiveMsgMultiple(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsgToSend,
                                            DUZ_MSG_HANDLE* io_ahMsgToSend, DUZ_FILTER_HANDLE in_hFilter,
                                            std::uint32_t in_un32TimeoutMs, std::uint32_t* io_pun32NbMsg,
                                            DUZ_MSG_HANDLE* out_ahMsg,
                                            const char* in_pszFile = __builtin_FILE(),
                                            std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZSendReceiveMsgMultipleDbg(in_hLib, in_un32NbMsgToSend, io_ahMsgToSend, in_hFilter,
                                        in_un32TimeoutMs, io_pun32NbMsg, out_ahMsg, in_pszFile, in_un32Line);
}
inline DUZ_RESULT DUZWaitMsg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                             std::uint32_t in_un32TimeoutMs, std::uint32_t* out_pun32NbMsg,
                             const char* in_pszFile = __builtin_FILE(),
                             std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZWaitMsgDbg(in_hLib, in_hFilter, in_un32TimeoutMs, out_pun32NbMsg, in_pszFile, in_un32Line);
}
inline DUZ_RESULT DUZFlushMsgs(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                               std::uint32_t* out_pun32NbMsg, const char* in_pszFile = __builtin_FILE(),
                               std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZFlushMsgsDbg(in_hLib, in_hFilter, out_pun32NbMsg, in_pszFile, in_un32Line);
}

// --- Filters -------------------------------------------------------------------------------------
inline DUZ_RESULT DUZCreateMsgFilter(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbParams,
                                     _DUZ_FILTER_PARAMS* io_aFilterParams, DUZ_FILTER_HANDLE* out_phFilter,
                                     const char* in_pszFile = __builtin_FILE(),
                                     std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZCreateMsgFilterDbg(in_hLib, in_un32NbParams, io_aFilterParams, out_phFilter, in_pszFile,
                                 in_un32Line);
}
inline DUZ_RESULT DUZModifyMsgFilter(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                     std::uint32_t in_un32NbParams, _DUZ_FILTER_PARAMS* io_aFilterParams,
                                     const _DUZ_FILTER_CALLBACK_PARAMS* in_pCallbackParams,
                                     const char* in_pszFile = __builtin_FILE(),
                                     std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZModifyMsgFilterDbg(in_hLib, in_hFilter, in_un32NbParams, io_aFilterParams, in_pCallbackParams,
                                 in_pszFile, in_un32Line);
}
inline DUZ_RESULT DUZDestroyMsgFilter(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE* io_phFilter,
                                      const char* in_pszFile = __builtin_FILE(),
                                      std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZDestroyMsgFilterDbg(in_hLib, io_phFilter, in_pszFile, in_un32Line);
}
inline DUZ_RESULT DUZWakeMsgFilter(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                   const char* in_pszFile = __builtin_FILE(),
                                   std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZWakeMsgFilterDbg(in_hLib, in_hFilter, in_pszFile, in_un32Line);
}

// --- Peers ---------------------------------------------------------------------------------------
inline DUZ_RESULT DUZGetAdaptersList(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                     std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahAdapters,
                                     const char* in_pszFile = __builtin_FILE(),
                                     std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZGetAdaptersListDbg(in_hLib, in_un32Capacity, out_pun32Count, out_ahAdapters, in_pszFile,
                                 in_un32Line);
}
inline DUZ_RESULT DUZGetRemoteHostsList(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                        std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahHosts,
                                        const char* in_pszFile = __builtin_FILE(),
                                        std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZGetRemoteHostsListDbg(in_hLib, in_un32Capacity, out_pun32Count, out_ahHosts, in_pszFile,
                                    in_un32Line);
}
// Not supported.
inline DUZ_RESULT DUZCreateAssociation(DUZ_LIB_HANDLE in_hLib, const char* in_pszFile = __builtin_FILE(),
                                       std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZCreateAssociationDbg(in_hLib, in_pszFile, in_un32Line);
}
inline DUZ_RESULT DUZDestroyAssociation(DUZ_LIB_HANDLE in_hLib, const char* in_pszFile = __builtin_FILE(),
                                        std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZDestroyAssociationDbg(in_hLib, in_pszFile, in_un32Line);
}
