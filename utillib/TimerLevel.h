// One ring of a timer wheel: slots that each hold the timers of one stretch of time.
//
// Slots are named by their offset from the current one, which begins at the level's time.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <utility>
#include <vector>

struct TimerEntry {
    TimerEntry* mpPrev;
    TimerEntry* mpNext;
    void* mpContext;
    std::uint32_t mun32ExpireTime;
    std::uint16_t mun16Level;
    std::uint16_t mun16Slot; // its place in the ring, which doesn't move with the current slot
};

class TimerLevel {
  public:
    struct Shape {
        std::uint32_t mun32Resolution; // time of one slot
        std::uint32_t mun32Span;
        std::uint32_t mun32NbSlots;
    };

    TimerLevel(const Shape& shape, std::uint32_t un32Time)
        : mShape(shape), mun32Time(un32Time), mSlots(shape.mun32NbSlots), mOccupied(NbWords(shape))
    {
    }

    static std::uint32_t RequiredMemory(const Shape& shape)
    {
        return static_cast<std::uint32_t>(sizeof(TimerLevel) + shape.mun32NbSlots * sizeof(TimerEntry*) +
                                          NbWords(shape) * sizeof(std::uint64_t));
    }

    const Shape& GetShape() const { return mShape; }
    std::uint32_t Time() const { return mun32Time; }
    void SetTime(std::uint32_t un32Time) { mun32Time = un32Time; }

    // The clock may wrap, so times are compared by their signed difference.
    std::int32_t Since(std::uint32_t un32Time) const
    {
        return static_cast<std::int32_t>(un32Time - mun32Time);
    }
    // The slots that have passed at this time; none for a time before the level's own.
    std::uint32_t Ticks(std::uint32_t un32Time) const
    {
        const std::int32_t n32Since = Since(un32Time);
        return n32Since < 0 ? 0 : static_cast<std::uint32_t>(n32Since) / mShape.mun32Resolution;
    }
    std::uint32_t SlotsPassed(std::uint32_t un32Ticks) const
    {
        return std::min(un32Ticks, mShape.mun32NbSlots);
    }
    void Advance(std::uint32_t un32Ticks)
    {
        mun32Time += un32Ticks * mShape.mun32Resolution;
        mun32Current = SlotAt(SlotsPassed(un32Ticks));
    }

    TimerEntry* First(std::uint32_t un32Offset) const { return mSlots[SlotAt(un32Offset)]; }
    // The first slot with timers between two offsets; the end when there is none.
    std::uint32_t NextOccupied(std::uint32_t un32Offset, std::uint32_t un32End) const
    {
        while (un32Offset < un32End) {
            const std::uint32_t un32Slot = SlotAt(un32Offset);
            if (const std::uint64_t un64Word = mOccupied[un32Slot / 64] >> un32Slot % 64)
                return std::min(un32End, un32Offset + static_cast<std::uint32_t>(std::countr_zero(un64Word)));
            un32Offset += std::min(64 - un32Slot % 64, mShape.mun32NbSlots - un32Slot);
        }
        return un32End;
    }

    void Add(TimerEntry* pEntry, std::uint32_t un32Offset)
    {
        const std::uint32_t un32Slot = SlotAt(un32Offset);
        pEntry->mun16Slot = static_cast<std::uint16_t>(un32Slot);
        pEntry->mpPrev = nullptr;
        pEntry->mpNext = mSlots[un32Slot];
        if (pEntry->mpNext)
            pEntry->mpNext->mpPrev = pEntry;
        mSlots[un32Slot] = pEntry;
        mOccupied[un32Slot / 64] |= std::uint64_t{1} << un32Slot % 64;
    }
    void Remove(const TimerEntry* pEntry)
    {
        if (pEntry->mpNext)
            pEntry->mpNext->mpPrev = pEntry->mpPrev;
        if (pEntry->mpPrev)
            pEntry->mpPrev->mpNext = pEntry->mpNext;
        else if (!(mSlots[pEntry->mun16Slot] = pEntry->mpNext))
            MarkEmpty(pEntry->mun16Slot);
    }
    // Empties a slot and gives its timers, linked by their next pointers.
    TimerEntry* TakeAll(std::uint32_t un32Offset)
    {
        const std::uint32_t un32Slot = SlotAt(un32Offset);
        MarkEmpty(un32Slot);
        return std::exchange(mSlots[un32Slot], nullptr);
    }
    void Clear()
    {
        std::fill(mSlots.begin(), mSlots.end(), nullptr);
        std::fill(mOccupied.begin(), mOccupied.end(), 0);
    }

  private:
    static std::size_t NbWords(const Shape& shape) { return (shape.mun32NbSlots + 63) / 64; }
    std::uint32_t SlotAt(std::uint32_t un32Offset) const
    {
        const std::uint32_t un32Slot = mun32Current + un32Offset;
        return un32Slot >= mShape.mun32NbSlots ? un32Slot - mShape.mun32NbSlots : un32Slot;
    }
    void MarkEmpty(std::uint32_t un32Slot)
    {
        mOccupied[un32Slot / 64] &= ~(std::uint64_t{1} << un32Slot % 64);
    }

    Shape mShape;
    std::uint32_t mun32Time;
    std::uint32_t mun32Current = 0;
    std::vector<TimerEntry*> mSlots;
    std::vector<std::uint64_t> mOccupied; // a bit for each slot with timers
};
