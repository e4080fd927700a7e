#include "StackDiscovery.h"

#include "classes/common/RevudLog.h"
#include "hostlib/DuzApi.h"

#include <algorithm>
#include <cstring>

namespace {

// More than any adapter answers; keeps a damaged list from flooding it.
constexpr std::uint32_t MAX_OPEN = 1024;

enum : std::uint32_t {
    ADAPTER_CONFIG_GET = 0x04090001,
    MTP2_GET_LIST = 0x04210005,
    MTP2_LINK_GET_LIST = 0x04210014,
    MTP2_LINK_GET_PARAMS = 0x04210012,
    ISDN_GET_LIST = 0x04080004,
    ISDN_GET_PARAMS = 0x04080003,
    CASR2_GET_LIST = 0x04510004,
    CASR2_GET_PARAMS = 0x04510003,
    TUCL_GET_LIST = 0x04390004,
    TUCL_GET_PARAMS = 0x04390003,
    LAPD_GET_LIST = 0x04540005,
    LAPD_LINK_GET_LIST = 0x04540014,
    LAPD_LINK_GET_PARAMS = 0x04540012,
};

struct Family {
    std::uint32_t un32Kind; // in the configuration
    std::uint32_t un32GetList;
};
// In the order in which they are asked for.
constexpr Family FAMILIES[] = {
    {31, MTP2_GET_LIST}, {20, ISDN_GET_LIST}, {59, CASR2_GET_LIST}, {110, TUCL_GET_LIST}, {64, LAPD_GET_LIST},
};

constexpr std::size_t LIST = sizeof(_KPB_STACK_LIST_RESPONSE);

} // namespace

const StackDiscovery::Question StackDiscovery::QUESTIONS[] = {
    {ADAPTER_CONFIG_GET, 2688, "AdapterConfigGet", "Adapter config get failed",
     KPB_CONFIG_CAPABILITIES_OFFSET, &StackDiscovery::OnConfig, 0},

    {MTP2_GET_LIST, 24, "Mtp2OpGetList", "SS7_MTP2_OP_GET_LIST failed", LIST, &StackDiscovery::OnList,
     MTP2_LINK_GET_LIST},
    {MTP2_LINK_GET_LIST, 24, "Mtp2OpLinkGetList", "SS7_MTP2_OP_LINK_GET_LIST failed", LIST,
     &StackDiscovery::OnList, MTP2_LINK_GET_PARAMS},
    {MTP2_LINK_GET_PARAMS, 312, "Mtp2OpLinkGetParams", "SS7_MTP2_OP_LINK_GET_PARAMS failed",
     sizeof(_KPB_MTP2_LINK_PARAMS), &StackDiscovery::OnMtp2Link, 0},

    {ISDN_GET_LIST, 24, "IsdnOpGetList", "ISDN_OP_GET_LIST failed", LIST, &StackDiscovery::OnList,
     ISDN_GET_PARAMS},
    {ISDN_GET_PARAMS, 120, "IsdnOpGetParams", "ISDN_OP_GET_PARAMS failed", sizeof(_KPB_ISDN_PARAMS),
     &StackDiscovery::OnIsdn, 0},

    {CASR2_GET_LIST, 24, "Casr2OpGetList", "CASR2_OP_GET_LIST failed", LIST, &StackDiscovery::OnList,
     CASR2_GET_PARAMS},
    {CASR2_GET_PARAMS, 63032, "Casr2OpGetParams", "CASR2_OP_GET_PARAMS failed", sizeof(_KPB_CASR2_PARAMS),
     &StackDiscovery::OnCasr2, 0},

    {TUCL_GET_LIST, 24, "TuclOpGetList", "TUCL_OP_GET_LIST failed", LIST, &StackDiscovery::OnList,
     TUCL_GET_PARAMS},
    {TUCL_GET_PARAMS, 40, "TuclOpGetParams", "TUCL_OP_GET_PARAMS failed", sizeof(_KPB_TUCL_PARAMS),
     &StackDiscovery::OnTucl, 0},

    {LAPD_GET_LIST, 24, "LapdOpGetList", "LAPD_OP_GET_LIST failed", LIST, &StackDiscovery::OnList,
     LAPD_LINK_GET_LIST},
    {LAPD_LINK_GET_LIST, 24, "LapdOpLinkGetList", "LAPD_OP_LINK_GET_LIST failed", LIST,
     &StackDiscovery::OnList, LAPD_LINK_GET_PARAMS},
    {LAPD_LINK_GET_PARAMS, 112, "LapdOpLinkGetParams", "LAPD_OP_LINK_GET_PARAMS failed",
     sizeof(_KPB_LAPD_LINK_PARAMS), &StackDiscovery::OnLapdLink, 0},
};

const StackDiscovery::Question* StackDiscovery::FindQuestion(std::uint32_t in_un32MsgId)
{
    const auto* const pFound = std::ranges::find(QUESTIONS, in_un32MsgId, &Question::un32MsgId);
    return pFound == std::end(QUESTIONS) ? nullptr : pFound;
}

StackDiscovery::StackDiscovery(CKPCAFLogTrace& in_Log, DUZ_LIB_HANDLE in_hDuzLib,
                               const _DUZ_ADAPTER_INFO& in_Adapter, std::uint64_t in_un64UserContext)
    : mLog(in_Log), mhDuzLib(in_hDuzLib), mAdapter(in_Adapter), mun64UserContext(in_un64UserContext),
      mStacks({}, ZUZERIZAZU_MAX_ENTITIES_PER_ADAPTER, true, false)
{
    static_assert(std::size(FAMILIES) == NB_FAMILIES);
}

