// Cuts what a connection brings into batches of messages and hands them to the owner. Used by the Rx thread
// alone, without the instance lock.
#pragma once

#include "GwPeer.h"
#include "GwWire.h"

#include <array>
#include <cstdint>
#include <span>
#include <string>

class DuzGwRxStream {
  public:
    DuzGwRxStream(DuzGwLibContext* in_pContext, const DuzGwPeer& in_Peer, std::size_t in_Path);
    DuzGwRxStream(const DuzGwRxStream&) = delete;
    DuzGwRxStream& operator=(const DuzGwRxStream&) = delete;

    // Room in the message that is being received, when so much of it is missing that reading into it is worth
    // a call of its own; else empty.
    std::span<std::uint8_t> DirectRoom();
    void DirectReceived(std::size_t in_Bytes);
    // How much to read into a buffer at most: after large messages only the next header, since what follows
    // it can be read to where it belongs.
    std::size_t ReadAhead(std::size_t in_BufferSize) const;

    // Returns how many bytes it took: all, unless the owner paused the peer or the connection must close.
    std::size_t Process(std::span<const std::uint8_t> in_Bytes);

    // The connection ends: what comes from now on is handed over although the peer is paused.
    void BeginEnd() { mfEnding = true; }
    // Of a batch that is not whole, hands over the messages that are.
    void End();
    bool MayPass() const
    {
        return mun32FailureCause == DUZ_GW_CAUSE_UNKNOWN && mfClosedByOwner == 0 &&
               (mfEnding || !mPeer.fPaused.load(std::memory_order_relaxed));
    }

    const char* Name() const { return mstrName.c_str(); }
    // DUZ_GW_CAUSE_UNKNOWN while the stream is sound.
    std::uint32_t FailureCause() const { return mun32FailureCause; }
    bool IsClosedByOwner() const { return mfClosedByOwner != 0; }

    bool fPollCame = false;
    bool fPollReplyCame = false;

  private:
    void ParseHeader();
    bool AllocateImage();
    void ImageComplete();
    void PassToOwner();
    std::uint32_t ImageRest() const { return maun32Sizes[mun32Image] - mun32Received; }

    DuzGwLibContext* const mpContext;
    const DuzGwPeer& mPeer;
    const std::string mstrName;
    const int mnPath;
    bool mfEnding = false;

    std::uint32_t mun32FailureCause = DUZ_GW_CAUSE_UNKNOWN;
    DUZ_GW_CLOSE_FLAG mfClosedByOwner = 0;
    bool mfLargeImages = false;

    // Either a header is being received, or the images of a batch whose count is not 0.
    DuzGwMultiHeader mHeader;
    std::uint32_t mun32HeaderReceived = 0;
    std::uint32_t mun32Count = 0;
    std::uint32_t mun32Image = 0;
    std::uint32_t mun32Received = 0; // of the image
    std::array<std::uint32_t, DUZ_GW_MAX_BATCH> maun32Sizes{};
    std::array<void*, DUZ_GW_MAX_BATCH> mapMsg{};
};
