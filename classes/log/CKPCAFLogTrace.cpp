#include "classes/log/CKPCAFLogTrace.h"

#include "LogQueue.h"

void CKPCAFLogTrace::LogTrace(_DUZ_TRACE_LEVEL in_Level, const char* in_pszFormat, ...)
{
    if (in_Level < REVUD::GetSubModTraceLevel(mSubModule))
        return;
    va_list args;
    va_start(args, in_pszFormat);
    LogQueue::Get().Put(mSubModule, in_Level, nullptr, 0, in_pszFormat, args);
    va_end(args);
}

void CKPCAFLogTrace::LogTrace(_DUZ_TRACE_LEVEL in_Level, const char* in_pszFormat, _DUZ_VA_LIST& in_Args)
{
    CKPCAFLogTrace::LogTrace(in_Level, nullptr, 0, in_pszFormat, in_Args);
}

void CKPCAFLogTrace::LogTrace(_DUZ_TRACE_LEVEL in_Level, char** in_ppszPrefixes,
                              unsigned int in_un32NbPrefixes, const char* in_pszFormat, _DUZ_VA_LIST& in_Args)
{
    if (in_Level < REVUD::GetSubModTraceLevel(mSubModule))
        return;
    va_list args;
    va_copy(args, in_Args.mArgs);
    LogQueue::Get().Put(mSubModule, in_Level, in_ppszPrefixes, in_un32NbPrefixes, in_pszFormat, args);
    va_end(args);
}
