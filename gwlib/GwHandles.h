// Handles name peers towards the owner and travel in messages, so two kinds of peers must never share one.
#pragma once

#include "gwlib/DuzGwLib.h"

// Whether a peer chose, with its name, a handle that isn't for peers to choose: it would get the messages of
// others. See DuzGwLibBuildPeerHandle.
bool DuzGwLibIsHandleStolen(const char* in_pszName, DUZ_GW_PEER_HANDLE in_hPeer);
