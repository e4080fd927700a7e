// The sockets that an instance has from its allocation on, and what all its sockets need.
#pragma once

#include "GwContext.h"

#include <netinet/in.h>

#include <string>

struct DuzGwSocketOption {
    int nLevel;
    int nOption;
    const char* pszName;
};
// A refusal is logged under the caller's name.
bool DuzGwLibSetOption(DuzGwLibContext* in_pContext, const DuzGwFd& in_Socket,
                       const DuzGwSocketOption& in_Option, int in_nValue, const std::string& in_strCaller);

// Connections get buffers of these sizes (the system doubles them). A peer counts a message as delivered when
// more was written after it than small buffers hold; larger ones are no risk, because whatever came is read
// before a connection is closed.
constexpr int DUZ_GW_RECEIVE_BUFFER = 0x40000;
bool DuzGwLibSetBuffers(DuzGwLibContext* in_pContext, const DuzGwFd& in_Socket,
                        const std::string& in_strCaller);

sockaddr_in DuzGwLibSocketAddress(std::uint32_t in_un32Address, std::uint16_t in_un16Port);

// All of them, and the wakes of the threads.
DUZ_RESULT DuzGwLibSocketsCreate(DuzGwLibContext* in_pContext);
