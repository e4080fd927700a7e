// Which entities are traced: those that the configuration names, and those that the command line selects
// among the stacks found on the adapters. Each is in one group, and switched on at its adapter.
#include "CZUZerIzazu.h"
#include "FieldString.h"
#include "classes/common/RevudLog.h"
#include "hostlib/DuzApi.h"
#include "utillib/DuzText.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

namespace {

// Names come from operators, who don't care, and from adapters.
bool IsSameName(const char* in_pszFirst, const char* in_pszSecond)
{
    return Stricmp(in_pszFirst, in_pszSecond) == 0;
}

bool IsLink(const CZUZerIzazuEntityParams& in_Entity)
{
    return in_Entity.mun32Type != ZUZERIZAZU_ENTITY_TYPE_SIP &&
           in_Entity.mun32Type != ZUZERIZAZU_ENTITY_TYPE_CASR2;
}

// Whether both would be shown the same packets.
bool IsSameSource(const CZUZerIzazuEntityParams& a, const CZUZerIzazuEntityParams& b)
{
    if (a.mstrAdapterName != b.mstrAdapterName)
        return false;
    if (IsLink(a) && IsLink(b))
        return a.mun32Trunk == b.mun32Trunk && a.mun32TimeslotMask == b.mun32TimeslotMask &&
               a.mun8TimeslotBitMask == b.mun8TimeslotBitMask;
    if (a.mun32Type != b.mun32Type)
        return false;
    if (a.mun32Type == ZUZERIZAZU_ENTITY_TYPE_CASR2)
        return a.mun32Trunk == b.mun32Trunk;
    return a.mstrEthPort == b.mstrEthPort && a.mun32Transport == b.mun32Transport &&
           a.mstrIpMask == b.mstrIpMask && a.mun32Port == b.mun32Port;
}

} // namespace

// --- What adapters report --------------------------------------------------------------------------------
void CZUZerIzazu::HandleNotifAdapterReady(const _DUZ_MSG_HEADER& in_Msg)
{
    constexpr const char* FUNCTION = "CZUZerIzazu::HandleNotifAdapterReady";
    const auto* const pNotif = DuzPayload(&in_Msg, in_Msg.un32Length).As<_ZUZERIZAZU_NOTIF_ADAPTER_READY>();
    if (!pNotif)
        return DropMalformed(in_Msg);
    if (mfStopping)
        return;
    const CKPCAFString strAdapter = FieldString(pNotif->AdapterInfo.szAdapterName);
    const CKPCAFString strOtherName = FieldString(pNotif->AdapterInfo.szName);
    KnownAdapter* const pKnown = mAdapters.Find(strAdapter);
    if (!pKnown) {
        REVUD::LogFailure(FUNCTION,
                          "Adapter context not found, when receiving ZUZERIZAZU_NOTIF_ADAPTER_READY",
                          DUZ_RESULT_FAIL);
        return;
    }
    CZUZerIzazuAdapter& adapter = *pKnown->mpAdapter;
    // The message may be older than the adapter's last return. It will report again.
    if (!adapter.IsAdapterReady())
        return;

    ResumeTraces(adapter);
    for (const CZUZerIzazuEntityParams& configured : mConfiguration.mSigTraceParams.mEntities) {
        CZUZerIzazuEntityParams entity;
        if (configured.mun32Type == ZUZERIZAZU_ENTITY_TYPE_H248)
            continue; // of no adapter
        if (configured.mun32Type == ZUZERIZAZU_ENTITY_TYPE_SYSMGR) {
            if (!adapter.GetEntityInformation(configured.mstrEntityName, &entity))
                continue;
            entity.mstrGroupName = configured.mstrGroupName;
            entity.mfCapFile = configured.mfCapFile;
            entity.mfExtended = configured.mfExtended;
        } else if (IsSameName(configured.mstrAdapterName, strAdapter) ||
                   IsSameName(configured.mstrAdapterName, strOtherName)) {
            entity = configured;
        } else {
            continue;
        }
        entity.mstrAdapterName = strAdapter;
        (void)AttachEntityToGroup(adapter, entity, true);
    }

    const auto IsChosen = [&](const CKPCAFString& strChosen) { return IsSameName(strChosen, strAdapter); };
    if (!IsSameName(mCmdLine.mstrAdapter, "ALL") && !std::ranges::any_of(mCmdLine.mstrAdapters, IsChosen))
        return;
    LogTrace(KPMSG,
             "\033[32mActivate all signaling entities on %s SS7=%u ISDN=%u CASR2=%u SIP=%u H248=%u "
             "TXT2PCAP=%u EXTENDED=%u\033[m",
             strAdapter.c_str(), mCmdLine.mfSs7, mCmdLine.mfIsdn, mCmdLine.mfCasr2, mCmdLine.mfIp,
             mCmdLine.mfH248, mCmdLine.mfPcap, mCmdLine.mfCasr2Extended);
    (void)adapter.ActivateAllTraces(mCmdLine);
}

