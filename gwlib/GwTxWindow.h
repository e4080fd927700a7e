// Tells which messages can't be lost in a socket any more.
//
// What a path swallowed when it went down is at most what both ends' socket buffers hold. So a message counts
// as delivered once more bytes than that were written after it.
#pragma once

#include <array>
#include <cstdint>

constexpr std::uint32_t DUZ_GW_TX_WINDOW_RECORDS = 3000;
constexpr int DUZ_GW_SEND_BUFFER = 0x20000; // of a connection's socket; the system doubles it

class DuzGwTxWindow {
  public:
    // in_un32Sequence: 0 for a message without a number, which only takes room.
    void Append(std::uint32_t in_un32Sequence, std::uint32_t in_un32Size, std::uint32_t in_un32Limit);
    void Clear();
    // The newest number that left the window, 0 for none.
    std::uint32_t Delivered() const { return mun32Delivered; }

  private:
    struct Record {
        std::uint32_t un32Sequence;
        std::uint32_t un32Size;
    };
    std::array<Record, DUZ_GW_TX_WINDOW_RECORDS> mRecords;
    std::uint32_t mun32Start = 0;
    std::uint32_t mun32Count = 0;
    std::uint64_t mun64Bytes = 0;
    std::uint32_t mun32Delivered = 0;
};
