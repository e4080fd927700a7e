// Copying elements and whole sets from one message to another, or within one.
#include "hostlib/DuzMsgElement.h"

namespace {

using ALLOC = DUZ_RESULT (*)(DUZ_MSG_HANDLE, _DUZ_MSG_ELEMENT_SET*, std::uint32_t, void**);

template <typename Size>
DUZ_RESULT Dup(ALLOC in_pFctAlloc, const _DUZ_MSG_ELEMENT_SET* in_pSource, std::uint32_t in_un32Index,
               DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet, void** out_ppElement, Size* out_pSize)
{
    if (!out_ppElement)
        return DUZ_RESULT_API_NULL_PARAM;
    *out_ppElement = nullptr;
    std::uint32_t un32Size = 0;
    const void* const pSource = DUZMsgElementGet32(in_pSource, in_un32Index, &un32Size);
    if (out_pSize)
        *out_pSize = static_cast<Size>(un32Size);
    return pSource ? in_pFctAlloc(in_hMsg, io_pSet, un32Size, out_ppElement) : DUZ_RESULT_OK;
}

} // namespace

DUZ_RESULT DUZMsgElementDup(const _DUZ_MSG_ELEMENT_SET* in_pSource, std::uint32_t in_un32Index,
                            DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet, void** out_ppElement,
                            std::uint16_t* out_pun16Size)
{
    return Dup(DUZMsgElementAlloc, in_pSource, in_un32Index, in_hMsg, io_pSet, out_ppElement, out_pun16Size);
}

DUZ_RESULT DUZMsgElementDup32(const _DUZ_MSG_ELEMENT_SET* in_pSource, std::uint32_t in_un32Index,
                              DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet, void** out_ppElement,
                              std::uint32_t* out_pun32Size)
{
    return Dup(DUZMsgElementAlloc32, in_pSource, in_un32Index, in_hMsg, io_pSet, out_ppElement,
               out_pun32Size);
}

DUZ_RESULT DUZMsgElementDupSet(const _DUZ_MSG_ELEMENT_SET* in_pSource, DUZ_MSG_HANDLE in_hMsg,
                               _DUZ_MSG_ELEMENT_SET* io_pSet, DUZ_MSG_ELEMENT_COPY in_pFctCopy,
                               void* in_pContext)
{
    // Often the destination's record was first copied whole from the source's, and its head leads nowhere.
    if (io_pSet && io_pSet != in_pSource)
        *io_pSet = _DUZ_MSG_ELEMENT_SET{0, 0};
    return DUZMsgElementAppendSet(in_pSource, in_hMsg, io_pSet, in_pFctCopy, in_pContext);
}

DUZ_RESULT DUZMsgElementAppendSet(const _DUZ_MSG_ELEMENT_SET* in_pSource, DUZ_MSG_HANDLE in_hMsg,
                                  _DUZ_MSG_ELEMENT_SET* io_pSet, DUZ_MSG_ELEMENT_COPY in_pFctCopy,
                                  void* in_pContext)
{
    if (!in_pSource || !io_pSet)
        return DUZ_RESULT_API_NULL_PARAM;
    const std::uint32_t un32Count = DUZMsgElementCount32(in_pSource);
    void* pSource = nullptr;
    void* pNew = nullptr;
    for (std::uint32_t i = 0; i < un32Count; i++) {
        std::uint32_t un32Size = 0;
        pSource = DUZMsgElementGetNext32(in_pSource, pSource, &un32Size);
        if (!pSource)
            break;
        if (io_pSet == in_pSource) {
            pNew = pSource;
        } else {
            const DUZ_RESULT result = DUZMsgElementAllocNext(in_hMsg, io_pSet, un32Size, &pNew);
            if (result != DUZ_RESULT_OK)
                return result;
        }
        if (in_pFctCopy) {
            const DUZ_RESULT result =
                in_pFctCopy(in_pContext, pSource, in_hMsg, pNew, static_cast<std::uint16_t>(un32Size));
            if (DuzFailed(result))
                return result;
        } else if (pNew != pSource) {
            std::memcpy(pNew, pSource, un32Size);
        }
    }
    return DUZ_RESULT_OK;
}
