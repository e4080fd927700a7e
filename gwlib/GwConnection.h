// Handing a connection that is made over to the Rx thread, and asking for its end. Under the instance lock.
#pragma once

#include "GwContext.h"

// The path of an accepted connection takes the peer's messages; unless the mode is Separate, it sends too.
void DuzGwLibInstallConnection(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer, std::size_t in_Path,
                               DuzGwFd&& io_Socket, bool in_fAccepted);
