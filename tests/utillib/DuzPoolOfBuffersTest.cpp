#include "utillib/DuzPoolOfBuffers.h"
#include "utillib/DuzPoolOfBuffers64.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>
#include <vector>

namespace {

struct Record {
    std::uint64_t mun64Key;
    std::uint32_t mun32Order;
    char mszName[12];
};

DUZ_HASH_KEY GetKey(void*, void* pRecord)
{
    return static_cast<Record*>(pRecord)->mun64Key;
}
DUZ_HASH_KEY GetName(void*, void* pRecord)
{
    return reinterpret_cast<DUZ_HASH_KEY>(static_cast<Record*>(pRecord)->mszName);
}
int ComesAfter(void*, void* pA, void* pB)
{
    return static_cast<Record*>(pA)->mun32Order > static_cast<Record*>(pB)->mun32Order;
}

std::string gComplaints;
__attribute__((format(printf, 1, 0))) void KeepComplaint(const char* pszFormat, va_list args)
{
    char szText[512];
    std::vsnprintf(szText, sizeof(szText), pszFormat, args);
    gComplaints += szText;
}

// The calls that every kind of pool offers, under one name each.
struct FixedCalls {
    using Handle = DUZ_POOL_OF_BUFFERS_HANDLE;
    static constexpr bool DYNAMIC = false;
    static Handle Create(std::uint32_t un32Nb)
    {
        return DUZPoolOfBuffersCreate(un32Nb, sizeof(Record), GetKey, nullptr, false, false, DYNAMIC);
    }
    static constexpr auto Alloc = [](Handle h, std::uint64_t key) { return DUZPoolOfBuffersAlloc(h, key); };
    static constexpr auto Free = [](Handle h, void* p) { return DUZPoolOfBuffersFree(h, p); };
    static constexpr auto Partial = [](Handle h, void* p) {
        return DUZPoolOfBuffersFreePrivatePartial(h, p);
    };
    static constexpr auto Final = [](Handle h, void* p) { return DUZPoolOfBuffersFreePrivateFinal(h, p); };
    static constexpr auto Find = DUZPoolOfBuffersFind;
    static constexpr auto First = DUZPoolOfBuffersFirst;
    static constexpr auto Last = DUZPoolOfBuffersLast;
    static constexpr auto Next = DUZPoolOfBuffersNext;
    static constexpr auto Prev = DUZPoolOfBuffersPrev;
    static constexpr auto Sort = DUZPoolOfBuffersSort;
    static constexpr auto GetIndex = DUZPoolOfBuffersGetBufferIndex;
    static constexpr auto ByIndex = DUZPoolOfBuffersFindBufferByIndex;
    static constexpr auto GetUsage = DUZPoolOfBuffersGetUsage;
    static constexpr auto Judge = DUZPoolOfBuffersValidateBuffer;
    static constexpr auto Validate = DUZPoolOfBuffersValidate;
    static constexpr auto Destroy = DUZPoolOfBuffersDestroy;
};
struct DynamicCalls : FixedCalls {
    static constexpr bool DYNAMIC = true;
    static Handle Create(std::uint32_t un32Nb)
    {
        return DUZPoolOfBuffersCreate(un32Nb, sizeof(Record), GetKey, nullptr, false, false, DYNAMIC);
    }
};
struct WideCalls {
    using Handle = DUZ_POOL_OF_BUFFERS64_HANDLE;
    static constexpr bool DYNAMIC = false;
    static Handle Create(std::uint32_t un32Nb)
    {
        return DUZPoolOfBuffers64Create(un32Nb, sizeof(Record), GetKey, nullptr, DYNAMIC);
    }
    static constexpr auto Alloc = DUZPoolOfBuffers64Alloc;
    static constexpr auto Free = [](Handle h, void* p) { return DUZPoolOfBuffers64Free(h, p); };
    static constexpr auto Partial = [](Handle h, void* p) {
        return DUZPoolOfBuffers64FreePrivatePartial(h, p);
    };
    static constexpr auto Final = [](Handle h, void* p) { return DUZPoolOfBuffers64FreePrivateFinal(h, p); };
    static constexpr auto Find = DUZPoolOfBuffers64Find;
    static constexpr auto First = DUZPoolOfBuffers64First;
    static constexpr auto Last = DUZPoolOfBuffers64Last;
    static constexpr auto Next = DUZPoolOfBuffers64Next;
    static constexpr auto Prev = DUZPoolOfBuffers64Prev;
    static constexpr auto Sort = DUZPoolOfBuffers64Sort;
    static constexpr auto GetIndex = DUZPoolOfBuffers64GetBufferIndex;
    static constexpr auto ByIndex = DUZPoolOfBuffers64FindBufferByIndex;
    static constexpr auto GetUsage = DUZPoolOfBuffers64GetUsage;
    static constexpr auto Judge = DUZPoolOfBuffers64ValidateBuffer;
    static constexpr auto Validate = DUZPoolOfBuffers64Validate;
    static constexpr auto Destroy = DUZPoolOfBuffers64Destroy;
};
struct SeparateCalls : WideCalls {
    static constexpr bool DYNAMIC = true;
    static Handle Create(std::uint32_t un32Nb)
    {
        return DUZPoolOfBuffers64Create(un32Nb, sizeof(Record), GetKey, nullptr, DYNAMIC);
    }
};

template <typename Calls> class AnyPoolOfBuffers : public testing::Test {
  protected:
    AnyPoolOfBuffers()
    {
        gComplaints.clear();
        g_pFctDuzPoolOfBuffersvPrintf = KeepComplaint;
        g_pFctDuzPoolOfBuffers64vPrintf = KeepComplaint;
    }
    ~AnyPoolOfBuffers() override
    {
        EXPECT_EQ(Calls::Destroy(mhPool), DUZ_RESULT_OK);
        g_pFctDuzPoolOfBuffersvPrintf = nullptr;
        g_pFctDuzPoolOfBuffers64vPrintf = nullptr;
    }

    Record* Take(std::uint64_t un64Key, std::uint32_t un32Order = 0)
    {
        auto* const pRecord = static_cast<Record*>(Calls::Alloc(mhPool, un64Key));
        if (pRecord)
            *pRecord = {un64Key, un32Order, ""};
        return pRecord;
    }
    // The keys from the first buffer to the last; the way back must show the same.
    std::vector<std::uint64_t> Walk()
    {
        std::vector<std::uint64_t> keys;
        for (void* p = Calls::First(mhPool); p; p = Calls::Next(mhPool, p))
            keys.push_back(GetKey(nullptr, p));
        std::vector<std::uint64_t> back;
        for (void* p = Calls::Last(mhPool); p; p = Calls::Prev(mhPool, p))
            back.insert(back.begin(), GetKey(nullptr, p));
        EXPECT_EQ(keys, back);
        return keys;
    }

    typename Calls::Handle mhPool = Calls::Create(20);
};

using Keys = std::vector<std::uint64_t>;
using PoolKinds = testing::Types<FixedCalls, DynamicCalls, WideCalls, SeparateCalls>;
TYPED_TEST_SUITE(AnyPoolOfBuffers, PoolKinds);

TYPED_TEST(AnyPoolOfBuffers, IsFilledWalkedAndEmptied)
{
    std::vector<Record*> records;
    for (std::uint64_t un64Key = 0; un64Key < 20; ++un64Key) {
        // The last user's bytes must not show where callers count on zeroed buffers.
        void* const pBuffer = TypeParam::Alloc(this->mhPool, un64Key << 33);
        ASSERT_NE(pBuffer, nullptr);
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(pBuffer) % 16, 0u);
        records.push_back(static_cast<Record*>(pBuffer));
        if (TypeParam::DYNAMIC) {
            EXPECT_EQ(records.back()->mun32Order, 0u);
        }
        *records.back() = {un64Key << 33, 0xFFFFFFFF, ""};
        if (un64Key == 5) {
            TypeParam::Free(this->mhPool, records.back());
            records.back() = this->Take(un64Key << 33, 5);
        }
    }
    EXPECT_EQ(this->Take(99), nullptr);
    EXPECT_EQ(gComplaints, "");
    EXPECT_EQ(this->Walk().size(), 20u);
    EXPECT_EQ(this->Walk().front(), std::uint64_t{19} << 33);

