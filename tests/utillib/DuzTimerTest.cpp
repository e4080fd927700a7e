#include "utillib/DuzTimer.h"
#include "utillib/DuzPoolOfBuffers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstddef>
#include <memory>
#include <random>
#include <set>
#include <vector>

namespace {

struct Context {
    std::uint32_t mun32ExpireTime;
    std::uint8_t mun8Armed;
};

constexpr std::uint32_t LONGEST = 0x7FFFFFFF;

struct TimerDeleter {
    void operator()(DuzTimer* p) const { EXPECT_EQ(DUZTimerDestroy(p), DUZ_RESULT_OK); }
};
using Wheel = std::unique_ptr<DuzTimer, TimerDeleter>;

Wheel MakeWheel(std::uint32_t un32Max, std::uint32_t un32Resolution, std::uint32_t un32MaxDelay,
                std::uint32_t un32Start)
{
    Wheel wheel(DUZTimerCreate(un32Max, un32Resolution, un32MaxDelay, un32Start));
    EXPECT_EQ(DUZTimerSetUsageFlagOffset(wheel.get(), offsetof(Context, mun8Armed)), DUZ_RESULT_OK);
    return wheel;
}

std::vector<Context*> Poll(const Wheel& wheel, std::uint32_t un32Now, std::uint32_t un32Capacity = 1000,
                           DUZ_RESULT expected = DUZ_RESULT_OK)
{
    std::vector<void*> found(un32Capacity);
    EXPECT_EQ(DUZTimerPoll(wheel.get(), un32Now, &un32Capacity, found.data()), expected);
    std::vector<Context*> contexts;
    for (std::uint32_t i = 0; i < un32Capacity; ++i) {
        contexts.push_back(static_cast<Context*>(found[i]));
        EXPECT_EQ(contexts.back()->mun8Armed, 0);
    }
    return contexts;
}

std::uint32_t CountExpired(const Wheel& wheel, std::uint32_t un32Now)
{
    std::uint32_t un32Count = 0;
    EXPECT_EQ(DUZTimerPoll(wheel.get(), un32Now, &un32Count, nullptr), DUZ_RESULT_OK);
    return un32Count;
}

// An owner that sleeps as long as it is told gets every timer on time, over all levels and the clock's wrap,
// while others are armed and disarmed.
TEST(DuzTimer, WhoSleepsAsToldIsNeverLate)
{
    for (const auto& [un32Resolution, un32NbContexts] :
         {std::pair(1u, 20u), std::pair(10u, 20u), std::pair(1u, 2000u)}) {
        std::uint32_t un32Now = 0xFFFFFFFF - 100000;
        const Wheel wheel = MakeWheel(0, un32Resolution, LONGEST, un32Now);
        std::vector<Context> contexts(un32NbContexts);
        std::mt19937 random(7);
        const auto Arm = [&](Context& context) {
            // Mostly up to a quarter of an hour, but often in the next milliseconds too.
            const std::uint32_t un32Longest = 1u << (random() % 2 ? 20 : random() % 20);
            context.mun32ExpireTime = un32Now + static_cast<std::uint32_t>(random() % un32Longest);
            ASSERT_EQ(DUZTimerInsert(wheel.get(), context.mun32ExpireTime, &context), DUZ_RESULT_OK);
        };
        for (Context& context : contexts)
            Arm(context);

        std::uint32_t un32Returned = 0;
        for (int nStep = 0; nStep < 60000; ++nStep) {
            const std::uint32_t un32Wait = DUZTimerGetNextExpireTime(wheel.get(), un32Now);
            un32Now += un32Wait;
            for (Context* const pContext : Poll(wheel, un32Now)) {
                const auto n32Late = static_cast<std::int32_t>(un32Now - pContext->mun32ExpireTime);
                ASSERT_GE(n32Late, 0);
                ASSERT_LE(n32Late, static_cast<std::int32_t>(2 * un32Resolution));
                ++un32Returned;
                if (nStep < 50000)
                    Arm(*pContext);
            }
            Context& other = contexts[random() % contexts.size()];
            const bool fArmed = other.mun8Armed;
            ASSERT_EQ(DUZTimerRemove(wheel.get(), &other), fArmed ? DUZ_RESULT_OK : DUZ_RESULT_NOT_FOUND);
            if (fArmed)
                Arm(other);
        }
        EXPECT_GT(un32Returned, 5000u);
        EXPECT_LT(un32Now, 0xF0000000u); // the clock has wrapped
    }
}

TEST(DuzTimer, LateOwnerGetsEverything)
{
    const Wheel wheel = MakeWheel(0, 1, LONGEST, 0);
    std::vector<Context> contexts(1000);
    for (std::uint32_t i = 0; i < contexts.size(); ++i)
        ASSERT_EQ(DUZTimerInsert(wheel.get(), i * i, &contexts[i]), DUZ_RESULT_OK);
    std::size_t found = 0;
    for (const std::uint32_t un32Now : {5u, 700u, 90000u, 500000u, 500001u, 2000000u, 2000001u})
        found += Poll(wheel, un32Now).size();
    EXPECT_EQ(found, contexts.size());
}

// Four levels, each with a timer: the next expiry is that of the earliest one, wherever it lies.
TEST(DuzTimer, NextExpiryLooksAtAllLevels)
{
    const Wheel wheel = MakeWheel(0, 1, LONGEST, 0);
    EXPECT_EQ(DUZTimerGetNextExpireTime(wheel.get(), 0), LONGEST);
    EXPECT_EQ(DUZTimerGetNextExpireTime(nullptr, 0), 100u);

    std::array<Context, 3> contexts{};
    DUZTimerInsert(wheel.get(), 1100, &contexts[0]); // on the second level
    EXPECT_EQ(DUZTimerGetNextExpireTime(wheel.get(), 0), 1101u);
    Poll(wheel, 450);
    DUZTimerInsert(wheel.get(), 1400, &contexts[1]); // on the first, but later
    EXPECT_EQ(DUZTimerGetNextExpireTime(wheel.get(), 450), 1100u - 450 + 1);
    DUZTimerInsert(wheel.get(), 490, &contexts[2]);
    EXPECT_EQ(DUZTimerGetNextExpireTime(wheel.get(), 450), 41u);
    EXPECT_EQ(DUZTimerGetNextExpireTime(wheel.get(), 490), 1u); // due, but its slot hasn't passed
    EXPECT_EQ(DUZTimerGetNextExpireTime(wheel.get(), 491), 0u);
}

TEST(DuzTimer, FinestLevelRoundsToTheNearestSlot)
{
    const Wheel wheel = MakeWheel(10, 10, 60000, 0);
    std::array<Context, 2> contexts{};
    DUZTimerInsert(wheel.get(), 14, &contexts[0]);
    DUZTimerInsert(wheel.get(), 16, &contexts[1]);
    EXPECT_EQ(CountExpired(wheel, 19), 0u);
    EXPECT_EQ(Poll(wheel, 20), std::vector{&contexts[0]});
    EXPECT_EQ(CountExpired(wheel, 29), 0u);
    EXPECT_EQ(Poll(wheel, 30), std::vector{&contexts[1]});
}

TEST(DuzTimer, RefusesTimesBeyondItsSpanOrClampsThem)
{
    const Wheel wheel = MakeWheel(10, 10, 60000, 0);
    Context context{};
    EXPECT_EQ(DUZTimerInsert(wheel.get(), 10000000, &context), DUZ_RESULT_OUT_OF_RANGE);
    EXPECT_EQ(context.mun8Armed, 0);
    EXPECT_EQ(DUZTimerInsertNormalized(wheel.get(), 10000000, &context, true), DUZ_RESULT_OK);
    EXPECT_EQ(context.mun8Armed, 1);
    // It hides no timer in a later slot of its level.
    Poll(wheel, 50000);
    Context later{};
    EXPECT_EQ(DUZTimerInsert(wheel.get(), 90000, &later), DUZ_RESULT_OK);
    EXPECT_LE(DUZTimerGetNextExpireTime(wheel.get(), 50000), 40001u);

    // The whole span is in reach, also where rounding would leave it.
    const Wheel small = MakeWheel(10, 10, 5005, 0);
    EXPECT_EQ(DUZTimerInsert(small.get(), 5005, &context), DUZ_RESULT_OK);
    EXPECT_EQ(DUZTimerInsert(small.get(), 5020, &later), DUZ_RESULT_OUT_OF_RANGE);
}

TEST(DuzTimer, SmallArrayGetsTheRestLater)
{
    const Wheel wheel = MakeWheel(0, 1, LONGEST, 0);
    std::array<Context, 5> contexts{};
    for (Context& context : contexts)
        DUZTimerInsert(wheel.get(), 10, &context);
    EXPECT_EQ(CountExpired(wheel, 20), 5u);
    EXPECT_EQ(Poll(wheel, 20, 2, DUZ_RESULT_BUFFER_TOO_SMALL).size(), 2u);
    EXPECT_EQ(CountExpired(wheel, 20), 3u);
    EXPECT_EQ(Poll(wheel, 20, 2, DUZ_RESULT_BUFFER_TOO_SMALL).size(), 2u);
    EXPECT_EQ(Poll(wheel, 20, 2).size(), 1u);
}

// An overloaded owner that arms what it gets again, even in the past: every timer has its turn, whatever
// level it was on.
TEST(DuzTimer, NoTimerStarvesWhilePollsOverflow)
{
    for (const std::uint32_t un32Delay : {0u, 3u}) {
        const Wheel wheel = MakeWheel(0, 1, LONGEST, 0);
        std::vector<Context> contexts(50);
        for (std::uint32_t i = 0; i < contexts.size(); ++i)
            DUZTimerInsert(wheel.get(), i < 40 ? 10 : 1000 + i * 100, &contexts[i]);

        std::set<Context*> seen;
        for (std::uint32_t un32Now = 20; un32Now < 10000; un32Now += 10) {
            std::array<void*, 10> found{};
            std::uint32_t un32Count = found.size();
            const DUZ_RESULT result = DUZTimerPoll(wheel.get(), un32Now, &un32Count, found.data());
            EXPECT_TRUE(result == DUZ_RESULT_OK || result == DUZ_RESULT_BUFFER_TOO_SMALL);
            for (std::uint32_t i = 0; i < un32Count; ++i) {
                seen.insert(static_cast<Context*>(found[i]));
                ASSERT_EQ(DUZTimerInsert(wheel.get(), un32Now - un32Delay, found[i]), DUZ_RESULT_OK);
            }
        }
        EXPECT_EQ(seen.size(), contexts.size());
    }
}

TEST(DuzTimer, GrowsWhenFullButNotForAnArmedContext)
{
    g_pFctDuzPoolOfBuffersvPrintf = [](const char*, va_list) {};
    const Wheel growing = MakeWheel(0, 1, LONGEST, 0);
    std::vector<Context> contexts(65);
    for (std::uint32_t i = 0; i < 64; ++i)
        ASSERT_EQ(DUZTimerInsert(growing.get(), 100 + i, &contexts[i]), DUZ_RESULT_OK);
    std::uint32_t un32Free = 0;
    std::uint32_t un32Used = 0;
    EXPECT_EQ(DUZTimerInsert(growing.get(), 5, &contexts[0]), DUZ_RESULT_OUT_OF_RESOURCE);
    DUZTimerGetUsage(growing.get(), &un32Free, &un32Used);
    EXPECT_EQ(un32Free + un32Used, 64u);

    EXPECT_EQ(DUZTimerInsert(growing.get(), 5, &contexts[64]), DUZ_RESULT_OK);
    EXPECT_EQ(DUZTimerInsert(growing.get(), 5, &contexts[0]), DUZ_RESULT_OUT_OF_RESOURCE);
    DUZTimerGetUsage(growing.get(), &un32Free, &un32Used);
    EXPECT_EQ(un32Free + un32Used, 128u);
    EXPECT_EQ(un32Used, 65u);
    EXPECT_TRUE(std::all_of(contexts.begin(), contexts.end(), [](const Context& c) { return c.mun8Armed; }));
    EXPECT_EQ(Poll(growing, 200).size(), 65u);

    const Wheel fixed = MakeWheel(2, 1, LONGEST, 0);
    EXPECT_EQ(DUZTimerInsert(fixed.get(), 5, &contexts[0]), DUZ_RESULT_OK);
    EXPECT_EQ(DUZTimerInsert(fixed.get(), 5, &contexts[1]), DUZ_RESULT_OK);
    EXPECT_EQ(DUZTimerInsert(fixed.get(), 5, &contexts[2]), DUZ_RESULT_OUT_OF_RESOURCE);
    EXPECT_EQ(DUZTimerFind(fixed.get(), &contexts[2]), DUZ_RESULT_NOT_FOUND);
    EXPECT_EQ(DUZTimerFind(fixed.get(), &contexts[1]), DUZ_RESULT_OK);
    g_pFctDuzPoolOfBuffersvPrintf = nullptr;
}

TEST(DuzTimer, EarlierPollTimeSetsTheClockBack)
{
    const Wheel wheel = MakeWheel(0, 1, LONGEST, 1000);
    Context context{};
    DUZTimerInsert(wheel.get(), 1050, &context);
    EXPECT_TRUE(Poll(wheel, 900).empty());
    EXPECT_TRUE(Poll(wheel, 950).empty());
    EXPECT_EQ(Poll(wheel, 951).size(), 1u); // the delay stays as it was
}

TEST(DuzTimer, RefusesWheelsThatCantBe)
{
    EXPECT_EQ(DUZTimerCreate(0x100001, 1, 1000, 0), nullptr);
    EXPECT_EQ(DUZTimerCreate(0, 0, 1000, 0), nullptr);
    EXPECT_EQ(DUZTimerCreate(0, 1, 0, 0), nullptr);
    EXPECT_EQ(DUZTimerCreate(0, 1, 0x80000000, 0), nullptr);
    const Wheel wheel = MakeWheel(0, 1, LONGEST, 0);
    EXPECT_EQ(DUZTimerResize(wheel.get(), 0x100001), DUZ_RESULT_INVALID_PARAM);
    EXPECT_EQ(DUZTimerInsert(wheel.get(), 1, reinterpret_cast<void*>(~std::uintptr_t{0})),
              DUZ_RESULT_INVALID_PARAM);
}

} // namespace
