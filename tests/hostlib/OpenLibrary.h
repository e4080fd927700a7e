// An open library without peers, for the duration of a test, and the lines that it writes.
#pragma once

#include "hostlib/DuzLib.h"

#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

class LineCollector {
  public:
    void Add(const char* pszText)
    {
        const std::lock_guard guard(mMutex);
        mLines.emplace_back(pszText);
        mChanged.notify_all();
    }
    std::vector<std::string> Lines() const
    {
        const std::lock_guard guard(mMutex);
        return mLines;
    }
    std::size_t Count(const std::string& part) const
    {
        const std::lock_guard guard(mMutex);
        return CountLocked(part);
    }
    // Whether as many lines with this text in them have come, waiting for them as long as a test may take.
    [[nodiscard]] bool Wait(const std::string& part, std::size_t number = 1)
    {
        std::unique_lock lock(mMutex);
        return mChanged.wait_for(lock, std::chrono::seconds(20), [&] { return CountLocked(part) >= number; });
    }

  private:
    std::size_t CountLocked(const std::string& part) const
    {
        std::size_t count = 0;
        for (const std::string& line : mLines)
            count += line.find(part) != std::string::npos;
        return count;
    }

    mutable std::mutex mMutex;
    std::condition_variable mChanged;
    std::vector<std::string> mLines;
};

class OpenLibrary {
  public:
    // The parameters can be changed before the library opens.
    explicit OpenLibrary(const std::function<void(_DUZ_LIB_PARAMS&)>& change = {})
    {
        Params.un32TransportType = DUZ_TRANSPORT_TYPE_GATEWAY;
        Params.fDisableAdapterComm = 1;
        Params.pFctErrorPrint = Collect;
        Params.pErrorPrintContext = &Errors;
        if (change)
            change(Params);
        EXPECT_EQ(DUZOpenLib(&Params, &hLib), DUZ_RESULT_API_OK);
    }
    ~OpenLibrary() { Close(); }
    OpenLibrary(const OpenLibrary&) = delete;
    OpenLibrary& operator=(const OpenLibrary&) = delete;

    operator DUZ_LIB_HANDLE() const { return hLib; }
    DUZ_LIB_HANDLE operator->() const { return hLib; }

    void Close()
    {
        if (hLib) {
            EXPECT_EQ(DUZCloseLibEx(&hLib), DUZ_RESULT_API_OK);
        }
    }

    // For pFctErrorPrint and pFctTracePrint; the context is a LineCollector.
    static void Collect(void* pCollector, DUZ_LIB_HANDLE, const char* pszText)
    {
        static_cast<LineCollector*>(pCollector)->Add(pszText);
    }

    LineCollector Errors;
    _DUZ_LIB_PARAMS Params{};
    DUZ_LIB_HANDLE hLib = nullptr;
};