    for (Record* const pRecord : records) {
        std::uint32_t un32Index = 0;
        EXPECT_EQ(TypeParam::GetIndex(this->mhPool, pRecord, &un32Index), DUZ_RESULT_OK);
        EXPECT_EQ(TypeParam::ByIndex(this->mhPool, un32Index), pRecord);
        EXPECT_EQ(TypeParam::Find(this->mhPool, pRecord->mun64Key), pRecord);
        EXPECT_EQ(TypeParam::Free(this->mhPool, pRecord), DUZ_RESULT_OK);
        EXPECT_EQ(TypeParam::ByIndex(this->mhPool, un32Index), nullptr);
    }
    std::uint32_t un32Free = 0;
    std::uint32_t un32Used = 99;
    TypeParam::GetUsage(this->mhPool, &un32Free, &un32Used);
    EXPECT_EQ(un32Free, 20u);
    EXPECT_EQ(un32Used, 0u);
    EXPECT_EQ(TypeParam::Validate(this->mhPool, false, nullptr, nullptr), DUZ_RESULT_OK);
    EXPECT_EQ(gComplaints, "");
}

TYPED_TEST(AnyPoolOfBuffers, RefusesSecondBufferWithAKey)
{
    Record* const pRecord = this->Take(7);
    EXPECT_EQ(this->Take(7), nullptr);
    EXPECT_EQ(TypeParam::Find(this->mhPool, 7), pRecord);
    EXPECT_EQ(this->Walk(), Keys{7});
    // Only dynamic pools keep silent.
    EXPECT_EQ(gComplaints.find("two elements with the same hashing key (0x00000007)") == std::string::npos,
              (std::is_same_v<TypeParam, DynamicCalls>));
}

