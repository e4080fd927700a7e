// The wheel is a chain of levels, from the finest to the coarsest. A level covers two slots of the next one,
// which ticks 500 times slower. A distant timer lies in the coarse slot that passes one coarse tick before
// it is due; then it moves down. So a poll touches the timers that expired and, rarely, those that move.
#include "utillib/DuzTimer.h"

#include "TimerLevel.h"
#include "utillib/DuzPoolOfBuffers.h"

#include <limits>
#include <memory>
#include <new>
#include <optional>

namespace {

constexpr std::uint32_t LARGEST_MAX = 0x100000;
constexpr std::uint32_t FIRST_MAX_OF_GROWING = 64;
constexpr std::uint32_t SLOTS_PER_LEVEL = 1000;

struct PoolDeleter {
    void operator()(DuzPoolOfBuffers* pPool) const { DUZPoolOfBuffersDestroy(pPool); }
};
using PoolPointer = std::unique_ptr<DuzPoolOfBuffers, PoolDeleter>;

DUZ_HASH_KEY KeyOf(void* pContext)
{
    return reinterpret_cast<DUZ_HASH_KEY>(pContext);
}

DUZ_HASH_KEY DUZTimerHashGetKey(void*, void* pEntry)
{
    return KeyOf(static_cast<TimerEntry*>(pEntry)->mpContext);
}

PoolPointer CreatePool(std::uint32_t un32Max)
{
    return PoolPointer(DUZPoolOfBuffersCreate(un32Max, sizeof(TimerEntry), DUZTimerHashGetKey));
}

bool IsValid(std::uint32_t un32Max, std::uint32_t un32Resolution, std::uint32_t un32MaxDelay)
{
    return un32Max <= LARGEST_MAX && un32Resolution != 0 && un32MaxDelay != 0 && un32MaxDelay <= 0x7FFFFFFF;
}

std::vector<TimerLevel::Shape> ShapesOf(std::uint32_t un32Resolution, std::uint32_t un32MaxDelay)
{
    std::vector<TimerLevel::Shape> shapes;
    while (un32MaxDelay / un32Resolution + 1 > SLOTS_PER_LEVEL) {
        const std::uint32_t un32Span = SLOTS_PER_LEVEL * un32Resolution;
        shapes.push_back({un32Resolution, un32Span, SLOTS_PER_LEVEL + 1});
        un32Resolution = un32Span / 2;
    }
    shapes.push_back({un32Resolution, un32MaxDelay, un32MaxDelay / un32Resolution + 1});
    return shapes;
}

} // namespace

struct DuzTimer {
  public:
    DuzTimer(std::uint32_t un32Max, bool fGrow, std::uint32_t un32Resolution, std::uint32_t un32MaxDelay,
             std::uint32_t un32StartTime)
        : mun32Max(un32Max), mfGrow(fGrow), mpPool(CreatePool(un32Max))
    {
        if (!mpPool)
            throw std::bad_alloc();
        for (const TimerLevel::Shape& shape : ShapesOf(un32Resolution, un32MaxDelay))
            mLevels.emplace_back(shape, un32StartTime);
    }

    DUZ_RESULT Insert(std::uint32_t un32ExpireTime, void* pContext, bool fClamp);
    DUZ_RESULT Remove(void* pContext);
    TimerEntry* Find(void* pContext) const;
    DUZ_RESULT Poll(std::uint32_t un32Now, std::uint32_t& un32Count, void** ppContexts);
    std::uint32_t GetNextExpireTime(std::uint32_t un32Now);
    DUZ_RESULT Resize(std::uint32_t un32Max);
    void SetUsageFlagOffset(std::uint32_t un32Offset);
    DuzPoolOfBuffers* Pool() const { return mpPool.get(); }

  private:
    struct Place {
        std::size_t mLevel;
        std::uint32_t mun32Offset;
    };

    std::optional<Place> FindPlace(std::uint32_t un32ExpireTime, bool fClamp) const;
    DUZ_RESULT Arm(const Place& place, std::uint32_t un32ExpireTime, void* pContext);
    void Put(const Place& place, TimerEntry* pEntry);
    DUZ_RESULT Disarm(TimerEntry* pEntry);
    void SetUsageFlag(void* pContext, std::uint8_t un8Flag) const;
    template <typename Visit>
    std::optional<std::uint32_t> VisitExpired(std::uint32_t un32Now, const Visit& visit);
    void UpdateCurrentTime(std::uint32_t un32Now);
    std::int64_t RemainingInLevel(std::size_t level, std::uint32_t un32Now) const;

