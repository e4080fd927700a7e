#include "classes/common/CKPCAFPool.h"

#include "LogCapture.h"
#include "classes/common/CKPCAFHashList.h"

#include <gtest/gtest.h>

#include <functional>
#include <new>
#include <vector>

namespace {

struct Record {
    Record()
    {
        if (sfThrow)
            throw std::bad_alloc();
        ++snAlive;
    }
    ~Record()
    {
        --snAlive;
        if (mOnDestroy)
            mOnDestroy();
    }

    static inline int snAlive = 0;
    static inline bool sfThrow = false;
    std::uint64_t mun64Id = 0x1122334455667788;
    std::function<void()> mOnDestroy;
};

// The three kinds of key behave alike. Each test gets a pool of 4 and a way to name its elements.
struct TextKeys {
    CKPCAFPool<Record> mPool{{}, 4};
    static CKPCAFString Key(int n) { return CKPCAFString().Format("a key that lies on the heap %060d", n); }
};
struct DynamicTextKeys {
    CKPCAFPool<Record> mPool{{}, 4, true, true, true};
    static CKPCAFString Key(int n) { return CKPCAFString().Format("%d", n); }
};
struct NumberKeys {
    CKPCAFPool<Record> mPool{{}, 4, false};
    static std::uint32_t Key(int n) { return static_cast<std::uint32_t>(n); }
};
struct WideKeys {
    CKPCAFPool64<Record> mPool{{}, 4};
    static std::uint64_t Key(int n) { return static_cast<std::uint64_t>(n) << 32; }
};

template <typename KEYS> class Pool : public testing::Test, public KEYS {
  protected:
    Pool()
    {
        for (int n = 0; n < 4; ++n)
            mapRecords[n] = this->mPool.Alloc({}, this->Key(n));
    }
    ~Pool() override
    {
        this->mPool.Clear({});
        EXPECT_EQ(Record::snAlive, 0);
    }
    std::vector<Record*> Walk()
    {
        std::vector<Record*> walked;
        this->mPool.First();
        while (Record* const pRecord = this->mPool.Next())
            walked.push_back(pRecord);
        return walked;
    }

    Record* mapRecords[4];
};
using AllKeys = testing::Types<TextKeys, DynamicTextKeys, NumberKeys, WideKeys>;
TYPED_TEST_SUITE(Pool, AllKeys);

TYPED_TEST(Pool, FindsAndRefuses)
{
    auto& pool = this->mPool;
    Record** const ap = this->mapRecords;
    for (int n = 0; n < 4; ++n) {
        ASSERT_NE(ap[n], nullptr);
        EXPECT_EQ(pool.Find(this->Key(n)), ap[n]);
        EXPECT_EQ(ap[n]->mun64Id, 0x1122334455667788u);
    }
    EXPECT_EQ(pool.Alloc({}, this->Key(9)), nullptr); // full
    EXPECT_EQ(pool.Free({}, ap[1]), DUZ_RESULT_OK);
    EXPECT_EQ(pool.Find(this->Key(1)), nullptr);
    EXPECT_EQ(pool.GetUsedCount(), 3u);
    testing::internal::CaptureStderr();
    EXPECT_EQ(pool.Alloc({}, this->Key(2)), nullptr); // there already
    testing::internal::GetCapturedStderr();

    // An object that can't be built leaves its place free.
    LogCapture log;
    Record::sfThrow = true;
    EXPECT_EQ(pool.Alloc({}, this->Key(1)), nullptr);
    Record::sfThrow = false;
    EXPECT_TRUE(log.Contains("std::bad_alloc"));
    EXPECT_NE(pool.Alloc({}, this->Key(1)), nullptr);
}

TYPED_TEST(Pool, IsWalkedFromTheNewestWhateverIsFreed)
{
    auto& pool = this->mPool;
    Record** const ap = this->mapRecords;
    EXPECT_EQ(pool.Next(), ap[3]); // a new pool stands at its start
    EXPECT_EQ(this->Walk(), (std::vector<Record*>{ap[3], ap[2], ap[1], ap[0]}));
    EXPECT_EQ(pool.Next(), nullptr);
    pool.First(2);
    EXPECT_EQ(pool.Next(), ap[1]);

    pool.First();
    EXPECT_EQ(pool.Next(), ap[3]);
    pool.Free({}, ap[3]); // the one just returned
    pool.Free({}, ap[2]); // the one that comes next
    EXPECT_EQ(pool.Next(), ap[1]);
    EXPECT_EQ(pool.Next(), ap[0]);
    pool.Free({}, ap[0]);
    EXPECT_EQ(pool.Next(), nullptr);
}

// While an object is taken down, walks still meet it and no look-up does.
TYPED_TEST(Pool, HidesTheKeyBeforeItDestroys)
{
    auto& pool = this->mPool;
    Record* const pRecord = this->mapRecords[2];
    bool fSeen = false;
    pRecord->mOnDestroy = [&] {
        EXPECT_EQ(pool.Find(this->Key(2)), nullptr);
        EXPECT_EQ(this->Walk()[1], pRecord);
        fSeen = true;
    };
    pool.Free({}, pRecord);
    EXPECT_TRUE(fSeen);
}

TEST(TextPool, FoldsKeysOnRequest)
{
    CKPCAFPool<CKPCAFPoolPointerElement> folding({}, 4, true, false), exact({}, 4);
    CKPCAFPoolPointerElement* const pElement = folding.Alloc({}, "Name");
    EXPECT_EQ(pElement->mpPointer, nullptr);
    EXPECT_EQ(folding.Find("nAME"), pElement);
    EXPECT_EQ(folding.Free({}, "NAME"), DUZ_RESULT_OK);
    EXPECT_EQ(folding.Free({}, "NAME"), 0x82000015u);
    exact.Alloc({}, "Name");
    EXPECT_EQ(exact.Find("name"), nullptr);
    exact.Clear({});
}

TEST(TextPool, ReportsWhatIsLeftAndWhatCouldNotBeCreated)
{
    LogCapture log;
    {
        CKPCAFPool<Record> pool({}, 2);
        pool.Alloc({}, "a");
        pool.Alloc({}, "b");
    }
    EXPECT_EQ(Record::snAlive, 0);
    EXPECT_EQ(log.Text(), "~CKPCAFPool: error: Element still present in pool!!!\n"
                          "~CKPCAFPool: error: Element still present in pool!!!\n");

    CKPCAFPool64<Record> none({"dir/File.cpp", 5}, 0);
    EXPECT_EQ(log.Text(), "CKPCAFPool64::CKPCAFPool64: Failed to create Pool (82000012) File.cpp:5\n");
    EXPECT_EQ(none.Alloc({}, 1), nullptr);
    EXPECT_EQ(none.Find(1), nullptr);
    EXPECT_EQ(none.Next(), nullptr);
    Record record;
    EXPECT_EQ(none.Free({}, &record), 0x82000014u);
}

TEST(HashList, FindsWhatOthersOwn)
{
    CKPCAFHashList<int, unsigned int> list(2);
    int anValues[3] = {};
    EXPECT_EQ(list.Insert(7, &anValues[0]), DUZ_RESULT_OK);
    EXPECT_EQ(list.Insert(0, &anValues[1]), DUZ_RESULT_OK);
    EXPECT_TRUE(DuzFailed(list.Insert(7, &anValues[2])));
    EXPECT_EQ(list.Find(7), &anValues[0]);
    EXPECT_EQ(list.Find(0), &anValues[1]);
    EXPECT_EQ(list.Remove(7), DUZ_RESULT_OK);
    EXPECT_EQ(list.Find(7), nullptr);
    EXPECT_EQ(list.Remove(7), DUZ_RESULT_NOT_FOUND);
}

} // namespace
