// What the command line chooses: the protocols to trace, the form of the output, how long to run. The options
// that all applications share come from the base.
#pragma once

#include "classes/cfg/CKPCAFCfgCmdLine.h"

constexpr std::uint32_t ZUZERIZAZU_DURATION_NO_LIMIT = 0xFFFFFFFF;

class CZUZerIzazuCfgCmdLine : public CKPCAFCfgCmdLine {
  public:
    // Changes the arguments to lower case; the texts that it keeps stay as they were typed, but for the
    // adapter's name, which becomes upper case. After help was asked for, DUZ_RESULT_FAIL.
    DUZ_RESULT ParseCmdLineArgs(int in_nArgs, char** in_ppszArgs);

    std::uint32_t mfSs7 = 1;
    std::uint32_t mfIsdn = 1; // LAPD, too
    std::uint32_t mfCasr2 = 1;
    std::uint32_t mfIp = 1;
    std::uint32_t mfPcap = 1; // else text
    std::uint32_t mfStdout = 0;
    std::uint32_t mfOldIsdn = 0;
    std::uint32_t mfCasr2Extended = 0;
    std::uint32_t mfRegroup = 1; // one group for each protocol, else for each entity
    std::uint32_t mfH248 = 1;
    std::uint32_t mun32DurationMs = ZUZERIZAZU_DURATION_NO_LIMIT;
};
