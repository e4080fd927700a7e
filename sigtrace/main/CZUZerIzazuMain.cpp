// zuzerizazu: records the signalling of every adapter on the network.
#include "CZUZerIzazu.h"
#include "classes/RevudGlobal.h"
#include "classes/common/RevudLog.h"
#include "utillib/DuzDebugAlloc.h"
#include "utillib/DuzPlatform.h"

#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace {

DUZ_RESULT g_AppResult = DUZ_RESULT_FAIL;

bool IsSet(const char* in_pszVariable)
{
    const char* const pszValue = std::getenv(in_pszVariable);
    return pszValue && *pszValue != '\0';
}

// Nobody is there to press a key, or the standard output isn't for people.
bool IsUnattended()
{
    return (IsSet("DUZ_STARTED_BY_LAUNCH_LIB") && IsSet("DUZ_BACKGROUND_LAUNCH")) ||
           IsSet("DUZ_SERVICE_MODE") || !isatty(STDIN_FILENO) || !isatty(STDOUT_FILENO);
}

// After a failure the terminal, which may have been opened for this program only, stays open for a look.
void DebugTerm()
{
    REVUD::GlobalUninit();
    if ((no_sm_dump(0) == 0 && !DuzFailed(g_AppResult)) || IsUnattended())
        return;
    std::fputs("Done. Press RETURN to quit...\n", stdout);
    std::fflush(stdout);
    tcflush(STDIN_FILENO, TCIFLUSH);
    std::getchar();
}

void BecomeDaemon()
{
    std::signal(SIGHUP, SIG_IGN);
    const pid_t child = fork();
    if (child < 0) {
        std::fputs("Failed to fork to make this process a deamon!\n", stderr);
        _exit(-1);
    }
    if (child > 0)
        _exit(0);
    setsid();
    const int nNull = open("/dev/null", O_RDWR);
    if (nNull < 0) {
        std::fputs("Failed to redirect STDIN and STDOUT to /def/null!\n", stderr);
        return;
    }
    for (const int nStandard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        dup2(nNull, nStandard);
    if (nNull > STDERR_FILENO)
        close(nNull);
}

DUZ_RESULT Run(int in_nArgs, char** in_ppszArgs)
{
    CZUZerIzazuCfgCmdLine cmdLine;
    cmdLine.mstrConfigFile = "zuzerizazu.xml";
    cmdLine.mstrAdapter = "ALL";
    const auto Fail = [](const char* in_pszReason, DUZ_RESULT in_Result) {
        return REVUD::LogFailure("main", in_pszReason, in_Result);
    };
    DUZ_RESULT result = in_nArgs > 1 ? cmdLine.ParseCmdLineArgs(in_nArgs, in_ppszArgs) : DUZ_RESULT_OK;
    if (DuzFailed(result))
        return Fail("ParseAppArgument Failed.", result);
    const char* pszFailure = "Init failed.";
    {
        CZUZerIzazu controller(cmdLine);
        result = controller.Init();
        if (!DuzFailed(result)) {
            pszFailure = "Main loop failed.";
            result = controller.MainLoop();
        }
    }
    return DuzFailed(result) ? Fail(pszFailure, result) : DUZ_RESULT_OK;
}

// An exception that carries a success is a failure all the same.
DUZ_RESULT RunAndCatch(int in_nArgs, char** in_ppszArgs)
{
    bool fReturned = false;
    try {
        const DUZ_RESULT result = REVUD::CatchToResult("main", [&] {
            const DUZ_RESULT runResult = Run(in_nArgs, in_ppszArgs);
            fReturned = true;
            return runResult;
        });
        return fReturned || DuzFailed(result) ? result : DUZ_RESULT_FAIL;
    } catch (...) {
        REVUD::LogTrace(KPERR, "%s: Un-handled exception: %s:%u\n", "main", DuzFileNameFromPath(__FILE__),
                        unsigned{__LINE__});
        return REVUD::LogFailure("main", "(Un-handled exception)", DUZ_RESULT_FATAL_ERROR);
    }
}

} // namespace

int main(int argc, char** argv)
{
    // Before anything else, since no thread or open file survives it well.
    if (std::any_of(argv + std::min(argc, 1), argv + argc,
                    [](std::string_view argument) { return argument == "-d"; }))
        BecomeDaemon();
    std::atexit(DebugTerm);
    REVUD::GlobalInit();
    g_AppResult = RunAndCatch(argc, argv);
    if (g_AppResult == DUZ_RESULT_OK)
        return 0;
    // Of the code the system keeps the low byte only, and 0 would be a success.
    const int nStatus = static_cast<int>(g_AppResult & 0xFF);
    return nStatus != 0 ? nStatus : 1;
}
