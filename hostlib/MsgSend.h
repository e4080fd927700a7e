// The way of a message out: to this host's own filters, to every other host application, or into a peer's
// send FIFO. All under the main lock; every call consumes its message, also when it fails.
#pragma once

#include "hostlib/DuzMsgHeader.h"
#include "utillib/DuzResult.h"

struct _DUZ_PEER_CONTEXT;
struct DuzFilterContext;

constexpr std::uint32_t DUZ_MAX_MSG_SIZE = 0xA00000;        // within this host
constexpr std::uint32_t DUZ_MAX_REMOTE_MSG_SIZE = 0x3FFFFF; // a host application closes the connection above
constexpr std::uint32_t DUZ_MAX_ADAPTER_MSG_SIZE = 64000;

DUZ_RESULT DuzMsgSend(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, bool in_fKick);
DUZ_RESULT DuzMsgSendTo(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer, DUZ_MSG_HANDLE in_hMsg,
                        bool in_fKick);
DUZ_RESULT DuzMsgSendMultiple(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsg, DUZ_MSG_HANDLE* io_ahMsg,
                              bool in_fKick);
// Pushes waiting messages to the network: of every peer, or of those that have some.
void DuzKickMsgSendToGwLib(DUZ_LIB_HANDLE in_hLib, bool in_fAll);
DUZ_RESULT DuzMsgSentWait(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32TimeoutMs);
void DuzMsgSentWaitWake(DUZ_LIB_HANDLE in_hLib);
// Sends what a thread has put off until its next receive call on this filter.
void DuzFilterSendPending(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);

struct DuzSendState {
    DuzEvent* hWaitSentMsgEvent = nullptr;
    std::uint32_t un32WaitSentMsgEventUseCount = 0;
};