void CZUZerIzazu::HandleNotifActivateMonitoring(const _DUZ_MSG_HEADER& in_Msg)
{
    constexpr const char* FUNCTION = "CZUZerIzazu::HandleNotifActivateMonitoring";
    const auto* const pNotif =
        DuzPayload(&in_Msg, in_Msg.un32Length).As<_ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING>();
    if (!pNotif)
        return DropMalformed(in_Msg);
    if (mfStopping)
        return;
    KnownAdapter* const pKnown = mAdapters.Find(FieldString(pNotif->AdapterInfo.szAdapterName));
    if (!pKnown) {
        REVUD::LogFailure(FUNCTION,
                          "Adapter context not found, when receiving ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING",
                          DUZ_RESULT_FAIL);
        return;
    }
    CZUZerIzazuEntityParams entity;
    if (!pKnown->mpAdapter->GetEntityInformation(FieldString(pNotif->szEntityName), &entity))
        return;
    entity.mstrGroupName = FieldString(pNotif->szGroupName);
    entity.mun32Port = pNotif->un32Port;
    entity.mfCapFile = static_cast<std::uint8_t>(pNotif->fCapFile);
    entity.mfExtended = static_cast<std::uint8_t>(pNotif->fExtended);
    if (mCmdLine.mun32DurationMs != ZUZERIZAZU_DURATION_NO_LIMIT &&
        entity.mun32Type == ZUZERIZAZU_ENTITY_TYPE_CASR2)
        entity.mfCapFile = 0;
    (void)AttachEntityToGroup(*pKnown->mpAdapter, entity, false);
}

// --- Entities join and leave groups ----------------------------------------------------------------------
DUZ_RESULT CZUZerIzazu::AttachEntityToGroup(CZUZerIzazuAdapter& in_Adapter,
                                            CZUZerIzazuEntityParams& io_Entity, bool in_fTrustedName)
{
    constexpr const char* FUNCTION = "CZUZerIzazu::AttachEntityToGroup";
    CZUZerIzazuGrp* pGroup = mGroups.Find(io_Entity.mstrGroupName);
    if (!pGroup)
        pGroup = CreateGroup(io_Entity, in_fTrustedName);
    if (!pGroup)
        return DUZ_RESULT_FAIL;
    if (pGroup->mun32Type != io_Entity.mun32Type)
        return REVUD::LogFailure(FUNCTION,
                                 "Type mismatch: SS7, ISDN and SIP cannot be merged inside the same group",
                                 DUZ_RESULT_FAIL);
    const auto known = std::ranges::find_if(pGroup->mEntities, [&](const auto& pEntity) {
        return pEntity->mstrEntityName == io_Entity.mstrEntityName &&
               pEntity->mstrAdapterName == io_Entity.mstrAdapterName;
    });
    if (known != pGroup->mEntities.end()) {
        if (!(*known)->mfActive)
            SwitchOn(in_Adapter, *pGroup, **known);
        return DUZ_RESULT_OK;
    }

    io_Entity.mun64EntityId = GetNextEntityId();
    const CZUZerIzazuEntityParams* pOther = nullptr;
    ForEachEntity([&](CZUZerIzazuGrp&, const CZUZerIzazuEntityParams& entity) {
        if (!pOther && IsSameSource(entity, io_Entity))
            pOther = &entity;
    });
    if (pOther) {
        LogTrace(KPERR, "Trying to monitor twice the same entity on %s, %s:%s conflict with %s:%s",
                 in_Adapter.GetAdapterName(), io_Entity.mstrEntityName.c_str(),
                 io_Entity.mstrGroupName.c_str(), pOther->mstrEntityName.c_str(),
                 pOther->mstrGroupName.c_str());
        return DUZ_RESULT_OK;
    }
    SwitchOn(in_Adapter, *pGroup, pGroup->AddEntity(io_Entity));
    return DUZ_RESULT_OK;
}

