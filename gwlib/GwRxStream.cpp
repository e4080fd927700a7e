#include "GwRxStream.h"

#include "GwContext.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace {

constexpr std::uint32_t MIN_DIRECT = 8192;
// A header may announce 60 MB in 64 bytes. Messages above this size get their memory when they really come.
constexpr std::uint32_t MAX_EARLY_ALLOCATION = 0x40000;

} // namespace

DuzGwRxStream::DuzGwRxStream(DuzGwLibContext* in_pContext, const DuzGwPeer& in_Peer, std::size_t in_Path)
    : mpContext(in_pContext), mPeer(in_Peer), mstrName(in_Peer.strName), mnPath(static_cast<int>(in_Path))
{
}

void DuzGwRxStream::End()
{
    if (mun32Count > 0 && mun32Image > 0 && MayPass()) {
        void* const pUnfinished = mapMsg[mun32Image];
        mun32Count = mun32Image;
        PassToOwner();
        mapMsg[0] = pUnfinished;
    }
    const auto end = std::remove(mapMsg.begin(), mapMsg.end(), nullptr);
    const auto un32Left = static_cast<std::uint32_t>(end - mapMsg.begin());
    if (un32Left > 0)
        mpContext->Params.Callbacks.pFctFreeMsgMultiple(mpContext->Params.Callbacks.pContext, un32Left,
                                                        mapMsg.data());
    mapMsg.fill(nullptr);
}

std::span<std::uint8_t> DuzGwRxStream::DirectRoom()
{
    if (mun32Count == 0 || ImageRest() < MIN_DIRECT)
        return {};
    if (!mapMsg[mun32Image] && (maun32Sizes[mun32Image] > MAX_EARLY_ALLOCATION || !AllocateImage()))
        return {};
    return {static_cast<std::uint8_t*>(mapMsg[mun32Image]) + mun32Received, ImageRest()};
}

void DuzGwRxStream::DirectReceived(std::size_t in_Bytes)
{
    mun32Received += static_cast<std::uint32_t>(in_Bytes);
    if (ImageRest() == 0)
        ImageComplete();
}

std::size_t DuzGwRxStream::ReadAhead(std::size_t in_BufferSize) const
{
    return mun32Count == 0 && mfLargeImages ? sizeof(mHeader) - mun32HeaderReceived : in_BufferSize;
}

std::size_t DuzGwRxStream::Process(std::span<const std::uint8_t> in_Bytes)
{
    std::span<const std::uint8_t> Rest = in_Bytes;
    const auto take = [&Rest](void* pTarget, std::size_t wanted) {
        const std::size_t taken = std::min(wanted, Rest.size());
        std::memcpy(pTarget, Rest.data(), taken);
        Rest = Rest.subspan(taken);
        return static_cast<std::uint32_t>(taken);
    };
    while (!Rest.empty() && MayPass()) {
        if (mun32Count == 0) {
            DuzGwLibTrace(mpContext, 1, "DuzGwLibRxProcessPeerDataReady %s:gw%d : %s for MultiMsg header",
                          mstrName.c_str(), mnPath, mun32HeaderReceived == 0 ? "Reading" : "Waiting");
            mun32HeaderReceived += take(reinterpret_cast<std::uint8_t*>(&mHeader) + mun32HeaderReceived,
                                        sizeof(mHeader) - mun32HeaderReceived);
            if (mun32HeaderReceived == sizeof(mHeader)) {
                mun32HeaderReceived = 0;
                ParseHeader();
            }
        } else if (mapMsg[mun32Image] || AllocateImage()) {
            mun32Received +=
                take(static_cast<std::uint8_t*>(mapMsg[mun32Image]) + mun32Received, ImageRest());
            if (ImageRest() == 0)
                ImageComplete();
        }
    }
    return in_Bytes.size() - Rest.size();
}

