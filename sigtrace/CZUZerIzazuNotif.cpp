// What the adapters send: traced packets and events, which go to the group of their entity, and the answers
// to the requests that switch traces on and off.
#include "CZUZerIzazu.h"
#include "classes/common/RevudLog.h"

#include <algorithm>
#include <iterator>

void CZUZerIzazu::HandleMsg(const _DUZ_MSG_HEADER& in_Msg)
{
    struct Handler {
        std::uint32_t MsgId;
        const char* pszName;
        void (CZUZerIzazu::*pFct)(const _DUZ_MSG_HEADER& in_Msg);
    };
    // The most frequent ones first.
    static constexpr Handler HANDLERS[] = {
        {KPB_MSG_ID_TSI_CTR_NOTIF_SS7_TRACE, "CZUZerIzazu::HandleTsiCtrNotifSs7Trace",
         &CZUZerIzazu::HandleTsiCtrNotifSs7Trace},
        {KPB_MSG_ID_TSI_CTR_NOTIF_ISDN_TRACE, "CZUZerIzazu::HandleTsiCtrNotifIsdnTrace",
         &CZUZerIzazu::HandleTsiCtrNotifIsdnTrace},
        {KPB_MSG_ID_TUCL_NOTIF_TRACE, "CZUZerIzazu::HandleTuclNotifTrace",
         &CZUZerIzazu::HandleTuclNotifTrace},
        {KPB_MSG_ID_SIGTRACE_NOTIF_CASR2_CAS_BITS, "CZUZerIzazu::HandleSigtraceNotifCasr2CasBits",
         &CZUZerIzazu::HandleCasr2Notif<_KPB_SIGTRACE_NOTIF_CASR2_CAS_BITS,
                                        &CZUZerIzazuGrp::WriteCasr2CasBitsData>},
        {KPB_MSG_ID_SIGTRACE_NOTIF_CASR2_TONE, "CZUZerIzazu::HandleSigtraceNotifCasr2Tone",
         &CZUZerIzazu::HandleCasr2Notif<_KPB_SIGTRACE_NOTIF_CASR2_TONE, &CZUZerIzazuGrp::WriteCasr2ToneData>},
        {KPB_MSG_ID_SIGTRACE_NOTIF_EXTENDED_STATE, "CZUZerIzazu::HandleSigtraceNotifExtendedState",
         &CZUZerIzazu::HandleCasr2Notif<_KPB_SIGTRACE_NOTIF_EXTENDED_STATE,
                                        &CZUZerIzazuGrp::WriteCasr2ExtendedStateData>},
        {KPB_MSG_ID_TSI_CTR_OP_TRACE, "CZUZerIzazu::HandleTsiCtrOpTrace", &CZUZerIzazu::HandleOpAnswer},
        {KPB_MSG_ID_TUCL_OP_TRACE, "CZUZerIzazu::HandleTuclOpTrace", &CZUZerIzazu::HandleOpAnswer},
        {KPB_MSG_ID_SIGTRACE_OP_ALLOC, "CZUZerIzazu::HandleSigtraceOpAlloc", &CZUZerIzazu::HandleOpAnswer},
        {KPB_MSG_ID_SIGTRACE_OP_FREE, "CZUZerIzazu::HandleSigtraceOpFree", &CZUZerIzazu::HandleOpAnswer},
        {DUZ_MSG_ID_API_NOTIF_ADAPTER_ADDED, "CZUZerIzazu::HandleAdapterAdded",
         &CZUZerIzazu::HandleAdapterAdded},
        {DUZ_MSG_ID_API_NOTIF_ADAPTER_REMOVED, "CZUZerIzazu::HandleAdapterRemoved",
         &CZUZerIzazu::HandleAdapterRemoved},
        {ZUZERIZAZU_NOTIF_ADAPTER_READY, "CZUZerIzazu::HandleNotifAdapterReady",
         &CZUZerIzazu::HandleNotifAdapterReady},
        {ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING, "CZUZerIzazu::HandleNotifActivateMonitoring",
         &CZUZerIzazu::HandleNotifActivateMonitoring},
    };
    const Handler* const pHandler = std::ranges::find(HANDLERS, in_Msg.MsgId.Get(), &Handler::MsgId);
    if (pHandler == std::end(HANDLERS)) {
        LogTrace(KPERR, "CZUZerIzazu::MainLoop: Unexpected message id (0x%08x) received", in_Msg.MsgId.Get());
        return;
    }
    (void)REVUD::CatchToResult(pHandler->pszName, [&] {
        (this->*pHandler->pFct)(in_Msg);
        return DUZ_RESULT_OK;
    });
}

