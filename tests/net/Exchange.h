// Numbered and checksummed messages to and from other host applications: whoever receives them can tell
// whether each one came once, whole and in order.
#pragma once

#include "hostlib/DuzLib.h"
#include "hostlib/DuzPlainApi.h"
#include "utillib/DuzPlatform.h"

#include <atomic>
#include <cstdint>
#include <map>
#include <string>
#include <thread>

struct SendOrder {
    DUZ_ADAPTER_HANDLE hPeer = 0;
    std::uint64_t un64Count = 0; // 0: until told to stop
    std::uint32_t un32MinSize = 96;
    std::uint32_t un32MaxSize = 96; // of the whole message
    std::uint32_t un32Burst = 1;    // messages in one call
};

class Exchange {
  public:
    explicit Exchange(DUZ_LIB_HANDLE hLib);
    ~Exchange();
    Exchange(const Exchange&) = delete;
    Exchange& operator=(const Exchange&) = delete;

    void Send(const SendOrder& order);
    void StopSending();
    // A receiver that takes no messages, or waits this long after each.
    void Hold(bool fHold) { mfHold = fHold; }
    void Slow(std::uint32_t un32Us) { mun32SlowUs = un32Us; }
    // "sent=… received=… bad=… gaps=… bytes=…"; gaps also counts what came twice or out of order.
    std::string Status() const;
    // The longest that the receiver waited for the next message, since this was asked last.
    std::uint64_t LongestPauseMs() { return mun64LongestPauseMs.exchange(0); }

  private:
    void SendLoop(SendOrder order);
    void ReceiveLoop();
    void Check(const _DUZ_MSG_HEADER& msg);

    DUZ_LIB_HANDLE mhLib;
    DUZ_FILTER_HANDLE mhFilter = nullptr;
    std::thread mSender;
    std::thread mReceiver;
    std::atomic<bool> mfStopSending = false;
    std::atomic<bool> mfEnd = false;
    std::atomic<bool> mfHold = false;
    std::atomic<std::uint32_t> mun32SlowUs = 0;

    std::atomic<std::uint64_t> mun64Sent = 0;
    std::atomic<std::uint64_t> mun64Received = 0;
    std::atomic<std::uint64_t> mun64Bytes = 0;
    std::atomic<std::uint64_t> mun64Bad = 0;
    std::atomic<std::uint64_t> mun64Gaps = 0;
    std::atomic<std::uint64_t> mun64LongestPauseMs = 0;
    // By the sender: what the receiver expects next. A new sender may begin with any number.
    std::map<DUZ_ADAPTER_HANDLE, std::uint64_t> mNext;
};
