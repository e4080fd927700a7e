// Opens the library again and again, and each time one more allocation succeeds before one fails. This
// program has its own operators new for that.
#include "hostlib/DuzLib.h"
#include "utillib/DuzPoolOfBuffers.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

namespace {

// Allocations of this thread that still succeed; negative: no limit.
thread_local int snLeft = -1;

void* Allocate(std::size_t size)
{
    if (snLeft >= 0 && snLeft-- == 0)
        return nullptr;
    return std::malloc(size);
}

} // namespace

// Those that throw never fail here: the library handles the others.
void* operator new(std::size_t size)
{
    return std::malloc(size);
}
void* operator new[](std::size_t size)
{
    return std::malloc(size);
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept
{
    return Allocate(size);
}
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept
{
    return Allocate(size);
}
void operator delete(void* p) noexcept
{
    std::free(p);
}
void operator delete[](void* p) noexcept
{
    std::free(p);
}
void operator delete(void* p, std::size_t) noexcept
{
    std::free(p);
}
void operator delete[](void* p, std::size_t) noexcept
{
    std::free(p);
}

namespace {

// What was made before the failure is undone: the sanitizers see leaks and locks that are gone too early.
TEST(Open, UndoesWhatItMadeBeforeAFailure)
{
    _DUZ_EXTRA_GW_ADDR aEntries[2]{};
    int nbFailures = 0;
    for (int nbAllocations = 0;; ++nbAllocations) {
        _DUZ_LIB_PARAMS params{};
        params.un32TransportType = DUZ_TRANSPORT_TYPE_GATEWAY;
        params.un32NbExtraGwAddr = 2;
        params.paExtraGwAddr = aEntries;
        params.pFctErrorPrint = [](void*, DUZ_LIB_HANDLE, const char*) {};
        DUZ_LIB_HANDLE hLib = nullptr;
        testing::internal::CaptureStderr();
        snLeft = nbAllocations;
        const DUZ_RESULT result = DUZOpenLib(&params, &hLib);
        const bool fDone = snLeft >= 0;
        snLeft = -1;
        testing::internal::GetCapturedStderr();

        EXPECT_EQ(params.paExtraGwAddr, aEntries);
        ASSERT_EQ(hLib == nullptr, DuzFailed(result)) << nbAllocations;
        if (hLib) { // some failures only cost comfort
            EXPECT_EQ(DUZCloseLibEx(&hLib), DUZ_RESULT_API_OK);
        } else {
            ++nbFailures;
        }
        EXPECT_EQ(g_pFctDuzPoolOfBuffersvPrintf, nullptr);
        if (fDone) {
            EXPECT_FALSE(DuzFailed(result));
            break;
        }
    }
    EXPECT_GE(nbFailures, 10);
}

} // namespace
