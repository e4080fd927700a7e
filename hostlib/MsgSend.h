// The way of a message out: to this host's own filters, to every other host application, or into a peer's
// send FIFO.
//
// First a message is claimed, then checked and trimmed, then routed. Only the last step needs the main lock.
// Every call consumes its message, also when it fails.
#pragma once

#include "hostlib/DuzLibParams.h"
#include "utillib/DuzPlatform.h"

struct _DUZ_PEER_CONTEXT;
struct DuzFilterContext;

constexpr std::uint32_t DUZ_MAX_MSG_SIZE = 0xA00000;        // within this host
constexpr std::uint32_t DUZ_MAX_REMOTE_MSG_SIZE = 0x3FFFFF; // a host application closes the connection above
constexpr std::uint32_t DUZ_MAX_ADAPTER_MSG_SIZE = 64000;

// --- under the main lock ---
DUZ_RESULT DuzMsgSend(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, bool in_fKick);
DUZ_RESULT DuzMsgSendTo(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer, DUZ_MSG_HANDLE in_hMsg,
                        bool in_fKick);
DUZ_RESULT DuzMsgSendMultiple(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsg, DUZ_MSG_HANDLE* io_ahMsg,
                              bool in_fKick);
// For senders that wait: the peer's send FIFO has become shorter.
void DuzSendFifoHasRoom(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT& in_Peer);
// Puts a message into the peer's send FIFO, which has room.
void DuzSendFifoAppend(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE in_hMsg);
// Calls the application's error handler, without the lock, and returns the action that it chose.
std::uint32_t DuzCallErrorHandler(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                  const _DUZ_LIB_ERROR_INFO& in_Info, std::uint32_t in_un32PresetAction);
// Whether the calling thread is inside that handler of this library.
bool DuzIsErrorHandler(DUZ_LIB_HANDLE in_hLib);
// Tells the application when the state of the watermark has changed. May give the lock up.
void DuzReportTxHighWatermark(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
// Pushes waiting messages to the network: of every peer, or of those that have some.
void DuzKickMsgSendToGwLib(DUZ_LIB_HANDLE in_hLib, bool in_fAll);
DUZ_RESULT DuzMsgSentWait(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32TimeoutMs);
void DuzMsgSentWaitWake(DUZ_LIB_HANDLE in_hLib);
// Sends what threads have put off until the next receive call on this filter.
void DuzFilterSendPending(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);
// For the close, once the closing flag is set: whoever waits for room in a send FIFO or for the network to
// drain gives up, and has left when this returns. Gives the main lock up meanwhile.
void DuzMsgSendUninit(DUZ_LIB_HANDLE in_hLib);

// --- with or without the main lock ---
// Checks a claimed message and cuts it to the payload in use. A message that is refused is freed.
DUZ_RESULT DuzMsgPrepare(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg);
// Delivers a prepared message; under the main lock.
DUZ_RESULT DuzMsgRoute(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, bool in_fKick);
// Delivers a prepared message without the main lock where that is possible: from this host to one filter of
// its own. False: it is still to be routed.
bool DuzMsgRouteQuickly(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg);
// The payload's first words as level-1 traces, and the end of the line.
void DuzMsgTracePayload(DUZ_LIB_HANDLE in_hLib, const _DUZ_MSG_HEADER& in_Msg);

// Guarded by the main lock.
struct DuzSendState {
    DUZ_EVENT hWaitSentMsgEvent = nullptr; // exists while somebody waits
    std::uint32_t un32WaitSentMsgEventUseCount = 0;
    std::uint32_t un32NbBlockedSenders = 0; // they wait for room in a send FIFO
    DUZ_EVENT hRoomEvent = nullptr;         // exists from the first one on; set when a FIFO is half empty
};
