// From the parameters of a stack or link to the entity that can be traced.
#include "StackDiscovery.h"

#include "classes/common/RevudLog.h"
#include "hostlib/DuzHaNames.h"
#include "utillib/DuzText.h"

#include <iterator>

namespace {

constexpr std::uint32_t TRUNK_MASK = 0xFFF;

struct StackName {
    explicit StackName(std::uint64_t in_un64Context)
    {
        HaManagerExtractOneUserContext(in_un64Context, szText, sizeof(szText));
    }
    explicit StackName(const be64 (&in_aun64Contexts)[2])
    {
        HaManagerExtractUserContexts(in_aun64Contexts[0], in_aun64Contexts[1], szText, sizeof(szText));
    }
    char szText[128];
};

std::uint8_t TimeslotBitMask(std::uint32_t in_un32BitMode)
{
    return in_un32BitMode == 2 ? 0x7F : in_un32BitMode == 3 ? 0x7E : 0xFF;
}

void SetHdlc(CZUZerIzazuEntityParams& io_Stack, std::uint32_t in_un32Trunk, std::uint32_t in_un32TimeslotMask,
             std::uint8_t in_un8TimeslotBitMask, const char* in_pszPrefix)
{
    io_Stack.mun32Trunk = in_un32Trunk & TRUNK_MASK;
    io_Stack.mun32TimeslotMask = in_un32TimeslotMask;
    io_Stack.mun8TimeslotBitMask = in_un8TimeslotBitMask;
    io_Stack.mstrGroupName.Format("%s_%02u_%08X_%02x", in_pszPrefix, io_Stack.mun32Trunk,
                                  io_Stack.mun32TimeslotMask, io_Stack.mun8TimeslotBitMask);
}

struct IsdnVariant {
    const char* pszName;
    std::uint32_t un32TimeslotMask; // of the D-channel
};
constexpr IsdnVariant ISDN_VARIANTS[] = {
    {"4ESS", 0x01000000},          {"AUS PRI", 0x01000000},   {"5ESS PRI", 0x01000000},
    {"NET5", 0x00010000},          {"DMS PRI", 0x01000000},   {"US NI2 PRI", 0x01000000},
    {"HONG KONG PRI", 0x01000000}, {"JAPAN INS", 0x01000000},
};

// Captures carry the text behind 4 other bytes, in words of 8.
CKPCAFString IsdnDescription(const CKPCAFString& in_strName, const char* in_pszVariant, bool in_fUser)
{
    CKPCAFString strText;
    strText.Format("%s:%s:%s", in_strName.c_str(), in_pszVariant, in_fUser ? "USER" : "NET");
    while ((strText.length() + 4) % 8 != 0)
        strText += " ";
    return strText;
}

} // namespace

CZUZerIzazuEntityParams StackDiscovery::NewStack(_ZUZERIZAZU_ENTITY_TYPE in_Type) const
{
    CZUZerIzazuEntityParams stack;
    stack.mun32Type = in_Type;
    stack.mstrAdapterName = mAdapter.szAdapterName;
    return stack;
}

CKPCAFString StackDiscovery::FreeName(const char* in_pszName, const CZUZerIzazuEntityParams& in_Stack)
{
    return mStacks.Find(in_pszName) ? in_Stack.mstrGroupName : CKPCAFString(in_pszName);
}

void StackDiscovery::Add(const CZUZerIzazuEntityParams& in_Stack)
{
    if (CZUZerIzazuEntityParams* const pStack = mStacks.Alloc({}, in_Stack.mstrEntityName))
        *pStack = in_Stack;
    else
        mLog.LogTrace(KPERR, "Too many signaling entities detected (increase max entities per adapter)");
}

void StackDiscovery::OnMtp2Link(const Question&, const DuzPayload& in_Payload)
{
    const auto& params = *in_Payload.As<_KPB_MTP2_LINK_PARAMS>();
    std::uint32_t un32TimeslotMask = 0;
    for (std::size_t i = 0; i < std::size(params.afTimeslot); ++i)
        un32TimeslotMask |= std::uint32_t{params.afTimeslot[i] != 0} << i;
    const StackName name(params.aun64Name);

    CZUZerIzazuEntityParams stack = NewStack(ZUZERIZAZU_ENTITY_TYPE_SS7);
    SetHdlc(stack, params.un32Trunk, un32TimeslotMask, TimeslotBitMask(params.un32BitMode), "ss7_trk");
    mLog.LogTrace(KPMSG, "\033[36m<Sync> %s: MTP2 LINK: trk=%2u tsmask=%08X-%X name=%s",
                  mAdapter.szAdapterName, stack.mun32Trunk, stack.mun32TimeslotMask,
                  stack.mun8TimeslotBitMask, name.szText);
    stack.mstrEntityName = FreeName(name.szText, stack);
    Add(stack);
}

