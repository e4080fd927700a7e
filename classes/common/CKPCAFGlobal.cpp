#include "classes/common/CKPCAFGlobal.h"

CKPCAFGlobal* nmpCaf = nullptr;
