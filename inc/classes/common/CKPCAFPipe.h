// A bounded queue from many threads to one.
//
// Putting takes no lock and, while the reader is busy, no system call: threads that log or post events
// don't wait for each other or for the reader. The values live in the queue and are reused, so that a large
// one can be filled and read in place.
#pragma once

#include "classes/common/CKPCAFException.h"
#include "utillib/DuzPlatform.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <utility>

template <typename T> class CKPCAFPipe {
  public:
    explicit CKPCAFPipe(std::uint32_t in_un32Capacity)
        : mun32Capacity(in_un32Capacity ? in_un32Capacity : 1),
          maSlots(std::make_unique<Slot[]>(mun32Capacity))
    {
        const DUZ_RESULT result = DUZ_EVENT_CREATE(&mhEvent, 0);
        if (DuzFailed(result))
            throw CKPCAFException("Failed to create event", result);
    }
    ~CKPCAFPipe() { DUZ_EVENT_DESTROY(mhEvent); }
    CKPCAFPipe(const CKPCAFPipe&) = delete;
    CKPCAFPipe& operator=(const CKPCAFPipe&) = delete;

    // --- For every thread ---------------------------------------------------------------------------------
    // False when the queue is full; the value is then left alone.
    bool Put(T&& io_Value)
    {
        return PutWith([&](T& value) noexcept { value = std::move(io_Value); });
    }
    // Lets the caller write the value where it will be read. The reader waits for it, so be quick.
    template <typename FILL> bool PutWith(FILL&& in_Fill)
    {
        static_assert(std::is_nothrow_invocable_v<FILL, T&>, "a claimed place must be filled");
        Place place{mun64Last.load(std::memory_order_relaxed)};
        for (;;) {
            if (maSlots[place.Index()].mun32Turn.load(std::memory_order_acquire) == place.FreeTurn()) {
                if (mun64Last.compare_exchange_weak(place.mun64Value, Next(place).mun64Value,
                                                    std::memory_order_relaxed))
                    break;
            } else {
                // Either the queue is full or another thread was faster.
                const std::uint64_t un64Last = mun64Last.load(std::memory_order_relaxed);
                if (un64Last == place.mun64Value)
                    return false;
                place.mun64Value = un64Last;
            }
        }
        Slot& slot = maSlots[place.Index()];
        std::forward<FILL>(in_Fill)(slot.mValue);
        // Sequentially consistent, as the event is: a reader that found nothing goes to sleep only if it
        // also cleared the event before this thread looks at it.
        slot.mun32Turn.store(place.FreeTurn() + 1);
        DUZ_EVENT_SET(mhEvent);
        return true;
    }
    // Makes the reader return from its wait, the current one or the next.
    void Wake()
    {
        mfWoken.store(true);
        DUZ_EVENT_SET(mhEvent);
    }
    std::uint32_t GetCount() const
    {
        const Place first{mun64First.load()};
        const Place last{mun64Last.load()};
        return (last.Lap() - first.Lap()) * mun32Capacity + last.Index() - first.Index();
    }
    std::uint32_t GetCapacity() const { return mun32Capacity; }

    // --- For the one reader -------------------------------------------------------------------------------
    // False when the queue is empty. The value stays in the queue until its user returns.
    template <typename USE> bool GetWith(USE&& in_Use)
    {
        if (!HasValue())
            return false;
        const Place place{mun64First.load(std::memory_order_relaxed)};
        Slot& slot = maSlots[place.Index()];
        std::forward<USE>(in_Use)(slot.mValue);
        mun64First.store(Next(place).mun64Value, std::memory_order_relaxed);
        slot.mun32Turn.store(place.FreeTurn() + 2, std::memory_order_release);
        return true;
    }
    // DUZ_RESULT_OK when there is a value, DUZ_RESULT_TIMEOUT, or DUZ_RESULT_OPERATION_INCOMPLETE when it
    // was woken.
    DUZ_RESULT Wait(std::uint32_t in_un32TimeoutMs)
    {
        if (HasValue())
            return DUZ_RESULT_OK;
        const std::uint64_t un64Start = DuzGetClock64();
        std::uint32_t un32LeftMs = in_un32TimeoutMs;
        for (;;) {
            DUZ_EVENT_RESET(mhEvent);
            if (HasValue())
                return DUZ_RESULT_OK;
            if (mfWoken.exchange(false))
                return DUZ_RESULT_OPERATION_INCOMPLETE;
            const DUZ_RESULT result = DUZ_EVENT_WAIT(mhEvent, un32LeftMs);
            if (DuzFailed(result))
                return result;
            // The event may have been set for a value that is gone already: then it takes another turn.
            if (in_un32TimeoutMs != DUZ_INFINITE) {
                const std::uint64_t un64Elapsed = DuzGetClock64() - un64Start;
                un32LeftMs = un64Elapsed < in_un32TimeoutMs
                                 ? static_cast<std::uint32_t>(in_un32TimeoutMs - un64Elapsed)
                                 : 0;
            }
        }
    }
    DUZ_RESULT Get(T* out_pValue, std::uint32_t in_un32TimeoutMs)
    {
        const DUZ_RESULT result = Wait(in_un32TimeoutMs);
        if (DuzFullyOk(result))
            GetWith([&](T& value) { *out_pValue = std::move(value); });
        return result;
    }

  private:
    // Where the next value goes or comes from: how often the queue was passed through, and a slot.
    struct Place {
        std::uint32_t Lap() const { return static_cast<std::uint32_t>(mun64Value >> 32); }
        std::uint32_t Index() const { return static_cast<std::uint32_t>(mun64Value); }
        // What a slot shows when it can be written in this lap; one more when it was, two more when it was
        // read.
        std::uint32_t FreeTurn() const { return Lap() * 2; }

        std::uint64_t mun64Value;
    };
    Place Next(Place place) const
    {
        if (place.Index() + 1 < mun32Capacity)
            return {place.mun64Value + 1};
        return {std::uint64_t{place.Lap() + 1} << 32};
    }

    bool HasValue() const
    {
        const Place place{mun64First.load(std::memory_order_relaxed)};
        return maSlots[place.Index()].mun32Turn.load() == place.FreeTurn() + 1;
    }

    struct Slot {
        std::atomic<std::uint32_t> mun32Turn{0};
        T mValue{};
    };

    const std::uint32_t mun32Capacity;
    const std::unique_ptr<Slot[]> maSlots;
    DUZ_EVENT mhEvent = nullptr;
    std::atomic<bool> mfWoken{false};
    // Written by the putting threads and by the reader: apart, so that they don't disturb each other.
    alignas(64) std::atomic<std::uint64_t> mun64Last{0};
    alignas(64) std::atomic<std::uint64_t> mun64First{0};
};
