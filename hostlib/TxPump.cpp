// Without a gateway nothing leaves a peer's send FIFO, and no response is awaited from a peer.
#include "TxPump.h"

void DUZHostPostReadyMessagesToGwLib(DUZ_LIB_HANDLE, _DUZ_PEER_CONTEXT*, bool) {}

void DuzCheckRspAwaitedTimeout(DUZ_LIB_HANDLE, _DUZ_PEER_CONTEXT*) {}
