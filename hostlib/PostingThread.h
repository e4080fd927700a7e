// The thread that hands messages to the filters that have a receive callback, sends what the callbacks leave,
// and does the library's housekeeping. Under the main lock unless said otherwise.
#pragma once

#include "Filter.h"

#include <array>

constexpr std::uint32_t DUZ_MAX_POSTING_BATCHES = 8;

// What one filter gets in one pass, and what its callback wants sent afterwards.
struct DuzPostingBatch {
    DuzFilterContext* pFilter = nullptr; // null: destroyed during the pass
    std::uint32_t un32NbMsg = 0;         // 0: the callback's timer has run out
    std::uint32_t un32NbReplies = 0;
    const char* pszFile = ""; // where the filter was created
    std::uint32_t un32Line = 0;
    std::array<DUZ_MSG_HANDLE, DUZ_MAX_MSG_PER_RECEIVE_LOOP> ahMsg{};
};

struct DuzPostingThread {
    DUZ_THREAD hThread = nullptr;
    std::atomic<std::uint64_t> un64ThreadId = 0; // as DuzThisThread() gives it
    DUZ_EVENT hWakeEvent = nullptr;
    bool fRunning = false;
    std::uint32_t un32DelayMs = DUZ_INFINITE;
    std::uint64_t un64LastFullKickMs = 0;
    std::uint64_t un64LastSortMs = 0;

    // From the collection of a pass to its last callback.
    bool fPosting = false;
    DUZ_EVENT hDoneEvent = nullptr;
    // Threads that wait for the end of the pass. The next one doesn't begin before they have had the lock.
    std::uint32_t un32EventDoneNbWaiting = 0;

    bool fSendingReplies = false;
    std::uint32_t un32FirstNumber = 0; // the filter at which the next pass starts
    std::uint32_t un32NextBatch = 0;   // of those collected, the first that wasn't handed over yet
    std::uint32_t un32NbBatches = 0;
    std::array<DuzPostingBatch, DUZ_MAX_POSTING_BATCHES> aBatches;
};

DUZ_RESULT DuzCreateMsgReceiveThread(DUZ_LIB_HANDLE in_hLib);
void DuzDestroyMsgReceiveThread(DUZ_LIB_HANDLE in_hLib);
bool DuzIsPostingThread(DUZ_LIB_HANDLE in_hLib); // any thread, any lock
void DuzWakeMsgPostingThread(DUZ_LIB_HANDLE in_hLib);
void DuzCalculateMsgPostingThreadDelay(DUZ_LIB_HANDLE in_hLib);
// Gives the main lock up until no callback runs; at once on the posting thread itself.
void DuzWaitNoMorePostingToFilters(DUZ_LIB_HANDLE in_hLib);
// A filter goes away: its messages in the current pass are dropped, and it gets no more callbacks in it.
void DuzPostingForgetFilter(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);
void DuzSendPendingFilterMsg(DUZ_LIB_HANDLE in_hLib);
