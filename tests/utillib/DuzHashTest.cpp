#include "utillib/DuzHash64.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace {

struct Record {
    std::uint64_t mun64Key;
    std::string mName;
};

DUZ_HASH_KEY GetKey(void*, void* pRecord)
{
    return static_cast<Record*>(pRecord)->mun64Key;
}
std::uint64_t GetKey64(void*, void* pRecord)
{
    return static_cast<Record*>(pRecord)->mun64Key;
}
DUZ_HASH_KEY GetName(void*, void* pRecord)
{
    return reinterpret_cast<DUZ_HASH_KEY>(static_cast<Record*>(pRecord)->mName.c_str());
}
int HasKey(void*, void* pRecord, DUZ_HASH_KEY key)
{
    return static_cast<Record*>(pRecord)->mun64Key == key;
}
// Crowds all keys around the last slots, so that the runs are long and wrap.
std::uint32_t CrowdedHash(void*, DUZ_HASH_KEY key)
{
    return static_cast<std::uint32_t>(128 + key % 5);
}

__attribute__((format(printf, 2, 3))) void Append(void* pText, const char* pszFormat, ...)
{
    char szLine[512];
    va_list args;
    va_start(args, pszFormat);
    std::vsnprintf(szLine, sizeof(szLine), pszFormat, args);
    va_end(args);
    static_cast<std::string*>(pText)->append(szLine);
}

DUZ_HASH_VALUE ValueOf(const void* p)
{
    return reinterpret_cast<DUZ_HASH_VALUE>(p);
}

std::uint32_t SlotOf(DUZ_HASH_HANDLE hHash, DUZ_HASH_KEY key)
{
    std::uint32_t un32Slot = 0;
    EXPECT_EQ(DUZHashInsert(hHash, key, 7), DUZ_RESULT_OK);
    EXPECT_EQ(DUZHashFindInternal(hHash, key, &un32Slot), DUZ_RESULT_OK);
    EXPECT_EQ(DUZHashRemove(hHash, key, nullptr), DUZ_RESULT_OK);
    return un32Slot;
}

TEST(DuzHash, KeysHaveTheirHomeSlots)
{
    const DUZ_HASH_HANDLE hHash = DUZHashCreateWithKeyInternal(0);
    EXPECT_EQ(SlotOf(hHash, 1), 100u);
    EXPECT_EQ(SlotOf(hHash, 2), 71u);
    EXPECT_EQ(SlotOf(hHash, 131), 0u);
    DUZHashDestroy(hHash);

    const DUZ_HASH_HANDLE hTexts = DUZHashCreateWithStringInternal(0, GetName, nullptr);
    std::uint32_t un32Slot = 0;
    for (const auto& [pszName, un32Home] : {std::pair("a", 40u), std::pair("abc", 35u)}) {
        Record record{0, pszName};
        const std::string other(pszName); // found by its text, not by its address
        ASSERT_EQ(DUZHashInsert(hTexts, GetName(nullptr, &record), ValueOf(&record)), DUZ_RESULT_OK);
        EXPECT_EQ(DUZHashFindInternal(hTexts, ValueOf(other.c_str()), &un32Slot), DUZ_RESULT_OK);
        EXPECT_EQ(un32Slot, un32Home);
        EXPECT_EQ(DUZHashRemove(hTexts, ValueOf(other.c_str()), nullptr), DUZ_RESULT_OK);
    }
    EXPECT_EQ(DUZHashInsert(hTexts, ValueOf(""), 7), DUZ_RESULT_INVALID_PARAM);
    DUZHashDestroy(hTexts);

    const DUZ_HASH64_HANDLE hWide = DUZHash64CreateWithKeyInternal(10);
    const std::uint64_t un64High = std::uint64_t{1} << 32;
    for (const auto& [un64Key, un32Home] :
         {std::pair(std::uint64_t{1}, 100u), std::pair(un64High, 55u), std::pair(un64High + 1, 127u)}) {
        ASSERT_EQ(DUZHash64Insert(hWide, un64Key, 7), DUZ_RESULT_OK);
        EXPECT_EQ(DUZHash64FindInternal(hWide, un64Key, &un32Slot), DUZ_RESULT_OK);
        EXPECT_EQ(un32Slot, un32Home);
    }
    DUZHash64Destroy(hWide);
}