    std::uint32_t mun32Max;
    const bool mfGrow;
    std::uint32_t mun32UsageFlagOffset = DUZ_TIMER_NO_USAGE_FLAG;
    bool mfOverflowed = false; // the last poll left expired timers behind
    PoolPointer mpPool;        // of TimerEntry, found by their contexts
    std::vector<TimerLevel> mLevels;
};

std::optional<DuzTimer::Place> DuzTimer::FindPlace(std::uint32_t un32ExpireTime, bool fClamp) const
{
    std::uint32_t un32Time = un32ExpireTime;
    for (std::size_t level = 0;; ++level) {
        const TimerLevel::Shape& shape = mLevels[level].GetShape();
        const auto un32Delay = static_cast<std::uint32_t>(std::max(mLevels[level].Since(un32Time), 0));
        // Only the finest level rounds to the nearest slot.
        const std::uint32_t un32Rounding = level == 0 ? shape.mun32Resolution / 2 : 0;
        const std::uint32_t un32Offset = (un32Delay + un32Rounding) / shape.mun32Resolution;
        if (un32Offset < shape.mun32NbSlots)
            return Place{level, un32Offset};
        if (level + 1 == mLevels.size()) {
            // Rounding alone must not push a timer out of a wheel that covers its time.
            if (fClamp || un32Delay <= shape.mun32Span)
                return Place{level, shape.mun32NbSlots - 1};
            return std::nullopt;
        }
        un32Time -= mLevels[level + 1].GetShape().mun32Resolution;
    }
}

DUZ_RESULT DuzTimer::Insert(std::uint32_t un32ExpireTime, void* pContext, bool fClamp)
{
    if (KeyOf(pContext) == 0xFFFFFFFF || KeyOf(pContext) == ~DUZ_HASH_KEY{0})
        return DUZ_RESULT_INVALID_PARAM;
    std::optional<Place> place = FindPlace(un32ExpireTime, fClamp);
    if (!place)
        return DUZ_RESULT_OUT_OF_RANGE;
    // Whoever arms timers in the past faster than the polls can return them would otherwise keep the older
    // ones of the slot waiting for ever.
    if (mfOverflowed && place->mLevel == 0 && place->mun32Offset == 0 &&
        mLevels[0].GetShape().mun32NbSlots > 1)
        place->mun32Offset = 1;

    DUZ_RESULT result = Arm(*place, un32ExpireTime, pContext);
    // An armed context is refused too, and more room wouldn't help it.
    if (result == DUZ_RESULT_OUT_OF_RESOURCE && mfGrow && !Find(pContext)) {
        result = Resize(mun32Max * 2);
        if (!DuzFailed(result))
            result = Arm(*place, un32ExpireTime, pContext);
    }
    return result;
}

DUZ_RESULT DuzTimer::Arm(const Place& place, std::uint32_t un32ExpireTime, void* pContext)
{
    void* const pBuffer = DUZPoolOfBuffersAlloc(mpPool.get(), KeyOf(pContext));
    if (!pBuffer)
        return DUZ_RESULT_OUT_OF_RESOURCE;
    auto* const pEntry = new (pBuffer) TimerEntry{};
    pEntry->mpContext = pContext;
    pEntry->mun32ExpireTime = un32ExpireTime;
    SetUsageFlag(pContext, 1);
    Put(place, pEntry);
    return DUZ_RESULT_OK;
}

void DuzTimer::Put(const Place& place, TimerEntry* pEntry)
{
    pEntry->mun16Level = static_cast<std::uint16_t>(place.mLevel);
    mLevels[place.mLevel].Add(pEntry, place.mun32Offset);
}

DUZ_RESULT DuzTimer::Disarm(TimerEntry* pEntry)
{
    mLevels[pEntry->mun16Level].Remove(pEntry);
    SetUsageFlag(pEntry->mpContext, 0);
    return DUZPoolOfBuffersFree(mpPool.get(), pEntry);
}

void DuzTimer::SetUsageFlag(void* pContext, std::uint8_t un8Flag) const
{
    if (mun32UsageFlagOffset != DUZ_TIMER_NO_USAGE_FLAG)
        static_cast<std::uint8_t*>(pContext)[mun32UsageFlagOffset] = un8Flag;
}

