#include "MsgReceive.h"

#include "Deadline.h"
#include "LibContext.h"
#include "MsgBuffer.h"

#include <optional>
#include <utility>

namespace {

bool IsActive(DUZ_LIB_HANDLE in_hLib, const DuzFilterContext& in_Filter, const char* in_pszCall)
{
    if (in_Filter.fActive && !in_Filter.fDying)
        return true;
    (void)DuzLogFailure(in_hLib, in_pszCall, DUZ_RESULT_API_INVALID_FIL_HANDLE);
    return false;
}

// Whoever receives here is where put-off messages wait for.
void SendPutOffMsgs(DUZ_LIB_HANDLE in_hLib, DuzFilterContext& io_Filter, std::uint32_t in_un32TimeoutMs)
{
    if (in_un32TimeoutMs != 0 && !io_Filter.fImplicit) {
        const std::uint64_t un64Thread = DuzThisThread();
        if (io_Filter.un64WaitingThread.load(std::memory_order_relaxed) != un64Thread)
            io_Filter.un64WaitingThread = un64Thread;
    }
    if (io_Filter.hPendingSend) {
        DuzMainGuard guard(in_hLib);
        DuzFilterSendPending(in_hLib, &io_Filter);
    }
}

// Falling asleep and being woken costs both sides more than the next message mostly takes to come.
bool SpinForMsg(const DuzFilterQueue& in_Queue)
{
    constexpr int SPINS = 200;
    for (int i = 0; i < SPINS; ++i) {
        if (in_Queue.HasNew())
            return true;
        __builtin_ia32_pause();
    }
    return false;
}

} // namespace

DUZ_RESULT DuzMsgSendReceiveMultiple(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsgToSend,
                                     DUZ_MSG_HANDLE* io_ahMsgToSend, DuzFilterContext* in_pFilter,
                                     std::uint32_t in_un32TimeoutMs, std::uint32_t* io_pun32NbMsg,
                                     DUZ_MSG_HANDLE* out_ahMsg)
{
    std::optional<DuzFilterUser> user(in_pFilter);
    DuzFilterContext& Filter = *in_pFilter;
    const std::uint32_t un32Capacity = *io_pun32NbMsg;
    *io_pun32NbMsg = 0;

    if (!IsActive(in_hLib, Filter, "DuzMsgReceive")) {
        for (std::uint32_t i = 0; i < in_un32NbMsgToSend; ++i)
            if (DUZ_MSG_HANDLE hMsg = std::exchange(io_ahMsgToSend[i], nullptr))
                if (!DuzFailed(DuzBufMarkSent(in_hLib, hMsg)))
                    (void)DuzBufFree(in_hLib, hMsg);
        return DUZ_RESULT_API_INVALID_FIL_HANDLE;
    }
    if (in_un32NbMsgToSend > 0) {
        // A message may wait long for room, and whoever destroys the filter shall not wait with it.
        DuzMainGuard guard(in_hLib);
        const std::uint32_t un32Number = Filter.un32Number;
        user.reset();
        (void)DuzMsgSendMultiple(in_hLib, in_un32NbMsgToSend, io_ahMsgToSend, true);
        if (!DuzFilterIsActive(in_hLib, in_pFilter, un32Number))
            return DuzLogFailure(in_hLib, "DuzMsgReceive", DUZ_RESULT_API_INVALID_FIL_HANDLE);
        user.emplace(in_pFilter);
    }
    SendPutOffMsgs(in_hLib, Filter, in_un32TimeoutMs);
    if (un32Capacity == 0)
        return DuzMsgWait(in_hLib, in_pFilter, in_un32TimeoutMs, nullptr);

    DUZ_RESULT result = DUZ_RESULT_API_OK;
    const auto Take = [&] {
        return Filter.Queue.Take(un32Capacity, out_ahMsg, &Filter.un64NbReceiveWithMsg);
    };
    std::uint32_t un32Nb = Take();
    if (un32Nb == 0 && in_un32TimeoutMs != 0 && SpinForMsg(Filter.Queue))
        un32Nb = Take();
    if (un32Nb == 0) {
        const std::uint64_t un64Deadline = DuzDeadlineIn(in_un32TimeoutMs);
        DuzMainGuard guard(in_hLib);
        // Another reader may be faster with the message: then this one waits on to the same deadline.
        while (un32Nb == 0 && !DuzFailed(result)) {
            result = DuzFilterWait(in_hLib, in_pFilter, un64Deadline);
            if (!DuzFailed(result))
                un32Nb = Take();
        }
    }

    const auto un32Now = static_cast<std::uint32_t>(in_hLib->Clock.un64NowMs.load(std::memory_order_relaxed));
    if (Filter.un32LastTick.load(std::memory_order_relaxed) != un32Now)
        Filter.un32LastTick.store(un32Now, std::memory_order_relaxed);
    // Each message of a peer needs the main lock: several take it once.
    std::optional<DuzMainGuard> guard;
    if (un32Nb > 1 && DuzBufHeaderOf(out_ahMsg[0])->un32ReceivedSize != 0)
        guard.emplace(in_hLib);
    for (std::uint32_t i = 0; i < un32Nb; ++i) {
        DuzBufMarkReceived(out_ahMsg[i]);
        DuzFilterUpdateMsgPopStats(in_hLib, in_pFilter, out_ahMsg[i], true);
    }
    if (un32Nb == 0)
        Filter.un64NbReceiveWithoutMsg.fetch_add(1, std::memory_order_relaxed);
    *io_pun32NbMsg = un32Nb;
    return result;
}

DUZ_RESULT DuzMsgWait(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, std::uint32_t in_un32TimeoutMs,
                      std::uint32_t* out_pun32NbMsg)
{
    const DuzFilterUser user(in_pFilter);
    if (out_pun32NbMsg)
        *out_pun32NbMsg = 0;
    if (!IsActive(in_hLib, *in_pFilter, "DuzMsgWait"))
        return DUZ_RESULT_API_INVALID_FIL_HANDLE;
    SendPutOffMsgs(in_hLib, *in_pFilter, in_un32TimeoutMs);
    const std::uint64_t un64Deadline = DuzDeadlineIn(in_un32TimeoutMs);
    DuzMainGuard guard(in_hLib);
    for (;;) {
        const DUZ_RESULT result = DuzFilterWait(in_hLib, in_pFilter, un64Deadline);
        const std::uint32_t un32Nb = DuzFailed(result) ? 0 : in_pFilter->Queue.Count();
        if (DuzFailed(result) || un32Nb > 0) {
            if (out_pun32NbMsg)
                *out_pun32NbMsg = un32Nb;
            return result;
        }
    }
}

DUZ_RESULT DuzMsgFlush(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, std::uint32_t* out_pun32NbMsg)
{
    if (!IsActive(in_hLib, *in_pFilter, "DuzMsgFlush"))
        return DUZ_RESULT_API_INVALID_FIL_HANDLE;
    const DUZ_RESULT result = DuzFilterFlush(in_hLib, in_pFilter, out_pun32NbMsg, 0);
    if (DuzFailed(result))
        return DuzLogFailure(in_hLib, "DuzMsgFlush", "Msg flush failed", result);
    return result;
}
