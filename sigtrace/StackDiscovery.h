// The conversation in which an adapter tells what it runs: its configuration, then a list of each family of
// stacks, then for SS7 and LAPD a list of links, then the parameters of each. Every set of parameters is one
// entity that can be traced.
//
// The owner hands in the answers and guards every call.
#pragma once

#include "CZUZerIzazuEntityParams.h"
#include "TraceMessages.h"
#include "classes/common/CKPCAFPool.h"
#include "classes/log/CKPCAFLogTrace.h"
#include "hostlib/DuzPeerInfo.h"

class StackDiscovery {
  public:
    // The log and the adapter's record have to outlive the discovery. The answers carry the user context.
    StackDiscovery(CKPCAFLogTrace& in_Log, DUZ_LIB_HANDLE in_hDuzLib, const _DUZ_ADAPTER_INFO& in_Adapter,
                   std::uint64_t in_un64UserContext);
    ~StackDiscovery();

    // Forgets the stacks and the answers that are still to come, and asks for the configuration.
    DUZ_RESULT Start();
    // Takes in one answer and asks what follows from it. False for a message that answers no question.
    bool HandleAnswer(const _DUZ_MSG_HEADER& in_Msg);
    // Questions without an answer yet; at 0 everything is known.
    std::uint32_t GetNbOpen() const { return mun32NbOpen; }

    CKPCAFPool<CZUZerIzazuEntityParams>& Stacks() { return mStacks; }
    // The IP transport module that the adapter listed last; 0 while none is known. It outlasts a new start.
    std::uint32_t GetTuclModule() const { return mun32TuclModule; }

  private:
    struct Question {
        std::uint32_t un32MsgId;
        std::uint32_t un32Size; // of the payload; an adapter takes no other
        const char* pszName;
        const char* pszRefused;
        std::size_t AnswerSize; // the least that is read
        void (StackDiscovery::*pFctOnAnswer)(const Question& in_Question, const DuzPayload& in_Payload);
        std::uint32_t un32FollowUp; // asked for each item of a list
    };
    static const Question QUESTIONS[];
    static const Question* FindQuestion(std::uint32_t in_un32MsgId);

    DUZ_RESULT Ask(std::uint32_t in_un32MsgId, std::uint32_t in_un32Item = 0);
    // What follows a fixed part: as many records as the answer claims and really has.
    template <typename T>
    std::span<const T> Records(const DuzPayload& in_Payload, std::size_t in_Offset,
                               std::uint32_t in_un32Count);

    void OnConfig(const Question& in_Question, const DuzPayload& in_Payload);
    void OnList(const Question& in_Question, const DuzPayload& in_Payload);
    void OnMtp2Link(const Question& in_Question, const DuzPayload& in_Payload);
    void OnIsdn(const Question& in_Question, const DuzPayload& in_Payload);
    void OnCasr2(const Question& in_Question, const DuzPayload& in_Payload);
    void OnTucl(const Question& in_Question, const DuzPayload& in_Payload);
    void OnLapdLink(const Question& in_Question, const DuzPayload& in_Payload);

    CZUZerIzazuEntityParams NewStack(_ZUZERIZAZU_ENTITY_TYPE in_Type) const;
    // Its own name, or its group name when another stack has the first already.
    CKPCAFString FreeName(const char* in_pszName, const CZUZerIzazuEntityParams& in_Stack);
    void Add(const CZUZerIzazuEntityParams& in_Stack);

    static constexpr std::size_t NB_FAMILIES = 5;

    CKPCAFLogTrace& mLog;
    const DUZ_LIB_HANDLE mhDuzLib;
    const _DUZ_ADAPTER_INFO& mAdapter;
    const std::uint64_t mun64UserContext;
    std::uint32_t mun32NbOpen = 0;
    std::uint32_t maun32NbStacks[NB_FAMILIES]{};
    std::uint32_t mun32TuclModule = 0;
    CKPCAFPool<CZUZerIzazuEntityParams> mStacks;
};