TYPED_TEST(AnyPoolOfBuffers, HalfFreedBufferLeavesItsKeyToAnother)
{
    Record* const pOld = this->Take(7);
    this->Take(8);
    EXPECT_EQ(TypeParam::Partial(this->mhPool, pOld), DUZ_RESULT_OK);
    EXPECT_EQ(TypeParam::Find(this->mhPool, 7), nullptr);
    EXPECT_EQ(this->Walk(), (Keys{8, 7}));

    Record* const pNew = this->Take(7);
    ASSERT_NE(pNew, nullptr);
    // Also a free in one step must leave the newer buffer its key.
    EXPECT_EQ(TypeParam::Free(this->mhPool, pOld), DUZ_RESULT_OK);
    EXPECT_EQ(TypeParam::Find(this->mhPool, 7), pNew);
    EXPECT_EQ(this->Walk(), (Keys{7, 8}));
    EXPECT_EQ(TypeParam::Partial(this->mhPool, pNew), DUZ_RESULT_OK);
    EXPECT_EQ(TypeParam::Final(this->mhPool, pNew), DUZ_RESULT_OK);
    EXPECT_EQ(this->Walk(), Keys{8});
}

TYPED_TEST(AnyPoolOfBuffers, RefusesFreedAndForeignBuffers)
{
    Record* const pRecord = this->Take(7);
    this->Take(8);
    EXPECT_EQ(TypeParam::Judge(this->mhPool, pRecord), DUZ_RESULT_OK);
    EXPECT_EQ(TypeParam::Free(this->mhPool, pRecord), DUZ_RESULT_OK);

    char foreign[64]{};
    // An address that nobody may read shows that none is.
    for (void* const pBad : {static_cast<void*>(pRecord), static_cast<void*>(foreign + 16),
                             static_cast<void*>(reinterpret_cast<char*>(pRecord) + 4),
                             reinterpret_cast<void*>(std::uintptr_t{64})}) {
        EXPECT_TRUE(DuzFailed(TypeParam::Judge(this->mhPool, pBad)));
        EXPECT_TRUE(DuzFailed(TypeParam::Free(this->mhPool, pBad)));
        EXPECT_TRUE(DuzFailed(TypeParam::Partial(this->mhPool, pBad)));
        EXPECT_TRUE(DuzFailed(TypeParam::Final(this->mhPool, pBad)));
        EXPECT_EQ(TypeParam::Next(this->mhPool, pBad), nullptr);
        EXPECT_EQ(TypeParam::Prev(this->mhPool, pBad), nullptr);
    }
    EXPECT_EQ(this->Walk(), Keys{8});
}

