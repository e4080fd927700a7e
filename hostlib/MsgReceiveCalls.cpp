// The calls with which applications receive.
#include "LibContext.h"
#include "MsgReceive.h"
#include "hostlib/DuzPlainApi.h"

#include <algorithm>

namespace {

// What is wrong with the arguments, logged once; DUZ_RESULT_API_OK for nothing.
DUZ_RESULT CheckArguments(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, bool in_fOutMissing,
                          const char* in_pszCall)
{
    const DUZ_RESULT result = !in_hLib         ? DUZ_RESULT_API_INVALID_LIB_HANDLE
                              : !in_hFilter    ? DUZ_RESULT_API_INVALID_FIL_HANDLE
                              : in_fOutMissing ? DUZ_RESULT_API_NULL_PARAM
                                               : DUZ_RESULT_API_OK;
    return DuzFailed(result) ? DuzLogFailure(in_hLib, in_pszCall, result) : result;
}

} // namespace

DUZ_RESULT DUZReceiveMsg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, std::uint32_t in_un32TimeoutMs,
                         DUZ_MSG_HANDLE* out_phMsg)
{
    if (out_phMsg)
        *out_phMsg = nullptr;
    const DUZ_RESULT result = CheckArguments(in_hLib, in_hFilter, !out_phMsg, "DUZReceiveMsg");
    if (DuzFailed(result))
        return result;
    std::uint32_t un32Nb = 1;
    return DuzMsgSendReceiveMultiple(in_hLib, 0, nullptr, in_hFilter, in_un32TimeoutMs, &un32Nb, out_phMsg);
}

DUZ_RESULT DUZReceiveMsgMultiple(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                 std::uint32_t in_un32TimeoutMs, std::uint32_t* out_pun32NbMsg,
                                 DUZ_MSG_HANDLE* out_ahMsg)
{
    if (out_pun32NbMsg)
        *out_pun32NbMsg = 0;
    if (out_ahMsg)
        std::fill_n(out_ahMsg, DUZ_RECEIVE_MULTIPLE_MAX, nullptr);
    const DUZ_RESULT result =
        CheckArguments(in_hLib, in_hFilter, !out_pun32NbMsg || !out_ahMsg, "DUZReceiveMsgMultiple");
    if (DuzFailed(result))
        return result;
    *out_pun32NbMsg = DUZ_RECEIVE_MULTIPLE_MAX;
    return DuzMsgSendReceiveMultiple(in_hLib, 0, nullptr, in_hFilter, in_un32TimeoutMs, out_pun32NbMsg,
                                     out_ahMsg);
}

DUZ_RESULT DUZSendReceiveMsgMultiple(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsgToSend,
                                     DUZ_MSG_HANDLE* io_ahMsgToSend, DUZ_FILTER_HANDLE in_hFilter,
                                     std::uint32_t in_un32TimeoutMs, std::uint32_t* io_pun32NbMsg,
                                     DUZ_MSG_HANDLE* out_ahMsg)
{
    const bool fMissing =
        !io_pun32NbMsg || (!out_ahMsg && *io_pun32NbMsg > 0) || (!io_ahMsgToSend && in_un32NbMsgToSend > 0);
    const DUZ_RESULT result = CheckArguments(in_hLib, in_hFilter, fMissing, "DUZSendReceiveMsgMultiple");
    if (DuzFailed(result)) {
        if (io_pun32NbMsg)
            *io_pun32NbMsg = 0;
        return result;
    }
    return DuzMsgSendReceiveMultiple(in_hLib, in_un32NbMsgToSend, io_ahMsgToSend, in_hFilter,
                                     in_un32TimeoutMs, io_pun32NbMsg, out_ahMsg);
}

DUZ_RESULT DUZWaitMsg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, std::uint32_t in_un32TimeoutMs,
                      std::uint32_t* out_pun32NbMsg)
{
    const DUZ_RESULT result = CheckArguments(in_hLib, in_hFilter, false, "DUZWaitMsg");
    return DuzFailed(result) ? result : DuzMsgWait(in_hLib, in_hFilter, in_un32TimeoutMs, out_pun32NbMsg);
}

DUZ_RESULT DUZFlushMsgs(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, std::uint32_t* out_pun32NbMsg)
{
    const DUZ_RESULT result = CheckArguments(in_hLib, in_hFilter, false, "DUZFlushMsgs");
    if (DuzFailed(result))
        return result;
    DuzMainGuard guard(in_hLib);
    return DuzMsgFlush(in_hLib, in_hFilter, out_pun32NbMsg);
}
