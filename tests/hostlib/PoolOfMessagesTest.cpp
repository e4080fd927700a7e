#include "LibContext.h"
#include "OpenLibrary.h"
#include "hostlib/DuzPlainApi.h"
#include "hostlib/DuzPoolOfMessages.h"

#include <thread>

namespace {

class PoolOfMessages : public testing::Test {
  protected:
    std::uint32_t NbAllocated() const
    {
        _DUZ_LIB_STATS Stats{};
        EXPECT_EQ(DUZLibGetStats(Library, &Stats), DUZ_RESULT_API_OK);
        return Stats.un32CurrentAllocated;
    }
    // The capacity of the message that a request gets.
    std::uint32_t Take(DUZ_POOL_OF_MESSAGES hPool, std::uint32_t un32PayloadSize)
    {
        DUZ_MSG_HANDLE hMsg = nullptr;
        EXPECT_FALSE(DuzFailed(DUZGetMsgFromPool(Library, hPool, un32PayloadSize, &hMsg)));
        const std::uint32_t un32Capacity = hMsg->un32PayloadMaxLength;
        EXPECT_FALSE(DuzFailed(DUZReleaseMsgEx(Library, &hMsg)));
        return un32Capacity;
    }

    OpenLibrary Library;
};

TEST_F(PoolOfMessages, ServesFromTheFirstClassThatIsLargeEnough)
{
    const _DUZ_POOL_OF_MESSAGES_PARAMS Params{2, {{1024, 16}, {5000, 8}}};
    DUZ_POOL_OF_MESSAGES hPool = nullptr;
    ASSERT_EQ(DUZPoolOfMessagesAlloc(Library, &Params, &hPool), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbAllocated(), 24u);
    EXPECT_EQ(Take(hPool, 100), 1024u);
    EXPECT_EQ(Take(hPool, 3000), 5000u);
    EXPECT_EQ(Take(hPool, 6000), 6000u); // no class holds it
    EXPECT_EQ(Take(nullptr, 200), 200u);

    EXPECT_EQ(NbAllocated(), 22u);
    for (int i = 1; i < 16; ++i)
        Take(hPool, 100);
    EXPECT_EQ(NbAllocated(), 16u + 7u); // the last one has filled its class again
    EXPECT_EQ(DUZPoolOfMessagesDestroy(Library, hPool), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbAllocated(), 0u);
}

TEST_F(PoolOfMessages, HoldsMessagesAboveTheSizeLimit)
{
    const _DUZ_POOL_OF_MESSAGES_PARAMS Params{1, {{0xA00000, 1}}};
    DUZ_POOL_OF_MESSAGES hPool = nullptr;
    ASSERT_EQ(DUZPoolOfMessagesAlloc(Library, &Params, &hPool), DUZ_RESULT_API_OK);
    EXPECT_EQ(Take(hPool, 0xA00000), 0xA00000u);
    DUZPoolOfMessagesDestroy(Library, hPool);
}

TEST_F(PoolOfMessages, RefusesWrongParameters)
{
    const struct {
        _DUZ_POOL_OF_MESSAGES_PARAMS Params;
        DUZ_RESULT Result;
        const char* pszText;
    } aCases[] = {
        {{0, {}}, DUZ_RESULT_API_INVALID_PARAM, "aun32PreAllocBufferPools can't be 0"},
        {{9, {}}, DUZ_RESULT_API_INVALID_PARAM, "DUZ_RESULT_API_INVALID_PARAM"},
        {{1, {{0, 5}}}, DUZ_RESULT_API_INVALID_PARAM, "un32BufSize can't be 0"},
        {{2, {{64, 5}, {128, 0}}}, DUZ_RESULT_API_INVALID_PARAM, "un32NbBuf can't be 0"},
        {{2, {{64, 5}, {0xFFFFFFFF, 1}}},
         DUZ_RESULT_API_MSGSZ_INVALID,
         "Failed to allocate message to store in pool"},
    };
    for (const auto& [Params, Result, pszText] : aCases) {
        int nAnything = 0;
        auto hPool = reinterpret_cast<DUZ_POOL_OF_MESSAGES>(&nAnything);
        EXPECT_EQ(DUZPoolOfMessagesAlloc(Library, &Params, &hPool), Result) << pszText;
        EXPECT_EQ(hPool, nullptr);
        EXPECT_TRUE(Library.Errors.Wait("DUZPoolOfMessagesAlloc: " + std::string(pszText)));
    }
    EXPECT_EQ(NbAllocated(), 0u);
    EXPECT_EQ(DUZPoolOfMessagesDestroy(Library, nullptr), DUZ_RESULT_API_NULL_PARAM);
    EXPECT_EQ(DUZPoolOfMessagesDestroy(nullptr, nullptr), DUZ_RESULT_API_INVALID_LIB_HANDLE);
}

TEST_F(PoolOfMessages, ServesManyThreads)
{
    const _DUZ_POOL_OF_MESSAGES_PARAMS Params{1, {{256, 10}}};
    DUZ_POOL_OF_MESSAGES hPool = nullptr;
    ASSERT_EQ(DUZPoolOfMessagesAlloc(Library, &Params, &hPool), DUZ_RESULT_API_OK);
    {
        std::vector<std::jthread> threads;
        for (int t = 0; t < 4; ++t)
            threads.emplace_back([&] {
                for (int i = 0; i < 1000; ++i)
                    Take(hPool, 256);
            });
    }
    DUZPoolOfMessagesDestroy(Library, hPool);
    EXPECT_EQ(NbAllocated(), 0u);
}

} // namespace
