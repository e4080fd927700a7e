// What an instance makes of the datagrams that it listens to.
#include "GwDiscover.h"

#include <cstring>
#include <memory>
#include <string>
#include <string_view>

namespace {

// Texts in datagrams may fill their fields.
template <std::size_t N> std::string_view TextOf(const char (&in_szField)[N])
{
    return {in_szField, strnlen(in_szField, N)};
}

template <std::size_t N> void Terminate(char (&out_szField)[N])
{
    out_szField[N - 1] = '\0';
}

class Handler {
  public:
    Handler(DuzGwLibContext* in_pContext, const DuzGwDatagram& in_Datagram, bool in_fGw0)
        : mpContext(in_pContext), mDatagram(in_Datagram), mun32Source(in_Datagram.un32SourceAddress),
          mfGw0(in_fGw0)
    {
    }
    void Handle();

  private:
    template <typename Record> bool Is(std::uint32_t in_un32Id, std::size_t in_LeastSize = sizeof(Record))
    {
        return mDatagram.Bytes.size() >= in_LeastSize && LoadBe32(mDatagram.Bytes.data()) == in_un32Id;
    }
    template <typename Record> Record& As() { return *reinterpret_cast<Record*>(mDatagram.Bytes.data()); }

    void Answer() { DuzGwLibAdvertise(mpContext, false, mun32Source, mDatagram.un16SourcePort, mfGw0); }
    void HandleWhoIsThere();
    void HandleAreYou(const _DUZ_GW_ARE_YOU& in_AreYou);
    void HandleHostRecord(_DUZ_GW_HOST_RECORD& io_Record);
    void HandleAdapterRecord(_DUZ_GW_ADAPTER_RECORD& io_Record);
    void TakeOver(const std::shared_ptr<DuzGwPeer>& in_pPeer, const void* in_pRecord);