CZUZerIzazuGrp* CZUZerIzazu::CreateGroup(const CZUZerIzazuEntityParams& in_Entity, bool in_fTrustedName)
{
    CZUZerIzazuGrp* const pGroup = mGroups.Alloc({}, in_Entity.mstrGroupName);
    if (!pGroup) {
        REVUD::LogFailure("CZUZerIzazu::AttachEntityToGroup",
                          "No more group context (increase ZUZERIZAZU_MAX_GROUPS define)", DUZ_RESULT_FAIL);
        return nullptr;
    }
    pGroup->mstrGroupName = in_Entity.mstrGroupName;
    pGroup->mfTrustedName = in_fTrustedName;
    pGroup->mun32Type = in_Entity.mun32Type;
    pGroup->mfCapFile = in_Entity.mfCapFile;
    pGroup->mfStdout = mCmdLine.mfStdout != 0;
    pGroup->mfOldIsdn = mCmdLine.mfOldIsdn != 0;
    pGroup->mpfQuit = &mfQuit;
    if (!DuzFailed(pGroup->JoinOutput()))
        return pGroup;
    mGroups.Free({}, pGroup);
    return nullptr;
}

DUZ_RESULT CZUZerIzazu::DetachEntity(CZUZerIzazuGrp& io_Group, CZUZerIzazuEntityParams& io_Entity)
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    KnownAdapter* const pKnown = mAdapters.Find(io_Entity.mstrAdapterName);
    if (!pKnown)
        return DUZ_RESULT_OK;
    LogTrace(KPMSG, "Free entity: \033[32m%s:%s\033[m in group \033[32m%s\033[m",
             pKnown->mpAdapter->GetAdapterName(), io_Entity.mstrEntityName.c_str(),
             io_Entity.mstrGroupName.c_str());
    (void)ActivateEntityTraces(*pKnown->mpAdapter, io_Entity, 0);
    mIndex.Remove(io_Entity);
    std::erase_if(io_Group.mEntities, [&](const auto& pEntity) { return pEntity.get() == &io_Entity; });
    return DUZ_RESULT_OK;
}

// --- Traces go on and off --------------------------------------------------------------------------------

// An adapter that comes back has forgotten what was traced, and its stacks may lie elsewhere now.
void CZUZerIzazu::ResumeTraces(CZUZerIzazuAdapter& in_Adapter)
{
    ForEachEntity([&](CZUZerIzazuGrp& io_Group, CZUZerIzazuEntityParams& io_Entity) {
        if (io_Entity.mfActive || io_Entity.mstrAdapterName != in_Adapter.GetAdapterName())
            return;
        CZUZerIzazuEntityParams found;
        if (in_Adapter.GetEntityInformation(io_Entity.mstrEntityName, &found) &&
            found.mun32Type == io_Entity.mun32Type && found.mun32Type != ZUZERIZAZU_ENTITY_TYPE_SIP) {
            io_Entity.mun32Trunk = found.mun32Trunk;
            io_Entity.mun32TimeslotMask = found.mun32TimeslotMask;
            io_Entity.mun8TimeslotBitMask = found.mun8TimeslotBitMask;
            io_Entity.mstrEthPort = found.mstrEthPort;
            io_Entity.mstrIpMask = found.mstrIpMask;
        }
        SwitchOn(in_Adapter, io_Group, io_Entity);
    });
}

void CZUZerIzazu::SwitchOn(CZUZerIzazuAdapter& in_Adapter, CZUZerIzazuGrp& io_Group,
                           CZUZerIzazuEntityParams& io_Entity)
{
    LogTrace(KPMSG, "Allocate entity: add \033[32m%s:%s\033[m in group \033[32m%s\033[m %s",
             in_Adapter.GetAdapterName(), io_Entity.mstrEntityName.c_str(), io_Group.mstrGroupName.c_str(),
             io_Group.mfCapFile ? "CAP" : "FORMAT");
    mIndex.Add(in_Adapter.GetAdapterHandle(), io_Group, io_Entity);
    if (DuzFailed(ActivateEntityTraces(in_Adapter, io_Entity, 1)))
        LogTrace(KPERR, "Failed to allocate entity: %s:%s in group %s", in_Adapter.GetAdapterName(),
                 io_Entity.mstrEntityName.c_str(), io_Group.mstrGroupName.c_str());
}

