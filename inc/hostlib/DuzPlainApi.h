// Messages and filters, without the debug layer in front.
//
// Applications include DuzApi.h instead: it has the same calls, which also pass the caller's file and
// line. Both headers declare the same names, so a source file includes one of them.
#pragma once

#ifdef DUZ_API_WITH_CALLER
#error "DuzApi.h is already included: it offers these calls itself"
#endif
#define DUZ_API_PLAIN

#include "hostlib/DuzFilterParams.h"
#include "hostlib/DuzMsgCalls.h"
#include "hostlib/DuzMsgHeader.h"
#include "utillib/DuzResult.h"

// --- Messages -------------------------------------------------------------------------------------
DUZ_RESULT DUZGetMsg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32PayloadSize, DUZ_MSG_HANDLE* out_phMsg);
DUZ_RESULT DUZGetMsgFromPool(DUZ_LIB_HANDLE in_hLib, DUZ_POOL_OF_MESSAGES in_hPool,
                             std::uint32_t in_un32PayloadSize, DUZ_MSG_HANDLE* out_phMsg);
DUZ_RESULT DUZTestMsgEx(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg);
DUZ_RESULT DUZReleaseMsgEx(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg);

// --- Sending: takes the message in every case, success or failure ------------------------------------
DUZ_RESULT DUZSendMsgEx(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                        DUZ_FILTER_HANDLE* out_phImplicitFilter);
DUZ_RESULT DUZSendMsg2Ex(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                         const _DUZ_SEND_OPTIONS* in_pOptions);
DUZ_RESULT DUZSendMsgMultipleEx(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsg, DUZ_MSG_HANDLE* io_ahMsg);

// --- Receiving ------------------------------------------------------------------------------------
DUZ_RESULT DUZReceiveMsg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, std::uint32_t in_un32TimeoutMs,
                         DUZ_MSG_HANDLE* out_phMsg);
// out_ahMsg has DUZ_RECEIVE_MULTIPLE_MAX entries.
DUZ_RESULT DUZReceiveMsgMultiple(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                 std::uint32_t in_un32TimeoutMs, std::uint32_t* out_pun32NbMsg,
                                 DUZ_MSG_HANDLE* out_ahMsg);
DUZ_RESULT DUZSendReceiveMsgMultiple(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsgToSend,
                                     DUZ_MSG_HANDLE* io_ahMsgToSend, DUZ_FILTER_HANDLE in_hFilter,
                                     std::uint32_t in_un32TimeoutMs, std::uint32_t* io_pun32NbMsg,
                                     DUZ_MSG_HANDLE* out_ahMsg);
DUZ_RESULT DUZWaitMsg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, std::uint32_t in_un32TimeoutMs,
                      std::uint32_t* out_pun32NbMsg);
DUZ_RESULT DUZFlushMsgs(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, std::uint32_t* out_pun32NbMsg);

// --- Filters --------------------------------------------------------------------------------------
// The criteria are completed in place: an exclusive key is also tested.
DUZ_RESULT DUZCreateMsgFilterEx(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbParams,
                                _DUZ_FILTER_PARAMS* io_aFilterParams, DUZ_FILTER_HANDLE* out_phFilter);
DUZ_RESULT DUZModifyMsgFilter(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                              std::uint32_t in_un32NbParams, _DUZ_FILTER_PARAMS* io_aFilterParams,
                              const _DUZ_FILTER_CALLBACK_PARAMS* in_pCallbackParams);
DUZ_RESULT DUZDestroyMsgFilterEx(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE* io_phFilter);
DUZ_RESULT DUZWakeMsgFilter(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter);

// --- Peers ----------------------------------------------------------------------------------------
DUZ_RESULT DUZGetAdaptersList(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                              std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahAdapters);
DUZ_RESULT DUZGetRemoteHostsList(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                 std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahHosts);
// Not supported.
DUZ_RESULT DUZCreateAssociation(DUZ_LIB_HANDLE in_hLib);
DUZ_RESULT DUZDestroyAssociation(DUZ_LIB_HANDLE in_hLib);
