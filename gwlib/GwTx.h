// Writing to connections. Under the instance lock; it is given back during the system call only.
#pragma once

#include "GwContext.h"

// Something to write that the socket may take now.
bool DuzGwLibCheckTxWriteNeeded(const DuzGwPeer& in_Peer, std::size_t in_Path);
// One write of as much as the socket takes. Nothing happens while another thread writes on the path.
void DuzGwLibTxWriteNow(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer, std::size_t in_Path);

// Lets the paths that don't carry messages pass them by, and frees the slots that both paths have left.
void DuzGwLibTxQueueConsume(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer);
// The path is closed: forgets what was half written on it. Not while a thread writes.
void DuzGwLibTxClosed(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer, std::size_t in_Path);
void DuzGwLibResetActiveGateway(DuzGwPeer& io_Peer);
std::uint64_t DuzGwLibClockNs();