TimerEntry* DuzTimer::Find(void* pContext) const
{
    if (mun32UsageFlagOffset != DUZ_TIMER_NO_USAGE_FLAG &&
        static_cast<const std::uint8_t*>(pContext)[mun32UsageFlagOffset] == 0)
        return nullptr;
    return static_cast<TimerEntry*>(DUZPoolOfBuffersFind(mpPool.get(), KeyOf(pContext)));
}

DUZ_RESULT DuzTimer::Remove(void* pContext)
{
    TimerEntry* const pEntry = Find(pContext);
    return pEntry ? Disarm(pEntry) : DUZ_RESULT_NOT_FOUND;
}

// Shows visit() the expired timers until it returns false, and then gives the time up to which none is left.
// visit() may disarm the timer that it is shown.
template <typename Visit>
std::optional<std::uint32_t> DuzTimer::VisitExpired(std::uint32_t un32Now, const Visit& visit)
{
    for (TimerLevel& level : mLevels) {
        const bool fFinest = &level == &mLevels.front();
        if (level.Since(un32Now) < 0) {
            level.SetTime(un32Now);
            return std::nullopt;
        }
        const std::uint32_t un32Ticks = level.Ticks(un32Now);
        const std::uint32_t un32End = level.SlotsPassed(un32Ticks);
        for (std::uint32_t un32Slot = level.NextOccupied(0, un32End); un32Slot < un32End;
             un32Slot = level.NextOccupied(un32Slot + 1, un32End)) {
            // In a coarse slot the first timer that isn't due ends the visit; the rest moves down.
            TimerEntry* pNext = nullptr;
            for (TimerEntry* pEntry = level.First(un32Slot); pEntry; pEntry = pNext) {
                if (!fFinest && static_cast<std::int32_t>(un32Now - pEntry->mun32ExpireTime) < 0)
                    break;
                pNext = pEntry->mpNext;
                if (!visit(pEntry)) {
                    // The finest level is empty before the slot reached, or altogether.
                    const TimerLevel& finest = mLevels.front();
                    return finest.Time() + (fFinest ? un32Slot : finest.Ticks(un32Now) - 1) *
                                               finest.GetShape().mun32Resolution;
                }
            }
        }
        if (un32Ticks == 0)
            break;
    }
    return std::nullopt;
}

// Passes the slots up to now. Those of the finest level must be empty, the timers of the others move down.
void DuzTimer::UpdateCurrentTime(std::uint32_t un32Now)
{
    TimerEntry* pMoving = nullptr;
    TimerEntry** ppEnd = &pMoving;
    for (TimerLevel& level : mLevels) {
        const std::uint32_t un32Ticks = level.Ticks(un32Now);
        if (un32Ticks == 0)
            break;
        const std::uint32_t un32End = level.SlotsPassed(un32Ticks);
        for (std::uint32_t un32Slot = level.NextOccupied(0, un32End); un32Slot < un32End;
             un32Slot = level.NextOccupied(un32Slot + 1, un32End)) {
            *ppEnd = level.TakeAll(un32Slot);
            while (*ppEnd)
                ppEnd = &(*ppEnd)->mpNext;
        }
        level.Advance(un32Ticks);
    }
    while (pMoving) {
        TimerEntry* const pEntry = pMoving;
        pMoving = pEntry->mpNext;
        Put(*FindPlace(pEntry->mun32ExpireTime, true), pEntry);
    }
}

DUZ_RESULT DuzTimer::Poll(std::uint32_t un32Now, std::uint32_t& un32Count, void** ppContexts)
{
    const std::uint32_t un32Capacity = un32Count;
    un32Count = 0;
    const std::optional<std::uint32_t> reached = VisitExpired(un32Now, [&](TimerEntry* pEntry) {
        if (ppContexts) {
            if (un32Count == un32Capacity)
                return false;
            ppContexts[un32Count] = pEntry->mpContext;
            Disarm(pEntry);
        }
        ++un32Count;
        return true;
    });
    if (!ppContexts && un32Count > 0)
        return DUZ_RESULT_OK;
    // Also a wheel whose polls keep overflowing moves on, as far as it has been emptied: so the timers of the
    // coarser levels come down and are returned in their turn.
    mfOverflowed = reached.has_value();
    UpdateCurrentTime(reached.value_or(un32Now));
    return mfOverflowed ? DUZ_RESULT_BUFFER_TOO_SMALL : DUZ_RESULT_OK;
}

