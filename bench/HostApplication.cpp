#include "HostApplication.h"

#include "Measure.h"
#include "utillib/DuzPlatform.h"
#include "utillib/DuzText.h"

#include <chrono>
#include <memory>
#include <thread>

namespace {

constexpr std::uint32_t GROUP = 0x0701;

} // namespace

HostApplication::HostApplication(const Place& own, const std::vector<Place>& others,
                                 std::uint32_t un32Payload)
    : mun32Payload(un32Payload), mOthers(others.size())
{
    std::vector<_DUZ_EXTRA_GW_ADDR> addresses(others.size());
    for (std::size_t i = 0; i < others.size(); ++i) {
        Snprintf(addresses[i].szFirst, sizeof(addresses[i].szFirst), "%s", others[i].strAddress.c_str());
        addresses[i].un16Port = others[i].un16Port;
    }
    const auto pParams = std::make_unique<_DUZ_LIB_PARAMS>();
    pParams->un32TransportType = DUZ_TRANSPORT_TYPE_GATEWAY;
    pParams->fDisableAdapterComm = pParams->fEnableHostComm = pParams->fDisableAutoDiscovery = 1;
    Snprintf(pParams->szGwAddress0, sizeof(pParams->szGwAddress0), "%s", own.strAddress.c_str());
    pParams->aun16GwPorts[0] = own.un16Port;
    pParams->un32NbExtraGwAddr = static_cast<std::uint32_t>(addresses.size());
    pParams->paExtraGwAddr = addresses.data();
    pParams->un32SendFifoSize = pParams->un32ReceiveFifoSize = QueueLength(un32Payload);
    pParams->pFctErrorPrint = [](void*, DUZ_LIB_HANDLE, const char*) {}; // full queues are what is measured
    pParams->un32NbPreAllocBufferPools = 1;
    pParams->aun32PreAllocBufferPools[0] = {un32Payload + 128, 4 * QueueLength(un32Payload)};
    Check(!DuzFailed(DUZOpenLib(pParams.get(), &mhLib)), "DUZOpenLib");

    _DUZ_FILTER_PARAMS criterion{};
    criterion.un32Version = 1;
    criterion.un32FilterMask = DUZ_FILTER_MSG_GROUP;
    criterion.MsgGroup = GROUP;
    Check(!DuzFailed(DUZCreateMsgFilter(mhLib, 1, &criterion, &mhFilter)), "DUZCreateMsgFilter");

    std::uint32_t un32Nb = 0;
    while (DuzFailed(DUZGetRemoteHostsList(mhLib, static_cast<std::uint32_t>(mOthers.size()), &un32Nb,
                                           mOthers.data())) ||
           un32Nb < mOthers.size())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

HostApplication::~HostApplication()
{
    DUZDestroyMsgFilter(mhLib, &mhFilter);
    DUZCloseLib(&mhLib);
}

DUZ_MSG_HANDLE HostApplication::NewMsg(DUZ_ADAPTER_HANDLE hTo, _DUZ_MSG_TYPE Type) const
{
    DUZ_MSG_HANDLE hMsg = nullptr;
    Check(!DuzFailed(DUZGetMsg(mhLib, mun32Payload, &hMsg)), "DUZGetMsg");
    hMsg->MsgId = GROUP << 16 | 1;
    hMsg->MsgType = Type;
    hMsg->hAdapter = hTo;
    hMsg->un32PayloadLength = mun32Payload;
    return hMsg;
}

void HostApplication::Send(DUZ_MSG_HANDLE hMsg) const
{
    Check(!DuzFailed(DUZSendMsg(mhLib, &hMsg, nullptr)), "DUZSendMsg");
}

DUZ_MSG_HANDLE HostApplication::Receive() const
{
    DUZ_MSG_HANDLE hMsg = nullptr;
    Check(!DuzFailed(DUZReceiveMsg(mhLib, mhFilter, DUZ_INFINITE, &hMsg)), "DUZReceiveMsg");
    return hMsg;
}

void HostApplication::Release(DUZ_MSG_HANDLE hMsg) const
{
    DUZReleaseMsg(mhLib, &hMsg);
}
