// The log of the process: lines come from any thread, one writer takes them to the log files and to the
// listeners.
//
// Whoever logs only formats the line and puts it in a queue. A full queue or a full disk never stops the
// program: what is lost is counted, and the log says how many lines are missing. Lines logged while the log
// is down wait for its start, the first 1024 of them.
//
// Signal handlers must not log.
#pragma once

#include "classes/common/CKPCAFString.h"
#include "classes/log/CKPCAFLogParams.h"
#include "classes/log/RevudSubModule.h"

#include <cstdint>
#include <ctime>

struct CKPCAFLogLine {
    _DUZ_TRACE_LEVEL mLevel;
    _REVUD_SUBMODULE_TYPE mSubModule;
    std::timespec mTime;
    const char* mpszText; // without a newline at its end; colours are left in
};

class IKPCAFLogListener {
  public:
    virtual ~IKPCAFLogListener() = default;
    // On the writer's thread, one line at a time, with none of the log's locks held. It may log. The text is
    // only lent.
    virtual void OnLogLine(const CKPCAFLogLine& in_Line) noexcept = 0;
};

class CKPCAFLog {
  public:
    // Parameters out of range are refused. A file that can't be opened is no failure: it is reported on
    // standard error and tried again.
    static DUZ_RESULT Init(const CKPCAFLogParams& in_Params);
    static DUZ_RESULT SetParam(const CKPCAFLogParams& in_Params);
    // Returns when every line is written and every closed file compressed.
    static DUZ_RESULT Uninit();
    static std::uint32_t IsInitialized();

    // A console that is up shows the lines itself, so that nothing is printed on the standard streams.
    static void SetConsoleUp(std::uint32_t in_fUp);

    // Listeners may come and go while the log is down. When RemoveListener returns the listener isn't called
    // any more: don't hold a lock that the listener takes. A listener may remove itself.
    static DUZ_RESULT AddListener(IKPCAFLogListener* in_pListener);
    static DUZ_RESULT RemoveListener(IKPCAFLogListener* in_pListener);
};

namespace REVUD {

// Closes the log file and goes on in a new one. The names are optional.
DUZ_RESULT ForceLogRotate(CKPCAFString* out_pstrOldName = nullptr, CKPCAFString* out_pstrNewName = nullptr);

// "NOT_AVAILABLE" while there is none.
CKPCAFString GetCurrentLogFile();

} // namespace REVUD
