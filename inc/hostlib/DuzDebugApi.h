// Messages and filters, with the caller's file and line: the calls behind the short names of DuzApi.h.
//
// With the library opened by DUZOpenLib they do nothing but pass on, except that a filter remembers where it
// was created. With DUZOpenLibDbg every live message and filter is kept in a table with the place that it
// comes from: wrong handles are refused, failures are logged with the caller's position, and what is still
// alive at the close is listed.
#pragma once

#include "hostlib/DuzFilterParams.h"
#include "hostlib/DuzLib.h"
#include "hostlib/DuzMsgCalls.h"

// --- The library ----------------------------------------------------------------------------------
// One library of a process at a time. An application passes the DUZ_VERSION_STRING and DUZ_BUILD_NUMBER that
// it was compiled with; they must be this library's.
DUZ_RESULT DUZOpenLibDbg(_DUZ_LIB_PARAMS* io_pParams, DUZ_LIB_HANDLE* out_phLib, const char* in_pszVersion,
                         std::uint32_t in_un32BuildNumber, const char* in_pszFile = __builtin_FILE(),
                         std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZCloseLibDbg(DUZ_LIB_HANDLE* io_phLib, const char* in_pszFile = __builtin_FILE(),
                          std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZTestMsgDbg(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg);

// Dumps into the library's error log.
DUZ_RESULT DUZPrintLeakDbg(DUZ_LIB_HANDLE in_hLib);
DUZ_RESULT DUZPrintFiltersDbg(DUZ_LIB_HANDLE in_hLib);
DUZ_RESULT DUZPrintFilterDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter);

// --- Messages ------------------------------------------------------------------------------------
DUZ_RESULT DUZGetMsgDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32PayloadSize, DUZ_MSG_HANDLE* out_phMsg,
                        const char* in_pszFile = __builtin_FILE(),
                        std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZGetMsgFromPoolDbg(DUZ_LIB_HANDLE in_hLib, DUZ_POOL_OF_MESSAGES in_hPool,
                                std::uint32_t in_un32PayloadSize, DUZ_MSG_HANDLE* out_phMsg,
                                const char* in_pszFile = __builtin_FILE(),
                                std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZReleaseMsgDbg(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                            const char* in_pszFile = __builtin_FILE(),
                            std::uint32_t in_un32Line = __builtin_LINE());

// --- Sending: takes the message in every case, success or failure --------------------------------
DUZ_RESULT DUZSendMsgDbg(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                         DUZ_FILTER_HANDLE* out_phImplicitFilter, const char* in_pszFile = __builtin_FILE(),
                         std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZSendMsg2Dbg(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                          const _DUZ_SEND_OPTIONS* in_pOptions, const char* in_pszFile = __builtin_FILE(),
                          std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZSendMsgMultipleDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsg, DUZ_MSG_HANDLE* io_ahMsg,
                                 const char* in_pszFile = __builtin_FILE(),
                                 std::uint32_t in_un32Line = __builtin_LINE());

// --- Receiving -----------------------------------------------------------------------------------
DUZ_RESULT DUZReceiveMsgDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                            std::uint32_t in_un32TimeoutMs, DUZ_MSG_HANDLE* out_phMsg,
                            const char* in_pszFile = __builtin_FILE(),
                            std::uint32_t in_un32Line = __builtin_LINE());
// out_ahMsg has DUZ_RECEIVE_MULTIPLE_MAX entries.
DUZ_RESULT DUZReceiveMsgMultipleDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                    std::uint32_t in_un32TimeoutMs, std::uint32_t* out_pun32NbMsg,
                                    DUZ_MSG_HANDLE* out_ahMsg, const char* in_pszFile = __builtin_FILE(),
                                    std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZSendReceiveMsgMultipleDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsgToSend,
                                        DUZ_MSG_HANDLE* io_ahMsgToSend, DUZ_FILTER_HANDLE in_hFilter,
                                        std::uint32_t in_un32TimeoutMs, std::uint32_t* io_pun32NbMsg,
                                        DUZ_MSG_HANDLE* out_ahMsg, const char* in_pszFile = __builtin_FILE(),
                                        std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZWaitMsgDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, std::uint32_t in_un32TimeoutMs,
                         std::uint32_t* out_pun32NbMsg, const char* in_pszFile = __builtin_FILE(),
                         std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZFlushMsgsDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                           std::uint32_t* out_pun32NbMsg, const char* in_pszFile = __builtin_FILE(),
                           std::uint32_t in_un32Line = __builtin_LINE());

// --- Filters -------------------------------------------------------------------------------------
DUZ_RESULT DUZCreateMsgFilterDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbParams,
                                 _DUZ_FILTER_PARAMS* io_aFilterParams, DUZ_FILTER_HANDLE* out_phFilter,
                                 const char* in_pszFile = __builtin_FILE(),
                                 std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZModifyMsgFilterDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                 std::uint32_t in_un32NbParams, _DUZ_FILTER_PARAMS* io_aFilterParams,
                                 const _DUZ_FILTER_CALLBACK_PARAMS* in_pCallbackParams,
                                 const char* in_pszFile = __builtin_FILE(),
                                 std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZDestroyMsgFilterDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE* io_phFilter,
                                  const char* in_pszFile = __builtin_FILE(),
                                  std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZWakeMsgFilterDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                               const char* in_pszFile = __builtin_FILE(),
                               std::uint32_t in_un32Line = __builtin_LINE());

// --- Peers ---------------------------------------------------------------------------------------
DUZ_RESULT DUZGetAdaptersListDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                 std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahAdapters,
                                 const char* in_pszFile = __builtin_FILE(),
                                 std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZGetRemoteHostsListDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                    std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahHosts,
                                    const char* in_pszFile = __builtin_FILE(),
                                    std::uint32_t in_un32Line = __builtin_LINE());
// Not supported.
DUZ_RESULT DUZCreateAssociationDbg(DUZ_LIB_HANDLE in_hLib, const char* in_pszFile = __builtin_FILE(),
                                   std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZDestroyAssociationDbg(DUZ_LIB_HANDLE in_hLib, const char* in_pszFile = __builtin_FILE(),
                                    std::uint32_t in_un32Line = __builtin_LINE());
