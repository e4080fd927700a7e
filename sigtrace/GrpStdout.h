// The process's standard output as the output of groups. A reader takes it for one capture, so all groups
// that write there share one stream, one header and one kind of packets.
#pragma once

#include "classes/common/CKPCAFFile.h"

#include <cstdint>
#include <memory>

// In place of a capture's link type.
constexpr std::uint32_t GRP_STDOUT_TEXT = 0xFFFFFFFF;

struct GrpStdout {
    GrpStdout(std::uint32_t in_un32LinkType, const CKPCAFFileParams& in_FileParams)
        : mun32LinkType(in_un32LinkType), mFile(&in_FileParams)
    {
    }

    const std::uint32_t mun32LinkType;
    bool mfHeaderWritten = false;
    std::uint32_t mun32LastLinkNumber = 0; // links of different groups lie in one capture
    CKPCAFFile mFile;

    // Null when the stream carries something else already. The stream ends with the last group that holds it.
    // Called under the controller's lock, like all of the groups.
    static std::shared_ptr<GrpStdout> Join(std::uint32_t in_un32LinkType,
                                           const std::atomic<std::uint32_t>* in_pfQuit);
};
