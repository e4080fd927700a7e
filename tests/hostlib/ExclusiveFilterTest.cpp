#include "FilterFixture.h"
#include "hostlib/DuzPlainApi.h"

#include <atomic>
#include <functional>
#include <string>
#include <thread>

namespace {

constexpr std::uint32_t CLAIM_ADAPTER = DUZ_FILTER_EXCLUSIVE_ADAPTER;
constexpr std::uint32_t CLAIM_GROUP = DUZ_FILTER_EXCLUSIVE_MSG_GROUP;
constexpr std::uint32_t CLAIM_1 = DUZ_FILTER_EXCLUSIVE_USER_CONTEXT1;
constexpr std::uint32_t CLAIM_2 = DUZ_FILTER_EXCLUSIVE_USER_CONTEXT2;
constexpr std::uint32_t TEST_1 = DUZ_FILTER_USER_CONTEXT1;
constexpr std::uint32_t TEST_2 = DUZ_FILTER_USER_CONTEXT2;

class ExclusiveFilterTest : public FilterFixture {
  protected:
    bool Gets(DuzFilterContext* pFilter, const Fields& fields)
    {
        Offer(fields);
        return Take(pFilter) != nullptr;
    }
};

TEST_F(ExclusiveFilterTest, TheMostSpecificOwnerGetsTheMessage)
{
    DuzFilterContext* const pAll = Create({Fields{}});
    // In this order none of them is in the way of the next.
    DuzFilterContext* const pPair =
        Create({Fields{.un32Mask = CLAIM_1 | CLAIM_2, .un64UserContext1 = 1, .un64UserContext2 = 2}});
    DuzFilterContext* const pFirst = Create({Fields{.un32Mask = CLAIM_1, .un64UserContext1 = 1}});
    DuzFilterContext* const pSecond = Create({Fields{.un32Mask = CLAIM_2, .un64UserContext2 = 2}});
    DuzFilterContext* const pAdapter = Create({Fields{.un32Mask = CLAIM_ADAPTER, .hAdapter = 7}});
    DuzFilterContext* const pGroup = Create({Fields{.un32Mask = CLAIM_GROUP, .MsgGroup = 0x0701}});
    const Fields everything{.hAdapter = 7, .MsgId = 0x07010005, .un64UserContext1 = 1, .un64UserContext2 = 2};
    for (DuzFilterContext* const pOwner : {pPair, pFirst, pSecond, pAdapter, pGroup, pAll}) {
        ASSERT_TRUE(pOwner);
        EXPECT_TRUE(Gets(pOwner, everything));
        EXPECT_FALSE(Take(pAll));
        Destroy(pOwner); // and with it this claim, no other one
    }
    EXPECT_FALSE(Offer(everything));
}

TEST_F(ExclusiveFilterTest, AnOwnerGetsWhatItsCriteriaRefuse)
{
    DuzFilterContext* const pOwner =
        Create({Fields{.un32Mask = CLAIM_ADAPTER, .hAdapter = 7},
                Fields{.un32Mask = DUZ_FILTER_NEGATIVE | DUZ_FILTER_MSG_ID, .MsgId = 5}});
    EXPECT_TRUE(Gets(pOwner, {.hAdapter = 7, .MsgId = 5}));

    // Also while it is inactive, until it is destroyed: that message must not leak.
    DuzMainGuard guard(lib);
    EXPECT_EQ(DuzFilterDeactivate(lib, pOwner, nullptr), DUZ_RESULT_API_OK);
    EXPECT_TRUE(Offer({.hAdapter = 7}));
    EXPECT_EQ(DuzFilterDestroy(lib, pOwner), DUZ_RESULT_API_OK);
    EXPECT_FALSE(Offer({.hAdapter = 7}));
}

TEST_F(ExclusiveFilterTest, RefusesConflictingFilters)
{
    const Fields adapter{.un32Mask = CLAIM_ADAPTER, .hAdapter = 7};
    const Fields group{.un32Mask = CLAIM_GROUP, .MsgGroup = 0x0701};
    const Fields first{.un32Mask = CLAIM_1, .un64UserContext1 = 1};
    const Fields second{.un32Mask = CLAIM_2, .un64UserContext2 = 2};
    const Fields pair{.un32Mask = CLAIM_1 | CLAIM_2, .un64UserContext1 = 1, .un64UserContext2 = 2};
    const auto testing = [](Fields fields, std::uint32_t un32Mask) {
        fields.un32Mask = un32Mask;
        return fields;
    };
    struct {
        Fields Existing;
        Fields New;
        const char* pszReason; // null: both can be
    } const cases[] = {
        {adapter, adapter, "Another filter has conflicting adapter exclusivity"},
        {group, group, "Another filter has conflicting MsgGroup exclusivity"},
        {first, first, "Another filter has conflicting user context exclusivity"},
        {first, pair, "Another filter has conflicting user context exclusivity"},
        {testing(adapter, DUZ_FILTER_ADAPTER), adapter, "Another filter uses same hAdapter"},
        {testing(group, DUZ_FILTER_MSG_GROUP), group, "Another filter uses same MsgGroup"},
        {testing(first, TEST_1), first, "Another filter uses same un64UserContext1"},
        {testing(second, TEST_2), second, "Another filter uses same un64UserContext2"},
        {testing(pair, TEST_1 | TEST_2), pair,
         "Another filter uses same match on un64UserContext1 + un64UserContext1"},
        {adapter, testing(adapter, DUZ_FILTER_ADAPTER),
         "Another filter already owns this adapter's exclusivity"},
        {group, testing(group, DUZ_FILTER_MSG_GROUP),
         "Another filter already owns this MsgGroup's exclusivity"},
        {pair, testing(pair, TEST_1 | TEST_2), "Another filter already owns this user context's exclusivity"},
        {pair, first, nullptr},
        {pair, testing(first, TEST_1), nullptr},
        {testing(first, TEST_1), pair, nullptr},
        {adapter, group, nullptr},
        {Fields{.un32Mask = CLAIM_ADAPTER}, Fields{.un32Mask = CLAIM_ADAPTER}, nullptr}, // 0 is no key
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        DuzFilterContext* const pExisting = Create({test.Existing});
        ASSERT_TRUE(pExisting);
        DuzFilterContext* const pNew = Create({test.New});
        EXPECT_EQ(mCreateResult, test.pszReason ? DUZ_RESULT_API_ACCESS_DENIED : DUZ_RESULT_API_OK);
        if (test.pszReason) {
            EXPECT_TRUE(lib.Errors.Wait("DuzValidateExclusiveFilter: " + std::string(test.pszReason) + " ("));
        }
        if (pNew)
            Destroy(pNew);

        // A change is judged like a creation, and changes nothing when it is refused.
        DuzFilterContext* const pOther = Create({Fields{.un32Mask = CLAIM_ADAPTER, .hAdapter = 99}});
        EXPECT_EQ(DuzFailed(Modify(pOther, {test.New})), test.pszReason != nullptr);
        EXPECT_EQ(Gets(pOther, {.hAdapter = 99}), test.pszReason != nullptr);
        Destroy(pOther);
        Destroy(pExisting);
    }
}

TEST_F(ExclusiveFilterTest, AChangeKeepsGivesUpAndAddsClaims)
{
    DuzFilterContext* const pAll = Create({Fields{}});
    const auto claim = [](DUZ_ADAPTER_HANDLE hAdapter) {
        return Fields{.un32Mask = CLAIM_ADAPTER, .hAdapter = hAdapter};
    };
    DuzFilterContext* const pOwner = Create({claim(1), claim(2), claim(2)});
    EXPECT_EQ(Modify(pOwner, {claim(2), claim(3)}), DUZ_RESULT_API_OK);
    EXPECT_TRUE(Gets(pAll, {.hAdapter = 1}));
    EXPECT_TRUE(Gets(pOwner, {.hAdapter = 2}));
    EXPECT_TRUE(Gets(pOwner, {.hAdapter = 3}));
    EXPECT_TRUE(Create({claim(1)}));

    // The claimed key is tested too, so the filter's own criterion selects by it.
    EXPECT_TRUE(pOwner->aParams[0].un32FilterMask & DUZ_FILTER_ADAPTER);
}

// A change waits for the end of a running callback, and the key may be gone by then.
TEST_F(ExclusiveFilterTest, AChangeThatHadToWaitIsValidatedAgain)
{
    const Fields claim{.un32Mask = CLAIM_ADAPTER, .hAdapter = 7};
    DuzFilterContext* const pFilter = Create({Fields{}});
    std::jthread changer;
    std::atomic<DUZ_RESULT> result = 0;
    std::function<void()> during = [&] {
        changer = std::jthread([&] { result = Modify(pFilter, {claim}); });
        for (bool fWaits = false; !fWaits; std::this_thread::yield()) {
            DuzMainGuard guard(lib);
            fWaits = lib->Posting.un32EventDoneNbWaiting == 1;
        }
        EXPECT_EQ(result, 0u);
        EXPECT_TRUE(Create({claim}));
    };
    _DUZ_FILTER_CALLBACK_PARAMS callbacks{};
    callbacks.un32FilterMaxMsgPerCallback = 1;
    callbacks.pvFilterMsgReceivedContext = &during;
    callbacks.pFctFilterMsgReceived = [](void* pDuring, DUZ_LIB_HANDLE hLib, DUZ_FILTER_HANDLE,
                                         std::uint32_t* pun32NbMsg, DUZ_MSG_HANDLE* ahMsg) {
        EXPECT_EQ(DUZReleaseMsgEx(hLib, &ahMsg[0]), DUZ_RESULT_OK);
        *pun32NbMsg = 0;
        (*static_cast<std::function<void()>*>(pDuring))();
    };
    {
        DuzMainGuard guard(lib);
        EXPECT_EQ(DuzFilterModify(lib, pFilter, 0, nullptr, &callbacks), DUZ_RESULT_API_OK);
    }
    EXPECT_TRUE(Offer());
    while (result == 0)
        std::this_thread::yield();
    EXPECT_EQ(result, DUZ_RESULT_API_ACCESS_DENIED);
}

TEST_F(ExclusiveFilterTest, KeysUsedMostComeFirst)
{
    const auto claim = [](std::uint32_t un32Group) {
        return Fields{.un32Mask = CLAIM_GROUP, .MsgGroup = un32Group};
    };
    Create({claim(1), claim(2), claim(3), claim(4)});
    const auto order = [&] {
        std::vector<std::uint32_t> groups;
        DuzMainGuard guard(lib);
        DuzMsgSortExclusiveFilters(lib);
        for (DuzLink* pLink = lib->Exclusive.MsgGroup.pFirst; pLink; pLink = pLink->pNext)
            groups.push_back(reinterpret_cast<DuzExclusiveFilter*>(pLink)->Key.MsgGroup);
        return groups;
    };
    DuzMainGuard guard(lib); // the posting thread sorts as well
    for (const std::uint32_t un32Group : {3, 4, 4})
        Offer({.MsgId = un32Group << 16});
    EXPECT_EQ(order(), (std::vector<std::uint32_t>{4, 3, 1, 2}));
    Offer({.MsgId = 2 << 16});
    EXPECT_EQ(order(), (std::vector<std::uint32_t>{2, 4, 3, 1})); // old hits are forgotten
}

} // namespace
