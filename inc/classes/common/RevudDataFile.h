// The files that the system brings along: style sheets, document types, catalogues.
#pragma once

#include "classes/common/CKPCAFString.h"

namespace REVUD {

// The path of a file, or an empty text. Looked for in the directories of KP_PKG_PATH (separated by ':'),
// in that of DEV_BASE, then where the system is installed.
CKPCAFString FindDataFile(const char* in_pszName);

} // namespace REVUD
