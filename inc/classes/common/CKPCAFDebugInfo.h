// A place in the source, which pools and buffers name in their diagnostics. Written as {} it is the place
// of the call.
#pragma once

#include <cstdint>

struct CKPCAFDebugInfo {
    CKPCAFDebugInfo(const char* in_pszFile = __builtin_FILE(), std::uint32_t in_un32Line = __builtin_LINE())
        : mpszFile(in_pszFile), mun32Line(in_un32Line)
    {
    }

    const char* mpszFile;
    std::uint32_t mun32Line;
};
