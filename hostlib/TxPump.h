// Moves messages from a peer's send FIFO to the gateway. Under the main lock.
#pragma once

#include "Peer.h"

void DUZHostPostReadyMessagesToGwLib(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer, bool in_fWriteNow);
void DuzCheckRspAwaitedTimeout(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer);
