// What can be set about the connection to adapters and other hosts.
//
// What stays 0 or empty is taken from the environment, and then from the host library's defaults.
#pragma once

#include "classes/cfg/CKPCAFCfgCmdLine.h"
#include "classes/common/CKPCAFString.h"

#include <cstdint>

struct CKPCAFCommParams {
    // Takes over what was given on the command line, which goes before the configuration file: to be called
    // after every time that the file was read.
    void Apply(const CKPCAFCfgCmdLine& in_CmdLine);

    CKPCAFString mstrApplicationName;
    std::uint16_t mun16GwPort = 0;
    char mszGwAddress0[64] = ""; // this host's own addresses
    char mszGwAddress1[64] = "";
    CKPCAFString mstrRemoteAddr; // further gateways to look for: "(first/second:port)(first/second:port)"
    std::uint32_t mun32ReceiveFifoSize = 0; // messages of one peer that may wait to be taken
    std::uint32_t mun32PollDelayMs = 2000;
    std::uint32_t mun32NetworkDownDelayMs = 4500;
    std::uint32_t mun32AdapterDownDelayMs = 10000;
};