StackDiscovery::~StackDiscovery()
{
    mStacks.Clear({});
}

DUZ_RESULT StackDiscovery::Start()
{
    mStacks.Clear({});
    mun32NbOpen = 0;
    mLog.LogTrace(KPMSG, "\033[36m<Sync> %s: Started!", mAdapter.szAdapterName);
    return Ask(ADAPTER_CONFIG_GET);
}

DUZ_RESULT StackDiscovery::Ask(std::uint32_t in_un32MsgId, std::uint32_t in_un32Item)
{
    const Question& question = *FindQuestion(in_un32MsgId);
    const auto Fail = [&](const char* pszReason, DUZ_RESULT result) {
        CKPCAFString strFunction;
        strFunction.Format("CZUZerIzazuAdapter::Send%s", question.pszName);
        return REVUD::LogFailure(strFunction, pszReason, result);
    };
    DUZ_MSG_HANDLE hMsg = nullptr;
    DUZ_RESULT result = DUZGetMsg(mhDuzLib, question.un32Size, &hMsg);
    if (DuzFailed(result))
        return Fail("DUZGetMsg failed", result);
    std::memset(hMsg->Payload(), 0, hMsg->un32PayloadMaxLength);
    hMsg->MsgId = in_un32MsgId;
    hMsg->MsgType = DUZ_MSG_TYPE_OPERATION;
    hMsg->un32PayloadLength = question.un32Size;
    hMsg->hAdapter = mAdapter.hAdapter;
    hMsg->un64UserContext1 = mun64UserContext;
    auto* const pQuery = reinterpret_cast<_KPB_STACK_QUERY*>(hMsg->Payload());
    pQuery->un32Version = 1;
    pQuery->un32Item = in_un32Item;
    result = DUZSendMsg(mhDuzLib, &hMsg, nullptr);
    if (DuzFailed(result))
        return Fail("DUZSendMsg failed", result);
    ++mun32NbOpen;
    return DUZ_RESULT_OK;
}

bool StackDiscovery::HandleAnswer(const _DUZ_MSG_HEADER& in_Msg)
{
    const Question* const pQuestion = FindQuestion(in_Msg.MsgId);
    if (!pQuestion)
        return false;
    CKPCAFString strFunction;
    strFunction.Format("CZUZerIzazuAdapter::Handle%sResponse", pQuestion->pszName);
    REVUD::CatchToResult(strFunction, [&] {
        const DuzPayload payload(&in_Msg, in_Msg.un32Length);
        const auto* const pAnswer = payload.As<_KPB_STACK_QUERY>();
        // The result lies where the question had its item.
        if (pAnswer && DuzFailed(pAnswer->un32Item))
            return REVUD::LogFailure(strFunction, pQuestion->pszRefused, pAnswer->un32Item);
        if (payload.Size() < pQuestion->AnswerSize)
            return REVUD::LogFailure(strFunction, "The answer is cut short", DUZ_RESULT_INVALID_PARAM);
        (this->*pQuestion->pFctOnAnswer)(*pQuestion, payload);
        return DUZ_RESULT_OK;
    });
    // Last, so that what the answer made us ask is counted before it.
    mun32NbOpen -= mun32NbOpen != 0;
    return true;
}

template <typename T>
std::span<const T> StackDiscovery::Records(const DuzPayload& in_Payload, std::size_t in_Offset,
                                           std::uint32_t in_un32Count)
{
    const std::size_t there = (in_Payload.Size() - in_Offset) / sizeof(T);
    if (in_un32Count > there)
        mLog.LogTrace(KPERR, "%s: An answer claims %u records and has %zu", mAdapter.szAdapterName,
                      in_un32Count, there);
    const auto* const pFirst = reinterpret_cast<const T*>(in_Payload.Bytes(in_Offset, 0).data());
    return {pFirst, std::min<std::size_t>(in_un32Count, there)};
}

void StackDiscovery::OnConfig(const Question&, const DuzPayload& in_Payload)
{
    const std::uint32_t un32Count = *in_Payload.As<be32>(KPB_CONFIG_NB_CAPABILITIES_OFFSET);
    for (const auto& c : Records<_KPB_CAPABILITY>(in_Payload, KPB_CONFIG_CAPABILITIES_OFFSET, un32Count)) {
        const auto* const pFamily = std::ranges::find(FAMILIES, c.un32Kind.Get(), &Family::un32Kind);
        if (pFamily != std::end(FAMILIES))
            maun32NbStacks[pFamily - FAMILIES] = std::min(c.aun32Count[0].Get(), c.aun32Count[1].Get());
    }
    for (std::size_t i = 0; i < NB_FAMILIES; ++i)
        if (maun32NbStacks[i] != 0)
            Ask(FAMILIES[i].un32GetList);
}

void StackDiscovery::OnList(const Question& in_Question, const DuzPayload& in_Payload)
{
    const auto* const pList = in_Payload.As<_KPB_STACK_LIST_RESPONSE>();
    const auto items = Records<be32>(in_Payload, sizeof(*pList), pList->un32NbItems);
    for (const be32 un32Item : items) {
        if (mun32NbOpen >= MAX_OPEN) {
            mLog.LogTrace(KPERR, "%s: Too many stacks listed, not asking for the rest",
                          mAdapter.szAdapterName);
            break;
        }
        Ask(in_Question.un32FollowUp, un32Item);
    }
    if (in_Question.un32MsgId == TUCL_GET_LIST && !items.empty())
        mun32TuclModule = items.back();
}
