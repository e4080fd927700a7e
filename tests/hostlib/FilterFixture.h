// Filters and messages without the calls around them: what is offered here is dispatched at once.
#pragma once

#include "ExclusiveFilter.h"
#include "LibContext.h"
#include "MsgBuffer.h"
#include "OpenLibrary.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

// What a test sets of a criterion or of a message.
struct Fields {
    std::uint32_t un32Mask = 0; // of a criterion only
    DUZ_ADAPTER_HANDLE hAdapter = 0;
    std::uint32_t MsgType = 0;
    std::uint32_t MsgId = 0;
    std::uint32_t MsgGroup = 0; // of a criterion only
    std::uint32_t un32SerialNumber = 0;
    std::uint64_t un64UserContext1 = 0;
    std::uint64_t un64UserContext2 = 0;

    operator _DUZ_FILTER_PARAMS() const
    {
        return {1,        un32Mask,         hAdapter, MsgType,          MsgId,
                MsgGroup, un32SerialNumber, 0,        un64UserContext1, un64UserContext2};
    }
};

class FilterFixture : public testing::Test {
  protected:
    using Criteria = std::vector<_DUZ_FILTER_PARAMS>;

    DuzFilterContext* Create(Criteria criteria)
    {
        DuzMainGuard guard(lib);
        DuzFilterContext* pFilter = nullptr;
        mCreateResult =
            DuzFilterCreate(lib, static_cast<std::uint32_t>(criteria.size()), criteria.data(), &pFilter);
        if (pFilter) {
            EXPECT_EQ(DuzFilterActivate(lib, pFilter), DUZ_RESULT_API_OK);
        }
        return pFilter;
    }
    DUZ_RESULT Modify(DuzFilterContext* pFilter, Criteria criteria)
    {
        DuzMainGuard guard(lib);
        return DuzFilterModify(lib, pFilter, static_cast<std::uint32_t>(criteria.size()), criteria.data(),
                               nullptr);
    }
    DUZ_RESULT Destroy(DuzFilterContext* pFilter)
    {
        DuzMainGuard guard(lib);
        const DUZ_RESULT result = DuzFilterDeactivate(lib, pFilter, nullptr);
        return DuzFailed(result) ? result : DuzFilterDestroy(lib, pFilter);
    }

    DUZ_MSG_HANDLE Message(const Fields& fields)
    {
        DuzMainGuard guard(lib);
        DUZ_MSG_HANDLE hMsg = nullptr;
        EXPECT_EQ(DuzMsgAllocateInternal(lib, 8, &hMsg), DUZ_RESULT_API_OK);
        hMsg->MsgId = fields.MsgId;
        hMsg->MsgType = fields.MsgType;
        hMsg->hAdapter = fields.hAdapter;
        hMsg->un64UserContext1 = fields.un64UserContext1;
        hMsg->un64UserContext2 = fields.un64UserContext2;
        if (fields.un32SerialNumber != 0)
            hMsg->un32SerialNumber = fields.un32SerialNumber;
        return hMsg;
    }
    // False when no filter took it.
    bool Offer(DUZ_MSG_HANDLE hMsg, _DUZ_PEER_CONTEXT* pPeer = nullptr)
    {
        DuzMainGuard guard(lib);
        if (pPeer) {
            hMsg->hAdapter = pPeer->hPeer;
            DuzBufHeaderOf(hMsg)->un32ReceivedSize = hMsg->un32Length;
        }
        DuzMsgDispatchToExclusiveFilters(lib, pPeer, nullptr, &hMsg);
        if (hMsg)
            DuzMsgDispatchToFilters(lib, pPeer, nullptr, &lib->Filters.Regular, nullptr, &hMsg);
        if (!hMsg)
            return true;
        (void)DuzBufFree(lib, hMsg);
        return false;
    }
    bool Offer(const Fields& fields = {}) { return Offer(Message(fields)); }

    // The next message of a filter, still valid until the next call, or null.
    DUZ_MSG_HANDLE Take(DuzFilterContext* pFilter, bool fNotify = true)
    {
        if (mhTaken)
            (void)DuzBufFree(lib, std::exchange(mhTaken, nullptr));
        {
            DuzMainGuard guard(lib);
            if (pFilter->Queue.Take(1, &mhTaken) == 0)
                return nullptr;
        }
        DuzFilterUpdateMsgPopStats(lib, pFilter, mhTaken, fNotify);
        return mhTaken;
    }

    void TearDown() override
    {
        if (mhTaken)
            (void)DuzBufFree(lib, mhTaken);
    }

    OpenLibrary lib;
    DUZ_RESULT mCreateResult = 0;

  private:
    DUZ_MSG_HANDLE mhTaken = nullptr;
};
