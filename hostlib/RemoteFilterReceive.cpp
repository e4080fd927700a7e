// The filters that other host applications register here, and the answers to this library's own.
//
// A peer may write the words of these messages in the other byte order. They stay as they came, so that the
// answer, which is the same message, is in the peer's order too.
#include "LibContext.h"
#include "MsgBuffer.h"
#include "PeerEvents.h"
#include "RemoteFilter.h"
#include "RemoteFilterWire.h"
#include "TxPump.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace {

constexpr std::size_t MAX_REMOTE_FILTERS = 16384;

// Reads and writes words as the peer does.
struct PeerOrder {
    bool fSwap;
    std::uint32_t operator()(std::uint32_t un32Word) const
    {
        return fSwap ? __builtin_bswap32(un32Word) : un32Word;
    }
};

bool IsOldVersion(std::uint32_t un32Version)
{
    return un32Version >= 1 && un32Version <= 4;
}

// The order of a message that is as long as what it says it holds; none for any other.
std::optional<PeerOrder> DuzRemoteHostFiltersMsgSwap(DUZ_LIB_HANDLE hLib, _DUZ_MSG_HEADER& msg)
{
    const std::uint32_t un32Length = msg.un32Length;
    const bool fCreate =
        msg.MsgId == DUZ_MSG_ID_GW_OP_HOST_FILTER_CREATE && msg.MsgType == DUZ_MSG_TYPE_OPERATION;
    if (un32Length < (fCreate ? DUZ_LIBRARY_MSG_SIZE<DuzRemoteFilterCreateBody>
                              : DUZ_LIBRARY_MSG_SIZE<DuzRemoteFilterHead>)) {
        DUZ_LOG_ERR(hLib, "DuzRemoteHostFiltersMsgSwap: Invalid message size (too small)\n");
        return {};
    }
    const std::uint32_t un32Version = DuzLibraryMsgBody<DuzRemoteFilterHead>(msg).un32Version;
    const bool fOld = IsOldVersion(un32Version) || IsOldVersion(__builtin_bswap32(un32Version));
    const PeerOrder order{!fOld && msg.un32Format != 1};
    if (!fOld && order(un32Version) != DUZ_REMOTE_FILTER_VERSION)
        return {};

    if (fCreate) {
        const std::uint64_t un64Count = order(DuzLibraryMsgBody<DuzRemoteFilterCreateBody>(msg).un32Count);
        if (un64Count * sizeof(_DUZ_FILTER_PARAMS) + DUZ_LIBRARY_MSG_SIZE < DuzRemoteFilterCreateBody >>
            un32Length) {
            DUZ_LOG_ERR(hLib, "DuzRemoteHostFiltersMsgSwap: Invalid message size (too small)\n");
            return {};
        }
    } else if (!fOld && msg.MsgId != DUZ_MSG_ID_GW_OP_HOST_FILTER_CREATE &&
               un32Length != (msg.MsgId == DUZ_MSG_ID_GW_OP_HOST_FILTER_CLEAR
                                  ? DUZ_LIBRARY_MSG_SIZE<DuzRemoteFilterClearBody>
                                  : DUZ_LIBRARY_MSG_SIZE<DuzRemoteFilterHead>)) {
        DUZ_LOG_ERR(hLib, "DuzRemoteHostFiltersMsgSwap: Invalid message size\n");
        return {};
    }
    return order;
}

void Remove(DuzRemoteFilters& filters, std::uint32_t un32Number)
{
    std::erase_if(filters.Filters,
                  [un32Number](const DuzRemoteFilter& filter) { return filter.un32Number == un32Number; });
}

