// What is posted to a thread. Applications derive from it to carry more than the identifier.
#pragma once

#include <cstdint>

class CKPCAFEvent {
  public:
    explicit CKPCAFEvent(std::uint32_t in_un32Id) : mun32Id(in_un32Id) {}
    virtual ~CKPCAFEvent() = default;
    CKPCAFEvent(const CKPCAFEvent&) = delete;
    CKPCAFEvent& operator=(const CKPCAFEvent&) = delete;

    std::uint32_t GetId() const { return mun32Id; }

  private:
    const std::uint32_t mun32Id;
};
