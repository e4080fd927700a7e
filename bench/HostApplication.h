// A host application that exchanges messages of one group with others.
#pragma once

#include "Hosts.h"
#include "hostlib/DuzApi.h"

#include <cstdint>
#include <string>
#include <vector>

class HostApplication {
  public:
    // Ports tell the applications of one machine apart.
    struct Place {
        std::string strAddress;
        std::uint16_t un16Port;
    };
    // Returns when all the others are there.
    HostApplication(const Place& own, const std::vector<Place>& others, std::uint32_t un32Payload);
    ~HostApplication();
    HostApplication(const HostApplication&) = delete;
    HostApplication& operator=(const HostApplication&) = delete;

    const std::vector<DUZ_ADAPTER_HANDLE>& Others() const { return mOthers; }
    DUZ_LIB_HANDLE Lib() const { return mhLib; }
    DUZ_MSG_HANDLE NewMsg(DUZ_ADAPTER_HANDLE hTo, _DUZ_MSG_TYPE Type) const;
    void Send(DUZ_MSG_HANDLE hMsg) const;
    DUZ_MSG_HANDLE Receive() const;
    void Release(DUZ_MSG_HANDLE hMsg) const;

  private:
    std::uint32_t mun32Payload;
    DUZ_LIB_HANDLE mhLib = nullptr;
    DUZ_FILTER_HANDLE mhFilter = nullptr;
    std::vector<DUZ_ADAPTER_HANDLE> mOthers;
};
