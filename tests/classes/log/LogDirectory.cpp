#include "LogDirectory.h"

#include <gtest/gtest.h>

#include <zlib.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

LogDirectory::LogDirectory()
{
    char szPath[] = "/tmp/logXXXXXX";
    mstrPath = mkdtemp(szPath);
}

LogDirectory::~LogDirectory()
{
    std::filesystem::remove_all(mstrPath);
}

std::vector<std::string> LogDirectory::Names() const
{
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(mstrPath))
        names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
}

std::string LogDirectory::Read(const std::string& strName) const
{
    const gzFile pFile = gzopen((mstrPath + "/" + strName).c_str(), "rb");
    EXPECT_NE(pFile, nullptr) << strName;
    if (!pFile)
        return {};
    std::string text;
    std::vector<char> buffer(1 << 20);
    int nSize;
    while ((nSize = gzread(pFile, buffer.data(), static_cast<unsigned>(buffer.size()))) > 0)
        text.append(buffer.data(), static_cast<std::size_t>(nSize));
    EXPECT_EQ(nSize, 0) << strName;
    EXPECT_EQ(gzclose(pFile), Z_OK) << strName;
    return text;
}
