#include "hostlib/DuzPoolOfMessages.h"

#include "MsgBuffer.h"
#include "Trace.h"
#include "hostlib/DuzPlainApi.h"
#include "utillib/DuzPlatform.h"

#include <algorithm>
#include <memory>
#include <new>
#include <span>

namespace {

struct MessageClass {
    std::uint32_t un32PayloadSize = 0;
    std::uint32_t un32NbMsgMax = 0;
    std::uint32_t un32NbMsg = 0;
    std::unique_ptr<DUZ_MSG_HANDLE[]> ahMsg;

    DUZ_RESULT Fill(DUZ_LIB_HANDLE in_hLib, const char* in_pszCall)
    {
        while (un32NbMsg < un32NbMsgMax) {
            const DUZ_RESULT Result =
                DuzMsgAllocateInternal(in_hLib, un32PayloadSize, &ahMsg[un32NbMsg], true);
            if (DuzFailed(Result)) {
                DUZ_LOG_ERR(in_hLib, "%s: %s\n", in_pszCall, "Failed to allocate message to store in pool");
                return Result;
            }
            ++un32NbMsg;
        }
        return DUZ_RESULT_API_OK;
    }
};

} // namespace

struct DuzPoolOfMessages {
    DuzPoolOfMessages(DUZ_LIB_HANDLE in_hLib, const char* in_pszFile, std::uint32_t in_un32Line)
        : hLib(in_hLib), pszFile(in_pszFile), un32Line(in_un32Line)
    {
    }
    ~DuzPoolOfMessages()
    {
        for (const MessageClass& Class : Classes())
            (void)DuzBufFreeMultiple(hLib, std::span(Class.ahMsg.get(), Class.un32NbMsg));
        DUZ_CRITICAL_SECTION_DESTROY(hSection);
    }
    DuzPoolOfMessages(const DuzPoolOfMessages&) = delete;
    DuzPoolOfMessages& operator=(const DuzPoolOfMessages&) = delete;

    std::span<MessageClass> Classes() { return std::span(aClasses).first(un32NbClasses); }

    DUZ_LIB_HANDLE hLib;
    const char* pszFile; // where the pool was created
    std::uint32_t un32Line;
    DUZ_CRITICAL_SECTION hSection = nullptr; // guards the classes; taken before every lock of the library
    std::uint32_t un32NbClasses = 0;
    std::array<MessageClass, DUZ_API_MAX_PREALLOC_BUF_POOLS> aClasses;
};

namespace {

const char* FaultOf(const _DUZ_POOL_OF_MESSAGES_PARAMS& in_Params)
{
    if (in_Params.un32NbPreAllocBufferPools == 0)
        return "aun32PreAllocBufferPools can't be 0";
    if (in_Params.un32NbPreAllocBufferPools > DUZ_API_MAX_PREALLOC_BUF_POOLS)
        return "DUZ_RESULT_API_INVALID_PARAM";
    for (const _DUZ_PREALLOC_BUF_POOL& Class :
         std::span(in_Params.aun32PreAllocBufferPools).first(in_Params.un32NbPreAllocBufferPools)) {
        if (Class.un32BufSize == 0)
            return "un32BufSize can't be 0";
        if (Class.un32NbBuf == 0)
            return "un32NbBuf can't be 0";
    }
    return nullptr;
}

} // namespace

DUZ_RESULT DUZPoolOfMessagesAllocDbg(DUZ_LIB_HANDLE in_hLib, const _DUZ_POOL_OF_MESSAGES_PARAMS* in_pParams,
                                     DUZ_POOL_OF_MESSAGES* out_phPool, const char* in_pszFile,
                                     std::uint32_t in_un32Line)
{
    const auto Fail = [&](const char* pszReason, DUZ_RESULT Result) {
        return DuzLogFailure(in_hLib, "DUZPoolOfMessagesAlloc", pszReason, Result);
    };
    if (out_phPool)
        *out_phPool = nullptr;
    if (!in_hLib)
        return Fail("DUZ_RESULT_API_INVALID_LIB_HANDLE", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (!in_pParams || !out_phPool)
        return Fail("DUZ_RESULT_API_NULL_PARAM", DUZ_RESULT_API_NULL_PARAM);
    if (const char* const pszFault = FaultOf(*in_pParams))
        return Fail(pszFault, DUZ_RESULT_API_INVALID_PARAM);

    std::unique_ptr<DuzPoolOfMessages> pPool(new (std::nothrow)
                                                 DuzPoolOfMessages(in_hLib, in_pszFile, in_un32Line));
    if (!pPool || DuzFailed(DUZ_CRITICAL_SECTION_CREATE(&pPool->hSection)))
        return Fail("Failed to allocate pPoolOfMessagesContext", DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
    for (const _DUZ_PREALLOC_BUF_POOL& Wanted :
         std::span(in_pParams->aun32PreAllocBufferPools).first(in_pParams->un32NbPreAllocBufferPools)) {
        MessageClass& Class = pPool->aClasses[pPool->un32NbClasses++];
        Class.un32PayloadSize = Wanted.un32BufSize;
        Class.un32NbMsgMax = Wanted.un32NbBuf;
        Class.ahMsg.reset(new (std::nothrow) DUZ_MSG_HANDLE[Wanted.un32NbBuf]);
        if (!Class.ahMsg)
            return Fail("Failed to allocate pPool->apMessages", DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
        if (const DUZ_RESULT Result = Class.Fill(in_hLib, "DUZPoolOfMessagesAlloc"); DuzFailed(Result))
            return Result;
    }
    *out_phPool = pPool.release();
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZPoolOfMessagesDestroy(DUZ_LIB_HANDLE in_hLib, DUZ_POOL_OF_MESSAGES in_hPool)
{
    if (!in_hLib || !in_hPool) {
        return DuzLogFailure(in_hLib, "DUZPoolOfMessagesDestroy",
                             in_hLib ? DUZ_RESULT_API_NULL_PARAM : DUZ_RESULT_API_INVALID_LIB_HANDLE);
    }
    const std::unique_ptr<DuzPoolOfMessages> pPool(in_hPool);
    DuzSectionGuard guard(pPool->hSection); // lets a call that is still inside finish
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZGetMsgFromPool(DUZ_LIB_HANDLE in_hLib, DUZ_POOL_OF_MESSAGES in_hPool,
                             std::uint32_t in_un32PayloadSize, DUZ_MSG_HANDLE* out_phMsg)
{
    if (in_hLib && in_hPool && out_phMsg) {
        DuzSectionGuard guard(in_hPool->hSection);
        const auto Classes = in_hPool->Classes();
        const auto pClass = std::ranges::find_if(
            Classes, [&](const MessageClass& Class) { return Class.un32PayloadSize >= in_un32PayloadSize; });
        if (pClass != Classes.end()) {
            if (pClass->un32NbMsg == 0) // an earlier call could not fill it
                (void)pClass->Fill(in_hLib, "DUZGetMsgFromPool");
            if (pClass->un32NbMsg > 0) {
                *out_phMsg = pClass->ahMsg[--pClass->un32NbMsg];
                if (pClass->un32NbMsg == 0)
                    (void)pClass->Fill(in_hLib, "DUZGetMsgFromPool");
                return DUZ_RESULT_OK;
            }
            DUZ_LOG_ERR(in_hLib, "DUZGetMsgFromPool: %s\n", "BUG: Pool with 0 message in it!");
        }
    }
    return DUZGetMsg(in_hLib, in_un32PayloadSize, out_phMsg);
}