// Compares a table with a map over many random insertions, removals and searches: growth, shrinking and
// removals from crowded runs must lose nothing and leave every run whole.
template <typename Handle, typename Insert, typename Find, typename Remove, typename Validate>
void CompareWithMap(Handle hHash, std::uint64_t un64NbKeys, Insert insert, Find find, Remove remove,
                    Validate validate)
{
    ASSERT_NE(hHash, nullptr);
    std::map<std::uint64_t, std::unique_ptr<Record>> expected;
    std::mt19937 random(42);
    for (std::uint32_t un32Step = 0; un32Step < 40000; ++un32Step) {
        // Some keys are as wide as addresses. The table fills up for a while, then it is emptied.
        const std::uint64_t un64Number = random() % un64NbKeys;
        const std::uint64_t un64Key = un64Number % 3 ? un64Number : un64Number << 33;
        const bool fFilling = un32Step / 10000 % 2 == 0;
        const auto entry = expected.find(un64Key);
        DUZ_HASH_VALUE value = 0;
        if (random() % 4 == 0 ? !fFilling : fFilling) {
            auto pRecord = std::make_unique<Record>(un64Key, "");
            ASSERT_EQ(insert(hHash, un64Key, ValueOf(pRecord.get())),
                      entry == expected.end() ? DUZ_RESULT_OK : DUZ_RESULT_ACCESS_DENIED);
            expected.try_emplace(un64Key, std::move(pRecord));
        } else {
            ASSERT_EQ(remove(hHash, un64Key, &value),
                      entry == expected.end() ? DUZ_RESULT_NOT_FOUND : DUZ_RESULT_OK);
            ASSERT_EQ(value, entry == expected.end() ? 0 : ValueOf(entry->second.get()));
            if (entry != expected.end())
                expected.erase(entry);
        }
        if (un32Step % 500 == 0) {
            ASSERT_EQ(validate(hHash, false, nullptr, nullptr), DUZ_RESULT_OK);
            for (const auto& [un64Present, pRecord] : expected) {
                ASSERT_EQ(find(hHash, un64Present, &value), DUZ_RESULT_OK);
                ASSERT_EQ(value, ValueOf(pRecord.get()));
            }
        }
    }
}

TEST(DuzHash, BehavesLikeAMap)
{
    const DUZ_HASH_HANDLE tables[] = {
        DUZHashCreateWithKeyInternal(0),
        DUZHashCreateInternal(0, GetKey, nullptr, nullptr, nullptr),
        DUZHashCreateInternal(0, GetKey, HasKey, CrowdedHash, nullptr),
        DUZHashCreateWithCompareFctInternal(300, HasKey, CrowdedHash, nullptr),
    };
    for (const DUZ_HASH_HANDLE hHash : tables) {
        const bool fCrowded = hHash == tables[2] || hHash == tables[3];
        CompareWithMap(hHash, fCrowded ? 200 : 5000, DUZHashInsert, DUZHashFind, DUZHashRemove,
                       DUZHashValidate);
        DUZHashDestroy(hHash);
    }
    const DUZ_HASH64_HANDLE wideTables[] = {DUZHash64CreateWithKeyInternal(5000),
                                            DUZHash64CreateInternal(5000, GetKey64, nullptr)};
    for (const DUZ_HASH64_HANDLE hHash : wideTables) {
        CompareWithMap(hHash, 5000, DUZHash64Insert, DUZHash64Find, DUZHash64Remove, DUZHash64Validate);
        DUZHash64Destroy(hHash);
    }
}

TEST(DuzHash, GrowsAtTwoThirdsAndShrinksBack)
{
    const DUZ_HASH_HANDLE hHash = DUZHashCreateWithKeyInternal(0);
    DUZ_HASH_STATS small{};
    DUZHashGetStats(hHash, &small);
    for (DUZ_HASH_KEY key = 0; key < 88; ++key)
        ASSERT_EQ(DUZHashInsert(hHash, key, key), DUZ_RESULT_OK);
    DUZ_HASH_STATS stats{};
    DUZHashGetStats(hHash, &stats);
    EXPECT_EQ(stats.un32MemorySize, small.un32MemorySize);

    ASSERT_EQ(DUZHashInsert(hHash, 88, 88), DUZ_RESULT_OK);
    DUZHashGetStats(hHash, &stats);
    EXPECT_EQ(stats.un32MemorySize - small.un32MemorySize,
              (593 - 131) * (sizeof(DUZ_HASH_KEY) + sizeof(DUZ_HASH_VALUE)));
    EXPECT_EQ(stats.un32TotalRehash, 88u);
    EXPECT_EQ(stats.un32NbItems, 89u);

    for (DUZ_HASH_KEY key = 0; key < 89; ++key)
        ASSERT_EQ(DUZHashRemove(hHash, key, nullptr), DUZ_RESULT_OK);
    DUZHashGetStats(hHash, &stats);
    EXPECT_EQ(stats.un32MemorySize, small.un32MemorySize);
    DUZHashDestroy(hHash);
}