DUZ_RESULT DuzRemoteHostFiltersClear(DUZ_LIB_HANDLE, _DUZ_PEER_CONTEXT& peer, _DUZ_MSG_HEADER& msg, PeerOrder)
{
    peer.un32Format = msg.un32Format;
    peer.pRemoteFilters->Filters.clear();
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzRemoteHostFilterCreate(DUZ_LIB_HANDLE hLib, _DUZ_PEER_CONTEXT& peer, _DUZ_MSG_HEADER& msg,
                                     PeerOrder order)
{
    constexpr const char* CALL = "DuzRemoteHostFilterCreate";
    const auto& Body = DuzLibraryMsgBody<DuzRemoteFilterCreateBody>(msg);
    const std::uint32_t un32Count = order(Body.un32Count);
    if (un32Count == 0)
        return DuzLogFailure(hLib, CALL, "Received invalid filter parameters (un32FilterCount==0)\n",
                             DUZ_RESULT_API_INVALID_PARAM);
    if (un32Count > DUZ_MAX_FILTER_PARAMS)
        return DuzLogFailure(hLib, CALL, "Received invalid filter parameters (un32FilterCount too big)\n",
                             DUZ_RESULT_API_INVALID_PARAM);

    std::vector<DuzRemoteFilter>& Filters = peer.pRemoteFilters->Filters;
    const std::uint32_t un32Number = order(Body.un32Number);
    Remove(*peer.pRemoteFilters, un32Number);
    if (Filters.size() >= MAX_REMOTE_FILTERS)
        return DuzLogFailure(hLib, CALL, DUZ_RESULT_API_OUT_OF_RESOURCE);
    const auto* const aCriteria = reinterpret_cast<const _DUZ_FILTER_PARAMS*>(&Body + 1);
    DuzRemoteFilter filter{un32Number, {aCriteria, aCriteria + un32Count}};
    for (_DUZ_FILTER_PARAMS& criterion : filter.Criteria) {
        for (be32* const pWord :
             {&criterion.un32Version, &criterion.un32FilterMask, &criterion.hAdapter, &criterion.MsgTypeMask,
              &criterion.MsgId, &criterion.MsgGroup, &criterion.un32SerialNumber})
            *pWord = order(*pWord);
        // This host's handle means nothing to the peer, and serial numbers are given when an event is taken.
        criterion.un32FilterMask &= ~(DUZ_FILTER_ADAPTER | DUZ_FILTER_NOT_ADAPTER | DUZ_FILTER_SERIAL_NUMBER |
                                      DUZ_FILTER_NOT_SERIAL_NUMBER);
    }
    Filters.push_back(std::move(filter));
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzRemoteHostFilterDestroy(DUZ_LIB_HANDLE, _DUZ_PEER_CONTEXT& peer, _DUZ_MSG_HEADER& msg,
                                      PeerOrder order)
{
    Remove(*peer.pRemoteFilters, order(DuzLibraryMsgBody<DuzRemoteFilterHead>(msg).un32Value));
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzRemoteHostFiltersDone(DUZ_LIB_HANDLE hLib, _DUZ_PEER_CONTEXT& peer, _DUZ_MSG_HEADER&, PeerOrder)
{
    if (!peer.fAddedEventSent)
        DuzHostSendAddedEvent(hLib, peer, nullptr);
    return DUZ_RESULT_API_OK;
}

struct Operation {
    std::uint32_t un32MsgId;
    DUZ_RESULT(*pFctHandle)
    (DUZ_LIB_HANDLE, _DUZ_PEER_CONTEXT&, _DUZ_MSG_HEADER&,
     PeerOrder); // null: no answer
    const char* pszCall;
    const char* pszAnswerFailed;
};
constexpr Operation OPERATIONS[] = {
    {DUZ_MSG_ID_GW_OP_HOST_FILTER_CLEAR, DuzRemoteHostFiltersClear, "DuzRemoteHostFiltersClear",
     "DuzSendRemoteFilterClear: Failed to clear remote adapter/host filters"},
    {DUZ_MSG_ID_GW_OP_HOST_FILTER_CREATE, DuzRemoteHostFilterCreate, "DuzRemoteHostFilterCreate",
     "DuzSendRemoteFilterCreate: Failed to create remote adapter/host filters"},
    {DUZ_MSG_ID_GW_OP_HOST_FILTER_DESTROY, DuzRemoteHostFilterDestroy, "DuzRemoteHostFilterDestroy",
     "DuzSendRemoteFilterDestroy: Failed to destroy remote adapter/host filters"},
    {DUZ_MSG_ID_GW_OP_HOST_FLOW_CONTROL_LEVEL, nullptr, nullptr,
     "DuzSendRemoteFlowControlLevel: Failed to tell flow control level to adapter"},
    {DUZ_MSG_ID_GW_OP_HOST_FILTER_DONE, DuzRemoteHostFiltersDone, "DuzRemoteHostFiltersDone",
     "DuzSendRemoteFilterDone: Failed"},
};

void Answer(DUZ_LIB_HANDLE hLib, _DUZ_PEER_CONTEXT& peer, const Operation& operation, DUZ_MSG_HANDLE hMsg,
            PeerOrder order)
{
    DUZ_RESULT result = DUZ_RESULT_API_OK;
    // The queue grows for the library's messages, but not for ever for a peer that asks and never reads.
    const bool fQueueFull = peer.SendFifo.un32Count >= peer.SendFifo.un32Limit;
    if (peer.fIsAdapter)
        result =
            DuzLogFailure(hLib, operation.pszCall, "Error: Not supposed to recevie this msg from an adapter",
                          DUZ_RESULT_API_NOT_SUPPORTED);
    else
        result = operation.pFctHandle(hLib, peer, *hMsg, order);
    DuzLibraryMsgBody<DuzRemoteFilterHead>(*hMsg) = {order(DUZ_REMOTE_FILTER_VERSION), order(result)};
    hMsg->MsgType = std::uint32_t{DUZ_MSG_TYPE_RESPONSE};
    if (fQueueFull)
        (void)DuzBufFree(hLib, hMsg);
    else
        DuzQueueLibraryMsg(hLib, peer, hMsg);
}

void CheckAnswer(DUZ_LIB_HANDLE hLib, const Operation& operation, _DUZ_MSG_HEADER& msg, PeerOrder order)
{
    const DUZ_RESULT result = order(DuzLibraryMsgBody<DuzRemoteFilterHead>(msg).un32Value);
    if (DuzFailed(result))
        DUZ_LOG_ERR(hLib, "%s (result 0x%08X)\n", operation.pszAnswerFailed, result);
}

} // namespace

DUZ_RESULT DuzRemoteHostFiltersInit(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    io_Peer.pRemoteFilters.reset(new (std::nothrow) DuzRemoteFilters);
    return io_Peer.pRemoteFilters
               ? DUZ_RESULT_API_OK
               : DuzLogFailure(in_hLib, "DuzRemoteHostFiltersInit", "Failed to allocate hash table",
                               DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
}

void DuzRemoteFilterReceive(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE* io_phMsg)
{
    _DUZ_MSG_HEADER& Msg = **io_phMsg;
    if (Msg.MsgId < DUZ_MSG_ID_GW_OP_HOST_FILTER_CLEAR || Msg.MsgId > DUZ_MSG_ID_GW_OP_HOST_FILTER_DONE)
        return;
    const DUZ_MSG_HANDLE hMsg = std::exchange(*io_phMsg, nullptr);
    const Operation* const pOperation = std::ranges::find(OPERATIONS, Msg.MsgId.Get(), &Operation::un32MsgId);
    if (Msg.MsgId == DUZ_MSG_ID_GW_OP_HOST_ECHO_VALUE) {
        if (Msg.un32Length >= DUZ_LIBRARY_MSG_SIZE<DuzRemoteFilterHead>)
            io_Peer.un32EchoValue = DuzLibraryMsgBody<DuzRemoteFilterHead>(Msg).un32Value;
    } else if (pOperation != std::end(OPERATIONS)) {
        if (const std::optional<PeerOrder> order = DuzRemoteHostFiltersMsgSwap(in_hLib, Msg)) {
            if (Msg.MsgType == DUZ_MSG_TYPE_RESPONSE) {
                CheckAnswer(in_hLib, *pOperation, Msg, *order);
            } else if (Msg.MsgType == DUZ_MSG_TYPE_OPERATION && pOperation->pFctHandle) {
                Answer(in_hLib, io_Peer, *pOperation, hMsg, *order);
                return;
            }
        }
    }
    (void)DuzBufFree(in_hLib, hMsg);
}

bool DuzRemoteHostFiltersTest(const _DUZ_PEER_CONTEXT& in_Peer, const _DUZ_MSG_HEADER& in_Msg)
{
    if (!in_Peer.pRemoteFilters)
        return false;
    // Each filter for itself: what one refuses another may want.
    return std::ranges::any_of(in_Peer.pRemoteFilters->Filters, [&](const DuzRemoteFilter& filter) {
        const auto first = std::ranges::find_if(filter.Criteria, [&](const _DUZ_FILTER_PARAMS& criterion) {
            return DuzFilterSatisfies(in_Msg, criterion);
        });
        return first != filter.Criteria.end() && !(first->un32FilterMask & DUZ_FILTER_NEGATIVE);
    });
}
