#include "GrpFileName.h"

#include "AppendFormat.h"

namespace {

constexpr std::string_view STDOUT_PATH = ":STDOUT:"; // means the standard output to a file object
// Leaves room for the rest within what file systems take.
constexpr std::size_t MAX_STEM = 240;

} // namespace

std::string GrpFileStem(std::string_view in_GroupName, bool in_fTrusted)
{
    const bool fStdout = in_GroupName.starts_with(STDOUT_PATH);
    std::string stem = fStdout ? "_" : "";
    stem += in_GroupName.substr(fStdout ? STDOUT_PATH.size() : 0);
    if (in_fTrusted)
        return stem;
    for (char& c : stem) {
        const auto un8Char = static_cast<unsigned char>(c);
        if (c == '/' || un8Char < 0x20 || un8Char == 0x7F)
            c = '_';
    }
    if (stem.starts_with('.'))
        stem[0] = '_';
    return stem.substr(0, MAX_STEM);
}

std::string GrpFileName(const std::string& in_Stem, std::uint32_t in_un32Index, const char* in_pszExtension)
{
    std::string name = in_Stem;
    AppendFormat(name, "_%03u.%s", in_un32Index, in_pszExtension);
    return name;
}
