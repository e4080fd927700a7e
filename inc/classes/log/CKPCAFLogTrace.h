// The mix-in of every class that logs: its lines carry the object's sub-module.
#pragma once

#include "classes/log/RevudSubModule.h"

#include <cstdarg>

// A va_list that can be passed on by reference: on some platforms the plain one is an array.
struct _DUZ_VA_LIST {
    va_list mArgs;
};

class CKPCAFLogTrace {
  public:
    explicit CKPCAFLogTrace(_REVUD_SUBMODULE_TYPE in_SubModule) : mSubModule(in_SubModule) {}
    virtual ~CKPCAFLogTrace() = default;

    // A line below the sub-module's threshold costs neither formatting nor a lock. The argument lists stay
    // usable.
    virtual void LogTrace(_DUZ_TRACE_LEVEL in_Level, const char* in_pszFormat, ...)
        __attribute__((format(printf, 3, 4)));
    virtual void LogTrace(_DUZ_TRACE_LEVEL in_Level, const char* in_pszFormat, _DUZ_VA_LIST& in_Args)
        __attribute__((format(printf, 3, 0)));
    // With texts in front of the formatted one.
    virtual void LogTrace(_DUZ_TRACE_LEVEL in_Level, char** in_ppszPrefixes, unsigned int in_un32NbPrefixes,
                          const char* in_pszFormat, _DUZ_VA_LIST& in_Args)
        __attribute__((format(printf, 5, 0)));

    _REVUD_SUBMODULE_TYPE GetLogSubModId() const { return mSubModule; }

  private:
    _REVUD_SUBMODULE_TYPE mSubModule;
};