DUZ_RESULT CZUZerIzazu::ActivateEntityTraces(CZUZerIzazuAdapter& in_Adapter,
                                             CZUZerIzazuEntityParams& io_Entity, std::uint32_t in_fOn)
{
    constexpr const char* FUNCTION = "CZUZerIzazu::ActivateEntityTraces";
    io_Entity.mfActive = false;
    DUZ_RESULT result = DUZ_RESULT_FAIL;
    switch (io_Entity.mun32Type) {
    case ZUZERIZAZU_ENTITY_TYPE_SS7:
    case ZUZERIZAZU_ENTITY_TYPE_ISDN:
    case ZUZERIZAZU_ENTITY_TYPE_LAPD: {
        _KPB_TSI_CTR_OP_TRACE request{};
        request.fOn = in_fOn;
        request.un32Trunk = io_Entity.mun32Trunk;
        request.un32TimeslotMask = io_Entity.mun32TimeslotMask;
        request.un8TimeslotBitMask = io_Entity.mun8TimeslotBitMask;
        result = SendRequest(in_Adapter, KPB_MSG_ID_TSI_CTR_OP_TRACE, request);
        break;
    }
    case ZUZERIZAZU_ENTITY_TYPE_SIP: {
        _KPB_TUCL_OP_TRACE request{};
        request.un32TuclModule = in_Adapter.GetTuclModule();
        if (request.un32TuclModule == 0)
            return REVUD::LogFailure(FUNCTION,
                                     "Cannot allocate SIP entity, no TUCL module found on this adapter",
                                     DUZ_RESULT_FAIL);
        request.fOn = in_fOn;
        Snprintf(request.szEthPort, sizeof(request.szEthPort), "%s",
                 std::as_const(io_Entity.mstrEthPort).duz_tolower().c_str());
        Snprintf(request.szIpAddress, sizeof(request.szIpAddress), "%s", io_Entity.mstrIpMask.c_str());
        request.un32Transport = io_Entity.mun32Transport;
        request.un32Port = io_Entity.mun32Port;
        request.un64EntityId = io_Entity.mun64EntityId;
        result = SendRequest(in_Adapter, KPB_MSG_ID_TUCL_OP_TRACE, request, io_Entity.mun64EntityId);
        break;
    }
    case ZUZERIZAZU_ENTITY_TYPE_CASR2:
        if (in_fOn) {
            _KPB_SIGTRACE_OP_ALLOC request{};
            request.un32Trunk = io_Entity.mun32Trunk;
            request.un32Mode = io_Entity.mfExtended ? 2u : 1u;
            result = SendRequest(in_Adapter, KPB_MSG_ID_SIGTRACE_OP_ALLOC, request);
        } else {
            _KPB_SIGTRACE_OP_FREE request{};
            request.un32Trunk = io_Entity.mun32Trunk;
            result = SendRequest(in_Adapter, KPB_MSG_ID_SIGTRACE_OP_FREE, request);
        }
        break;
    default:
        return REVUD::LogFailure(FUNCTION, "Invalid signaling entity type, not supported", DUZ_RESULT_FAIL);
    }
    io_Entity.mfActive = in_fOn != 0 && !DuzFailed(result);
    return result;
}

template <typename REQUEST>
DUZ_RESULT CZUZerIzazu::SendRequest(CZUZerIzazuAdapter& in_Adapter, std::uint32_t in_un32MsgId,
                                    const REQUEST& in_Request, std::uint64_t in_un64UserContext2)
{
    constexpr const char* FUNCTION = "CZUZerIzazu::ActivateEntityTraces";
    DUZ_MSG_HANDLE hMsg = nullptr;
    DUZ_RESULT result = DUZGetMsg(mhDuzLib, sizeof(REQUEST), &hMsg);
    if (DuzFailed(result))
        return REVUD::LogFailure(FUNCTION, "DUZGetMsg failed", result);
    hMsg->MsgId = in_un32MsgId;
    hMsg->MsgType = DUZ_MSG_TYPE_OPERATION;
    hMsg->hAdapter = in_Adapter.GetAdapterHandle();
    hMsg->un64UserContext1 = mun64UserContext;
    hMsg->un64UserContext2 = in_un64UserContext2;
    hMsg->un32PayloadLength = sizeof(REQUEST);
    std::memset(hMsg->Payload(), 0, hMsg->un32PayloadMaxLength);
    REQUEST& request = *new (hMsg->Payload()) REQUEST(in_Request);
    request.un32Version = 1;
    result = DUZSendMsg(mhDuzLib, &hMsg, nullptr);
    if (DuzFailed(result))
        return REVUD::LogFailure(FUNCTION, "DUZSendMsg failed", result);
    if (KnownAdapter* const pKnown = mAdapters.Find(in_Adapter.GetAdapterName()))
        ++pKnown->mun32NbOpenRequests;
    return DUZ_RESULT_OK;
}

CZUZerIzazu::KnownAdapter* CZUZerIzazu::FindAdapter(DUZ_ADAPTER_HANDLE in_hAdapter)
{
    mAdapters.First();
    while (KnownAdapter* const pKnown = mAdapters.Next())
        if (pKnown->mpAdapter->GetAdapterHandle() == in_hAdapter)
            return pKnown;
    return nullptr;
}
