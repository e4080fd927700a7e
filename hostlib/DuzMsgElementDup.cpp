// Copying a whole message. Apart from the other element calls, which need no open library.
#include "hostlib/DuzMsgElement.h"
#include "hostlib/DuzPlainApi.h"

#include <algorithm>

namespace {

// Everything in the payload is linked by distances, so its bytes are valid wherever they lie.
DUZ_RESULT CopyMsg(DUZ_LIB_HANDLE in_hLib, const _DUZ_MSG_HEADER& in_Source, std::uint32_t in_un32PayloadSize,
                   std::uint32_t in_un32Used, DUZ_MSG_HANDLE* out_phMsg)
{
    DUZ_MSG_HANDLE hMsg = nullptr;
    if (DuzFailed(DUZGetMsg(in_hLib, in_un32PayloadSize, &hMsg)) || !hMsg)
        return DUZ_RESULT_NOT_ENOUGH_MEMORY;
    hMsg->MsgId = in_Source.MsgId;
    hMsg->MsgType = in_Source.MsgType;
    hMsg->hAdapter = in_Source.hAdapter;
    hMsg->un64UserContext1 = in_Source.un64UserContext1;
    hMsg->un64UserContext2 = in_Source.un64UserContext2;
    hMsg->un32PayloadLength = std::min(in_un32Used, hMsg->un32PayloadMaxLength.Get());
    std::memcpy(hMsg->Payload(), in_Source.Payload(), hMsg->un32PayloadLength);
    *out_phMsg = hMsg;
    return DUZ_RESULT_OK;
}

DUZ_RESULT CheckArguments(const _DUZ_MSG_HEADER* in_hSource, DUZ_MSG_HANDLE* out_phMsg)
{
    if (!out_phMsg)
        return DUZ_RESULT_API_NULL_PARAM;
    *out_phMsg = nullptr;
    if (!in_hSource)
        return DUZ_RESULT_API_INVALID_MSG_HANDLE;
    return in_hSource->un32PayloadLength > in_hSource->un32PayloadMaxLength ? DUZ_RESULT_INVALID_MESSAGE
                                                                            : DUZ_RESULT_OK;
}

} // namespace

DUZ_RESULT DUZMsgElementDupMsg(DUZ_LIB_HANDLE in_hLib, const _DUZ_MSG_HEADER* in_hSource,
                               DUZ_MSG_HANDLE* out_phMsg, std::uint32_t in_un32UsedOnly)
{
    const DUZ_RESULT result = CheckArguments(in_hSource, out_phMsg);
    if (result != DUZ_RESULT_OK)
        return result;
    const std::uint32_t un32Size =
        in_un32UsedOnly ? in_hSource->un32PayloadLength : in_hSource->un32PayloadMaxLength;
    return CopyMsg(in_hLib, *in_hSource, un32Size, un32Size, out_phMsg);
}

DUZ_RESULT DUZMsgElementDupMsgResize(DUZ_LIB_HANDLE in_hLib, const _DUZ_MSG_HEADER* in_hSource,
                                     DUZ_MSG_HANDLE* out_phMsg, std::uint32_t in_un32PayloadSize)
{
    const DUZ_RESULT result = CheckArguments(in_hSource, out_phMsg);
    if (result != DUZ_RESULT_OK)
        return result;
    if (in_un32PayloadSize < in_hSource->un32PayloadLength)
        return DUZ_RESULT_BUFFER_TOO_SMALL;
    return CopyMsg(in_hLib, *in_hSource, in_un32PayloadSize, in_hSource->un32PayloadLength, out_phMsg);
}
