// What can be set about the log.
#pragma once

#include "classes/common/CKPCAFString.h"
#include "classes/log/RevudSubModule.h"

#include <array>
#include <cstdint>

enum class CKPCAFLogFormat : std::uint32_t { Text, Xml };

struct CKPCAFLogParams {
    static constexpr std::uint32_t MIN_FILE_SIZE = 10240;
    static constexpr std::uint32_t MAX_FILE_SIZE = 104857600;
    static constexpr _DUZ_TRACE_LEVEL MAX_LEVEL = KPLV4;
    // For a sub-module: the common level holds.
    static constexpr _DUZ_TRACE_LEVEL COMMON_LEVEL = 0xFFFFFFFF;

    CKPCAFLogParams() { maSubModuleLevels.fill(COMMON_LEVEL); }

    CKPCAFString mstrApplicationName; // empty: the program's own name
    // While no console shows the lines, they are printed on standard output. Errors then always appear, on
    // standard error.
    std::uint32_t mfConsoleEcho = 1;

    // What the names of the files begin with; the date and the segment follow. Empty: the application's name,
    // in the working directory.
    CKPCAFString mstrPath;
    CKPCAFLogFormat mFormat = CKPCAFLogFormat::Text;
    std::uint32_t mun32MaxFileSize = 10 * 1024 * 1024;
    std::uint32_t mun32MaxFilesPerDay = 100; // older ones of this process are deleted; 0 keeps all
    std::uint32_t mfCompress = 1;            // closed files

    _DUZ_TRACE_LEVEL mLevel = KPLV2;
    std::array<_DUZ_TRACE_LEVEL, REVUD_NB_SUBMODULES> maSubModuleLevels;
};
