// The frames and packets that the board's lines carry, from real protocols, so that an analyser can judge
// what a host makes of them.
//
// Each function replaces the contents of `out`, which keeps its memory. Numbered frames are of any length
// from 60 to 300 bytes and end with their 8-byte number.
#pragma once

#include "Stacks.h"

#include <string>
#include <vector>

namespace board {

using Frame = std::vector<std::uint8_t>;

// What tells one call from another.
struct Call {
    std::uint64_t number = 0;
    // The first message of every other call comes from the board.
    bool isOutgoing() const { return number % 2 == 0; }
    std::string caller() const;
    std::string called() const;
};

// SS7: ISUP in MTP3 in MTP2, between these two point codes.
constexpr std::uint32_t OWN_POINT_CODE = 2057;
constexpr std::uint32_t OTHER_POINT_CODE = 4106;
enum class Isup : std::uint8_t { IAM = 0x01, ACM = 0x06, ANM = 0x09, REL = 0x0C, RLC = 0x10 };
void makeIsup(Frame& out, Stack& link, bool sent, const Call& call, Isup type);
void makeFillIn(Frame& out, Stack& link, bool sent);
// The peer has more to do than it can take.
void makeBusy(Frame& out, Stack& link, bool sent);
void makeNumberedSs7(Frame& out, Stack& link, std::size_t size, std::uint64_t number);

// ISDN: Q.931 in LAPD.
enum class Q931 : std::uint8_t {
    ALERTING = 0x01,
    CALL_PROCEEDING = 0x02,
    SETUP = 0x05,
    CONNECT = 0x07,
    CONNECT_ACKNOWLEDGE = 0x0F,
    DISCONNECT = 0x45,
    RELEASE = 0x4D,
    RELEASE_COMPLETE = 0x5A,
};
void makeQ931(Frame& out, Stack& line, bool sent, const Call& call, Q931 type);
void makeReceiveReady(Frame& out, const Stack& line, bool sent, bool isCommand);
void makeNumberedIsdn(Frame& out, Stack& line, std::size_t size, std::uint64_t number);

// IP: the text of a SIP message, or an SCTP packet with the ISUP of the same call in M3UA.
enum class Sip { INVITE, TRYING, RINGING, ANSWER, ACK, BYE, DONE };
void makeSip(Frame& out, const Call& call, Sip message);
void makeSigtran(Frame& out, Stack& stack, bool sent, const Call& call, Isup type);
void makeNumberedUdp(Frame& out, std::size_t size, std::uint64_t number);

// Parts that several protocols share.
void append(Frame& out, std::initializer_list<unsigned> bytes);
void append(Frame& out, Bytes bytes);
// Two digits a byte, the first in the low half.
void appendDigits(Frame& out, const std::string& digits);
// An ISUP message from its circuit on.
void appendIsup(Frame& out, const Call& call, Isup type);
// Bytes up to this size, the last 8 of them the number.
void appendNumbered(Frame& out, std::size_t size, std::uint64_t number);

} // namespace board
