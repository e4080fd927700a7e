// Numbered messages that a peer has not confirmed yet, the oldest first.
//
// When a network path is lost or joins, the peer may miss any of them, so they are all sent once more from
// the oldest on. They stay in the ring meanwhile: the path may change again.
#pragma once

#include "hostlib/DuzMsgHeader.h"

#include <memory>

constexpr std::uint32_t DUZ_RETRANSMIT_RING_SIZE = 6000;
constexpr std::uint64_t DUZ_RETRANSMIT_RING_BYTES = 0x4000000;

class DuzRetransmitRing {
  public:
    bool Allocate();
    bool IsEmpty() const { return mun32Count == 0; }
    bool IsFull() const { return mun32Count == DUZ_RETRANSMIT_RING_SIZE; }
    // Then nothing new is sent until the peer has confirmed some.
    bool HoldsTooMuch() const { return mun64Bytes > DUZ_RETRANSMIT_RING_BYTES; }

    void Append(DUZ_MSG_HANDLE in_hMsg);
    DUZ_MSG_HANDLE Oldest() const { return mahMsg[mun32First]; }
    DUZ_MSG_HANDLE TakeOldest();

    void SendAllAgain() { mun32NbToSendAgain = mun32Count; }
    bool HasToSendAgain() const { return mun32NbToSendAgain > 0; }
    // It stays in the ring.
    DUZ_MSG_HANDLE NextToSendAgain();

  private:
    DUZ_MSG_HANDLE& At(std::uint32_t in_un32Index) const
    {
        const std::uint32_t un32Slot = mun32First + in_un32Index;
        return mahMsg[un32Slot < DUZ_RETRANSMIT_RING_SIZE ? un32Slot : un32Slot - DUZ_RETRANSMIT_RING_SIZE];
    }

    std::unique_ptr<DUZ_MSG_HANDLE[]> mahMsg;
    std::uint32_t mun32First = 0;
    std::uint32_t mun32Count = 0;
    std::uint64_t mun64Bytes = 0;
    std::uint32_t mun32NbToSendAgain = 0; // the newest ones
};

inline bool DuzRetransmitRing::Allocate()
{
    if (!mahMsg)
        mahMsg.reset(new (std::nothrow) DUZ_MSG_HANDLE[DUZ_RETRANSMIT_RING_SIZE]);
    return mahMsg != nullptr;
}

inline void DuzRetransmitRing::Append(DUZ_MSG_HANDLE in_hMsg)
{
    At(mun32Count++) = in_hMsg;
    mun64Bytes += in_hMsg->un32Length;
}

inline DUZ_MSG_HANDLE DuzRetransmitRing::TakeOldest()
{
    const DUZ_MSG_HANDLE hMsg = Oldest();
    mun64Bytes -= hMsg->un32Length;
    mun32First = mun32First + 1 == DUZ_RETRANSMIT_RING_SIZE ? 0 : mun32First + 1;
    if (--mun32Count < mun32NbToSendAgain)
        mun32NbToSendAgain = mun32Count;
    return hMsg;
}

inline DUZ_MSG_HANDLE DuzRetransmitRing::NextToSendAgain()
{
    return At(mun32Count - mun32NbToSendAgain--);
}
