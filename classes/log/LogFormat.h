// How a line looks in the log files, as text and as XML.
#pragma once

#include "classes/log/CKPCAFLog.h"

#include <ctime>
#include <string>
#include <string_view>

// The local time in the pieces that the files show. The calendar is dear and changes by the minute at most.
class LogClock {
  public:
    void Set(const std::timespec& time);

    std::string_view Date() const { return {mszMinute, 10}; }
    std::string_view Time() const { return {mszMinute + 11, 17}; } // 09:05:02.048-0500
    std::string_view DateTime() const { return {mszMinute, 28}; }

  private:
    std::time_t mMinute = -1;
    char mszMinute[64] = {}; // 2026-12-13 09:05:02.048-0500
};

// What the banner of each file tells.
struct LogIdentity {
    std::string mstrApplication;
    std::string mstrVersion;
    std::string mstrHost;
    int mnPid;
};

class LogFormat {
  public:
    virtual void AppendStart(std::string& out, const LogIdentity& identity) const = 0;
    virtual void AppendLine(std::string& out, const LogClock& clock, const CKPCAFLogLine& line) const = 0;
    virtual void AppendEnd(std::string& out) const = 0;

    static const LogFormat& Get(CKPCAFLogFormat format);

  protected:
    ~LogFormat() = default; // trivial: a thread may log to the very end of the process
};
