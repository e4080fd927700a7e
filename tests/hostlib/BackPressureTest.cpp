// A peer whose messages nobody takes is not read any more, and nobody else has to wait for it.
#include "PeerFixture.h"

namespace {

constexpr std::uint32_t FIFO_SIZE = 8;

struct Handler {
    std::vector<std::array<std::uint32_t, 3>> calls; // cause, then what it tells
    std::uint32_t un32Action = DUZ_LIB_ERROR_ACTION_SLEEP;
    DUZ_RESULT closeResult = DUZ_RESULT_API_OK;

    static void Handle(void* pContext, DUZ_LIB_HANDLE hLib, DUZ_ADAPTER_HANDLE,
                       const _DUZ_LIB_ERROR_INFO* pInfo, std::uint32_t* io_pun32Action)
    {
        auto& self = *static_cast<Handler*>(pContext);
        self.calls.push_back({pInfo->un32Cause, pInfo->aun32Info[0], pInfo->aun32Info[1]});
        *io_pun32Action = self.un32Action;
        self.closeResult = DUZCloseLibEx(&hLib); // would wait for this call to return
    }
};

class BackPressureTest : public PeerFixture {
  protected:
    BackPressureTest()
        : PeerFixture([this](_DUZ_LIB_PARAMS& params) {
              params.un32ReceiveFifoSize = FIFO_SIZE;
              params.pFctErrorHandler = Handler::Handle;
              params.pErrorHandlerContext = &handler;
          })
    {
        AdapterUp();
    }
    void Receive(int nMessages)
    {
        for (int i = 0; i < nMessages; ++i, ++mun32Number)
            gateway.Receive(ADAPTER, true, {Marked(mun32Number, mun32Number)});
    }
    bool Take()
    {
        DUZ_MSG_HANDLE hMsg = nullptr;
        return DUZReceiveMsg(lib, hFilter, 0, &hMsg) == DUZ_RESULT_API_OK &&
               DUZReleaseMsgEx(lib, &hMsg) == DUZ_RESULT_OK;
    }

    Handler handler;
    DUZ_FILTER_HANDLE hFilter = FilterFor();
    std::uint32_t mun32Number = 1;
};

TEST_F(BackPressureTest, PausesThePeerUntilHalfIsTaken)
{
    Receive(FIFO_SIZE - 1);
    EXPECT_FALSE(gateway.Get(ADAPTER).fPaused);
    Receive(1);
    EXPECT_TRUE(gateway.Get(ADAPTER).fPaused);
    using Call = std::array<std::uint32_t, 3>;
    EXPECT_EQ(handler.calls, (std::vector<Call>{{DUZ_LIB_ERROR_CAUSE_RX_HIGH_WATERMARK, 7, 1},
                                                {DUZ_LIB_ERROR_CAUSE_RX_FIFO_FULL, 8, 0}}));
    EXPECT_EQ(handler.closeResult, DUZ_RESULT_API_INVALID_STATE);
    for (std::uint32_t i = 0; i < FIFO_SIZE / 2; ++i) {
        EXPECT_TRUE(gateway.Get(ADAPTER).fPaused);
        EXPECT_TRUE(Take());
    }
    EXPECT_FALSE(gateway.Get(ADAPTER).fPaused);
}

TEST_F(BackPressureTest, TheApplicationMayChooseToDisconnect)
{
    handler.un32Action = DUZ_LIB_ERROR_ACTION_DISCONNECT;
    Receive(FIFO_SIZE);
    EXPECT_EQ(gateway.Get(ADAPTER).un32NbDisconnects, 1u);
    handler.un32Action = DUZ_LIB_ERROR_ACTION_FLUSH_AND_DISCONNECT;
    Receive(1);
    EXPECT_EQ(gateway.Get(ADAPTER).un32NbDisconnects, 2u);
    EXPECT_FALSE(Take());
    EXPECT_FALSE(gateway.Get(ADAPTER).fPaused);
}

// It comes behind the messages that nobody takes meanwhile.
TEST_F(BackPressureTest, ReadsOnForAResponseThatIsAwaited)
{
    Receive(FIFO_SIZE);
    EXPECT_TRUE(gateway.Get(ADAPTER).fPaused);
    DUZ_MSG_HANDLE hRequest = NewMsg(lib);
    hRequest->hAdapter = ADAPTER;
    const std::uint32_t un32Serial = hRequest->un32SerialNumber;
    DUZ_FILTER_HANDLE hResponse = nullptr;
    ASSERT_EQ(DUZSendMsgEx(lib, &hRequest, &hResponse), DUZ_RESULT_API_OK);
    EXPECT_FALSE(gateway.Get(ADAPTER).fPaused);
    Receive(3);
    EXPECT_FALSE(gateway.Get(ADAPTER).fPaused);

    WireMsg response = Marked(mun32Number++, 0);
    response.Header().MsgType = std::uint32_t{DUZ_MSG_TYPE_RESPONSE};
    response.Header().un32SerialNumber = un32Serial;
    gateway.Receive(ADAPTER, true, {response});
    EXPECT_TRUE(gateway.Get(ADAPTER).fPaused);
    DUZ_MSG_HANDLE hMsg = nullptr;
    EXPECT_EQ(DUZReceiveMsg(lib, hResponse, 0, &hMsg), DUZ_RESULT_API_OK);
    DUZReleaseMsgEx(lib, &hMsg);
    DUZDestroyMsgFilterEx(lib, &hResponse);
}

} // namespace
