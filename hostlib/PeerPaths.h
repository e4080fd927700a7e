// What the gateway reports of the network paths to peers: here peers come into the table and leave it. Under
// the main lock, which nothing here gives up.
#pragma once

#include "Peer.h"

#include "gwlib/DuzGwRecords.h"

// The gateway's callback; in_pLib is the library's handle. Takes the main lock itself.
void DuzHostGwLibUpDownHandler(void* in_pLib, DUZ_ADAPTER_HANDLE in_hPeer, const void* in_pRecord,
                               bool in_fGw0Up, bool in_fGw1Up, std::uint32_t in_un32Cause);

// One of the records is null.
DUZ_RESULT DuzHostAdapterPathAdd(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                 const _DUZ_GW_ADAPTER_RECORD* in_pAdapter,
                                 const _DUZ_GW_HOST_RECORD* in_pHost, bool in_fGw0);
void DuzHostAdapterDown(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer, bool in_fGw0,
                        std::uint32_t in_un32Cause);
