#include "classes/common/CKPCAFPipe.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <thread>
#include <vector>

namespace {

TEST(Pipe, HoldsAsManyAsItsCapacity)
{
    for (const std::uint32_t un32Capacity : {1u, 2u, 3u, 8u}) {
        CKPCAFPipe<std::unique_ptr<std::uint32_t>> pipe(un32Capacity);
        std::uint32_t un32Put = 0, un32Got = 0;
        std::unique_ptr<std::uint32_t> value;
        // Several laps that begin in different places.
        for (std::uint32_t i = 0; i < 20; ++i) {
            while (pipe.Put(std::make_unique<std::uint32_t>(un32Put)))
                ++un32Put;
            EXPECT_EQ(un32Put - un32Got, un32Capacity);
            EXPECT_EQ(pipe.GetCount(), un32Capacity);
            auto refused = std::make_unique<std::uint32_t>(7);
            EXPECT_FALSE(pipe.Put(std::move(refused)));
            EXPECT_TRUE(refused);
            for (std::uint32_t n = 0; n <= i % un32Capacity; ++n) {
                ASSERT_EQ(pipe.Get(&value, 0), DUZ_RESULT_OK);
                EXPECT_EQ(*value, un32Got++);
            }
        }
    }
}

// A lost wake-up would leave the reader asleep: the test then runs into its time limit.
TEST(Pipe, LosesNothingBetweenThreads)
{
    constexpr std::uint32_t NB_THREADS = 4, NB_VALUES = 50000;
    struct Value {
        std::uint32_t un32Thread, un32Number;
    };
    CKPCAFPipe<Value> pipe(64);
    std::vector<std::thread> threads;
    for (std::uint32_t t = 0; t < NB_THREADS; ++t)
        threads.emplace_back([&pipe, t] {
            for (std::uint32_t i = 0; i < NB_VALUES; ++i)
                while (!pipe.PutWith([&](Value& value) noexcept { value = {t, i}; }))
                    std::this_thread::yield();
        });
    std::uint32_t aun32Next[NB_THREADS] = {};
    for (std::uint32_t i = 0; i < NB_THREADS * NB_VALUES; ++i) {
        Value value{};
        ASSERT_EQ(pipe.Get(&value, DUZ_INFINITE), DUZ_RESULT_OK);
        ASSERT_EQ(value.un32Number, aun32Next[value.un32Thread]++);
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(pipe.GetCount(), 0u);
}

TEST(Pipe, CanBeWokenAndTimesOut)
{
    CKPCAFPipe<int> pipe(4);
    int nValue = 0;
    pipe.Wake();
    EXPECT_EQ(pipe.Get(&nValue, DUZ_INFINITE), DUZ_RESULT_OPERATION_INCOMPLETE);
    EXPECT_EQ(pipe.Get(&nValue, 5), DUZ_RESULT_TIMEOUT);
    std::thread thread([&] { EXPECT_EQ(pipe.Wait(DUZ_INFINITE), DUZ_RESULT_OPERATION_INCOMPLETE); });
    pipe.Wake();
    thread.join();
}

} // namespace
