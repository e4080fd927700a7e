// The object that exists while the framework is up. Modules that can't do without the framework look for it.
#pragma once

#include "classes/common/CKPCAFMutex.h"

struct CKPCAFGlobal {
    CKPCAFMutex mMutex; // held while modules are brought up or down
};

// Null before REVUD::GlobalInit and after REVUD::GlobalUninit, which set it.
extern CKPCAFGlobal* nmpCaf;