TYPED_TEST(AnyPoolOfBuffers, SortsAndKeepsTheOrderOfEquals)
{
    for (std::uint64_t un64Key = 0; un64Key < 19; ++un64Key)
        this->Take(un64Key, static_cast<std::uint32_t>(un64Key * 7 % 4));
    Keys expected = this->Walk();
    std::stable_sort(expected.begin(), expected.end(),
                     [](std::uint64_t a, std::uint64_t b) { return a * 7 % 4 < b * 7 % 4; });
    EXPECT_EQ(TypeParam::Sort(this->mhPool, ComesAfter), DUZ_RESULT_OK);
    EXPECT_EQ(this->Walk(), expected);
    EXPECT_EQ(TypeParam::Sort(this->mhPool, nullptr), DUZ_RESULT_NULL_PARAM);
}

using FixedPoolOfBuffers = AnyPoolOfBuffers<FixedCalls>;

TEST_F(FixedPoolOfBuffers, TakesTheBufferFreedLast)
{
    Take(1);
    Record* const pFreed = Take(2);
    Take(3);
    DUZPoolOfBuffersFree(mhPool, pFreed);
    EXPECT_EQ(Take(4), pFreed);
    EXPECT_EQ(DUZPoolOfBuffersReinsertFirst(mhPool, DUZPoolOfBuffersFind(mhPool, 1)), DUZ_RESULT_OK);
    EXPECT_EQ(Walk(), (Keys{1, 4, 3}));
}

TEST_F(FixedPoolOfBuffers, NamesTheCallerOfAMisuse)
{
    Record* const pRecord = Take(1);
    DUZPoolOfBuffersFree(mhPool, pRecord);
    EXPECT_EQ(DUZPoolOfBuffersFreePrivate(mhPool, pRecord, "some/where.cpp", 12), DUZ_RESULT_INVALID_STATE);
    EXPECT_NE(gComplaints.find("Trying to free twice the same buffer (12:where.cpp)!!!\n"), std::string::npos)
        << gComplaints;
    EXPECT_EQ(DUZPoolOfBuffersFreePrivate(mhPool, &pRecord->mun32Order, "some/where.cpp", 13),
              DUZ_RESULT_INVALID_PARAM);
    EXPECT_NE(gComplaints.find("Attempted to access not-aligned buffer"), std::string::npos);
    EXPECT_EQ(DUZPoolOfBuffersFreePrivate(nullptr, pRecord, "some/where.cpp", 14), DUZ_RESULT_NULL_PARAM);
    EXPECT_NE(gComplaints.find("Trying DUZPoolOfBuffersFree on NULL pool of buffers (14:where.cpp)!!!\n"),
              std::string::npos);
    EXPECT_EQ(DUZPoolOfBuffersFirst(nullptr), nullptr);
    EXPECT_NE(gComplaints.find("Trying DUZPoolOfBuffersFirst on NULL pool of buffers!!!\n"),
              std::string::npos);
}

