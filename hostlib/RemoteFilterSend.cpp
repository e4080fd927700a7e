// This library's filters, told to its peers.
#include "LibContext.h"
#include "RemoteFilter.h"
#include "RemoteFilterWire.h"
#include "TxPump.h"
#include "utillib/DuzText.h"

#include <span>

namespace {

constexpr std::uint32_t BUILD_REPLACES_FILTERS = 0x00540001;
constexpr std::uint32_t BUILD_KNOWS_FLOW_CONTROL = 0x005F0801;
constexpr std::uint32_t EVENTS_GROUP = 0x0201; // made by every library itself

DUZ_RESULT SendWord(DUZ_LIB_HANDLE hLib, _DUZ_PEER_CONTEXT& peer, std::uint32_t un32MsgId,
                    std::uint32_t un32Value)
{
    const DUZ_MSG_HANDLE hMsg =
        DuzLibraryMsgCreate(hLib, un32MsgId, DUZ_MSG_TYPE_OPERATION, peer.hPeer, sizeof(DuzRemoteFilterHead));
    if (!hMsg)
        return DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
    DuzLibraryMsgBody<DuzRemoteFilterHead>(*hMsg) = {DUZ_REMOTE_FILTER_VERSION, un32Value};
    DuzQueueLibraryMsg(hLib, peer, hMsg);
    return DUZ_RESULT_API_OK;
}

bool KnowsFilters(const _DUZ_PEER_CONTEXT& peer)
{
    return peer.un32Build >= DUZ_BUILD_REMOTE_FILTERS;
}

bool IsBetweenApplications(std::uint32_t un32Group)
{
    return un32Group >= 0x0600 && un32Group <= 0x0BFF;
}

bool ComesFromApplications(std::uint32_t un32Group)
{
    return IsBetweenApplications(un32Group) || un32Group == 0x0215 || un32Group == 0x0301 ||
           un32Group == 0x0222;
}

bool RefusesPeer(const _DUZ_FILTER_PARAMS& criterion, const _DUZ_PEER_CONTEXT& peer)
{
    constexpr std::uint32_t TESTS = 0x7F7F;
    return (criterion.un32FilterMask & (TESTS | DUZ_FILTER_NEGATIVE)) ==
               (DUZ_FILTER_NEGATIVE | DUZ_FILTER_NOT_ADAPTER) &&
           criterion.hAdapter != peer.hPeer;
}

bool Concerns(DUZ_LIB_HANDLE hLib, const _DUZ_FILTER_PARAMS& criterion, const _DUZ_PEER_CONTEXT& peer)
{
    const std::uint32_t un32Mask = criterion.un32FilterMask;
    const bool fNegative = (un32Mask & DUZ_FILTER_NEGATIVE) != 0;
    const bool fThisPeer = criterion.hAdapter == peer.hPeer;
    if ((un32Mask & DUZ_FILTER_ADAPTER) && (fNegative || !fThisPeer))
        return false;
    if ((un32Mask & DUZ_FILTER_NOT_ADAPTER) && fThisPeer)
        return false;
    if ((un32Mask & DUZ_FILTER_MSG_TYPE) && !(criterion.MsgTypeMask & DUZ_MSG_TYPE_NOTIFICATION))
        return false;
    if ((un32Mask & DUZ_FILTER_NOT_MSG_TYPE) && (criterion.MsgTypeMask & DUZ_MSG_TYPE_NOTIFICATION))
        return false;
    if (!(un32Mask & DUZ_FILTER_MSG_GROUP))
        return true;
    const std::uint32_t un32Group = criterion.MsgGroup;
    if (un32Group == EVENTS_GROUP)
        return false;
    if (peer.fIsAdapter)
        return !IsBetweenApplications(un32Group);
    return hLib->Params.HostType != 0 || ComesFromApplications(un32Group);
}

} // namespace

bool DuzAdapterFilterTestMatch(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT& in_Peer,
                               const DuzFilterContext& in_Filter, std::uint32_t* out_pun32Count,
                               _DUZ_FILTER_PARAMS* out_aCriteria)
{
    std::uint32_t un32Count = 0;
    for (const _DUZ_FILTER_PARAMS& criterion : std::span(in_Filter.aParams.get(), in_Filter.un32NbParams)) {
        if (RefusesPeer(criterion, in_Peer)) {
            un32Count = 0;
            break;
        }
        if (!Concerns(in_hLib, criterion, in_Peer))
            continue;
        if (out_aCriteria)
            out_aCriteria[un32Count] = criterion;
        ++un32Count;
    }
    if (out_pun32Count)
        *out_pun32Count = un32Count;
    return un32Count > 0;
}

