#include "DebugLayer.h"

#include "LibContext.h"

std::atomic<DUZ_LIB_HANDLE> g_pContextLib = nullptr;

namespace {

struct DebugSection {
    DUZ_CRITICAL_SECTION hSection = nullptr;
    DUZ_RESULT Result = DUZ_CRITICAL_SECTION_CREATE(&hSection);
};

// Outlives every library: a thread that a closing library woke from a receive call comes here afterwards,
// and must be able to find out that the library is gone.
const DebugSection& Section()
{
    static const DebugSection s_Section;
    return s_Section;
}

bool IsOn(DUZ_LIB_HANDLE in_hLib)
{
    return in_hLib && g_pContextLib.load(std::memory_order_acquire) == in_hLib;
}

// The layer's lock, and whether the library's layer is on now that it is held.
class TableAccess {
  public:
    explicit TableAccess(DUZ_LIB_HANDLE in_hLib)
        : mhSection(IsOn(in_hLib) ? Section().hSection : nullptr), mGuard(mhSection),
          mfOn(mhSection && IsOn(in_hLib))
    {
    }
    explicit operator bool() const { return mfOn; }

  private:
    DUZ_CRITICAL_SECTION mhSection;
    DuzSectionGuard mGuard;
    bool mfOn;
};

DUZ_HASH_KEY KeyOf(const void* in_pObject)
{
    return reinterpret_cast<DUZ_HASH_KEY>(in_pObject);
}

DUZ_HASH_KEY DuzDebugHashGetKey(void*, void* in_pRecord)
{
    return KeyOf(static_cast<_DUZ_DEBUG_RECORD*>(in_pRecord)->pObject);
}

_DUZ_DEBUG_RECORD* FindRecord(DUZ_LIB_HANDLE in_hLib, const void* in_pObject)
{
    return static_cast<_DUZ_DEBUG_RECORD*>(DUZPoolOfBuffersFind(in_hLib->Debug.hTable, KeyOf(in_pObject)));
}

DUZ_RESULT AddRecord(DUZ_LIB_HANDLE in_hLib, void* in_pObject, DuzDebugKind in_Kind, const char* in_pszFile,
                     std::uint32_t in_un32Line)
{
    // A record that is there already is a leftover: its object went without the layer being told, and the
    // address was used again.
    _DUZ_DEBUG_RECORD* pRecord = FindRecord(in_hLib, in_pObject);
    if (!pRecord) {
        pRecord =
            static_cast<_DUZ_DEBUG_RECORD*>(DUZPoolOfBuffersAlloc(in_hLib->Debug.hTable, KeyOf(in_pObject)));
        if (!pRecord)
            return DUZ_RESULT_API_OUT_OF_RESOURCE;
        ++in_hLib->Debug.un32NbItems;
    }
    *pRecord = {in_pObject, in_pszFile, in_Kind, in_un32Line, DUZGetClock()};
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT FreeRecord(DUZ_LIB_HANDLE in_hLib, _DUZ_DEBUG_RECORD* in_pRecord)
{
    in_pRecord->Kind = DuzDebugKind::Freed;
    if (DuzFailed(DUZPoolOfBuffersFree(in_hLib->Debug.hTable, in_pRecord)))
        return DUZ_RESULT_API_INVALID_FIL_HANDLE;
    --in_hLib->Debug.un32NbItems;
    return DUZ_RESULT_API_OK;
}

} // namespace

DUZ_RESULT DuzDebugInit(DUZ_LIB_HANDLE in_hLib)
{
    if (!Section().hSection) {
        DuzLogFailure(in_hLib, "DuzDebugInit", "Could not create DebugSem Semaphore", Section().Result);
        return Section().Result;
    }
    in_hLib->Debug.hTable =
        DUZPoolOfBuffersCreate(DUZ_MAX_DEBUG_RECORDS, sizeof(_DUZ_DEBUG_RECORD), DuzDebugHashGetKey, nullptr,
                               /*in_fIntegerKeys=*/true, /*in_fTextKeys=*/false, /*in_fDynamic=*/true);
    if (!in_hLib->Debug.hTable)
        return DuzLogFailure(in_hLib, "DuzDebugInit", "Could not create debug pool table",
                             DUZ_RESULT_NOT_ENOUGH_MEMORY);
    in_hLib->Debug.hSection = Section().hSection;
    return DUZ_RESULT_OK;
}

void DuzDebugUninit(DUZ_LIB_HANDLE in_hLib)
{
    DuzSectionGuard Guard(Section().hSection);
    if (in_hLib->Debug.hTable)
        DUZPoolOfBuffersDestroy(in_hLib->Debug.hTable);
    in_hLib->Debug.hTable = nullptr;
    in_hLib->Debug.un32NbItems = 0;
}

DUZ_RESULT DuzDebugLibAdd(DUZ_LIB_HANDLE in_hLib)
{
    DuzSectionGuard Guard(Section().hSection);
    if (g_pContextLib)
        return DUZ_RESULT_API_FAIL;
    in_hLib->Debug.un32Tag = DUZ_LIB_DEBUG_TAG;
    g_pContextLib = in_hLib;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzDebugLibRemove(DUZ_LIB_HANDLE in_hLib)
{
    DuzSectionGuard Guard(Section().hSection);
    const DUZ_RESULT Result = DuzDebugLibValidate(in_hLib);
    if (!DuzFailed(Result)) {
        g_pContextLib = nullptr;
        in_hLib->Debug.un32Tag = 0;
    }
    return Result;
}

DUZ_RESULT DuzDebugLibValidate(DUZ_LIB_HANDLE in_hLib)
{
    if (!IsOn(in_hLib))
        return DUZ_RESULT_API_INVALID_LIB_HANDLE;
    return in_hLib->Debug.un32Tag == DUZ_LIB_DEBUG_TAG ? DUZ_RESULT_API_OK : DUZ_RESULT_API_CORRUPTED_LIB;
}

// --- Filters --------------------------------------------------------------------------------------

DUZ_RESULT DuzDebugFilterAdd(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, const char* in_pszFile,
                             std::uint32_t in_un32Line)
{
    const TableAccess Access(in_hLib);
    if (!Access)
        return DUZ_RESULT_API_OK;
    in_hFilter->un32DebugTag1 = DUZ_FILTER_DEBUG_TAG;
    in_hFilter->un32DebugTag2 = DUZ_FILTER_DEBUG_TAG;
    return AddRecord(in_hLib, in_hFilter, DuzDebugKind::Filter, in_pszFile, in_un32Line);
}

DUZ_RESULT DuzDebugFilterValidate(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter)
{
    const TableAccess Access(in_hLib);
    if (!Access)
        return DUZ_RESULT_API_OK;
    const _DUZ_DEBUG_RECORD* pRecord = FindRecord(in_hLib, in_hFilter);
    if (!pRecord)
        return DUZ_RESULT_API_INVALID_FIL_HANDLE;
    if (pRecord->Kind != DuzDebugKind::Filter)
        return DUZ_RESULT_API_INVALID_HANDLE;
    if (in_hFilter->un32DebugTag1 != DUZ_FILTER_DEBUG_TAG ||
        in_hFilter->un32DebugTag2 != DUZ_FILTER_DEBUG_TAG)
        return DUZ_RESULT_API_CORRUPTED_FILTER;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzDebugFilterRemove(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter)
{
    const TableAccess Access(in_hLib);
    if (!Access)
        return DUZ_RESULT_API_OK;
    const DUZ_RESULT Valid = DuzDebugFilterValidate(in_hLib, in_hFilter);
    if (DuzFailed(Valid) && Valid != DUZ_RESULT_API_CORRUPTED_FILTER)
        return Valid;
    // An overwritten filter leaves the table too: a dump had better not follow its pointers.
    const DUZ_RESULT Freed = FreeRecord(in_hLib, FindRecord(in_hLib, in_hFilter));
    return DuzFailed(Freed) ? Freed : Valid;
}

// --- Messages -------------------------------------------------------------------------------------

DUZ_RESULT DuzDebugMsgAdd(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, const char* in_pszFile,
                          std::uint32_t in_un32Line)
{
    const TableAccess Access(in_hLib);
    if (!Access)
        return DUZ_RESULT_API_OK;
    const DUZ_RESULT Result = AddRecord(in_hLib, in_hMsg, DuzDebugKind::Message, in_pszFile, in_un32Line);
    if (!DuzFailed(Result)) {
        in_hMsg->un32DebugTag = DUZ_MSG_DEBUG_TAG;
        in_hMsg->un32DebugMark = DUZ_MSG_DEBUG_MARK;
    } else {
        in_hMsg->un32DebugMark = 0; // from its way here: it would tell a stale handle
    }
    return Result;
}

DUZ_RESULT DuzDebugMsgValidate(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    const TableAccess Access(in_hLib);
    if (!Access)
        return DUZ_RESULT_API_OK;
    const _DUZ_DEBUG_RECORD* pRecord = FindRecord(in_hLib, in_hMsg);
    const bool fMarked = in_hMsg->un32DebugMark == DUZ_MSG_DEBUG_MARK;
    if (!pRecord)
        return fMarked ? DUZ_RESULT_API_INVALID_MSG_HANDLE : DUZ_RESULT_API_OK;
    if (pRecord->Kind != DuzDebugKind::Message)
        return DUZ_RESULT_API_INVALID_HANDLE;
    // Without the mark the application has written a whole header of its own over this one.
    return !fMarked || in_hMsg->un32DebugTag == DUZ_MSG_DEBUG_TAG ? DUZ_RESULT_API_OK
                                                                  : DUZ_RESULT_API_CORRUPTED_MSG;
}

DUZ_RESULT DuzDebugMsgRemove(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, bool in_fCheckTag)
{
    const TableAccess Access(in_hLib);
    if (!Access)
        return DUZ_RESULT_API_OK;
    const DUZ_RESULT Valid = DuzDebugMsgValidate(in_hLib, in_hMsg);
    _DUZ_DEBUG_RECORD* pRecord = FindRecord(in_hLib, in_hMsg);
    if (!pRecord || pRecord->Kind != DuzDebugKind::Message)
        return Valid;
    const DUZ_RESULT Freed = FreeRecord(in_hLib, pRecord);
    if (DuzFailed(Freed))
        return Freed;
    if (DuzFailed(Valid) && in_fCheckTag)
        return Valid;
    in_hMsg->un32DebugTag = DUZ_MSG_NO_DEBUG_TAG;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZTestMsgDbg(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    const DUZ_RESULT LibResult = DuzDebugLibValidate(in_hLib);
    if (DuzFailed(LibResult)) {
        DUZ_LOG_ERR(nullptr, "%s\n", "Invalid library handle");
        return LibResult;
    }
    bool fKnown = false;
    {
        const TableAccess Access(in_hLib);
        const _DUZ_DEBUG_RECORD* pRecord = Access ? FindRecord(in_hLib, in_hMsg) : nullptr;
        if (pRecord && pRecord->Kind == DuzDebugKind::Message)
            return DUZ_RESULT_API_OK;
        fKnown = pRecord != nullptr;
    }
    DUZ_LOG_ERR(in_hLib, "%s\n", fKnown ? "Invalid message information" : "Unknown message handle");
    return fKnown ? DUZ_RESULT_API_INVALID_HANDLE : DUZ_RESULT_API_INVALID_MSG_HANDLE;
}
