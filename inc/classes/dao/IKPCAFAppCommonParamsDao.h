// Where an application finds the parameters that all applications of the framework have in common.
//
// What the store doesn't mention keeps the value that it has. When something is wrong nothing is changed.
#pragma once

#include "classes/cli/CKPCAFCliParams.h"
#include "classes/comm/CKPCAFCommParams.h"
#include "classes/log/CKPCAFLogParams.h"
#include "utillib/DuzResult.h"

class IKPCAFAppCommonParamsDao {
  public:
    virtual ~IKPCAFAppCommonParamsDao() = default;

    virtual DUZ_RESULT Init() = 0;
    virtual DUZ_RESULT Reload() = 0;
    virtual DUZ_RESULT GetParams(CKPCAFLogParams& io_Params) = 0;
    // The number is for stores that hold several connections.
    virtual DUZ_RESULT GetParams(CKPCAFCommParams& io_Params, unsigned int in_un32Number) = 0;
    // Whether the console is headless is for the application to say, never for the store.
    virtual DUZ_RESULT GetParams(CKPCAFCliParams& io_Params) = 0;
};
