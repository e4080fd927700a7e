// Descriptors with one owner each, and the wake-up of a thread that waits on descriptors.
#pragma once

#include <utility>

class DuzGwFd {
  public:
    DuzGwFd() = default;
    explicit DuzGwFd(int in_nFd) : mnFd(in_nFd) {}
    ~DuzGwFd() { Close(); }
    DuzGwFd(DuzGwFd&& io_Other) noexcept : mnFd(std::exchange(io_Other.mnFd, -1)) {}
    DuzGwFd& operator=(DuzGwFd&& io_Other) noexcept
    {
        std::swap(mnFd, io_Other.mnFd);
        return *this;
    }

    int Get() const { return mnFd; }
    bool IsOpen() const { return mnFd >= 0; }
    void Close();

  private:
    int mnFd = -1;
};

// Readable from a Set until the next Clear. Setting it often costs no more room than setting it once.
class DuzGwWake {
  public:
    bool Open();
    void Close() { mEvent.Close(); }
    void Set();
    void Clear();
    int Fd() const { return mEvent.Get(); }

  private:
    DuzGwFd mEvent;
};
