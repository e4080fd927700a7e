#include "Frames.h"

#include <algorithm>

namespace board {
namespace {

constexpr unsigned NATIONAL = 2 << 6;
constexpr unsigned SCCP = 3;
constexpr unsigned ISUP = 5;

// Both headers say which frame the sender awaits next, and which one this is; then how long it is.
void startFrame(Frame& out, const Stack& link, bool sent, std::size_t length)
{
    const std::uint32_t acknowledged = link.numbers[sent ? 0 : 1];
    const std::uint32_t number = link.numbers[sent ? 1 : 0];
    out.clear();
    if (link.annexA) {
        for (const std::size_t word : {acknowledged % 4096 | 0x8000, number % 4096 | 0x8000,
                                       static_cast<std::uint32_t>(std::min<std::size_t>(length, 511))}) {
            append(out, {static_cast<unsigned>(word & 0xFF), static_cast<unsigned>(word >> 8)});
        }
    } else {
        append(out, {acknowledged % 128 | 0x80, number % 128 | 0x80,
                     static_cast<unsigned>(std::min<std::size_t>(length, 63))});
    }
}

void appendLabel(Frame& out, const Stack& link, bool sent, unsigned service)
{
    const std::uint32_t to = sent ? OTHER_POINT_CODE : OWN_POINT_CODE;
    const std::uint32_t from = sent ? OWN_POINT_CODE : OTHER_POINT_CODE;
    const std::uint32_t label = to | from << 14 | link.trunk % 16 << 28;
    append(out, {NATIONAL | service, label & 0xFF, label >> 8 & 0xFF, label >> 16 & 0xFF, label >> 24});
}

void appendNumber(Frame& out, unsigned nature, unsigned plan, const std::string& digits)
{
    const unsigned odd = digits.size() % 2 != 0 ? 0x80 : 0;
    append(out, {static_cast<unsigned>(2 + (digits.size() + 1) / 2), odd | nature, plan});
    appendDigits(out, digits);
}

} // namespace

void append(Frame& out, std::initializer_list<unsigned> bytes)
{
    for (const unsigned byte : bytes) {
        out.push_back(static_cast<std::uint8_t>(byte));
    }
}

void append(Frame& out, Bytes bytes)
{
    out.insert(out.end(), bytes.begin(), bytes.end());
}

void appendDigits(Frame& out, const std::string& digits)
{
    for (std::size_t i = 0; i < digits.size(); i += 2) {
        const int high = i + 1 < digits.size() ? digits[i + 1] - '0' : 0;
        out.push_back(static_cast<std::uint8_t>((digits[i] - '0') | high << 4));
    }
}

void appendNumbered(Frame& out, std::size_t size, std::uint64_t number)
{
    const std::size_t start = out.size();
    out.resize(size, 0x55);
    if (size >= start + 8) {
        store64(out.data() + size - 8, number);
    }
}

std::string Call::caller() const
{
    return std::to_string(5145550000 + number % 10000);
}

std::string Call::called() const
{
    return std::to_string(4185550000 + number * 7 % 10000);
}

void appendIsup(Frame& out, const Call& call, Isup type)
{
    const auto circuit = static_cast<unsigned>(1 + call.number % 4095);
    append(out, {circuit & 0xFF, circuit >> 8, static_cast<unsigned>(type)});
    switch (type) {
    case Isup::IAM: {
        // No satellite; ISUP all the way; an ordinary subscriber; 3.1 kHz audio. Then where the called number
        // and the optional parameters begin.
        append(out, {0x00, 0x20, 0x01, 0x0A, 0x03});
        const std::string called = call.called();
        append(out, {2, static_cast<unsigned>(4 + (called.size() + 1) / 2)});
        appendNumber(out, 0x03, 0x10, called);
        append(out, {0x0A});
        appendNumber(out, 0x03, 0x13, call.caller());
        append(out, {0});
        break;
    }
    case Isup::ACM:
        append(out, {0x16, 0x14, 0});
        break;
    case Isup::REL:
        append(out, {2, 0, 2, 0x80, 0x90}); // normal clearing
        break;
    case Isup::ANM:
    case Isup::RLC:
        append(out, {0});
        break;
    }
}

void makeIsup(Frame& out, Stack& link, bool sent, const Call& call, Isup type)
{
    Frame message;
    appendLabel(message, link, sent, ISUP);
    appendIsup(message, call, type);
    ++link.numbers[sent ? 1 : 0];
    startFrame(out, link, sent, message.size());
    append(out, message);
}

void makeFillIn(Frame& out, Stack& link, bool sent)
{
    startFrame(out, link, sent, 0);
}

void makeBusy(Frame& out, Stack& link, bool sent)
{
    startFrame(out, link, sent, 1);
    append(out, {5});
}

// SCCP's long unit data takes any length. Its subsystem is one that nobody decodes.
void makeNumberedSs7(Frame& out, Stack& link, std::size_t size, std::uint64_t number)
{
    ++link.numbers[1];
    const std::size_t head = link.annexA ? 6 : 3;
    startFrame(out, link, true, size - head);
    appendLabel(out, link, true, SCCP);
    append(out, {0x13, 0, 15, 7, 0, 8, 0, 9, 0, 0, 0, 2, 0x42, 0xFC, 2, 0x42, 0xFC});
    const std::size_t length = size - out.size() - 2;
    append(out, {static_cast<unsigned>(length & 0xFF), static_cast<unsigned>(length >> 8)});
    appendNumbered(out, size, number);
}

} // namespace board
