#include "Traffic.h"

#include <algorithm>
#include <array>

namespace board {
namespace {

constexpr Packet SIP_PACKET{Packet::UDP, Packet::TEXT, 5060, 5060};
constexpr Packet SIGTRAN_PACKET{Packet::RAW, Packet::SCTP, 2905, 2905};

// A message of a call, and whether the caller's side sends it.
template <class Type> struct Said {
    Type type;
    bool byCaller;
};

constexpr std::array ISUP_CALL{Said{Isup::IAM, true}, Said{Isup::ACM, false}, Said{Isup::ANM, false},
                               Said{Isup::REL, true}, Said{Isup::RLC, false}};

constexpr std::array Q931_CALL{
    Said{Q931::SETUP, true},    Said{Q931::CALL_PROCEEDING, false},    Said{Q931::ALERTING, false},
    Said{Q931::CONNECT, false}, Said{Q931::CONNECT_ACKNOWLEDGE, true}, Said{Q931::DISCONNECT, true},
    Said{Q931::RELEASE, false}, Said{Q931::RELEASE_COMPLETE, true},
};

constexpr std::array SIP_CALL{
    Said{Sip::INVITE, true}, Said{Sip::TRYING, false}, Said{Sip::RINGING, false}, Said{Sip::ANSWER, false},
    Said{Sip::ACK, true},    Said{Sip::BYE, true},     Said{Sip::DONE, false},
};

// The line is idle now and then: behind every answer a fill-in frame, at every eighth a busy peer.
void playSs7(Traces& traces, Stack& link, const Call& call, std::size_t step)
{
    Frame frame;
    const auto [type, byCaller] = ISUP_CALL[step];
    const bool sent = byCaller == call.isOutgoing();
    makeIsup(frame, link, sent, call, type);
    traces.frame(link, link.trunk, sent, frame);
    if (type == Isup::ANM) {
        makeFillIn(frame, link, !sent);
        traces.frame(link, link.trunk, !sent, frame);
        if (call.number % 8 == 0) {
            makeBusy(frame, link, false);
            traces.frame(link, link.trunk, false, frame);
        }
    }
}

void playIsdn(Traces& traces, Stack& line, const Call& call, std::size_t step)
{
    Frame frame;
    const auto [type, byCaller] = Q931_CALL[step];
    const bool sent = byCaller == call.isOutgoing();
    makeQ931(frame, line, sent, call, type);
    traces.frame(line, line.trunk, sent, frame);
    if (type == Q931::RELEASE_COMPLETE) {
        makeReceiveReady(frame, line, !sent, false);
        traces.frame(line, line.trunk, !sent, frame);
        if (line.backupTrunk != 0) { // idle, but watched
            Stack backup = line;
            backup.numbers = {};
            for (const bool isCommand : {true, false}) {
                makeReceiveReady(frame, backup, isCommand, isCommand);
                traces.frame(backup, backup.backupTrunk, isCommand, frame);
            }
        }
    }
}

void playSip(Traces& traces, Stack&, const Call& call, std::size_t step)
{
    Frame text;
    makeSip(text, call, SIP_CALL[step].type);
    traces.packet(SIP_PACKET, SIP_CALL[step].byCaller == call.isOutgoing(), text);
}

void playSigtran(Traces& traces, Stack& stack, const Call& call, std::size_t step)
{
    Frame packet;
    const bool sent = ISUP_CALL[step].byCaller == call.isOutgoing();
    makeSigtran(packet, stack, sent, call, ISUP_CALL[step].type);
    traces.packet(SIGTRAN_PACKET, sent, packet);
}

struct CasStep {
    enum What { BITS, TONE, STATE } what;
    bool byCaller = true;
    Traces::Abcd before{};
    Traces::Abcd now{};
    std::uint32_t tone = 0;
    // State and internal state of a caller's line, and of a called one.
    std::array<std::uint32_t, 2> calling{};
    std::array<std::uint32_t, 2> called{};
};

constexpr Traces::Abcd IDLE{1, 0, 0, 1};
constexpr Traces::Abcd SEIZED{0, 0, 0, 1};
constexpr Traces::Abcd ACCEPTED{1, 1, 0, 1};
constexpr Traces::Abcd ANSWERED{0, 1, 0, 1};

constexpr CasStep bits(bool byCaller, Traces::Abcd before, Traces::Abcd now)
{
    return {.what = CasStep::BITS, .byCaller = byCaller, .before = before, .now = now};
}
constexpr CasStep tone(bool byCaller, std::uint32_t code)
{
    return {.what = CasStep::TONE, .byCaller = byCaller, .tone = code};
}
constexpr CasStep state(std::array<std::uint32_t, 2> calling, std::array<std::uint32_t, 2> called)
{
    return {.what = CasStep::STATE, .calling = calling, .called = called};
}

// Seizure, the digits 4 1 8 each asked for by the other side, the calling category, answer and clearing.
constexpr std::array CAS_CALL{
    state({1, 1}, {6, 11}),
    bits(true, IDLE, SEIZED),
    bits(false, IDLE, ACCEPTED),
    state({2, 5}, {6, 12}),
    tone(true, 42),  // 4
    tone(false, 60), // send the next
    tone(true, 40),  // 1
    tone(false, 60),
    tone(true, 47),  // 8
    tone(false, 65), // 3: complete, now the category
    state({2, 5}, {8, 13}),
    tone(true, 40),  // an ordinary subscriber
    tone(false, 69), // 6: free, with charge
    state({3, 6}, {9, 15}),
    bits(false, ACCEPTED, ANSWERED),
    state({4, 8}, {10, 17}),
    bits(true, SEIZED, IDLE),
    state({5, 9}, {11, 18}),
    bits(false, ANSWERED, IDLE),
    state({0, 0}, {0, 0}),
};

void playCas(Traces& traces, Stack& stack, const Call& call, std::size_t step)
{
    const CasStep& event = CAS_CALL[step];
    const auto timeslot = static_cast<std::uint32_t>(1 + call.number % 15);
    const bool sent = event.byCaller == call.isOutgoing();
    switch (event.what) {
    case CasStep::BITS:
        traces.casBits(stack, timeslot, sent, event.before, event.now);
        break;
    case CasStep::TONE:
        traces.casTone(stack, timeslot, sent, event.tone);
        break;
    case CasStep::STATE:
        const auto& [outer, internal] = call.isOutgoing() ? event.calling : event.called;
        traces.casState(stack, timeslot, outer, internal);
        break;
    }
}

constexpr std::array CALL_KINDS{
    CallKind{"ss7", StackKind::SS7, ISUP_CALL.size(), playSs7},
    CallKind{"isdn", StackKind::ISDN, Q931_CALL.size(), playIsdn},
    CallKind{"lapd", StackKind::LAPD, Q931_CALL.size(), playIsdn},
    CallKind{"sip", StackKind::TUCL, SIP_CALL.size(), playSip},
    CallKind{"sigtran", StackKind::TUCL, ISUP_CALL.size(), playSigtran},
    CallKind{"casr2", StackKind::CASR2, CAS_CALL.size(), playCas},
};

} // namespace

std::span<const CallKind> callKinds()
{
    return CALL_KINDS;
}

Calls::Calls(Traces& traces, Stacks& stacks, std::uint64_t perSecond, std::uint64_t count,
             Milliseconds betweenMessages)
    : m_traces(traces), m_stacks(stacks), m_perSecond(perSecond), m_count(count), m_between(betweenMessages)
{
}

Source::Result Calls::run(Board&, Milliseconds time)
{
    const auto elapsed = static_cast<std::uint64_t>(time - m_start);
    const auto startOf = [this](std::uint64_t call) {
        return m_start + static_cast<Milliseconds>(call * 1000 / m_perSecond);
    };
    std::uint64_t due = 1 + elapsed * m_perSecond / 1000;
    due = m_count == 0 ? due : std::min(due, m_count);
    for (; m_placed < due; ++m_placed) {
        for (const CallKind& kind : CALL_KINDS) {
            m_running.push_back({&kind, {m_placed}});
        }
    }
    for (Running& running : m_running) {
        const Milliseconds start = startOf(running.call.number);
        while (running.step < running.kind->steps &&
               start + static_cast<Milliseconds>(running.step) * m_between <= time) {
            // Both directions of each line come up, however many lines the calls are spread over.
            Stack* stack = m_stacks.pick(running.kind->stack, running.call.number / 2);
            if (stack != nullptr) {
                running.kind->play(m_traces, *stack, running.call, running.step);
            }
            ++running.step;
        }
    }
    std::erase_if(m_running, [](const Running& running) { return running.step == running.kind->steps; });
    return m_running.empty() && m_placed == m_count ? Result::ENDED : Result::WAITING;
}

} // namespace board
