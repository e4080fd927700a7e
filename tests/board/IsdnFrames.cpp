#include "Frames.h"

namespace board {
namespace {

// A command carries the network's mark when the network sends it, an answer when the user does.
unsigned address(const Stack& line, bool sent, bool isCommand)
{
    const bool fromNetwork = sent != line.userSide;
    return fromNetwork == isCommand ? 0x02 : 0x00;
}

void startInformation(Frame& out, Stack& line, bool sent)
{
    std::uint32_t& number = line.numbers[sent ? 1 : 0];
    out.clear();
    append(out, {address(line, sent, true), 0x01, number % 128 << 1, line.numbers[sent ? 0 : 1] % 128 << 1});
    ++number;
}

void appendNumber(Frame& out, unsigned tag, std::initializer_list<unsigned> head, const std::string& digits)
{
    append(out, {tag, static_cast<unsigned>(head.size() + digits.size())});
    append(out, head);
    append(out, Bytes(reinterpret_cast<const std::uint8_t*>(digits.data()), digits.size()));
}

} // namespace

void makeQ931(Frame& out, Stack& line, bool sent, const Call& call, Q931 type)
{
    startInformation(out, line, sent);
    // Whoever didn't open the call sets the flag of its reference.
    const unsigned flag = sent == call.isOutgoing() ? 0 : 0x80;
    const auto reference = static_cast<unsigned>(1 + call.number % 0x7FFF);
    append(out, {0x08, 2, flag | reference >> 8, reference & 0xFF, static_cast<unsigned>(type)});
    const auto channel = static_cast<unsigned>(1 + call.number % 15);
    switch (type) {
    case Q931::SETUP:
        append(out, {0x04, 3, 0x90, 0x90, 0xA3}); // 3.1 kHz audio, A-law
        append(out, {0x18, 3, 0xA9, 0x83, 0x80 | channel});
        appendNumber(out, 0x6C, {0x21, 0x83}, call.caller());
        appendNumber(out, 0x70, {0xA1}, call.called());
        break;
    case Q931::CALL_PROCEEDING:
        append(out, {0x18, 3, 0xA9, 0x83, 0x80 | channel});
        break;
    case Q931::DISCONNECT:
        append(out, {0x08, 2, 0x80, 0x90}); // normal clearing
        break;
    default:
        break;
    }
}

void makeReceiveReady(Frame& out, const Stack& line, bool sent, bool isCommand)
{
    out.clear();
    append(out, {address(line, sent, isCommand), 0x01, 0x01, line.numbers[sent ? 0 : 1] % 128 << 1 | 1});
}

// User information in two elements, since the length of one is a single byte.
void makeNumberedIsdn(Frame& out, Stack& line, std::size_t size, std::uint64_t number)
{
    startInformation(out, line, true);
    append(out, {0x08, 2, 0, 1, 0x20});
    const std::size_t rest = size - out.size() - 4;
    append(out, {0x7E, static_cast<unsigned>(rest / 2), 0});
    out.resize(out.size() + rest / 2 - 1, 0x55);
    append(out, {0x7E, static_cast<unsigned>(rest - rest / 2), 0});
    appendNumbered(out, size, number);
}

} // namespace board
