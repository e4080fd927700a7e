// The search for peers, by datagrams. What the discover thread does, apart from waiting: see
// GwDiscoverThread. Everything runs under the instance lock.
#pragma once

#include "GwContext.h"

#include <cstdint>
#include <span>

// --- Networks --------------------------------------------------------------------------------------------
// Without local addresses an instance uses every network, or those that it was told.
bool DuzGwLibHasLocalAddress(const DuzGwLibContext* in_pContext);
bool DuzGwLibIsAllowedNetwork(const DuzGwLibContext* in_pContext, std::uint32_t in_un32Address);

// --- Sending ----------------------------------------------------------------------------------------------
// On the socket of a path, so that the answers come back to it. A datagram that isn't sent is lost like any
// other; the next pass sends it again.
bool DuzGwLibSendDatagram(DuzGwLibContext* in_pContext, std::size_t in_Path, std::uint32_t in_un32Address,
                          std::uint16_t in_un16Port, const void* in_pBytes, std::size_t in_Size);
void DuzGwLibSendWhoIsThere(DuzGwLibContext* in_pContext, std::size_t in_Path, std::uint32_t in_un32Address,
                            std::uint16_t in_un16Port);

// --- Receiving --------------------------------------------------------------------------------------------
struct DuzGwDatagram {
    std::span<std::uint8_t> Bytes; // followed by zeros up to DUZ_GW_MAX_DATAGRAM
    std::uint32_t un32SourceAddress;
    std::uint16_t un16SourcePort;
    bool fPrivate; // came to a poll socket: an answer, or meant for this instance alone
};
void DuzGwLibHandleDatagram(DuzGwLibContext* in_pContext, const DuzGwDatagram& in_Datagram);

// --- What time brings -------------------------------------------------------------------------------------
class DuzGwDiscoverWork {
  public:
    DuzGwDiscoverWork(DuzGwLibContext* in_pContext, std::uint64_t in_un64NowMs);
    // Does what is due at this time. Returns for how long nothing else will be. Gives the lock back while it
    // calls the owner.
    std::uint64_t Run(std::uint64_t in_un64NowMs);

  private:
    void DestroyStalePeers(std::uint64_t in_un64NowMs);
    void DiscoverIfDue(std::uint64_t in_un64NowMs);

    DuzGwLibContext* const mpContext;
    std::uint64_t mun64LastCheckMs;
    std::uint64_t mun64LastSearchMs;
    std::uint64_t mun64LastDiscoverMs;
    std::uint32_t mun32Availability = 0; // what the owner said last
};

// Closes the paths of a peer that has fallen silent, and polls it when it is too old to be polled over its
// connections. Returns after how many ms the next path can be found silent or needs another poll.
std::uint64_t DuzGwLibSupervisePeer(DuzGwLibContext* in_pContext, DuzGwPeer* in_pPeer,
                                    std::uint64_t in_un64NowMs);
// Asks for a peer where it was last, on the paths that it has lost.
void DuzGwLibSearchPeer(DuzGwLibContext* in_pContext, DuzGwPeer* in_pPeer, std::uint64_t in_un64NowMs);
