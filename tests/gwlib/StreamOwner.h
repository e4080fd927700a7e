// An instance of the library with an owner that notes what it is told, and the far end of its connections,
// which the tests write by hand.
#pragma once

#include "GwContext.h"
#include "GwWire.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

using Bytes = std::vector<std::uint8_t>;

// Bytes that tell their place, so that a shifted or repeated piece shows.
Bytes Pattern(std::size_t in_Size, std::uint32_t in_un32Seed);
void Append(Bytes& io_To, const Bytes& in_What);
Bytes Batch(const std::vector<Bytes>& in_Images);

enum class Family { Adapters, Hosts };

// For a far end that is busy with other things than answering, on a machine that may be slow.
inline void NoPolls(_DUZ_GW_LIB_PARAMS& io_Params)
{
    io_Params.Redundancy.un32PollDelayMs = 0;
}

class StreamOwner {
  public:
    // in_un32Id: the greater of two hosts connects to the other.
    explicit StreamOwner(Family in_Family, std::uint32_t in_un32Id = 100,
                         const std::function<void(_DUZ_GW_LIB_PARAMS&)>& in_Adjust = {});
    ~StreamOwner() { Destroy(); }
    StreamOwner(const StreamOwner&) = delete;
    StreamOwner& operator=(const StreamOwner&) = delete;
    void Destroy();

    DUZ_GW_LIB_HANDLE Lib() const { return mhGwLib; }
    std::uint16_t AcceptPort() const
    {
        return static_cast<std::uint16_t>(mhGwLib->OwnHostRecord.un32TcpPort.Get());
    }

    // As if a datagram had brought the record. in_strAddress1: for a second path.
    DUZ_GW_PEER_HANDLE Find(std::uint16_t in_un16Port, std::uint32_t in_un32Id = 1,
                            const std::string& in_strAddress0 = "127.0.0.1",
                            const std::string& in_strAddress1 = "", std::uint32_t in_un32Build = 0x02070A01);

    // Every message is allocated here and freed by the library; the destruction finds lost ones.
    DUZ_RESULT Send(DUZ_GW_PEER_HANDLE in_hPeer, const std::vector<Bytes>& in_Messages,
                    std::uint32_t in_un32FirstNumber = 0);

    // Waits until the condition holds, which is looked at under the lock whenever something happened. False
    // when it doesn't in time.
    bool Wait(const std::function<bool()>& in_Condition);
    bool WaitUp(DUZ_GW_PEER_HANDLE in_hPeer, bool in_fGw0 = true, bool in_fGw1 = false);
    bool HasError(const std::string& in_strPart);

    struct PathState {
        bool fGw0 = false;
        bool fGw1 = false;
        std::uint32_t un32Cause = 0;
        int nReports = 0;
    };
    PathState StateOf(DUZ_GW_PEER_HANDLE in_hPeer);
    DUZ_GW_PEER_HANDLE FirstPeer();
    // Guarded by the lock that Wait holds.
    std::map<DUZ_GW_PEER_HANDLE, PathState> States;
    std::vector<Bytes> Received;
    std::vector<std::size_t> BatchSizes;
    std::size_t LargestAllocation = 0;
    std::atomic<int> nReady = 0;
    // Called for every batch, without the lock.
    std::function<void(DUZ_GW_PEER_HANDLE, DUZ_GW_CLOSE_FLAG*)> OnBatch;

  private:
    static StreamOwner& Self(void* in_pContext) { return *static_cast<StreamOwner*>(in_pContext); }
    template <typename Change> void Note(Change&& in_Change)
    {
        {
            const std::lock_guard lock(mMutex);
            in_Change();
        }
        mChanged.notify_all();
    }
    static void Rx(void*, DUZ_GW_PEER_HANDLE, bool, std::uint32_t, void**, const std::uint32_t*,
                   DUZ_GW_CLOSE_FLAG*);
    static void UpDown(void*, DUZ_GW_PEER_HANDLE, const void*, bool, bool, std::uint32_t);
    static void* Alloc(void*, std::uint32_t);
    static void Free(void*, std::uint32_t, void**);
    static void Error(void*, const char*, ...) __attribute__((format(printf, 2, 3)));
    static void Trace(void*, std::uint32_t, const char*, ...) __attribute__((format(printf, 3, 4))) {}
    static void Ready(void*, DUZ_GW_PEER_HANDLE);

    DUZ_GW_LIB_HANDLE mhGwLib = nullptr;
    std::mutex mMutex;
    std::condition_variable mChanged;
    std::map<void*, Bytes> mMessages; // alive
    std::string mstrErrors;
};

// A socket of the far end. Every read is bounded in time and throws when it ends too early.
class FarEnd {
  public:
    FarEnd() = default;
    explicit FarEnd(DuzGwFd&& io_Socket) : mSocket(std::move(io_Socket)) {}
    static FarEnd Connect(std::uint16_t in_un16Port);

    void Send(const Bytes& in_What);
    Bytes Receive(std::size_t in_Size);
    // True when the other side closed; what still comes before is dropped.
    bool IsClosed();
    // True when nothing comes for so long.
    bool IsQuiet(int in_nMs);
    void Close() { mSocket.Close(); }
    int Fd() const { return mSocket.Get(); }

    // A batch as hosts get it; polls in between are answered and skipped.
    std::vector<Bytes> ReceiveBatch();

  private:
    DuzGwFd mSocket;
};

class Listener {
  public:
    explicit Listener(const std::string& in_strAddress = "127.0.0.1", std::uint16_t in_un16Port = 0);
    std::uint16_t Port() const { return mun16Port; }
    FarEnd Accept();

  private:
    DuzGwFd mSocket;
    std::uint16_t mun16Port = 0;
};

// The opening of a connection from a host application.
Bytes HostOpening(std::uint32_t in_un32Id, std::uint32_t in_un32Build = 0x02070A01);
