#include "Exchange.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <random>
#include <vector>

namespace {

constexpr std::uint32_t GROUP = 0x0701;
constexpr std::uint32_t HEAD_SIZE = 88 + 8 + 24;

// After the 8 bytes that belong to the library.
struct Body {
    be64 un64Number;
    be32 un32Size; // of what follows
    be32 un32Reserved;
    be64 un64Checksum;
};
static_assert(sizeof(Body) == 24);

std::uint64_t Checksum(const std::uint8_t* pun8Data, std::size_t size)
{
    std::uint64_t un64Sum = 0x9E3779B97F4A7C15;
    for (std::size_t i = 0; i + 8 <= size; i += 8) {
        std::uint64_t un64Word;
        std::memcpy(&un64Word, pun8Data + i, 8);
        un64Sum = (un64Sum ^ un64Word) * 0x100000001B3;
        un64Sum ^= un64Sum >> 29;
    }
    return un64Sum;
}

} // namespace

Exchange::Exchange(DUZ_LIB_HANDLE hLib) : mhLib(hLib)
{
    _DUZ_FILTER_PARAMS criterion{};
    criterion.un32Version = 1u;
    criterion.un32FilterMask = std::uint32_t{DUZ_FILTER_MSG_GROUP};
    criterion.MsgGroup = GROUP;
    if (DuzFailed(DUZCreateMsgFilterEx(mhLib, 1, &criterion, &mhFilter)))
        std::abort();
    mReceiver = std::thread([this] { ReceiveLoop(); });
}

Exchange::~Exchange()
{
    StopSending();
    mfEnd = true;
    DUZWakeMsgFilter(mhLib, mhFilter);
    mReceiver.join();
    DUZDestroyMsgFilterEx(mhLib, &mhFilter);
}

void Exchange::Send(const SendOrder& order)
{
    StopSending();
    mfStopSending = false;
    mSender = std::thread([this, order] { SendLoop(order); });
}

void Exchange::StopSending()
{
    mfStopSending = true;
    if (mSender.joinable())
        mSender.join();
}

void Exchange::SendLoop(SendOrder order)
{
    std::mt19937 random(1);
    std::uniform_int_distribution<std::uint32_t> sizes(std::max(order.un32MinSize, HEAD_SIZE),
                                                       std::max(order.un32MaxSize, HEAD_SIZE));
    std::vector<std::uint8_t> noise(order.un32MaxSize + 8);
    std::ranges::generate(noise, [&] { return static_cast<std::uint8_t>(random()); });
    std::vector<DUZ_MSG_HANDLE> burst(order.un32Burst);

    std::uint64_t un64Number = mun64Sent;
    for (std::uint64_t left = order.un64Count ? order.un64Count : UINT64_MAX; left > 0 && !mfStopSending;) {
        const auto nb = static_cast<std::uint32_t>(std::min<std::uint64_t>(left, order.un32Burst));
        for (std::uint32_t i = 0; i < nb; ++i) {
            const std::uint32_t un32Payload = (sizes(random) - 88) & ~7u;
            DUZ_MSG_HANDLE hMsg = nullptr;
            if (DuzFailed(DUZGetMsg(mhLib, un32Payload, &hMsg)))
                return;
            hMsg->MsgId = GROUP << 16 | 1;
            hMsg->MsgType = std::uint32_t{DUZ_MSG_TYPE_NOTIFICATION};
            hMsg->hAdapter = order.hPeer;
            hMsg->un32PayloadLength = un32Payload;
            std::memset(hMsg->Payload(), 0, 8);
            auto& body = *reinterpret_cast<Body*>(hMsg->Payload() + 8);
            const std::uint32_t un32Size = un32Payload - 8 - static_cast<std::uint32_t>(sizeof(Body));
            std::memcpy(&body + 1, noise.data(), un32Size);
            if (un32Size >= 8)
                StoreBe64(&body + 1, un64Number);
            body = {++un64Number, un32Size, 0u,
                    Checksum(reinterpret_cast<const std::uint8_t*>(&body + 1), un32Size)};
            burst[i] = hMsg;
        }
        const DUZ_RESULT result = nb == 1 ? DUZSendMsgEx(mhLib, burst.data(), nullptr)
                                          : DUZSendMsgMultipleEx(mhLib, nb, burst.data());
        if (DuzFailed(result))
            return;
        mun64Sent += nb;
        left -= nb;
    }
}

void Exchange::ReceiveLoop()
{
    std::array<DUZ_MSG_HANDLE, 256> ahMsg;
    std::uint64_t un64LastMs = DuzGetClock64();
    while (!mfEnd) {
        if (mfHold) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            continue;
        }
        auto un32Nb = mun32SlowUs == 0 ? static_cast<std::uint32_t>(ahMsg.size()) : 1;
        if (DuzFailed(
                DUZSendReceiveMsgMultiple(mhLib, 0, nullptr, mhFilter, DUZ_INFINITE, &un32Nb, ahMsg.data())))
            continue;
        const std::uint64_t un64NowMs = DuzGetClock64();
        mun64LongestPauseMs = std::max<std::uint64_t>(mun64LongestPauseMs, un64NowMs - un64LastMs);
        un64LastMs = un64NowMs;
        for (std::uint32_t i = 0; i < un32Nb; ++i) {
            Check(*ahMsg[i]);
            DUZReleaseMsgEx(mhLib, &ahMsg[i]);
        }
        if (mun32SlowUs > 0)
            std::this_thread::sleep_for(std::chrono::microseconds(mun32SlowUs));
    }
}

void Exchange::Check(const _DUZ_MSG_HEADER& msg)
{
    const auto& body = *reinterpret_cast<const Body*>(msg.Payload() + 8);
    const std::uint32_t un32Size = msg.un32PayloadLength - 8 - static_cast<std::uint32_t>(sizeof(Body));
    if (body.un32Size != un32Size ||
        body.un64Checksum != Checksum(reinterpret_cast<const std::uint8_t*>(&body + 1), un32Size))
        ++mun64Bad;
    // Numbers go on when the other application is lost and found again, under the same handle or another one.
    std::uint64_t& un64Next = mNext.try_emplace(msg.hAdapter, body.un64Number).first->second;
    if (body.un64Number != un64Next)
        ++mun64Gaps;
    un64Next = body.un64Number + 1;
    mun64Bytes += msg.un32Length;
    ++mun64Received;
}

std::string Exchange::Status() const
{
    return "sent=" + std::to_string(mun64Sent) + " received=" + std::to_string(mun64Received) +
           " bad=" + std::to_string(mun64Bad) + " gaps=" + std::to_string(mun64Gaps) +
           " bytes=" + std::to_string(mun64Bytes);
}
