#include "LibraryMsg.h"

#include "MsgBuffer.h"

#include <cstring>

DUZ_MSG_HANDLE DuzLibraryMsgCreate(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32MsgId,
                                   std::uint32_t in_un32MsgType, DUZ_ADAPTER_HANDLE in_hPeer,
                                   std::uint32_t in_un32BodySize)
{
    const std::uint32_t un32PayloadLength = DUZ_PAYLOAD_LINK_SIZE + in_un32BodySize;
    const std::uint32_t un32Length = DUZ_MSG_HEADER_SIZE + un32PayloadLength;
    const auto hMsg = static_cast<DUZ_MSG_HANDLE>(DuzBufMalloc(in_hLib, un32Length, false));
    if (!hMsg)
        return nullptr;
    std::memset(static_cast<void*>(hMsg), 0, un32Length);
    hMsg->MsgId = in_un32MsgId;
    hMsg->MsgType = in_un32MsgType;
    hMsg->un32Length = un32Length;
    hMsg->un32PayloadLength = hMsg->un32PayloadMaxLength = un32PayloadLength;
    hMsg->un32PayloadStart = DUZ_MSG_HEADER_SIZE;
    hMsg->hAdapter = in_hPeer;
    hMsg->un32DebugTag = 1u;
    hMsg->un32Format = 1u;
    return hMsg;
}
