// The options that every application of the framework has on its command line.
//
// An application derives from this class and looks at the same arguments again for options of its own; so
// what isn't known here is skipped, and the arguments stay as they are.
#pragma once

#include "classes/common/CKPCAFString.h"
#include "utillib/DuzResult.h"

#include <cstdint>
#include <vector>

class CKPCAFCfgCmdLine {
  public:
    // Options are compared with case. After help was asked for, DUZ_RESULT_FAIL. A value that is refused
    // doesn't keep the options behind it from being read.
    DUZ_RESULT ParseCmdLineArgs(int in_nArgs, char** in_ppszArgs);

    CKPCAFString mstrApplicationName;       // -name
    std::uint32_t mfDaemon = 0;             // -d
    std::uint32_t mfDb = 0;                 // -db: management applications run this one
    CKPCAFString mstrConfigFile;            // -c
    CKPCAFString mstrDbConfigFile;          // what takes the place of -c with -db; no option fills it
    std::uint16_t mun16GwPort = 0;          // -gw
    CKPCAFString mstrGwAddress0;            // -gw_addr_0
    CKPCAFString mstrGwAddress1;            // -gw_addr_1
    CKPCAFString mstrAdapter;               // -adapter, whole
    std::vector<CKPCAFString> mstrAdapters; // the same, split at its commas
};
