#include "utillib/DuzDebugAlloc.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <thread>

namespace {

std::string ErrorOf(const auto& function)
{
    testing::internal::CaptureStderr();
    function();
    return testing::internal::GetCapturedStderr();
}

std::string Leaks(std::uint32_t un32Expected, bool fDumpData = false)
{
    return ErrorOf([&] { EXPECT_EQ(do_sm_dump(fDumpData), un32Expected); });
}

// The number depends on the tests that ran before.
std::string HideNumber(std::string text)
{
    const std::string before = "alloc number ";
    const std::size_t start = text.find(before);
    if (start != std::string::npos)
        text.replace(start + before.size(), text.find(')', start) - start - before.size(), "N");
    return text;
}

// Every test leaves the list as it found it.
class DebugAlloc : public testing::Test {
  protected:
    void SetUp() override { ASSERT_EQ(do_sm_restart(), 0u); }
    void TearDown() override { EXPECT_EQ(do_sm_restart(), 0u); }
};

TEST_F(DebugAlloc, PoisonsAndGuards)
{
    auto* const pData = static_cast<unsigned char*>(sm_malloc("a.c", 7, 3));
    const unsigned char EXPECTED[] = {0x55, 0x55, 0x55, 0x5B, 0xC5, 0x3A, 0x22, 0x5F, 0xC9, 0x3E, 0x26};
    EXPECT_EQ(std::memcmp(pData, EXPECTED, sizeof(EXPECTED)), 0);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(pData) % alignof(std::max_align_t), 0u);
    EXPECT_EQ(do_sm_check_bounds(pData), DUZ_FULL_BLOCK);
    EXPECT_EQ(ErrorOf([&] { sm_free("a.c", 8, pData); }), "");
}

TEST_F(DebugAlloc, KeepsADamagedBlock)
{
    auto* const pData = static_cast<unsigned char*>(sm_malloc("a.c", 7, 3));
    for (const int nOffset : {3, -5}) {
        pData[nOffset] ^= 1;
        const std::string error = HideNumber(ErrorOf([&] { sm_free("a.c", 8, pData); }));
        const std::string which = nOffset > 0 ? "upper" : "lower";
        EXPECT_EQ(error, "smalloc: Memory region " + which +
                             " bound broken.\n Allocated at a.c:7 (alloc number N)\n");
        ErrorOf([] { EXPECT_EQ(do_sm_check_all_bounds(), 1u); });
        ErrorOf([&] { EXPECT_EQ(sm_realloc("a.c", 9, pData, 10), nullptr); });
        pData[nOffset] ^= 1;
    }
    EXPECT_EQ(do_sm_check_all_bounds(), 0u);
    sm_free("a.c", 8, pData);
}

TEST_F(DebugAlloc, TellsItsBlocksFromOthers)
{
    void* const pPartial = partial_sm_malloc("a.c", 1, 5);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(pPartial) % alignof(std::max_align_t), 0u);
    EXPECT_EQ(do_sm_check_bounds(pPartial), DUZ_PARTIAL_BLOCK);
    EXPECT_EQ(ErrorOf([&] { sm_free("a.c", 2, pPartial); }), "");

    const std::unique_ptr<void, decltype(&std::free)> plain(std::malloc(5), std::free);
    EXPECT_EQ(ErrorOf([&] { sm_free("a.c", 3, plain.get()); }),
              "smalloc: buffer has invalid magic value (corrupted? alloc using smalloc, but not free?\a\n");
    EXPECT_EQ(ErrorOf([] { sm_free("a.c", 4, nullptr); }), "smalloc: Trying to free NULL pointer,a.c:4\a\n");
}