// A time that is not later than the earliest timer of the level, exact unless very many share its slot.
std::int64_t DuzTimer::RemainingInLevel(std::size_t level, std::uint32_t un32Now) const
{
    constexpr int MOST_EXAMINED = 64;

    const TimerLevel& ring = mLevels[level];
    const TimerLevel::Shape& shape = ring.GetShape();
    const std::uint32_t un32Offset = ring.NextOccupied(0, shape.mun32NbSlots);
    if (un32Offset == shape.mun32NbSlots)
        return std::numeric_limits<std::int64_t>::max();

    // Timers of a coarse slot are due in the tick after it. Clamped ones are due later than their slot says,
    // and must not hide the timers of the next slots.
    const std::int64_t n64Start =
        std::int64_t{un32Offset + (level == 0 ? 0 : 1)} * shape.mun32Resolution - ring.Since(un32Now);
    std::int64_t n64Remaining = n64Start + shape.mun32Resolution - 1;
    int nExamined = 0;
    for (const TimerEntry* pEntry = ring.First(un32Offset); pEntry; pEntry = pEntry->mpNext) {
        if (++nExamined > MOST_EXAMINED)
            return std::min(n64Remaining, n64Start - (level == 0 ? shape.mun32Resolution / 2 : 0));
        n64Remaining = std::min<std::int64_t>(n64Remaining,
                                              static_cast<std::int32_t>(pEntry->mun32ExpireTime - un32Now));
    }
    return n64Remaining;
}

std::uint32_t DuzTimer::GetNextExpireTime(std::uint32_t un32Now)
{
    std::uint32_t un32Used = 0;
    DUZPoolOfBuffersGetUsage(mpPool.get(), nullptr, &un32Used);
    if (un32Used == 0)
        return mLevels.back().GetShape().mun32Span;

    // The finest level alone can't answer: a coarse slot may be about to pass.
    std::int64_t n64Remaining = std::numeric_limits<std::int64_t>::max();
    for (std::size_t level = 0; level < mLevels.size(); ++level)
        n64Remaining = std::min(n64Remaining, RemainingInLevel(level, un32Now));
    if (n64Remaining > 0)
        return static_cast<std::uint32_t>(n64Remaining + 1);
    // Due, but perhaps in a slot that hasn't passed yet.
    return VisitExpired(un32Now, [](const TimerEntry*) { return false; }) ? 0 : 1;
}

DUZ_RESULT DuzTimer::Resize(std::uint32_t un32Max)
{
    if (un32Max == mun32Max)
        return DUZ_RESULT_OK;
    if (un32Max > LARGEST_MAX)
        return DUZ_RESULT_INVALID_PARAM;
    PoolPointer pOld = CreatePool(un32Max);
    if (!pOld)
        return DUZ_RESULT_OUT_OF_MEMORY;
    mpPool.swap(pOld);
    mun32Max = un32Max;

    for (TimerLevel& level : mLevels)
        level.Clear();
    DUZ_RESULT result = DUZ_RESULT_OK;
    for (void* p = DUZPoolOfBuffersLast(pOld.get()); p; p = DUZPoolOfBuffersPrev(pOld.get(), p)) {
        const auto* const pEntry = static_cast<TimerEntry*>(p);
        const Place place = *FindPlace(pEntry->mun32ExpireTime, true);
        if (Arm(place, pEntry->mun32ExpireTime, pEntry->mpContext) != DUZ_RESULT_OK) {
            SetUsageFlag(pEntry->mpContext, 0);
            result = DUZ_RESULT_BUFFER_TOO_SMALL;
        }
    }
    return result;
}

void DuzTimer::SetUsageFlagOffset(std::uint32_t un32Offset)
{
    mun32UsageFlagOffset = un32Offset;
    for (void* p = DUZPoolOfBuffersFirst(mpPool.get()); p; p = DUZPoolOfBuffersNext(mpPool.get(), p))
        SetUsageFlag(static_cast<TimerEntry*>(p)->mpContext, 1);
}

