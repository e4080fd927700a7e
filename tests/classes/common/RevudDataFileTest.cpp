#include "classes/common/RevudDataFile.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

TEST(RevudDataFile, TheEnvironmentGoesBeforeTheInstallation)
{
    const char* const pszName = "kplog.xsl";
    const std::string installed = REVUD::FindDataFile(pszName).c_str();
    EXPECT_TRUE(std::filesystem::exists(installed));

    const std::filesystem::path root = testing::TempDir() + "data files " + std::to_string(getpid());
    for (const char* const pszDirectory : {"base", "first", "second"}) {
        std::filesystem::create_directories(root / pszDirectory);
        std::ofstream(root / pszDirectory / pszName) << "x";
    }
    setenv("DEV_BASE", (root / "base").c_str(), 1);
    EXPECT_EQ(REVUD::FindDataFile(pszName), (root / "base" / pszName).c_str());
    setenv("KP_PKG_PATH",
           (":/nowhere:" + (root / "first").string() + ":" + (root / "second").string()).c_str(), 1);
    EXPECT_EQ(REVUD::FindDataFile(pszName), (root / "first" / pszName).c_str());
    EXPECT_EQ(REVUD::FindDataFile("none.xsl"), "");

    unsetenv("KP_PKG_PATH");
    unsetenv("DEV_BASE");
    EXPECT_EQ(REVUD::FindDataFile(pszName), installed.c_str());
    std::filesystem::remove_all(root);
}
