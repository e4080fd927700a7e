// Turns the signals that would end the process into a flag, so that it can end in good order. One object at a
// time: signals belong to the process.
#pragma once

#include "classes/common/CKPCAFThread.h"

#include <atomic>
#include <cstdint>

class CKPCAFQuitSignals : public CKPCAFThread {
  public:
    // Throws a CKPCAFException when the thread can't start.
    explicit CKPCAFQuitSignals(std::atomic<std::uint32_t>* in_pfQuit);
    // The flag isn't touched any more, and the signals do what they did before. But writing to a closed pipe
    // never ends the process again: it may still write while it ends.
    ~CKPCAFQuitSignals() override;

    void SetFlag(std::atomic<std::uint32_t>* in_pfQuit);

  protected:
    // Logs the signals, which the handler can't: it may have interrupted the very code that it would need.
    void Run() override;
};
