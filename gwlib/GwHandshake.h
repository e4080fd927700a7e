// What happens on a connection before the stream begins, in steps that never wait.
//
// Whoever connects introduces itself: an instance that accepts connections too sends the length of its record
// and the record; the acceptor only reads. An adapter that is connected to writes one word first.
#pragma once

#include "GwFd.h"
#include "gwlib/DuzGwLib.h"

#include <poll.h>

#include <cstdint>
#include <span>
#include <string>
#include <vector>

class DuzGwHandshake {
  public:
    enum class State { Connecting, Writing, ReadingWord, ReadingLength, ReadingRecord, Done, Failed };

    // Connects.
    DuzGwHandshake(DuzGwLibContext* in_pContext, std::uint32_t in_un32Address, std::uint16_t in_un16Port);
    // Has accepted.
    DuzGwHandshake(DuzGwLibContext* in_pContext, DuzGwFd&& io_Accepted, std::uint32_t in_un32Source);

    // Goes on as far as possible.
    State Step();
    State Current() const { return mState; }
    pollfd Awaited() const; // the descriptor and the event that allow the next step
    std::uint64_t DeadlineMs() const { return mun64DeadlineMs; }

    std::uint32_t PeerAddress() const { return mun32Address; }
    // What an accepted peer sent, with zeros up to the largest record.
    std::span<std::uint8_t> Record() { return mBytes; }
    std::size_t RecordSize() const { return mWanted; }
    const DuzGwFd& Socket() const { return mSocket; }
    DuzGwFd TakeSocket() { return std::move(mSocket); }

  private:
    void Enter(State in_State, std::size_t in_BufferSize, std::size_t in_Wanted);
    void Fail(int in_nErrno);
    void Connect();
    void FinishConnect();
    void Introduce();
    void Transfer();

    DuzGwLibContext* mpContext;
    DuzGwFd mSocket;
    std::uint32_t mun32Address;
    std::uint16_t mun16Port = 0;
    std::string mstrTarget; // for log lines
    State mState = State::Failed;
    std::uint64_t mun64DeadlineMs = 0;
    std::vector<std::uint8_t> mBytes;
    std::size_t mWanted = 0; // to be written from or read into the buffer
    std::size_t mDone = 0;
};
