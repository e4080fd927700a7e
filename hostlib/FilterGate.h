// Lets senders read the filters without the main lock.
//
// Most messages go from this host to one of its own filters, and with the main lock all senders would queue
// up for each of them. A sender enters the gate instead, which costs it a counter that few others use. The
// lists of active filters, their criteria, claims and callbacks are changed under the main lock and with the
// gate closed: whoever comes to a closed gate takes the main lock.
//
// Inside the gate nobody waits for anything, least of all for the main lock.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

class DuzFilterGate {
  public:
    // Held by a sender. False when the gate is closed.
    class Reader {
      public:
        explicit Reader(DuzFilterGate& io_Gate);
        ~Reader()
        {
            if (mpun32Inside)
                mpun32Inside->fetch_sub(1, std::memory_order_release);
        }
        Reader(const Reader&) = delete;
        Reader& operator=(const Reader&) = delete;
        explicit operator bool() const { return mpun32Inside != nullptr; }

      private:
        std::atomic<std::uint32_t>* mpun32Inside;
    };

    // Held with the main lock, for a change. All senders have left when it exists.
    class Closed {
      public:
        explicit Closed(DuzFilterGate& io_Gate);
        ~Closed();
        Closed(const Closed&) = delete;
        Closed& operator=(const Closed&) = delete;

      private:
        DuzFilterGate& mGate;
    };

  private:
    struct alignas(64) Counter {
        std::atomic<std::uint32_t> un32Inside = 0;
    };
    std::array<Counter, 32> maCounters; // shared out among the threads
    alignas(64) std::atomic<std::uint32_t> mun32NbClosed = 0;
};