TEST_F(FixedPoolOfBuffers, CopiesBetweenAllKinds)
{
    for (std::uint64_t un64Key = 0; un64Key < 5; ++un64Key)
        Take(un64Key);
    const DUZ_POOL_OF_BUFFERS_HANDLE hDynamic = DynamicCalls::Create(5);
    const DUZ_POOL_OF_BUFFERS_HANDLE hDynamic2 = DynamicCalls::Create(5);
    const DUZ_POOL_OF_BUFFERS_HANDLE hFixed = FixedCalls::Create(4);
    const DUZ_POOL_OF_BUFFERS_HANDLE hOther = DUZPoolOfBuffersCreate(5, 8);
    EXPECT_EQ(DUZPoolOfBuffersCopyAll(mhPool, hDynamic), DUZ_RESULT_OK);
    EXPECT_EQ(DUZPoolOfBuffersCopyAll(hDynamic, hDynamic2), DUZ_RESULT_OK);
    for (std::uint64_t un64Key = 0; un64Key < 5; ++un64Key)
        EXPECT_NE(DUZPoolOfBuffersFind(hDynamic2, un64Key), nullptr);
    EXPECT_EQ(DUZPoolOfBuffersCopyAll(hDynamic2, hDynamic), DUZ_RESULT_FAIL);
    EXPECT_EQ(DUZPoolOfBuffersCopyAll(hDynamic, hFixed), DUZ_RESULT_FAIL); // one too many
    EXPECT_EQ(DUZPoolOfBuffersCopyAll(mhPool, hOther), DUZ_RESULT_INVALID_PARAM);
    for (const DUZ_POOL_OF_BUFFERS_HANDLE h : {hDynamic, hDynamic2, hFixed, hOther})
        DUZPoolOfBuffersDestroy(h);
}

TEST_F(FixedPoolOfBuffers, TextKeysAndEmptyNames)
{
    const DUZ_POOL_OF_BUFFERS_HANDLE hPool =
        DUZPoolOfBuffersCreate(2, sizeof(Record), GetName, nullptr, false, true);
    const auto TakeNamed = [&](const char* pszName) {
        void* const p = DUZPoolOfBuffersAlloc(hPool, reinterpret_cast<DUZ_HASH_KEY>(pszName));
        if (p)
            std::snprintf(static_cast<Record*>(p)->mszName, sizeof(Record::mszName), "%s", pszName);
        return p;
    };
    void* const pNamed = TakeNamed("abc");
    EXPECT_NE(TakeNamed(""), nullptr);
    EXPECT_EQ(DUZPoolOfBuffersFind(hPool, reinterpret_cast<DUZ_HASH_KEY>("abc")), pNamed);
    DUZPoolOfBuffersDestroy(hPool);
}

TEST_F(FixedPoolOfBuffers, BecomesDynamicFromTheThresholdsOn)
{
    g_un32DuzPoolOfBuffersMallocBufSizeThreshold = 64;
    g_un32DuzPoolOfBuffersMallocTotalSizeThreshold = 4096;
    for (const auto& [un32Nb, fDynamic] : {std::pair(63u, false), std::pair(64u, true)}) {
        const DUZ_POOL_OF_BUFFERS_HANDLE hPool = DUZPoolOfBuffersCreate(un32Nb, 64);
        DUZ_POOL_OF_BUFFERS_STATS stats{};
        DUZPoolOfBuffersGetStats(hPool, &stats);
        EXPECT_EQ(stats.un32MemorySize < 4032, fDynamic); // an empty dynamic pool holds no buffers
        DUZPoolOfBuffersDestroy(hPool);
    }
    g_un32DuzPoolOfBuffersMallocBufSizeThreshold = 0xFFFFFFFF;
    g_un32DuzPoolOfBuffersMallocTotalSizeThreshold = 0xFFFFFFFF;

    const DUZ_POOL_OF_BUFFERS_HANDLE hSmall = DUZPoolOfBuffersCreate(1, 5);
    DUZ_POOL_OF_BUFFERS_STATS stats{};
    DUZPoolOfBuffersGetStats(hSmall, &stats);
    EXPECT_EQ(stats.un32NbBuffers, 2u);
    EXPECT_EQ(stats.un32BuffersSize, 8u);
    EXPECT_EQ(stats.un32MemorySize, DUZPoolOfBuffersGetReqMemory(2, 5, false, nullptr, false, false));
    DUZPoolOfBuffersDestroy(hSmall);
}

} // namespace