void StackDiscovery::OnLapdLink(const Question&, const DuzPayload& in_Payload)
{
    const auto& params = *in_Payload.As<_KPB_LAPD_LINK_PARAMS>();
    const std::uint32_t un32Timeslot = params.un32Timeslot & 63;
    const StackName name(params.aun64Name);

    CZUZerIzazuEntityParams stack = NewStack(ZUZERIZAZU_ENTITY_TYPE_LAPD);
    SetHdlc(stack, params.un32Trunk, un32Timeslot < 32 ? 1u << un32Timeslot : 0,
            TimeslotBitMask(params.un32BitMode), "lapd_trk");
    mLog.LogTrace(KPMSG, "\033[36m<Sync> %s: LAPD LINK: trk=%2u ts=%08X tsmask=%X name=%s",
                  mAdapter.szAdapterName, stack.mun32Trunk, stack.mun32TimeslotMask,
                  stack.mun8TimeslotBitMask, name.szText);
    stack.mstrEntityName = FreeName(name.szText, stack);
    Add(stack);
}

void StackDiscovery::OnCasr2(const Question&, const DuzPayload& in_Payload)
{
    const auto& params = *in_Payload.As<_KPB_CASR2_PARAMS>();
    const StackName name(params.un64Name);

    CZUZerIzazuEntityParams stack = NewStack(ZUZERIZAZU_ENTITY_TYPE_CASR2);
    stack.mun32Trunk = params.un32Trunk & TRUNK_MASK;
    stack.mun8TimeslotBitMask = 0;
    stack.mstrGroupName.Format("casr2_trk_%02u", stack.mun32Trunk);
    mLog.LogTrace(KPMSG, "\033[36m<Sync> %s: CASR2: trk=%2u name=%s", mAdapter.szAdapterName,
                  stack.mun32Trunk, name.szText);
    stack.mstrEntityName = FreeName(name.szText, stack);
    Add(stack);
}

void StackDiscovery::OnTucl(const Question&, const DuzPayload& in_Payload)
{
    const StackName name(in_Payload.As<_KPB_TUCL_PARAMS>()->aun64Name);
    mLog.LogTrace(KPMSG, "\033[36m<Sync> %s: TUCL", mAdapter.szAdapterName);

    CZUZerIzazuEntityParams stack = NewStack(ZUZERIZAZU_ENTITY_TYPE_SIP);
    char szEntityName[128];
    Snprintf(szEntityName, sizeof(szEntityName), "%s_%s", mAdapter.szAdapterName, name.szText);
    stack.mstrEntityName = szEntityName;
    stack.mstrEthPort = "any";
    stack.mstrIpMask = "255.255.255.255";
    stack.mstrGroupName.Format("ip_%s_%u", stack.mstrEthPort.c_str(), stack.mun32Port);
    Add(stack);
}

void StackDiscovery::OnIsdn(const Question&, const DuzPayload& in_Payload)
{
    const auto& params = *in_Payload.As<_KPB_ISDN_PARAMS>();
    const std::uint32_t un32Variant = params.un32Variant;
    if (un32Variant == 0 || un32Variant > std::size(ISDN_VARIANTS)) {
        REVUD::LogFailure("CZUZerIzazuAdapter::HandleIsdnOpGetParamsResponse", "Unknown isdn variant",
                          DUZ_RESULT_FAIL);
        return;
    }
    const IsdnVariant& variant = ISDN_VARIANTS[un32Variant - 1];
    const std::uint8_t un8TimeslotBitMask = params.un32Flags & 0x200 ? 0x7F : 0xFF;

    CZUZerIzazuEntityParams stack = NewStack(ZUZERIZAZU_ENTITY_TYPE_ISDN);
    stack.mstrIpMask = mAdapter.szIpAddress0;
    const auto AddChannel = [&](std::uint32_t un32Trunk, const char* pszName, bool fBackup) {
        SetHdlc(stack, un32Trunk, variant.un32TimeslotMask, un8TimeslotBitMask,
                fBackup ? "isdn_dbak" : "isdn_trk");
        mLog.LogTrace(KPMSG, "\033[36m<Sync> %s: ISDN: trk=%2u tsmask=%08X-%X name=%s",
                      mAdapter.szAdapterName, stack.mun32Trunk, stack.mun32TimeslotMask,
                      stack.mun8TimeslotBitMask, pszName);
        stack.mstrEntityName = fBackup ? CKPCAFString(pszName) : FreeName(pszName, stack);
        stack.mstrEthPort = IsdnDescription(stack.mstrEntityName, variant.pszName, params.un32Side == 1);
        Add(stack);
    };
    AddChannel(*in_Payload.As<be32>(KPB_ISDN_TRUNKS_OFFSET), StackName(params.un64Name).szText, false);

    // A second D-channel takes over when the first fails.
    const std::size_t backup = params.un8BackupIndex;
    const be32* const pTrunk = in_Payload.As<be32>(KPB_ISDN_TRUNKS_OFFSET + backup * sizeof(be32));
    if (backup != 0 && backup < params.un32NbTrunks && pTrunk)
        AddChannel(*pTrunk, CKPCAFString(stack.mstrEntityName + "_BAK"), true);
}
