// What the debug layer prints: the objects still alive, and the state of the filters and message pools.
#include "DebugLayer.h"
#include "LibContext.h"

#include <string>
#include <vector>

namespace {

std::string Format(const char* in_pszFormat, ...) __attribute__((format(printf, 1, 2)));
std::string Format(const char* in_pszFormat, ...)
{
    va_list Args;
    va_start(Args, in_pszFormat);
    va_list ArgsForLength;
    va_copy(ArgsForLength, Args);
    const int n32Length = std::vsnprintf(nullptr, 0, in_pszFormat, ArgsForLength);
    va_end(ArgsForLength);
    std::string strText(n32Length > 0 ? static_cast<std::size_t>(n32Length) : 0, '\0');
    if (!strText.empty())
        std::vsnprintf(strText.data(), strText.size() + 1, in_pszFormat, Args);
    va_end(Args);
    return strText;
}

// The tests of a filter criterion. A test's "not" bit is its own shifted left by 8.
enum class Shown { Hex, Decimal, Hex64 };
struct CriterionTest {
    std::uint32_t un32Mask;
    const char* pszLeakName; // in the leak dump
    const char* pszName;     // in the filter dump
    const char* pszNotName;
    Shown Shape; // in the filter dump; the leak dump is hexadecimal throughout
    std::uint64_t (*pFctValue)(const _DUZ_FILTER_PARAMS& in_Criterion);
};

template <auto Member> std::uint64_t ValueOf(const _DUZ_FILTER_PARAMS& in_Criterion)
{
    return (in_Criterion.*Member).Get();
}

using P = _DUZ_FILTER_PARAMS;
constexpr CriterionTest g_aTests[] = {
    {DUZ_FILTER_ADAPTER, "hAdapter", "hAdapter", "hAdapter", Shown::Hex, ValueOf<&P::hAdapter>},
    {DUZ_FILTER_MSG_TYPE, "MsgType", "MsgTypeMask", "MsgType", Shown::Hex, ValueOf<&P::MsgTypeMask>},
    {DUZ_FILTER_MSG_ID, "MsgId", "MsgId", "MsgId", Shown::Hex, ValueOf<&P::MsgId>},
    {DUZ_FILTER_MSG_GROUP, "MsgGroup", "MsgGroup", "MsgGroup", Shown::Hex, ValueOf<&P::MsgGroup>},
    {DUZ_FILTER_SERIAL_NUMBER, "Serial", "un32SerialNumber", "un32SerialNumber", Shown::Decimal,
     ValueOf<&P::un32SerialNumber>},
    {DUZ_FILTER_USER_CONTEXT1, "User1", "un64UserContext1", "un64UserContext1", Shown::Hex64,
     ValueOf<&P::un64UserContext1>},
    {DUZ_FILTER_USER_CONTEXT2, "User2", "un64UserContext2", "un64UserContext2", Shown::Hex64,
     ValueOf<&P::un64UserContext2>},
};

template <typename Visitor> void ForEachTest(const _DUZ_FILTER_PARAMS& in_Criterion, Visitor in_Visitor)
{
    for (const bool fNot : {false, true})
        for (const CriterionTest& Test : g_aTests)
            if (in_Criterion.un32FilterMask & (fNot ? Test.un32Mask << 8 : Test.un32Mask))
                in_Visitor(Test, fNot, Test.pFctValue(in_Criterion));
}

void AppendLeakedFilter(const _DUZ_DEBUG_RECORD& in_Record, std::uint32_t in_un32AgeMs,
                        std::vector<std::string>& io_Pieces)
{
    const auto& Filter = *static_cast<const DuzFilterContext*>(in_Record.pObject);
    io_Pieces.push_back(Format("Filter 0x%p (%u Msg pending), allocated %ums ago at\n  %s:%u\n",
                               in_Record.pObject, Filter.Queue.Count(), in_un32AgeMs, in_Record.pszFile,
                               in_Record.un32Line));
    for (std::uint32_t i = 0; i < Filter.un32NbParams; ++i) {
        io_Pieces.push_back(Format("    %u ", i));
        if (Filter.aParams[i].un32FilterMask & DUZ_FILTER_NEGATIVE)
            io_Pieces.push_back("[NEGATIVE] ");
        ForEachTest(Filter.aParams[i], [&](const CriterionTest& Test, bool fNot, std::uint64_t un64Value) {
            io_Pieces.push_back(Format("%s%s=0x%0*llx ", fNot ? "NOT " : "", Test.pszLeakName,
                                       Test.Shape == Shown::Hex64 ? 16 : 8,
                                       static_cast<unsigned long long>(un64Value)));
        });
        io_Pieces.push_back("\n  ");
    }
    io_Pieces.push_back("\n");
}

std::string LeakedMessage(const _DUZ_DEBUG_RECORD& in_Record, std::uint32_t in_un32AgeMs)
{
    const auto& Msg = *static_cast<const _DUZ_MSG_HEADER*>(in_Record.pObject);
    return Format("MsgId 0x%08X (addr 0x%p, type %u, from 0x%08X), allocated %ums ago at\n  %s:%u\n"
                  "  Serial number %u, UserCtx1 0x%llx, UserCtx2 0x%llx\n",
                  Msg.MsgId.Get(), in_Record.pObject, Msg.MsgType.Get(), Msg.hAdapter.Get(), in_un32AgeMs,
                  in_Record.pszFile, in_Record.un32Line, Msg.un32SerialNumber.Get(),
                  static_cast<unsigned long long>(Msg.un64UserContext1),
                  static_cast<unsigned long long>(Msg.un64UserContext2));
}

void PrintMessagePools(DUZ_LIB_HANDLE in_hLib)
{
    _DUZ_LIB_STATS Stats{};
    if (DuzFailed(DUZLibGetStats(in_hLib, &Stats)) || Stats.un32NbPools == 0)
        return;
    const auto Cumulative = [](const char* in_pszIndent, auto in_un64Hit, auto in_un64Malloc,
                               auto in_un64Release, auto in_un64Free) {
        const auto Number = [](auto in_Value) { return static_cast<unsigned long long>(in_Value); };
        const bool fPool = *in_pszIndent != '\0';
        return Format("%s%s alloc:  %llu (%llu from pool, %llu malloc)\n"
                      "%s%s freed:  %llu (%llu into pool, %llu malloc)\n",
                      in_pszIndent, fPool ? "Cumulative" : "Total cumulative",
                      Number(in_un64Hit + in_un64Malloc), Number(in_un64Hit), Number(in_un64Malloc),
                      in_pszIndent, fPool ? "Cumulative" : "Total cumulative",
                      Number(in_un64Release + in_un64Free), Number(in_un64Release), Number(in_un64Free));
    };
    std::string strText = Cumulative("", Stats.un64BufPoolHit, Stats.un64BufPoolMissMalloc,
                                     Stats.un64BufPoolHitRelease, Stats.un64BufPoolMissFree);
    for (std::uint32_t i = 0; i < Stats.un32NbPools; ++i) {
        const _DUZ_LIB_STATS_POOL& Pool = Stats.aPools[i];
        const _DUZ_PREALLOC_BUF_POOL& Params = in_hLib->Params.aun32PreAllocBufferPools[i];
        strText += Format("    Pool %u (%4u bytes):\n        %u / %u messages in pool\n", i,
                          Params.un32BufSize, Pool.un32NbFree, Params.un32NbBuf);
        strText +=
            Cumulative("        ", Pool.un64Hit, Pool.un64MissMalloc, Pool.un64HitRelease, Pool.un64MissFree);
    }
    DUZ_LOG_ERR(in_hLib, "%s", strText.c_str());
}

} // namespace

