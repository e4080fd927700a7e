// The messages for one peer, and how far each of its two paths has come with them.
//
// A message is queued once. Each path writes it or, when the other one carries the messages, passes it by;
// once both are past it, it is done: its slot is free and nothing of the library points at it any more.
#pragma once

#include "GwTxWindow.h"
#include "GwWire.h"
#include "gwlib/DuzGwLib.h"
#include "utillib/DuzLockOwner.h"

#include <array>
#include <cstdint>
#include <memory>

constexpr std::uint32_t DUZ_GW_TX_SLOTS = 256; // one stays free
constexpr std::uint8_t DUZ_GW_NO_GATEWAY = 255;

struct DuzGwTxQueue {
    std::array<_DUZ_GW_TX_ENTRY, DUZ_GW_TX_SLOTS> Slots;
    // Positions count messages since the peer exists; modulo the size they are slots.
    std::uint32_t un32Write = 0;
    std::uint32_t un32Done = 0;
    bool fWasFull = false; // the owner waits for room

    // The path that carries the messages; none: both do.
    std::uint8_t un8ActiveGateway = DUZ_GW_NO_GATEWAY;
    bool fAnyDone = false; // since the active gateway was reset

    // After every change of a path the owner sends again what may be lost. So what was queued before says
    // nothing any more about what is delivered.
    DuzGwTxWindow Window;
    std::uint32_t un32QueuedBefore = 0;
    bool fWindowHeld = false; // the owner is being told of a change
    DuzLockOwner Teller;      // the thread that tells it, in which the owner may send again

    std::uint32_t Used() const { return un32Write - un32Done; }
    _DUZ_GW_TX_ENTRY& Slot(std::uint32_t in_un32Position) { return Slots[in_un32Position % DUZ_GW_TX_SLOTS]; }
};

struct DuzGwTxBuffer; // what one write is made of
struct DuzGwTxBufferDelete {
    void operator()(DuzGwTxBuffer* in_pBuffer) const;
};

// A path's place in the queue and in its stream.
struct DuzGwTxStream {
    std::uint32_t un32Position = 0;
    std::uint32_t un32Offset = 0;    // written of the message at the position
    std::uint32_t un32Announced = 0; // messages that the last batch header still promises

    bool fPollPending = false;
    bool fReplyPending = false;
    // A header, poll or reply of which the socket took only a part.
    std::array<std::uint8_t, sizeof(DuzGwAdapterPoll)> aun8Unit;
    std::uint32_t un32UnitSize = 0;
    std::uint32_t un32UnitWritten = 0;

    bool fWriting = false; // a thread writes from the queue, without the lock; nobody else touches this then
    bool fWritable = true; // false: the socket is full, and the Rx thread will hear when it isn't
    // Messages that follow each other closely are held back for a moment and leave together.
    std::uint64_t un64LastSendNs = 0;
    std::uint64_t un64LastHeldNs = 0;
    std::uint64_t un64HeldSinceNs = 0; // 0: nothing is held
    std::uint32_t un32HeldBytes = 0;
    std::unique_ptr<DuzGwTxBuffer, DuzGwTxBufferDelete> pBuffer;

    // In the middle of a message or batch: the stream has to get the rest, whoever carries the messages now.
    bool HoldsMessages() const { return un32Offset != 0 || un32Announced != 0; }
};