TEST(DuzHash, RefusesWhatItCantHold)
{
    const DUZ_HASH_HANDLE hHash = DUZHashCreateWithKeyInternal(2);
    DUZ_HASH_VALUE value = 1;
    EXPECT_EQ(DUZHashInsert(hHash, 1, 0xFFFFFFFF), DUZ_RESULT_INVALID_PARAM);
    EXPECT_EQ(DUZHashInsert(hHash, 1, ~DUZ_HASH_VALUE{0}), DUZ_RESULT_INVALID_PARAM);
    EXPECT_EQ(DUZHashInsert(hHash, 1, 0), DUZ_RESULT_OK);
    EXPECT_EQ(DUZHashFind(hHash, 1, &value), DUZ_RESULT_OK);
    EXPECT_EQ(value, 0u);
    EXPECT_EQ(DUZHashInsert(hHash, 2, 0), DUZ_RESULT_OK);
    EXPECT_EQ(DUZHashInsert(hHash, 3, 0), DUZ_RESULT_OUT_OF_RESOURCE);
    DUZHashDestroy(hHash);

    const DUZ_HASH64_HANDLE hNone = DUZHash64CreateWithKeyInternal(0);
    EXPECT_EQ(DUZHash64Insert(hNone, 1, 1), DUZ_RESULT_OUT_OF_RESOURCE);
    DUZHash64Destroy(hNone);

    EXPECT_EQ(DUZHashCreateInternal(0, GetKey, HasKey, nullptr, nullptr), nullptr);
    EXPECT_EQ(DUZHashCreateWithCompareFctInternal(0, HasKey, nullptr, nullptr), nullptr);
    value = 1;
    EXPECT_EQ(DUZHashFind(nullptr, 1, &value), DUZ_RESULT_NULL_PARAM);
    EXPECT_EQ(value, 0u);
    EXPECT_EQ(DUZHashGetCount(nullptr), 0xFFFFFFFFu);
}

// Such a table has no limit but its first size, and a search in it must still end.
TEST(DuzHash, FullTableOfFixedSizeStillAnswers)
{
    const DUZ_HASH_HANDLE hHash = DUZHashCreateWithCompareFctInternal(0, HasKey, CrowdedHash, nullptr);
    std::vector<Record> records(131);
    DUZ_RESULT result = DUZ_RESULT_OK;
    std::uint32_t un32Held = 0;
    for (; un32Held < records.size() && result == DUZ_RESULT_OK; ++un32Held) {
        records[un32Held].mun64Key = un32Held;
        result = DUZHashInsert(hHash, un32Held, ValueOf(&records[un32Held]));
    }
    EXPECT_EQ(result, DUZ_RESULT_OUT_OF_RESOURCE);
    EXPECT_EQ(DUZHashFind(hHash, 1000, nullptr), DUZ_RESULT_NOT_FOUND);
    EXPECT_EQ(DUZHashRemove(hHash, 3, nullptr), DUZ_RESULT_OK);
    EXPECT_EQ(DUZHashInsert(hHash, 3, ValueOf(&records[3])), DUZ_RESULT_OK);
    DUZHashDestroy(hHash);
}

TEST(DuzHash, ValidationReportsAnEntryWhoseKeyChanged)
{
    const DUZ_HASH_HANDLE hHash = DUZHashCreateInternal(0, GetKey, nullptr, nullptr, nullptr);
    Record record{1, ""};
    DUZHashInsert(hHash, 1, ValueOf(&record));
    std::string text;
    EXPECT_EQ(DUZHashValidate(hHash, false, Append, &text), DUZ_RESULT_OK);
    EXPECT_EQ(text, "");

    record.mun64Key = 2;
    EXPECT_EQ(DUZHashValidate(hHash, false, Append, &text), DUZ_RESULT_FAIL);
    EXPECT_NE(text.find("key=0x0x2, idx=100, realidx=71, hole=71\n"), std::string::npos) << text;
    EXPECT_NE(text.find("Find 1 items, total database items = 1\n"), std::string::npos) << text;
    DUZHashDestroy(hHash);
}

} // namespace