TEST_F(DebugAlloc, RefusesImpossibleSizes)
{
    EXPECT_EQ(ErrorOf([] { EXPECT_EQ(sm_malloc("a.c", 5, 0), nullptr); }),
              "smalloc: Trying to allocate 0 bytes,a.c:5\a\n");
    volatile std::size_t huge = SIZE_MAX;
    EXPECT_EQ(sm_malloc("a.c", 1, huge - 8), nullptr);
    EXPECT_EQ(sm_calloc("a.c", 1, huge / 2 + 2, 2), nullptr);
    EXPECT_EQ(partial_sm_malloc("a.c", 1, huge - 8), nullptr);
    EXPECT_EQ(partial_sm_calloc("a.c", 1, huge / 2 + 2, 2), nullptr);
    EXPECT_EQ(partial_sm_calloc("a.c", 1, 1, huge - 8), nullptr);

    void* const pFull = sm_malloc("a.c", 1, 4);
    void* const pPartial = partial_sm_malloc("a.c", 1, 4);
    EXPECT_EQ(sm_realloc("a.c", 1, pFull, huge - 8), nullptr);
    EXPECT_EQ(sm_realloc("a.c", 1, pPartial, huge - 8), nullptr);
    sm_free("a.c", 1, pFull);
    sm_free("a.c", 1, pPartial);
}

TEST_F(DebugAlloc, ReallocatesEitherKind)
{
    void* pData = sm_realloc("a.c", 1, nullptr, 4);
    std::memcpy(pData, "abcd", 4);
    pData = sm_realloc("a.c", 2, pData, 8);
    EXPECT_EQ(std::memcmp(pData, "abcd\0\0\0\0", 8), 0);
    pData = sm_realloc("a.c", 3, pData, 2);
    EXPECT_EQ(std::memcmp(pData, "ab\x5B", 3), 0);
    EXPECT_EQ(sm_realloc("a.c", 4, pData, 0), nullptr);

    pData = partial_sm_realloc("a.c", 1, nullptr, 4);
    std::memcpy(pData, "abcd", 4);
    pData = partial_sm_realloc("a.c", 2, pData, 100000);
    EXPECT_EQ(std::memcmp(pData, "abcd", 4), 0);
    EXPECT_EQ(do_sm_check_bounds(pData), DUZ_PARTIAL_BLOCK);
    EXPECT_EQ(partial_sm_realloc("a.c", 3, pData, 0), nullptr);
}

TEST_F(DebugAlloc, ListsLeaks)
{
    const std::string none =
        "\n\n******************** Memory Dump (0 leaks) ********************************\n";
    EXPECT_EQ(Leaks(0), none);

    void* const pBefore = sm_malloc("before.c", 1, 1);
    EXPECT_EQ(do_sm_restart(), 1u);
    sm_static(1);
    void* const pStatic = sm_malloc("static.c", 2, 1);
    sm_static(0);
    EXPECT_EQ(Leaks(0), none);

    void* const pLeak = sm_calloc("leak.c", 3, 17, 1);
    std::string zeros;
    for (int i = 0; i < 16; ++i)
        zeros += " 00";
    char address[32];
    std::snprintf(address, sizeof(address), "%p", pLeak);
    EXPECT_EQ(HideNumber(Leaks(1, true)),
              "**************** MEMORY LEAKS DETECTED ******************\n-> 0x" + std::string(address) +
                  ": 17 bytes allocated (alloc number N) at line 3 of\n   leak.c\n" + zeros +
                  "\n 00\n*********************************************************\n");

    const char* pszFile = nullptr;
    std::uint32_t un32Line = 0;
    do_sm_change_file(pLeak, "other.c", 4);
    do_sm_get_alloc_file_line(pLeak, &pszFile, &un32Line);
    EXPECT_STREQ(pszFile, "other.c");
    EXPECT_EQ(un32Line, 4u);
    EXPECT_EQ(ErrorOf([&] { do_sm_print_file(pLeak, stderr); }), "other.c:4> ");
    do_sm_get_alloc_file_line(nullptr, &pszFile, &un32Line);
    EXPECT_STREQ(pszFile, "");
    EXPECT_EQ(un32Line, 0xFFFFFFFFu);

    for (void* const pData : {pLeak, pStatic, pBefore})
        sm_free("a.c", 1, pData);
}

TEST_F(DebugAlloc, ServesSeveralThreads)
{
    const auto work = [] {
        for (int i = 0; i < 2000; ++i) {
            void* const pFirst = sm_malloc("a.c", 1, 10);
            void* const pSecond = sm_realloc("a.c", 2, sm_malloc("a.c", 3, 20), 30);
            sm_free("a.c", 4, pFirst);
            sm_free("a.c", 5, pSecond);
        }
    };
    std::thread other(work);
    work();
    other.join();
    EXPECT_EQ(do_sm_check_all_bounds(), 0u);
}

} // namespace
