// A host application for tests. It does what it reads on its standard input, one command a line, and answers
// each with one line. The networks are configured by the DUZ_GW_... variables of the environment.
//
//   peers                       the other host applications
//   adapters
//   send NAME COUNT MIN MAX BURST   messages of MIN to MAX bytes to that application; COUNT 0: no end
//   stop                        ends the sending
//   status                      what was exchanged
//   pause                       the longest wait for a message, in ms, since the last question
//   hold | go | slow US         how the receiver behaves
//   events                      life-cycle events since the last question
//   allocated                   messages that are in use, but for events that nobody has asked for
//   search                      looks for peers now
//   stats
//   quit                        closes the library; the answer comes when that is done
#include "Exchange.h"

#include "LibContext.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iostream>
#include <sstream>

namespace {

constexpr std::uint32_t EVENTS_GROUP = 0x0201;

class Host {
  public:
    Host(int argc, char** argv)
    {
        _DUZ_LIB_PARAMS params{};
        params.un32TransportType = DUZ_TRANSPORT_TYPE_GATEWAY;
        params.fDisableAdapterComm = 1;
        params.NetworkRedundancy = {1, 200, 500, 1500, 1, 1, 0, 0};
        params.pErrorFile = stderr;
        std::uint32_t un32FirstNumber = 1;
        bool fAdapters = false;
        for (int i = 1; i + 1 < argc; i += 2) {
            const std::string strOption = argv[i];
            const auto un32Value = static_cast<std::uint32_t>(std::strtoul(argv[i + 1], nullptr, 0));
            if (strOption == "--name")
                std::snprintf(params.szApplicationName, sizeof(params.szApplicationName), "%s", argv[i + 1]);
            else if (strOption == "--first-number")
                un32FirstNumber = un32Value;
            else if (strOption == "--receive-fifo")
                params.un32ReceiveFifoSize = un32Value;
            else if (strOption == "--send-fifo")
                params.un32SendFifoSize = un32Value;
            else if (strOption == "--adapters")
                fAdapters = un32Value != 0;
            else if (strOption == "--poll")
                params.NetworkRedundancy.un32PollDelayMs = un32Value;
            else if (strOption == "--network-down")
                params.NetworkRedundancy.un32NetworkDownDelayMs = un32Value;
            else if (strOption == "--adapter-down")
                params.NetworkRedundancy.un32AdapterDownDelayMs = un32Value;
            else if (strOption == "--trace") {
                params.pTraceFile = stderr;
                params.un32TraceLevel = un32Value;
            }
        }
        if (DuzFailed(DUZOpenLib(&params, &mhLib)))
            std::exit(1);
        {
            const DuzMainGuard guard(mhLib);
            mhLib->Peers.un32NumbersStartAfter = un32FirstNumber - 1;
        }
        params.fEnableHostComm = 1;
        params.fDisableAdapterComm = !fAdapters;
        if (DuzFailed(DUZModifLibParams(mhLib, &params)))
            std::exit(1);
        _DUZ_FILTER_PARAMS criterion{};
        criterion.un32Version = 1u;
        criterion.un32FilterMask = std::uint32_t{DUZ_FILTER_MSG_GROUP};
        criterion.MsgGroup = EVENTS_GROUP;
        if (DuzFailed(DUZCreateMsgFilterEx(mhLib, 1, &criterion, &mhEvents)))
            std::exit(1);
        mpExchange = std::make_unique<Exchange>(mhLib);
    }

    std::string Do(const std::string& strCommand, std::istream& arguments)
    {
        if (strCommand == "peers" || strCommand == "adapters")
            return Peers(strCommand == "peers");
        if (strCommand == "send")
            return Send(arguments);
        if (strCommand == "stop")
            mpExchange->StopSending();
        else if (strCommand == "status")
            return mpExchange->Status();
        else if (strCommand == "pause")
            return std::to_string(mpExchange->LongestPauseMs());
        else if (strCommand == "hold" || strCommand == "go")
            mpExchange->Hold(strCommand == "hold");
        else if (strCommand == "slow")
            mpExchange->Slow(Number(arguments));
        else if (strCommand == "events")
            return Events();
        else if (strCommand == "allocated")
            return std::to_string(NbAllocated());
        else if (strCommand == "search")
            DUZPollAdapters(mhLib);
        else if (strCommand == "stats")
            DUZLibStats(mhLib);
        else if (strCommand == "quit")
            return Close();
        else
            return "unknown";
        return "ok";
    }

