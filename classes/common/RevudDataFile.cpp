#include "classes/common/RevudDataFile.h"

#include "classes/common/CKPCAFFile.h"

#include <algorithm>
#include <cstdlib>
#include <string>

CKPCAFString REVUD::FindDataFile(const char* in_pszName)
{
    std::string directories;
    for (const char* const pszVariable : {"KP_PKG_PATH", "DEV_BASE"}) {
        if (const char* const pszValue = std::getenv(pszVariable))
            directories.append(pszValue).append(":");
    }
    directories += KP_DATA_DIRECTORY;

    for (std::size_t start = 0; start <= directories.size();) {
        const std::size_t end = std::min(directories.find(':', start), directories.size());
        if (end != start) {
            const std::string path = directories.substr(start, end - start) + "/" + in_pszName;
            if (CKPCAFFile::IsFile(path.c_str()))
                return path.c_str();
        }
        start = end + 1;
    }
    return {};
}