void CZUZerIzazu::DropMalformed(const _DUZ_MSG_HEADER& in_Msg)
{
    ++mun32NbMalformed;
    mun32LastMalformedId = in_Msg.MsgId;
}

// Others may trace more of the same adapter, and everybody gets everything. Only of an adapter that isn't
// known (any more) nothing should come.
void CZUZerIzazu::DropStray(const _DUZ_MSG_HEADER& in_Msg)
{
    if (!FindAdapter(in_Msg.hAdapter))
        ++mun32NbStray;
}

// --- Packets ----------------------------------------------------------------------------------------------
void CZUZerIzazu::HandleTsiCtrNotifSs7Trace(const _DUZ_MSG_HEADER& in_Msg)
{
    const DuzPayload payload(&in_Msg, in_Msg.un32Length);
    const auto* const pNotif = payload.As<_KPB_TSI_CTR_NOTIF_SS7_TRACE>();
    const auto frame = payload.Bytes(sizeof(*pNotif), pNotif ? pNotif->un32Length.Get() : 0);
    if (!frame.data())
        return DropMalformed(in_Msg);
    if (pNotif->un32TimeslotMask == 0)
        return;
    const EntityIndex::Entry* const pEntry = mIndex.FindHdlcEntity(
        in_Msg.hAdapter, pNotif->un32Trunk, pNotif->un32TimeslotMask, pNotif->un8TimeslotBitMask);
    if (!pEntry)
        return DropStray(in_Msg);
    ++mun32RxPackets;
    pEntry->mpGroup->WriteSs7PacketData(*pEntry->mpEntity, pEntry->mpEntity->mun32LinkNumber, pNotif->fAnnexA,
                                        pNotif->un32Variant, pNotif->un32PointCodeLength, pNotif->fSent,
                                        frame);
}

void CZUZerIzazu::HandleTsiCtrNotifIsdnTrace(const _DUZ_MSG_HEADER& in_Msg)
{
    const DuzPayload payload(&in_Msg, in_Msg.un32Length);
    const auto* const pNotif = payload.As<_KPB_TSI_CTR_NOTIF_ISDN_TRACE>();
    const auto frame = payload.Bytes(sizeof(*pNotif), pNotif ? pNotif->un32Length.Get() : 0);
    if (!frame.data())
        return DropMalformed(in_Msg);
    if (pNotif->un32TimeslotMask == 0)
        return;
    const EntityIndex::Entry* const pEntry = mIndex.FindHdlcEntity(
        in_Msg.hAdapter, pNotif->un32Trunk, pNotif->un32TimeslotMask, pNotif->un8TimeslotBitMask);
    if (!pEntry)
        return DropStray(in_Msg);
    ++mun32RxPackets;
    pEntry->mpGroup->WriteIsdnPacketData(*pEntry->mpEntity, pNotif->un32Direction, pNotif->un8Side, frame);
}

void CZUZerIzazu::HandleTuclNotifTrace(const _DUZ_MSG_HEADER& in_Msg)
{
    const DuzPayload payload(&in_Msg, in_Msg.un32Length);
    const auto* const pNotif = payload.As<_KPB_TUCL_NOTIF_TRACE>();
    const auto packet = payload.Bytes(sizeof(*pNotif), pNotif ? pNotif->un32Length.Get() : 0);
    if (!packet.data())
        return DropMalformed(in_Msg);
    const EntityIndex::Entry* const pEntry = mIndex.FindTuclEntity(in_Msg.hAdapter, in_Msg.un64UserContext2);
    if (!pEntry)
        return DropStray(in_Msg);
    ++mun32RxPackets;
    pEntry->mpGroup->WriteTuclPacketData(*pEntry->mpEntity, *pNotif, packet);
}

