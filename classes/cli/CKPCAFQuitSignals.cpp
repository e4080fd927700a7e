#include "CKPCAFQuitSignals.h"

#include "classes/common/CKPCAFException.h"
#include "classes/common/RevudLog.h"

#include <semaphore.h>

#include <array>
#include <cerrno>
#include <csignal>
#include <thread>

namespace {

struct QuitSignal {
    int nSignal;
    const char* pszName;
};
constexpr QuitSignal SIGNALS[] = {{SIGINT, "SIGINT"},   {SIGHUP, "SIGHUP"},   {SIGALRM, "SIGALRM"},
                                  {SIGQUIT, "SIGQUIT"}, {SIGTERM, "SIGTERM"}, {SIGUSR1, "SIGUSR1"}};

// What the handler uses. It can run on any thread at any time, so all of this lasts as long as the process.
std::atomic<std::atomic<std::uint32_t>*> spfQuit = nullptr;
std::atomic<std::uint32_t> sun32NbInHandler = 0;
std::array<std::atomic<std::uint32_t>, std::size(SIGNALS)> saun32NbReceived{};
sem_t sWake;
const int snSemaphoreReady = sem_init(&sWake, 0, 0);

std::array<struct sigaction, std::size(SIGNALS)> saOldActions;

void Handle(int in_nSignal)
{
    const int nError = errno;
    ++sun32NbInHandler;
    if (std::atomic<std::uint32_t>* const pfQuit = spfQuit)
        *pfQuit = 1;
    --sun32NbInHandler;
    for (std::size_t i = 0; i < std::size(SIGNALS); ++i)
        if (SIGNALS[i].nSignal == in_nSignal)
            ++saun32NbReceived[i];
    sem_post(&sWake);
    errno = nError;
}

} // namespace

CKPCAFQuitSignals::CKPCAFQuitSignals(std::atomic<std::uint32_t>* in_pfQuit)
{
    if (const DUZ_RESULT result = Start(0); DuzFailed(result))
        throw CKPCAFException("Failed to start the thread that logs signals", result);
    spfQuit = in_pfQuit;
    struct sigaction action {};
    action.sa_handler = Handle;
    action.sa_flags = SA_RESTART;
    for (std::size_t i = 0; i < std::size(SIGNALS); ++i)
        sigaction(SIGNALS[i].nSignal, &action, &saOldActions[i]);
    std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGXFSZ, SIG_IGN);
}

CKPCAFQuitSignals::~CKPCAFQuitSignals()
{
    for (std::size_t i = 0; i < std::size(SIGNALS); ++i)
        sigaction(SIGNALS[i].nSignal, &saOldActions[i], nullptr);
    SetFlag(nullptr);
    Stop(0);
    sem_post(&sWake);
    Stop(1);
}

void CKPCAFQuitSignals::SetFlag(std::atomic<std::uint32_t>* in_pfQuit)
{
    if (spfQuit.exchange(in_pfQuit) == in_pfQuit)
        return;
    // A handler on another thread may still hold the old flag, whose owner is free to go afterwards.
    while (sun32NbInHandler != 0)
        std::this_thread::yield();
}

void CKPCAFQuitSignals::Run()
{
    for (bool fLast = false; !fLast;) {
        while (sem_wait(&sWake) != 0)
            ;
        fLast = mfStop != 0;
        for (std::size_t i = 0; i < std::size(SIGNALS); ++i)
            for (std::uint32_t un32Nb = saun32NbReceived[i].exchange(0); un32Nb != 0; --un32Nb)
                REVUD::LogTrace(KPMSG, "\033[33mSignal %d (%s) received. Engaging exit sequence (quitting!).",
                                SIGNALS[i].nSignal, SIGNALS[i].pszName);
    }
}
