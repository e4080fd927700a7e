#include "classes/common/RevudDataFile.h"

#include "classes/common/CKPCAFFile.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <string_view>
#include <system_error>

namespace {

// Relative to the program, unless the build gave an absolute path: so an installation can be moved.
std::filesystem::path InstalledDirectory()
{
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).parent_path() / KP_DATA_DIRECTORY;
}

} // namespace

CKPCAFString REVUD::FindDataFile(const char* in_pszName)
{
    for (const char* const pszVariable : {"KP_PKG_PATH", "DEV_BASE"}) {
        const char* const pszValue = std::getenv(pszVariable);
        std::string_view rest = pszValue ? pszValue : "";
        while (!rest.empty()) {
            const std::string_view directory = rest.substr(0, rest.find(':'));
            rest.remove_prefix(std::min(directory.size() + 1, rest.size()));
            const std::filesystem::path path = std::filesystem::path(directory) / in_pszName;
            if (!directory.empty() && CKPCAFFile::IsFile(path.c_str()))
                return path.c_str();
        }
    }
    const std::filesystem::path path = InstalledDirectory() / in_pszName;
    return CKPCAFFile::IsFile(path.c_str()) ? path.c_str() : "";
}