template <typename NOTIF, auto WRITE> void CZUZerIzazu::HandleCasr2Notif(const _DUZ_MSG_HEADER& in_Msg)
{
    const auto* const pNotif = DuzPayload(&in_Msg, in_Msg.un32Length).As<NOTIF>();
    if (!pNotif)
        return DropMalformed(in_Msg);
    const EntityIndex::Entry* const pEntry = mIndex.FindCasr2Entity(in_Msg.hAdapter, pNotif->un32Trunk);
    if (!pEntry)
        return DropStray(in_Msg);
    (pEntry->mpGroup->*WRITE)(*pEntry->mpEntity, *pNotif);
}

// --- Answers ----------------------------------------------------------------------------------------------
void CZUZerIzazu::HandleOpAnswer(const _DUZ_MSG_HEADER& in_Msg)
{
    // Those to other applications may pass here, too.
    if (in_Msg.MsgType != DUZ_MSG_TYPE_RESPONSE || in_Msg.un64UserContext1 != mun64UserContext)
        return;
    if (KnownAdapter* const pKnown = FindAdapter(in_Msg.hAdapter); pKnown && pKnown->mun32NbOpenRequests != 0)
        --pKnown->mun32NbOpenRequests;

    // A refusal may end behind its result; its entity then can't be told.
    const DuzPayload payload(&in_Msg, in_Msg.un32Length);
    const bool fAlloc = in_Msg.MsgId == KPB_MSG_ID_SIGTRACE_OP_ALLOC;
    const be32* const pResult = payload.As<be32>(fAlloc ? offsetof(_KPB_SIGTRACE_OP_ALLOC, un32Result)
                                                        : offsetof(_KPB_TSI_CTR_OP_TRACE, fOn));
    if (!pResult)
        return DropMalformed(in_Msg);
    if (!DuzFailed(*pResult))
        return;

    const char* pszWhat = "allocate sigtrace entity";
    const char* pszLost = pszWhat;
    const EntityIndex::Entry* pEntry = nullptr;
    switch (in_Msg.MsgId) {
    case KPB_MSG_ID_TSI_CTR_OP_TRACE:
        pszWhat = pszLost = "allocate tsi entity";
        if (const auto* const p = payload.As<_KPB_TSI_CTR_OP_TRACE>())
            pEntry = mIndex.FindHdlcEntity(in_Msg.hAdapter, p->un32Trunk, p->un32TimeslotMask,
                                           p->un8TimeslotBitMask);
        break;
    case KPB_MSG_ID_TUCL_OP_TRACE:
        pszWhat = "allocate tucl entity";
        pszLost = "allocate tucl monitoring interface";
        pEntry = mIndex.FindTuclEntity(in_Msg.hAdapter, in_Msg.un64UserContext2);
        break;
    case KPB_MSG_ID_SIGTRACE_OP_FREE:
        pszWhat = pszLost = "free sigtrace entity";
        [[fallthrough]];
    default:
        if (const be32* const pTrunk =
                payload.As<be32>(fAlloc ? offsetof(_KPB_SIGTRACE_OP_ALLOC, un32Trunk)
                                        : offsetof(_KPB_SIGTRACE_OP_FREE_RESPONSE, un32Trunk)))
            pEntry = mIndex.FindCasr2Entity(in_Msg.hAdapter, *pTrunk);
    }
    if (!pEntry) {
        LogTrace(KPERR, "Failed to %s and cannot find it", pszLost);
        return;
    }
    CZUZerIzazuEntityParams& entity = *pEntry->mpEntity;
    entity.mfActive = false;
    LogTrace(KPERR, "Failed to %s: \033[32m%s:%s\033[m in group \033[32m%s\033[m", pszWhat,
             entity.mstrAdapterName.c_str(), entity.mstrEntityName.c_str(), entity.mstrGroupName.c_str());
}
