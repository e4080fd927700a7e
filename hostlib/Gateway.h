// The host library's side of the networks: the two gateway instances (one finds adapters, one other host
// applications), this host's own addresses and its identifier. Under the main lock unless said otherwise.
#pragma once

#include "gwlib/DuzGwLib.h"
#include "hostlib/DuzLibParams.h"

#include <memory>
#include <span>
#include <vector>

struct _DUZ_PEER_CONTEXT;

enum class DuzGatewayKind { Adapters, Hosts };

struct DuzExtraGateways {
    std::unique_ptr<_DUZ_EXTRA_GW_ADDR[]> aEntries;
    std::uint32_t un32Count = 0;

    std::span<const _DUZ_EXTRA_GW_ADDR> Entries() const { return {aEntries.get(), un32Count}; }
};

struct DuzNetwork {
    std::uint64_t un64HostId = 0; // address, process id
    char szLocalGw0[64] = "";     // empty: not known yet
    char szLocalGw1[64] = "";
    bool fLocalGw0Resolved = false;
    bool fLocalGw1Resolved = false;
    bool fGuessLocal = false; // nobody configured them: they follow from the peers' addresses
    std::uint16_t un16Port = 0;
    DUZ_GW_LIB_HANDLE hAdapters = nullptr;
    DUZ_GW_LIB_HANDLE hHosts = nullptr;
    DuzExtraGateways ExtraGateways;      // the library's parameters point to them
    DuzExtraGateways EnvironmentDefault; // what the environment names, for applications that name none
};

_DUZ_GW_REDUNDANCY DuzGwRedundancyOf(const _DUZ_NETWORK_REDUNDANCY_PARAMETERS& in_Params);

// Makes a copy of the entries the library's own, with their ports completed, unless it has the same ones
// already. The given ones may be the library's present ones.
DUZ_RESULT DuzExtraGatewaysReplace(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Count,
                                   const _DUZ_EXTRA_GW_ADDR* in_paEntries, bool* out_pfChanged = nullptr);
// The address of the first interface that isn't the loopback, its first byte uppermost; 0 if there is none.
std::uint32_t DuzFirstLocalAddress();
std::uint64_t DuzMakeHostId(DUZ_LIB_HANDLE in_hLib);
// For the first peer that is heard of, when nobody configured an address: the one on the peer's subnet.
void DuzHostGuessLocalIPs(DUZ_LIB_HANDLE in_hLib, const char* in_pszPeerAddress0,
                          const char* in_pszPeerAddress1);

// Before the instances are made: chooses local addresses, completes port and extra gateways.
DUZ_RESULT DuzIpAddressesPrepare(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_PARAMS* io_pParams);
// Looks again for a local address that no interface had; the trace thread calls it now and then.
DUZ_RESULT DuzIpAddressesUpdate(DUZ_LIB_HANDLE in_hLib);

// The instance that knows the peer; null when there is none.
DUZ_GW_LIB_HANDLE DuzGatewayOf(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT& in_Peer);
DUZ_GW_LIB_HANDLE DuzGatewayOf(DUZ_LIB_HANDLE in_hLib, bool in_fAdapters);

// Makes the instances that the parameters ask for and that don't exist yet.
DUZ_RESULT DuzGatewayLibInit(DUZ_LIB_HANDLE in_hLib);
// Without the main lock: stops the instances' threads, which may be waiting for it.
void DuzGatewayLibUninit(DUZ_LIB_HANDLE in_hLib);
DUZ_RESULT DuzGatewayEnable(DUZ_LIB_HANDLE in_hLib, DuzGatewayKind in_Kind, bool in_fEnable);
// Passes the library's current parameters on to an instance that exists.
DUZ_RESULT DuzGatewaySetParam(DUZ_LIB_HANDLE in_hLib, DuzGatewayKind in_Kind);
// What the peer's instance uses for this peer; without the flow-control mode.
DUZ_RESULT DuzGatewayGetPeerRedundancy(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT* in_pPeer,
                                       _DUZ_NETWORK_REDUNDANCY_PARAMETERS* out_pParams);
DUZ_RESULT DuzGatewaySetPeerRedundancy(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT* in_pPeer,
                                       const _DUZ_NETWORK_REDUNDANCY_PARAMETERS* in_pParams);
// An immediate search for peers; without the main lock.
void DuzGatewayDiscoverNow(DUZ_LIB_HANDLE in_hLib);
void DuzGatewayPoll(DUZ_LIB_HANDLE in_hLib);
