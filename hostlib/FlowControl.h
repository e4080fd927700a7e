// How many requests an adapter may have before it must answer some. Under the main lock.
#pragma once

#include "Peer.h"

constexpr std::uint32_t DUZ_FLOW_CONTROL_BYTES = 0x40000;
constexpr std::uint32_t DUZ_FLOW_CONTROL_REQUESTS = 768;

DUZ_RESULT DuzFlowControlInit(_DUZ_PEER_CONTEXT& io_Peer);
// Forgets every request.
void DuzFlowControlRestart(_DUZ_PEER_CONTEXT& io_Peer);

void DuzHostAdapterSetFlowControlLimit(_DUZ_PEER_CONTEXT& io_Peer, std::uint32_t in_un32Bytes,
                                       std::uint32_t in_un32Requests);
// After a change of the level or of what else the limits depend on.
void DuzFlowControlLimitsUpdate(_DUZ_PEER_CONTEXT& io_Peer);
// Decides whether new messages have to wait.
void DUZHostCheckAdapterFlowControl(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);

void DuzPushRspAwaited(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, const _DUZ_MSG_HEADER& in_Msg);
// A response came. Whoever calls this pumps the peer afterwards.
void DuzPopRspAwaitedFromPool(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer,
                              std::uint32_t in_un32SerialNumber);
// Gives up requests that were never answered. The peer may be gone afterwards.
void DuzCheckRspAwaitedTimeout(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer);