void DuzGwRxStream::ParseHeader()
{
    const std::uint32_t un32Count = mHeader.un32Count;
    if (un32Count == DUZ_GW_COUNT_POLL) {
        DuzGwLibTrace(mpContext, 2, "DuzGwLibRxMultiHeaderParse %s:gw%d : Received TCP polling",
                      mstrName.c_str(), mnPath);
        fPollCame = true;
        return;
    }
    if (un32Count == DUZ_GW_COUNT_POLL_REPLY) {
        DuzGwLibTrace(mpContext, 2, "DuzGwLibRxMultiHeaderParse %s:gw%d : Received TCP poll reply",
                      mstrName.c_str(), mnPath);
        fPollReplyCame = true;
        return;
    }
    if (un32Count > DUZ_GW_MAX_BATCH) {
        DuzGwLibError(
            mpContext,
            "DuzGwLibRxMultiHeaderParse %s:gw%d : Received corrupted in_pGwContext->MultiHeader from "
            "(claiming %d messages inside)\n",
            mstrName.c_str(), mnPath, static_cast<int>(un32Count));
        mun32FailureCause = DUZ_GW_CAUSE_PROTOCOL_ERROR;
        return;
    }
    for (std::uint32_t i = 0; i < un32Count; ++i) {
        const std::uint32_t un32Size = mHeader.aun32Sizes[i];
        if (un32Size == 0) {
            DuzGwLibError(mpContext, "Received corrupted MultiHeader from %s:gw%d (message size %d)\n",
                          mstrName.c_str(), mnPath, 0);
        } else if (un32Size > DUZ_GW_MAX_MSG_SIZE) {
            DuzGwLibError(mpContext,
                          "Received corrupted MultiHeader from %s:gw%d (message size %d, max allowed %d)\n",
                          mstrName.c_str(), mnPath, static_cast<int>(un32Size),
                          static_cast<int>(DUZ_GW_MAX_MSG_SIZE + 1));
        } else {
            maun32Sizes[i] = un32Size;
            continue;
        }
        mun32FailureCause = DUZ_GW_CAUSE_PROTOCOL_ERROR;
        return;
    }
    DuzGwLibTrace(mpContext, 1, "DuzGwLibRxMultiHeaderParse %s:gw%d : Receiving payload for %d messages",
                  mstrName.c_str(), mnPath, static_cast<int>(un32Count));
    mun32Count = un32Count;
    mun32Image = 0;
    mun32Received = 0;
    mfLargeImages = std::accumulate(maun32Sizes.begin(), maun32Sizes.begin() + un32Count, std::uint64_t{0}) >=
                    std::uint64_t{un32Count} * MIN_DIRECT;
}

bool DuzGwRxStream::AllocateImage()
{
    const _DUZ_GW_CALLBACKS& Callbacks = mpContext->Params.Callbacks;
    mapMsg[mun32Image] = Callbacks.pFctAllocMsg(Callbacks.pContext, maun32Sizes[mun32Image]);
    if (mapMsg[mun32Image])
        return true;
    DuzGwLibError(mpContext,
                  "DuzGwLibRxMultiHeaderParse %s:gw%d : Out of memory to re-assemble received data into "
                  "messages!\n",
                  mstrName.c_str(), mnPath);
    mun32FailureCause = DUZ_GW_CAUSE_RX_ERROR;
    return false;
}

void DuzGwRxStream::ImageComplete()
{
    mun32Received = 0;
    if (++mun32Image == mun32Count)
        PassToOwner();
}

void DuzGwRxStream::PassToOwner()
{
    DuzGwLibTrace(mpContext, 1,
                  "DuzGwLibRxProcessPeerDataReady %s:gw%d : Passing received messages to upper layer",
                  mstrName.c_str(), mnPath);
    const _DUZ_GW_CALLBACKS& Callbacks = mpContext->Params.Callbacks;
    Callbacks.pFctRxHandlerMultiple(Callbacks.pContext, mPeer.hPeer, mnPath == 0, mun32Count, mapMsg.data(),
                                    maun32Sizes.data(), &mfClosedByOwner);
    mapMsg.fill(nullptr);
    mun32Count = 0;
}