DUZ_RESULT DUZPrintLeakDbg(DUZ_LIB_HANDLE in_hLib)
{
    if (!g_pContextLib) {
        DUZ_LOG_ERR(nullptr, "%s",
                    "************************ (DUZ_DEBUG_API not enabled) ***************************\n");
        return DUZ_RESULT_OK;
    }
    if (const DUZ_RESULT Result = DuzDebugLibValidate(in_hLib); DuzFailed(Result)) {
        DUZ_LOG_ERR(nullptr, "%s\n", "Invalid library handle");
        return Result;
    }

    // Put together first and printed without the locks: an output may call the library. The main lock keeps
    // the filters' criteria from being changed, the debug lock every object in the table alive.
    std::vector<std::string> Pieces;
    {
        DuzMainGuard MainGuard(in_hLib);
        DuzSectionGuard Guard(in_hLib->Debug.hSection);
        const std::uint32_t un32Now = DUZGetClock();
        for (void* p = DUZPoolOfBuffersFirst(in_hLib->Debug.hTable); p;
             p = DUZPoolOfBuffersNext(in_hLib->Debug.hTable, p)) {
            const auto& Record = *static_cast<const _DUZ_DEBUG_RECORD*>(p);
            if (Record.Kind == DuzDebugKind::Message)
                Pieces.push_back(LeakedMessage(Record, un32Now - Record.un32ClockMs));
            else if (Record.Kind == DuzDebugKind::Filter)
                AppendLeakedFilter(Record, un32Now - Record.un32ClockMs, Pieces);
        }
    }
    DUZ_LOG_ERR(in_hLib, "************************ DUZ_DEBUG_API ***************************\n");
    for (const std::string& strPiece : Pieces)
        DUZ_LOG_ERR(in_hLib, "%s", strPiece.c_str());
    DUZ_LOG_ERR(in_hLib, "******************** end DUZ_DEBUG_API dump **********************\n");
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZPrintFilterDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter)
{
    if (!in_hLib || !in_hFilter)
        return DuzLogFailure(in_hLib, "DUZPrintFilterDbg",
                             in_hLib ? DUZ_RESULT_API_INVALID_FIL_HANDLE : DUZ_RESULT_API_INVALID_LIB_HANDLE);
    DuzMainGuard Guard(in_hLib);
    const DuzFilterContext& Filter = *in_hFilter;
    const std::uint32_t un32LastTick = Filter.un32LastTick;
    std::string strText =
        Format("%s:%u>\n    Filter 0x%p ( %s%s%s)\n"
               "    %d / %d Msg waiting, %llu msg received\n"
               "    %llu + %llu calls to DUZReceiveMsg\n"
               "    %u ms elapsed since last read\n",
               Filter.fStamped ? Filter.pszFile : "", Filter.fStamped ? Filter.un32Line : 0,
               static_cast<void*>(in_hFilter), Filter.fImplicit ? "implicit " : "",
               Filter.fActive ? "active " : "", Filter.fError ? "LostMessages " : "",
               static_cast<int>(Filter.Queue.Count()), static_cast<int>(Filter.un32QueueLimit),
               static_cast<unsigned long long>(Filter.Queue.TotalAppended()),
               static_cast<unsigned long long>(Filter.un64NbReceiveWithMsg),
               static_cast<unsigned long long>(Filter.un64NbReceiveWithoutMsg),
               un32LastTick ? DUZGetClock() - un32LastTick : 0);
    for (std::uint32_t i = 0; i < Filter.un32NbParams; ++i) {
        strText += Format("    Params %u / %u%s:\n", i, Filter.un32NbParams,
                          Filter.aParams[i].un32FilterMask & DUZ_FILTER_NEGATIVE ? " [NEGATIVE]" : "");
        ForEachTest(Filter.aParams[i], [&](const CriterionTest& Test, bool fNot, std::uint64_t un64Value) {
            const std::string strName =
                std::string(fNot ? "NOT " : "") + (fNot ? Test.pszNotName : Test.pszName);
            const auto ullValue = static_cast<unsigned long long>(un64Value);
            strText += Format("        %-20s : ", strName.c_str());
            strText += Test.Shape == Shown::Hex       ? Format("0x%08llX\n", ullValue)
                       : Test.Shape == Shown::Decimal ? Format("%llu\n", ullValue)
                                                      : Format("0x%llx\n", ullValue);
        });
        // One line of the log for each criterion: all of them together could be too long for it.
        DUZ_LOG_ERR(in_hLib, "%s\n", strText.c_str());
        strText.clear();
    }
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZPrintFiltersDbg(DUZ_LIB_HANDLE in_hLib)
{
    if (const DUZ_RESULT Result = DuzDebugLibValidate(in_hLib); DuzFailed(Result)) {
        DUZ_LOG_ERR(nullptr, "%s\n", "Invalid library handle");
        return Result;
    }
    DuzMainGuard Guard(in_hLib);
    for (const DuzFilterList* pList : {&in_hLib->Filters.Implicit, &in_hLib->Filters.Regular})
        for (DuzFilterContext* pFilter = pList->pFirst; pFilter; pFilter = pFilter->pNext)
            DUZPrintFilterDbg(in_hLib, pFilter);
    PrintMessagePools(in_hLib);
    return DUZ_RESULT_API_OK;
}
