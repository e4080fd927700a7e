#include "FlowControl.h"

#include "LibContext.h"
#include "TxPump.h"

#include <algorithm>

namespace {

constexpr std::uint32_t MAX_AWAITED = 1152;
constexpr std::uint64_t ANSWER_TIMEOUT_MS = 60000;

struct AwaitedResponse {
    std::uint32_t un32SerialNumber;
    std::uint32_t un32Length; // of the request
    std::uint32_t MsgId;
    std::uint64_t un64SentMs;
};

DUZ_HASH_KEY KeyOf(void*, void* in_pRecord)
{
    return static_cast<AwaitedResponse*>(in_pRecord)->un32SerialNumber;
}

void Answered(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, AwaitedResponse* in_pRecord)
{
    DuzFlowControl& Flow = io_Peer.FlowControl;
    if (Flow.un64Answered + in_pRecord->un32Length > Flow.un64Sent) {
        DUZ_LOG_ERR(in_hLib, "BUG: Total rsp size received exceeds sent size! (%u + %u > %u)\n",
                    static_cast<std::uint32_t>(Flow.un64Answered), in_pRecord->un32Length,
                    static_cast<std::uint32_t>(Flow.un64Sent));
        Flow.un64Answered = Flow.un64Sent;
    } else {
        Flow.un64Answered += in_pRecord->un32Length;
    }
    DUZPoolOfBuffersFree(Flow.hAwaited, in_pRecord);
    --Flow.un32Requests;
    DUZHostCheckAdapterFlowControl(in_hLib, io_Peer);
}

} // namespace

DUZ_RESULT DuzFlowControlInit(_DUZ_PEER_CONTEXT& io_Peer)
{
    io_Peer.FlowControl.hAwaited =
        DUZPoolOfBuffersCreate(MAX_AWAITED, sizeof(AwaitedResponse), KeyOf, nullptr, true);
    return io_Peer.FlowControl.hAwaited ? DUZ_RESULT_API_OK : DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
}

void DuzFlowControlRestart(_DUZ_PEER_CONTEXT& io_Peer)
{
    DuzFlowControl& Flow = io_Peer.FlowControl;
    while (void* const pRecord = Flow.hAwaited ? DUZPoolOfBuffersFirst(Flow.hAwaited) : nullptr)
        DUZPoolOfBuffersFree(Flow.hAwaited, pRecord);
    Flow.un64Sent = Flow.un64Answered = 0;
    Flow.un32Requests = 0;
    io_Peer.fFlowControlled = false;
}

void DuzHostAdapterSetFlowControlLimit(_DUZ_PEER_CONTEXT& io_Peer, std::uint32_t in_un32Bytes,
                                       std::uint32_t in_un32Requests)
{
    DuzFlowControl& Flow = io_Peer.FlowControl;
    std::uint32_t un32Divisor = 1;
    if (io_Peer.un32FlowControlEffective > 0)
        un32Divisor = io_Peer.un32FlowControlEffective * (Flow.fSharedLimit ? 2 : 1);
    Flow.un32ByteLimit = std::max(in_un32Bytes / un32Divisor, 1u);
    Flow.un32RequestLimit = std::max(in_un32Requests / un32Divisor, 1u);
}

void DuzFlowControlLimitsUpdate(_DUZ_PEER_CONTEXT& io_Peer)
{
    // The wait ends at half of what began it, so that it isn't a matter of single messages.
    const std::uint32_t un32Part = io_Peer.fFlowControlled ? 2 : 1;
    DuzHostAdapterSetFlowControlLimit(io_Peer, DUZ_FLOW_CONTROL_BYTES / un32Part,
                                      DUZ_FLOW_CONTROL_REQUESTS / un32Part);
}

void DUZHostCheckAdapterFlowControl(DUZ_LIB_HANDLE, _DUZ_PEER_CONTEXT& io_Peer)
{
    if (!io_Peer.fIsAdapter || !io_Peer.Acknowledges())
        return;
    const DuzFlowControl& Flow = io_Peer.FlowControl;
    const bool fTooMuch =
        Flow.un64Sent - Flow.un64Answered > Flow.un32ByteLimit || Flow.un32Requests > Flow.un32RequestLimit;
    if (fTooMuch == io_Peer.fFlowControlled)
        return;
    io_Peer.fFlowControlled = fTooMuch;
    DuzFlowControlLimitsUpdate(io_Peer);
}

void DuzPushRspAwaited(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, const _DUZ_MSG_HEADER& in_Msg)
{
    DuzFlowControl& Flow = io_Peer.FlowControl;
    if (!Flow.hAwaited || in_Msg.MsgType != DUZ_MSG_TYPE_OPERATION || in_Msg.un32SerialNumber == 0)
        return;
    const std::uint32_t un32Serial = in_Msg.un32SerialNumber;
    auto* const pRecord =
        DUZPoolOfBuffersFind(Flow.hAwaited, un32Serial)
            ? nullptr
            : static_cast<AwaitedResponse*>(DUZPoolOfBuffersAlloc(Flow.hAwaited, un32Serial));
    if (!pRecord) {
        DUZ_LOG_ERR(in_hLib, "BUG: Out of pending requests contexts!\n");
        return;
    }
    *pRecord = {un32Serial, in_Msg.un32Length, in_Msg.MsgId, in_hLib->Clock.un64NowMs};
    Flow.un64Sent += pRecord->un32Length;
    ++Flow.un32Requests;
}

void DuzPopRspAwaitedFromPool(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer,
                              std::uint32_t in_un32SerialNumber)
{
    void* const pRecord = io_Peer.FlowControl.hAwaited
                              ? DUZPoolOfBuffersFind(io_Peer.FlowControl.hAwaited, in_un32SerialNumber)
                              : nullptr;
    if (pRecord)
        Answered(in_hLib, io_Peer, static_cast<AwaitedResponse*>(pRecord));
    else
        DUZ_LOG_ERR(in_hLib, "BUG: Received response with unexpected serial number %u!\n",
                    in_un32SerialNumber);
}

void DuzCheckRspAwaitedTimeout(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer)
{
    DuzFlowControl& Flow = in_pPeer->FlowControl;
    const std::uint64_t un64Now = in_hLib->Clock.un64NowMs;
    const bool fWasControlled = in_pPeer->fFlowControlled;
    while (auto* const pOldest =
               static_cast<AwaitedResponse*>(Flow.hAwaited ? DUZPoolOfBuffersLast(Flow.hAwaited) : nullptr)) {
        const std::uint64_t un64ElapsedMs = un64Now - pOldest->un64SentMs;
        if (un64Now < pOldest->un64SentMs || un64ElapsedMs < ANSWER_TIMEOUT_MS)
            break;
        DUZ_LOG_ERR(in_hLib,
                    "ERROR: Timeout waiting for adapter response: %s, MsgId 0x%X, size %u, serial nb %u, "
                    "%ums elapsed\n",
                    in_pPeer->strName.c_str(), pOldest->MsgId, pOldest->un32Length, pOldest->un32SerialNumber,
                    static_cast<std::uint32_t>(un64ElapsedMs));
        Answered(in_hLib, *in_pPeer, pOldest);
    }
    if (fWasControlled && !in_pPeer->fFlowControlled)
        DUZHostPostReadyMessagesToGwLib(in_hLib, in_pPeer, true);
}