// --- Public calls -----------------------------------------------------------------------------------------
DUZ_TIMER_HANDLE DUZTimerCreate(std::uint32_t in_un32MaxTimers, std::uint32_t in_un32ResolutionMs,
                                std::uint32_t in_un32MaxDelayMs, std::uint32_t in_un32StartTimeMs)
{
    if (!IsValid(in_un32MaxTimers, in_un32ResolutionMs, in_un32MaxDelayMs))
        return nullptr;
    const bool fGrow = in_un32MaxTimers == 0;
    try {
        return std::make_unique<DuzTimer>(fGrow ? FIRST_MAX_OF_GROWING : in_un32MaxTimers, fGrow,
                                          in_un32ResolutionMs, in_un32MaxDelayMs, in_un32StartTimeMs)
            .release();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

DUZ_RESULT DUZTimerDestroy(DUZ_TIMER_HANDLE in_hTimer)
{
    const std::unique_ptr<DuzTimer> owned(in_hTimer);
    return in_hTimer ? DUZ_RESULT_OK : DUZ_RESULT_INVALID_HANDLE;
}

DUZ_RESULT DUZTimerResize(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32MaxTimers)
{
    return in_hTimer ? in_hTimer->Resize(in_un32MaxTimers) : DUZ_RESULT_INVALID_HANDLE;
}

DUZ_RESULT DUZTimerSetUsageFlagOffset(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32Offset)
{
    if (!in_hTimer)
        return DUZ_RESULT_INVALID_HANDLE;
    in_hTimer->SetUsageFlagOffset(in_un32Offset);
    return DUZ_RESULT_OK;
}

DUZ_RESULT DUZTimerInsert(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32ExpireTimeMs, void* in_pContext)
{
    return DUZTimerInsertNormalized(in_hTimer, in_un32ExpireTimeMs, in_pContext, false);
}

DUZ_RESULT DUZTimerInsertNormalized(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32ExpireTimeMs,
                                    void* in_pContext, bool in_fClamp)
{
    return in_hTimer ? in_hTimer->Insert(in_un32ExpireTimeMs, in_pContext, in_fClamp)
                     : DUZ_RESULT_INVALID_HANDLE;
}

DUZ_RESULT DUZTimerRemove(DUZ_TIMER_HANDLE in_hTimer, void* in_pContext)
{
    return in_hTimer ? in_hTimer->Remove(in_pContext) : DUZ_RESULT_INVALID_HANDLE;
}

DUZ_RESULT DUZTimerFind(DUZ_TIMER_HANDLE in_hTimer, void* in_pContext)
{
    if (!in_hTimer)
        return DUZ_RESULT_INVALID_HANDLE;
    return in_hTimer->Find(in_pContext) ? DUZ_RESULT_OK : DUZ_RESULT_NOT_FOUND;
}

DUZ_RESULT DUZTimerPoll(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32NowMs, std::uint32_t* io_pun32Count,
                        void** out_ppContexts)
{
    if (!in_hTimer)
        return DUZ_RESULT_INVALID_HANDLE;
    return io_pun32Count ? in_hTimer->Poll(in_un32NowMs, *io_pun32Count, out_ppContexts)
                         : DUZ_RESULT_NULL_PARAM;
}

std::uint32_t DUZTimerGetNextExpireTime(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32NowMs)
{
    constexpr std::uint32_t WAIT_WITHOUT_WHEEL_MS = 100;
    return in_hTimer ? in_hTimer->GetNextExpireTime(in_un32NowMs) : WAIT_WITHOUT_WHEEL_MS;
}

DUZ_RESULT DUZTimerGetUsage(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t* out_pun32Free,
                            std::uint32_t* out_pun32Used)
{
    return in_hTimer ? DUZPoolOfBuffersGetUsage(in_hTimer->Pool(), out_pun32Free, out_pun32Used)
                     : DUZ_RESULT_INVALID_HANDLE;
}

std::uint32_t DUZTimerGetReqMemory(std::uint32_t in_un32MaxTimers, std::uint32_t in_un32ResolutionMs,
                                   std::uint32_t in_un32MaxDelayMs)
{
    if (!IsValid(in_un32MaxTimers, in_un32ResolutionMs, in_un32MaxDelayMs))
        return 0;
    std::uint32_t un32Bytes = DUZPoolOfBuffersGetReqMemory(in_un32MaxTimers, sizeof(TimerEntry), false,
                                                           DUZTimerHashGetKey, false, false);
    for (const TimerLevel::Shape& shape : ShapesOf(in_un32ResolutionMs, in_un32MaxDelayMs))
        un32Bytes += TimerLevel::RequiredMemory(shape);
    return un32Bytes;
}