    DuzGwLibContext* const mpContext;
    const DuzGwDatagram& mDatagram;
    const std::uint32_t mun32Source;
    const bool mfGw0;
};

void Handler::Handle()
{
    const _DUZ_GW_LIB_PARAMS& Params = mpContext->Params;
    if (Is<_DUZ_GW_WHO_IS_THERE>(Params.un32GwDiscoveryId)) {
        HandleWhoIsThere();
    } else if (Is<_DUZ_GW_ARE_YOU>(Params.un32GwDiscoverySpecificId)) {
        HandleAreYou(As<_DUZ_GW_ARE_YOU>());
    } else if (Is<_DUZ_GW_POLL>(Params.un32GwPollId)) {
        DuzGwLibTrace(mpContext, 2, "DuzGwLibDiscoverThread Received 'poll' from 0x%08X. Replying...",
                      mun32Source);
        Answer();
    } else if (!Params.fDetectAdapters && Is<_DUZ_GW_HOST_RECORD>(Params.un32GwReplyId)) {
        HandleHostRecord(As<_DUZ_GW_HOST_RECORD>());
    } else if (Params.fDetectAdapters &&
               Is<_DUZ_GW_ADAPTER_RECORD>(Params.un32GwReplyId, DUZ_GW_ADAPTER_RECORD_MIN)) {
        HandleAdapterRecord(As<_DUZ_GW_ADAPTER_RECORD>());
    } else {
        DuzGwLibTrace(mpContext, 2, "DuzGwLibDiscoverThread Received unknown packet from 0x%08X. Ignoring.",
                      mun32Source);
    }
}

void Handler::HandleWhoIsThere()
{
    if (mDatagram.fPrivate) {
        DuzGwLibTrace(mpContext, 3,
                      "DuzGwLibDiscoverThread Received 'who is there' from 0x%08X on private socket. "
                      "Ignoring...",
                      mun32Source);
        return;
    }
    DuzGwLibTrace(mpContext, 2, "DuzGwLibDiscoverThread Received 'who is there' from 0x%08X. Replying...",
                  mun32Source);
    Answer();
}

void Handler::HandleAreYou(const _DUZ_GW_ARE_YOU& in_AreYou)
{
    const std::string strHost(TextOf(in_AreYou.szHostName));
    const std::string strApplication(TextOf(in_AreYou.szApplicationName));
    const _DUZ_GW_LIB_PARAMS& Params = mpContext->Params;
    const bool fUs = Params.fDetectAdapters
                         ? strHost == TextOf(Params.AdapterGwParams.szSerialNumber) ||
                               strHost == TextOf(Params.AdapterGwParams.szName)
                         : strHost == TextOf(Params.HostGwParms.szHostName) &&
                               strApplication == TextOf(Params.HostGwParms.szApplicationName);
    if (!fUs) {
        DuzGwLibTrace(
            mpContext, 2,
            "DuzGwLibDiscoverThread Received 'are you %s.%s' from 0x%08X. Ignoring, this is not us.",
            strHost.c_str(), strApplication.c_str(), mun32Source);
        return;
    }
    DuzGwLibTrace(mpContext, 2, "DuzGwLibDiscoverThread Received 'are you %s.%s' from 0x%08X. Replying...",
                  strHost.c_str(), strApplication.c_str(), mun32Source);
    Answer();
    if (in_AreYou.fForced != 0)
        DuzGwLibForceDiscoverInternal(mpContext, false, true);
}

void Handler::HandleHostRecord(_DUZ_GW_HOST_RECORD& io_Record)
{
    // Somebody else's answer, or an announcement that also comes to the socket it was meant for.
    const std::uint8_t un8Misplaced =
        mDatagram.fPrivate ? DUZ_GW_HOST_RECORD_ANNOUNCE : DUZ_GW_HOST_RECORD_REPLY;
    if (io_Record.un8Kind == un8Misplaced) {
        DuzGwLibTrace(mpContext, 3,
                      "DuzGwLibDiscoverThread Received broadcasted 'advertize' from 0x%08X on private "
                      "socket. Ignoring...",
                      mun32Source);
        return;
    }
    _DUZ_GW_HOST_PARAMS& Host = io_Record.Params;
    if (Host.HostId() == mpContext->Params.HostGwParms.HostId()) {
        DuzGwLibTrace(mpContext, 2,
                      "DuzGwLibDiscoverThread Received 'remote host info' from ourself, ignoring...");
        return;
    }
    Terminate(Host.szHostName);
    Terminate(Host.szApplicationName);
    Terminate(Host.szIpAddress0);
    Terminate(Host.szIpAddress1);
    DuzGwLibTrace(mpContext, 2, "DuzGwLibDiscoverThread Received 'remote host info' from 0x%08X (%s.%s)",
                  mun32Source, Host.szHostName, Host.szApplicationName);
    TakeOver(DuzGwLibFindHostPeerById(mpContext, Host.HostId()), &io_Record);
}

void Handler::HandleAdapterRecord(_DUZ_GW_ADAPTER_RECORD& io_Record)
{
    _DUZ_GW_ADAPTER_PARAMS& Adapter = io_Record.Params;
    Terminate(Adapter.szName);
    Terminate(Adapter.szSerialNumber);
    Terminate(Adapter.szIpAddress0);
    Terminate(Adapter.szIpAddress1);
    Terminate(Adapter.szAlternateName);
    if (Adapter.szName[0] == '\0')
        std::memcpy(Adapter.szName, Adapter.szIpAddress0, sizeof(Adapter.szIpAddress0));
    const std::string_view OwnSerialNumber = TextOf(mpContext->OwnAdapterRecord.Params.szSerialNumber);
    if (!OwnSerialNumber.empty() && OwnSerialNumber == Adapter.szSerialNumber) {
        DuzGwLibTrace(mpContext, 2,
                      "DuzGwLibDiscoverThread Received 'remote adapter info' from ourself, ignoring...");
        return;
    }
    DuzGwLibTrace(mpContext, 2, "DuzGwLibDiscoverThread Received 'remote adapter info' from 0x%08X (%s)",
                  mun32Source, Adapter.szName);
    TakeOver(DuzGwLibFindAdapterPeerBySerialNumber(mpContext, Adapter.szSerialNumber), &io_Record);
}

void Handler::TakeOver(const std::shared_ptr<DuzGwPeer>& in_pPeer, const void* in_pRecord)
{
    std::uint32_t un32Source = mun32Source;
    if (in_pPeer) {
        DuzGwLibUpdatePeer(mpContext, in_pRecord, &un32Source, mDatagram.un16SourcePort, in_pPeer.get());
    } else {
        std::shared_ptr<DuzGwPeer> pCreated;
        DuzGwLibCreatePeer(mpContext, in_pRecord, un32Source, mDatagram.un16SourcePort, &pCreated);
    }
}

} // namespace

void DuzGwLibHandleDatagram(DuzGwLibContext* in_pContext, const DuzGwDatagram& in_Datagram)
{
    bool fGw0 = false;
    if (DuzGwLibAcceptSource(in_pContext, in_Datagram.un32SourceAddress, &fGw0))
        Handler(in_pContext, in_Datagram, fGw0).Handle();
}
