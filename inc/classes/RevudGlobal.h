// One call brings the whole framework up, or down, or gives it new parameters.
#pragma once

#include "classes/cli/CKPCAFCliParams.h"
#include "classes/comm/CKPCAFCommParams.h"
#include "classes/common/CKPCAFGlobal.h"
#include "classes/log/CKPCAFLogParams.h"
#include "utillib/DuzResult.h"

#include <atomic>
#include <cstdint>

struct CKPCAFTestParams;
struct CKPCMCLibParams;

// A module without parameters stays down.
struct CKPCAFGlobalsParams {
    void Clear() { *this = {}; }

    std::uint32_t mfStartComm = 1; // connect the host library
    std::uint32_t mfStartTest = 1; // start the test harness
    CKPCAFLogParams* mpLogParams = nullptr;
    CKPCAFTestParams* mpTestParams = nullptr;
    CKPCAFCommParams* mpCommParams = nullptr;
    CKPCAFCliParams* mpCliParams = nullptr;
    std::atomic<std::uint32_t>* mpfQuit =
        nullptr; // set when the application shall end; goes with the console
    CKPCMCLibParams* mpCmcLibParams = nullptr;
};

namespace REVUD {

// Before any other call of the framework.
DUZ_RESULT GlobalInit();

// Takes down the modules that have no parameters any more, then brings up or changes those that have. What
// was brought up before a failure stays up.
DUZ_RESULT GlobalSetParam(CKPCAFGlobalsParams& in_Params);

// Returns when no module is stuck.
DUZ_RESULT GlobalPoll();

// Takes down what is still up.
DUZ_RESULT GlobalUninit();

} // namespace REVUD
