// Takes the framework's log lines while it lives.
#pragma once

#include "classes/common/RevudLog.h"

#include <cstdio>
#include <mutex>
#include <string>

class LogCapture {
  public:
    LogCapture()
    {
        Text(true);
        mpFctOld = REVUD::SetLogSink(Take);
    }
    ~LogCapture() { REVUD::SetLogSink(mpFctOld); }
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;

    // All lines since the last call.
    std::string Text() { return Text(true); }
    bool Contains(const char* pszPart) { return Text(false).find(pszPart) != std::string::npos; }

  private:
    static std::string Text(bool fClear)
    {
        const std::lock_guard guard(sMutex);
        const std::string text = sText;
        if (fClear)
            sText.clear();
        return text;
    }
    __attribute__((format(printf, 2, 0))) static void Take(_DUZ_TRACE_LEVEL, const char* pszFormat,
                                                           va_list args)
    {
        char aLine[1024];
        std::vsnprintf(aLine, sizeof(aLine), pszFormat, args);
        const std::lock_guard guard(sMutex);
        sText += aLine;
    }

    static inline std::mutex sMutex;
    static inline std::string sText;
    REVUD::LOG_SINK mpFctOld;
};
