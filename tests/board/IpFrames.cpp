#include "Frames.h"
#include "Traces.h"

namespace board {
namespace {

constexpr const char* NEWLINE = "\r\n";

std::string sessionDescription(const std::string& address, std::uint64_t number)
{
    const std::string id = std::to_string(1000 + number);
    return "v=0\r\no=- " + id + " 1 IN IP4 " + address + "\r\ns=-\r\nc=IN IP4 " + address +
           "\r\nt=0 0\r\nm=audio " + std::to_string(16384 + 2 * (number % 8192)) +
           " RTP/AVP 8 101\r\na=rtpmap:8 PCMA/8000\r\na=rtpmap:101 telephone-event/8000\r\na=fmtp:101 0-15"
           "\r\na=ptime:20\r\na=sendrecv\r\n";
}

// The checksum of SCTP, bit by bit: these packets are few.
std::uint32_t crc32c(Bytes bytes)
{
    std::uint32_t crc = 0xFFFFFFFF;
    for (const std::uint8_t byte : bytes) {
        crc ^= byte;
        for (int i = 0; i < 8; ++i) {
            crc = crc >> 1 ^ ((crc & 1) != 0 ? 0x82F63B78 : 0);
        }
    }
    return ~crc;
}

void append32(Frame& out, std::uint32_t value)
{
    append(out, {value >> 24, value >> 16 & 0xFF, value >> 8 & 0xFF, value & 0xFF});
}

void pad(Frame& out)
{
    out.resize((out.size() + 3) / 4 * 4);
}

} // namespace

void makeSip(Frame& out, const Call& call, Sip message)
{
    const std::string callerAddress = call.isOutgoing() ? LOCAL_ADDRESS : REMOTE_ADDRESS;
    const std::string calledAddress = call.isOutgoing() ? REMOTE_ADDRESS : LOCAL_ADDRESS;
    const std::string number = std::to_string(call.number);
    const std::string target = "sip:" + call.called() + "@" + calledAddress;
    const bool isRequest = message == Sip::INVITE || message == Sip::ACK || message == Sip::BYE;
    const bool isBye = message == Sip::BYE || message == Sip::DONE;
    const char* method = isBye ? "BYE" : message == Sip::ACK ? "ACK" : "INVITE";

    std::string text;
    if (isRequest) {
        text = std::string(method) + " " + target + " SIP/2.0" + NEWLINE;
    } else {
        const char* status = message == Sip::TRYING    ? "100 Trying"
                             : message == Sip::RINGING ? "180 Ringing"
                                                       : "200 OK";
        text = std::string("SIP/2.0 ") + status + NEWLINE;
    }
    // The ACK to an answer is a transaction of its own.
    const char* branch = isBye ? "b" : message == Sip::ACK ? "a" : "i";
    text += "Via: SIP/2.0/UDP " + callerAddress + ":5060;branch=z9hG4bK" + branch + number + NEWLINE;
    if (isRequest) {
        text += std::string("Max-Forwards: 70") + NEWLINE;
    }
    text += "From: <sip:" + call.caller() + "@" + callerAddress + ">;tag=c" + number + NEWLINE;
    const bool knowsPeer = message != Sip::INVITE && message != Sip::TRYING;
    text += "To: <" + target + ">" + (knowsPeer ? ";tag=d" + number : "") + NEWLINE;
    text += "Call-ID: " + number + "@" + callerAddress + NEWLINE;
    text += std::string("CSeq: ") + (isBye ? "2 " : "1 ") + method + NEWLINE;

    std::string body;
    if (message == Sip::INVITE || message == Sip::ANSWER) {
        const bool fromCaller = message == Sip::INVITE;
        text += "Contact: <sip:" + (fromCaller ? call.caller() : call.called()) + "@" +
                (fromCaller ? callerAddress : calledAddress) + ":5060>" + NEWLINE;
        text += std::string("Content-Type: application/sdp") + NEWLINE;
        body = sessionDescription(fromCaller ? callerAddress : calledAddress, call.number);
    }
    text += "Content-Length: " + std::to_string(body.size()) + NEWLINE + NEWLINE + body;
    out.assign(text.begin(), text.end());
}

void makeSigtran(Frame& out, Stack& stack, bool sent, const Call& call, Isup type)
{
    Frame isup;
    appendIsup(isup, call, type);
    const auto dataLength = static_cast<std::uint32_t>(16 + isup.size());
    const std::uint32_t messageLength = 8 + (dataLength + 3) / 4 * 4;
    const std::uint32_t number = ++stack.numbers[sent ? 1 : 0];

    out.clear();
    append(out, {2905 >> 8, 2905 & 0xFF, 2905 >> 8, 2905 & 0xFF});
    append32(out, sent ? 0x5EED0001 : 0x5EED0002); // verification tag
    append32(out, 0);                              // checksum, below
    append(out, {0, 3});                           // a data chunk, whole
    append(out, {(16 + messageLength) >> 8, (16 + messageLength) & 0xFF});
    append32(out, number);
    append(out, {0, 1, (number - 1) >> 8 & 0xFF, (number - 1) & 0xFF}); // stream 1
    append32(out, 3);                                                   // M3UA
    append(out, {1, 0, 1, 1});                                          // its data message
    append32(out, messageLength);
    append(out, {0x02, 0x10, dataLength >> 8, dataLength & 0xFF});
    append32(out, sent ? OWN_POINT_CODE : OTHER_POINT_CODE);
    append32(out, sent ? OTHER_POINT_CODE : OWN_POINT_CODE);
    append(out, {5, 2, 0, static_cast<unsigned>(call.number % 16)}); // ISUP, national
    append(out, isup);
    pad(out);
    const std::uint32_t sum = crc32c(out);
    for (std::size_t i = 0; i < 4; ++i) { // the one little-endian field
        out[8 + i] = static_cast<std::uint8_t>(sum >> 8 * i);
    }
}

void makeNumberedUdp(Frame& out, std::size_t size, std::uint64_t number)
{
    out.clear();
    appendNumbered(out, size, number);
}

} // namespace board