    bool IsOpen() const { return mhLib != nullptr; }
    std::string Close()
    {
        if (!mhLib)
            return "closed";
        mpExchange = nullptr;
        DUZDestroyMsgFilterEx(mhLib, &mhEvents);
        return DUZCloseLibEx(&mhLib) == DUZ_RESULT_API_OK ? "closed" : "failed";
    }

  private:
    static std::uint32_t Number(std::istream& arguments)
    {
        std::uint32_t un32Value = 0;
        arguments >> un32Value;
        return un32Value;
    }

    std::uint32_t NbAllocated()
    {
        _DUZ_LIB_STATS stats{};
        DUZLibGetStats(mhLib, &stats);
        std::uint32_t un32NbEvents = 0;
        DUZWaitMsg(mhLib, mhEvents, 0, &un32NbEvents);
        return stats.un32CurrentAllocated - un32NbEvents;
    }

    std::string Peers(bool fHosts)
    {
        std::array<DUZ_ADAPTER_HANDLE, 64> ahPeers{};
        std::uint32_t un32Nb = 0;
        (fHosts ? DUZGetRemoteHostsList : DUZGetAdaptersList)(mhLib, 64, &un32Nb, ahPeers.data());
        std::string strAnswer = std::to_string(un32Nb);
        for (std::uint32_t i = 0; i < un32Nb; ++i) {
            std::uint32_t fGw0Up = 0;
            std::uint32_t fGw1Up = 0;
            DUZGetNetworkRedundancyState(mhLib, ahPeers[i], nullptr, &fGw0Up, &fGw1Up);
            strAnswer += " " + std::to_string(fGw0Up) + std::to_string(fGw1Up);
        }
        return strAnswer;
    }

    std::string Send(std::istream& arguments)
    {
        SendOrder order;
        std::string strName;
        arguments >> strName >> order.un64Count >> order.un32MinSize >> order.un32MaxSize >> order.un32Burst;
        std::array<DUZ_ADAPTER_HANDLE, 64> ahPeers{};
        std::uint32_t un32Nb = 0;
        DUZGetRemoteHostsList(mhLib, 64, &un32Nb, ahPeers.data());
        for (std::uint32_t i = 0; i < un32Nb; ++i) {
            _DUZ_HOST_INFO info{};
            DUZGetRemoteHostInfo(mhLib, ahPeers[i], &info);
            if (strName != info.szApplicationName)
                continue;
            order.hPeer = ahPeers[i];
            mpExchange->Send(order);
            return "ok";
        }
        return "nobody";
    }

    // "id:gw0:gw1:cause" for the changes of paths, "id" for the others.
    std::string Events()
    {
        std::string strAnswer = "events";
        DUZ_MSG_HANDLE hMsg = nullptr;
        while (!DuzFailed(DUZReceiveMsg(mhLib, mhEvents, 0, &hMsg))) {
            char szText[64];
            const std::uint8_t* const pun8Body = hMsg->Payload() + 8;
            const std::uint32_t un32Id = hMsg->MsgId;
            if ((un32Id & 3) == 3 || (un32Id & 7) == 4)
                std::snprintf(szText, sizeof(szText), " %08X:%u:%u:%u", un32Id, LoadBe32(pun8Body + 4),
                              LoadBe32(pun8Body + 8), (un32Id & 7) == 4 ? LoadBe32(pun8Body + 140) : 0);
            else
                std::snprintf(szText, sizeof(szText), " %08X", un32Id);
            strAnswer += szText;
            DUZReleaseMsgEx(mhLib, &hMsg);
        }
        return strAnswer;
    }

    DUZ_LIB_HANDLE mhLib = nullptr;
    DUZ_FILTER_HANDLE mhEvents = nullptr;
    std::unique_ptr<Exchange> mpExchange;
};

} // namespace

int main(int argc, char** argv)
{
    Host host(argc, argv);
    std::cout << "ready" << std::endl;
    std::string strLine;
    while (host.IsOpen() && std::getline(std::cin, strLine)) {
        std::istringstream words(strLine);
        std::string strCommand;
        words >> strCommand;
        std::cout << host.Do(strCommand, words) << std::endl;
    }
    return host.Close() == "closed" ? 0 : 1;
}
