// A library with one adapter and one host application on a fake gateway, and a filter for everything they
// send.
#pragma once

#include "FakeGateway.h"
#include "LibContext.h"
#include "LocalMessages.h"

constexpr DUZ_ADAPTER_HANDLE ADAPTER = 0xCA123456;
constexpr DUZ_ADAPTER_HANDLE HOST = 0xCB000001;
constexpr std::uint32_t TEST_MSG_ID = 0x07010001;

class PeerFixture : public testing::Test {
  protected:
    explicit PeerFixture(const std::function<void(_DUZ_LIB_PARAMS&)>& change = {})
        : lib([&](_DUZ_LIB_PARAMS& params) {
              params.fDisableAdapterComm = 0;
              params.fEnableHostComm = 1;
              if (change)
                  change(params);
          })
    {
    }

    void AdapterUp(std::uint32_t un32Build = DUZ_BUILD_NUMBER)
    {
        gateway.Report(ADAPTER, AdapterRecord("AB123456", un32Build), true, false);
    }
    void HostUp(std::uint32_t un32Build = DUZ_BUILD_NUMBER)
    {
        gateway.Report(HOST, HostRecord("host", "app", 0x0A00000800000009, un32Build), true, false);
    }

    DUZ_FILTER_HANDLE FilterFor(std::uint32_t un32Group = TEST_GROUP) { return OpenFilter(lib, un32Group); }

    // The numbers that the peer's messages carry in their payload's second half, as they are received.
    std::vector<std::uint32_t> TakeMarks(DUZ_FILTER_HANDLE hFilter)
    {
        std::vector<std::uint32_t> marks;
        DUZ_MSG_HANDLE hMsg = nullptr;
        while (DUZReceiveMsg(lib, hFilter, 0, &hMsg) == DUZ_RESULT_API_OK) {
            marks.push_back(LoadBe32(hMsg->Payload() + 8));
            DUZReleaseMsgEx(lib, &hMsg);
        }
        return marks;
    }
    static WireMsg Marked(std::uint32_t un32Number, std::uint32_t un32Mark)
    {
        WireMsg msg;
        msg.Header().MsgId = TEST_MSG_ID;
        return msg.Number(un32Number).Word(96, un32Mark);
    }

    // What was sent to the peer with this id.
    std::vector<WireMsg> TakeSent(DUZ_ADAPTER_HANDLE hPeer, std::uint32_t un32MsgId)
    {
        std::vector<WireMsg> sent = gateway.TakeSent(hPeer);
        std::erase_if(sent, [&](const WireMsg& msg) { return msg.Header().MsgId != un32MsgId; });
        return sent;
    }

    FakeGateway gateway; // outlives the library
    OpenLibrary lib;
};
