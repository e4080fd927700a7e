// A directory with files for a test.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

class TempDir {
  public:
    TempDir()
    {
        // The blank: paths are not addresses.
        std::string path = testing::TempDir() + "framework test XXXXXX";
        EXPECT_NE(mkdtemp(path.data()), nullptr);
        mPath = path;
    }
    ~TempDir() { std::filesystem::remove_all(mPath); }
    TempDir(const TempDir&) = delete;
    TempDir& operator=(const TempDir&) = delete;

    // Returns the file's path.
    std::string Write(const char* pszName, const std::string& text) const
    {
        std::ofstream(mPath / pszName) << text;
        return mPath / pszName;
    }
    std::string Path() const { return mPath; }

  private:
    std::filesystem::path mPath;
};
