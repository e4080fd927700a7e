#include "GwTxWindow.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

TEST(TxWindow, DeliversWhatMoreThanTheLimitFollowed)
{
    const auto pWindow = std::make_unique<DuzGwTxWindow>();
    for (std::uint32_t i = 1; i <= 4; ++i) {
        pWindow->Append(i, 1000, 3000);
        EXPECT_EQ(pWindow->Delivered(), 0u);
    }
    // A message without a number takes room and tells nothing.
    pWindow->Append(0, 1000, 3000);
    EXPECT_EQ(pWindow->Delivered(), 1u);
    pWindow->Append(0xFFFFFFFF, 1000, 3000);
    pWindow->Append(1, 3001, 3000);
    EXPECT_EQ(pWindow->Delivered(), 0xFFFFFFFFu);
    pWindow->Clear();
    EXPECT_EQ(pWindow->Delivered(), 0u);
}

// More small messages than there are records: the mark still advances, and never too far.
TEST(TxWindow, CountsMoreMessagesThanItRecords)
{
    const auto pWindow = std::make_unique<DuzGwTxWindow>();
    constexpr std::uint32_t LIMIT = 10 * DUZ_GW_TX_WINDOW_RECORDS;
    for (std::uint32_t i = 1; i <= 10 * LIMIT; ++i) {
        pWindow->Append(i, 1, LIMIT);
        ASSERT_LE(pWindow->Delivered() + LIMIT, i + (i < LIMIT ? LIMIT : 0));
    }
    EXPECT_GT(pWindow->Delivered(), 8 * LIMIT);
}

} // namespace
