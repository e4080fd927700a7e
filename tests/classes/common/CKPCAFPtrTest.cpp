#include "classes/common/CKPCAFPtr.h"

#include "LogCapture.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>
#include <vector>

namespace {

// Objects that count themselves, seen through their second base.
std::atomic<int> snAlive;

struct First {
    virtual ~First() = default;
    int mnFirst = 1;
};
struct Second {
    virtual ~Second() = default;
    int mnSecond = 2;
};
struct Object : First, Second {
    explicit Object(bool fThrow = false)
    {
        if (fThrow)
            throw std::length_error("Object");
        ++snAlive;
    }
    ~Object() override { --snAlive; }
};

TEST(New, DeletesThroughAnyBase)
{
    Second* pSecond = REVUD_NEW(Object, false);
    EXPECT_EQ(snAlive, 1);
    REVUD_DELETE(pSecond);
    EXPECT_EQ(snAlive, 0);
    EXPECT_EQ(pSecond, nullptr);
    REVUD_DELETE(pSecond);
    EXPECT_THROW(REVUD_NEW(Object, true), std::length_error);
}

TEST(New, DeletesEveryElement)
{
    auto* const pObjects = static_cast<Object*>(DuzNewBlock(sizeof(Object), 3, "Object", "", 0));
    for (int i = 0; i < 3; ++i)
        new (pObjects + i) Object;
    Second* pSecond = pObjects;
    DuzDeletePrivate(&pSecond);
    EXPECT_EQ(snAlive, 0);
}

TEST(New, ReportsByException)
{
    try {
        DuzNewBlock(SIZE_MAX / 2, 4, "Huge", "dir/File.cpp", 7);
        FAIL();
    } catch (const CKPCAFNewException& exception) {
        EXPECT_EQ(exception.Result(), 0x82000005u);
        EXPECT_NE(std::strstr(exception.What(), " bytes for Huge[4]: File.cpp:7"), nullptr);
    }

    Object* pObject = REVUD_NEW(Object);
    auto* const pMagic = reinterpret_cast<std::uint32_t*>(pObject) - 1;
    *pMagic ^= 1;
    try {
        REVUD_DELETE(pObject);
        FAIL();
    } catch (const CKPCAFException& exception) {
        EXPECT_EQ(exception.Result(), 0x82000004u);
        EXPECT_EQ(std::strncmp(exception.What(), "CKPCAFNewException: ********** Corrupted buffer 0x", 50),
                  0);
    }
    EXPECT_EQ(snAlive, 1);
    // A shared pointer, which can't throw, says so in the log.
    LogCapture log;
    CKPCAFPtr<Object>(pObject, CKPCAFPtrAllocator::RevudNew).Detach();
    EXPECT_TRUE(log.Contains("Corrupted buffer"));
    *pMagic ^= 1;
    REVUD_DELETE(pObject);
    EXPECT_EQ(snAlive, 0);
}

TEST(Ptr, FreesByTheWayOfAllocation)
{
    CKPCAFPtr<Second> shared;
    {
        const CKPCAFPtr<Object> object(REVUD_NEW(Object), CKPCAFPtrAllocator::RevudNew);
        shared = object;
        EXPECT_TRUE(shared == object.Get());
    }
    EXPECT_EQ(shared->mnSecond, 2);
    EXPECT_EQ(snAlive, 1);
    shared = new Object;
    EXPECT_EQ(snAlive, 1);
    shared = shared.Get(); // its own object again
    EXPECT_EQ(shared->mnSecond, 2);
    shared = nullptr;
    EXPECT_EQ(snAlive, 0);
    EXPECT_TRUE(shared == nullptr);

    CKPCAFPtr<int> plain(static_cast<int*>(std::malloc(sizeof(int))), CKPCAFPtrAllocator::Malloc);
    plain.Detach();
    EXPECT_FALSE(plain);

    LogCapture log;
    int nForeign = 0;
    CKPCAFPtr<int>(&nForeign, CKPCAFPtrAllocator::Unknown).Detach();
    EXPECT_EQ(log.Text(), "CKPCAFPtr: Unknown allocator type, can't free!");
}

// An object may drop, from its destructor, the very pointer that held it.
TEST(Ptr, MayBeReleasedByItsOwnObject)
{
    struct Loop {
        ~Loop() { mpHolder->Detach(); }
        CKPCAFPtr<Loop>* mpHolder;
    };
    CKPCAFPtr<Loop> loop(new Loop{&loop});
    loop.Detach();
    EXPECT_FALSE(loop);
}

TEST(Ptr, CountsAcrossThreads)
{
    std::vector<std::thread> threads;
    {
        const CKPCAFPtr<Object> object(new Object);
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([object] {
                for (int n = 0; n < 10000; ++n) {
                    CKPCAFPtr<Second> copy(object);
                    const CKPCAFPtr<Second> other = copy;
                    copy = nullptr;
                    ASSERT_EQ(other->mnSecond, 2);
                }
            });
    }
    for (std::thread& thread : threads)
        thread.join();
    threads.clear();
    EXPECT_EQ(snAlive, 0);
}

} // namespace
