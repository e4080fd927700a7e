#include "LogListeners.h"

#include <algorithm>

void LogListeners::Add(IKPCAFLogListener* pListener)
{
    const std::lock_guard lock(mMutex);
    const auto hole = std::ranges::find(mListeners, nullptr);
    if (hole != mListeners.end())
        *hole = pListener;
    else
        mListeners.push_back(pListener);
    ++mun32Count;
}

bool LogListeners::Remove(IKPCAFLogListener* pListener)
{
    std::unique_lock lock(mMutex);
    const auto place = std::ranges::find(mListeners, pListener);
    const bool fFound = place != mListeners.end();
    if (fFound) {
        *place = nullptr;
        --mun32Count;
    }
    // Also for one that has just removed itself and is still on its way out.
    if (mCaller != std::this_thread::get_id())
        mCallEnded.wait(lock, [&] { return mpCalled != pListener; });
    return fFound;
}

void LogListeners::Call(const CKPCAFLogLine& line)
{
    if (mun32Count.load(std::memory_order_relaxed) == 0)
        return;
    std::unique_lock lock(mMutex);
    mCaller = std::this_thread::get_id();
    for (std::size_t i = 0; i < mListeners.size(); ++i) {
        IKPCAFLogListener* const pListener = mListeners[i];
        if (!pListener)
            continue;
        mpCalled = pListener;
        lock.unlock();
        pListener->OnLogLine(line);
        lock.lock();
        mpCalled = nullptr;
        mCallEnded.notify_all();
    }
}