DUZ_RESULT DuzSendRemoteFilterClear(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    if (!KnowsFilters(io_Peer))
        return DUZ_RESULT_API_OK;
    const DUZ_MSG_HANDLE hMsg =
        DuzLibraryMsgCreate(in_hLib, DUZ_MSG_ID_GW_OP_HOST_FILTER_CLEAR, DUZ_MSG_TYPE_OPERATION,
                            io_Peer.hPeer, sizeof(DuzRemoteFilterClearBody));
    if (!hMsg)
        return DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
    const auto Set = [](auto& szField, const char* pszText) {
        Snprintf(szField, sizeof(szField), "%s", pszText);
    };
    auto& Body = DuzLibraryMsgBody<DuzRemoteFilterClearBody>(*hMsg);
    Body.un32Version = DUZ_REMOTE_FILTER_VERSION;
    Body.un32EchoValue = io_Peer.un32EchoValue;
    Set(Body.szHostName, in_hLib->Params.szHostName);
    Set(Body.szApplicationName, in_hLib->Params.szApplicationName);
    Set(Body.szGwAddress0, in_hLib->Network.szLocalGw0);
    Set(Body.szGwAddress1, in_hLib->Network.szLocalGw1);
    Set(Body.szVersion, in_hLib->Params.szVersion);
    DuzQueueLibraryMsg(in_hLib, io_Peer, hMsg);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzSendRemoteFilterCreate(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer,
                                     const DuzFilterContext& in_Filter)
{
    std::uint32_t un32Count = 0;
    if (!KnowsFilters(io_Peer) || !DuzAdapterFilterTestMatch(in_hLib, io_Peer, in_Filter, &un32Count))
        return DUZ_RESULT_API_OK;
    const DUZ_MSG_HANDLE hMsg = DuzLibraryMsgCreate(
        in_hLib, DUZ_MSG_ID_GW_OP_HOST_FILTER_CREATE, DUZ_MSG_TYPE_OPERATION, io_Peer.hPeer,
        static_cast<std::uint32_t>(sizeof(DuzRemoteFilterCreateBody) +
                                   un32Count * sizeof(_DUZ_FILTER_PARAMS)));
    if (!hMsg)
        return DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
    auto& Body = DuzLibraryMsgBody<DuzRemoteFilterCreateBody>(*hMsg);
    Body = {DUZ_REMOTE_FILTER_VERSION, 0, in_Filter.un32Number, un32Count};
    DuzAdapterFilterTestMatch(in_hLib, io_Peer, in_Filter, nullptr,
                              reinterpret_cast<_DUZ_FILTER_PARAMS*>(&Body + 1));
    DuzQueueLibraryMsg(in_hLib, io_Peer, hMsg);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzSendRemoteFilterModify(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer,
                                     const DuzFilterContext& in_Filter)
{
    if (io_Peer.un32Build < BUILD_REPLACES_FILTERS) {
        const DUZ_RESULT result = DuzSendRemoteFilterDestroy(in_hLib, io_Peer, in_Filter);
        if (DuzFailed(result))
            return result;
    }
    return DuzSendRemoteFilterCreate(in_hLib, io_Peer, in_Filter);
}

DUZ_RESULT DuzSendRemoteFilterDestroy(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer,
                                      const DuzFilterContext& in_Filter)
{
    return KnowsFilters(io_Peer)
               ? SendWord(in_hLib, io_Peer, DUZ_MSG_ID_GW_OP_HOST_FILTER_DESTROY, in_Filter.un32Number)
               : DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzSendRemoteFilterDone(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    return KnowsFilters(io_Peer) ? SendWord(in_hLib, io_Peer, DUZ_MSG_ID_GW_OP_HOST_FILTER_DONE, 0)
                                 : DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzSendRemoteFlowControlLevel(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    return io_Peer.fIsAdapter && io_Peer.un32Build >= BUILD_KNOWS_FLOW_CONTROL
               ? SendWord(in_hLib, io_Peer, DUZ_MSG_ID_GW_OP_HOST_FLOW_CONTROL_LEVEL,
                          io_Peer.un32FlowControlConfigured)
               : DUZ_RESULT_API_OK;
}
