#include "LogFiles.h"

#include "LogDirectory.h"
#include "TestClock.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <sstream>

namespace {

using Names = std::vector<std::string>;

constexpr std::time_t DAY = 24 * 3600;
constexpr std::time_t NOON = 1'797'163'200; // 2026-12-13 12:00:00 UTC

class Files : public testing::Test {
  protected:
    Files()
    {
        setenv("TZ", "UTC0", 1);
        tzset();
        mParams.mstrApplicationName = "app";
        mParams.mstrPath = (mDirectory.Path() + "/log").c_str();
        mParams.mfCompress = 0;
    }
    void Write(std::time_t time, const std::string& strText)
    {
        mFiles.Write({KPMSG, REVUD_SUBMODULE_BASE, {time, 0}, strText.c_str()});
    }
    void Open(std::time_t now)
    {
        SetClock(now);
        mFiles.SetParam(mParams);
    }
    Names TextsOf(const std::string& strName) const
    {
        Names texts;
        std::istringstream text(mDirectory.Read(strName));
        for (std::string line; std::getline(text, line);)
            texts.push_back(line.substr(line.find(" MSG ") + 5));
        return texts;
    }

    LogDirectory mDirectory;
    CKPCAFLogParams mParams;
    LogFiles mFiles;
};

TEST_F(Files, FollowTheDateButNotTheDisorderOfThreads)
{
    const std::time_t midnight = NOON + DAY / 2;
    Open(midnight - 1);
    Write(midnight - 1, "old day");
    Write(midnight, "new day");
    Write(midnight - 1, "late");
    Write(midnight - 1, "late too");
    Write(midnight, "new day too");
    Write(NOON, "clock set back");
    EXPECT_EQ(mFiles.Close(), 0u);
    EXPECT_EQ(mDirectory.Names(),
              (Names{"log_2026-12-13.log", "log_2026-12-13_seg001.log", "log_2026-12-14.log"}));
    EXPECT_EQ(TextsOf("log_2026-12-13.log").size(), 2u);
    EXPECT_EQ(TextsOf("log_2026-12-14.log").size(), 5u);
    EXPECT_EQ(TextsOf("log_2026-12-13_seg001.log").back(), "clock set back");
}

TEST_F(Files, NeverTouchWhatOthersHaveWritten)
{
    for (const char* const pszName :
         {"log_2026-12-13.log", "log_2026-12-13_seg001.log.gz", "log_2026-12-13_seg003.log"})
        std::ofstream(mDirectory.Path() + "/" + pszName) << "other";
    mParams.mun32MaxFilesPerDay = 1;
    Open(NOON);
    CKPCAFString strOld, strNew;
    ASSERT_EQ(mFiles.Rotate(&strOld, &strNew), DUZ_RESULT_OK);
    const std::string strBase = mDirectory.Path() + "/log_2026-12-13_seg";
    EXPECT_EQ(strOld.c_str(), strBase + "002.log");
    EXPECT_EQ(strNew.c_str(), strBase + "004.log");
    EXPECT_TRUE(mFiles.GetPath() == strNew);
    mFiles.Close();
    for (const char* const pszName :
         {"log_2026-12-13.log", "log_2026-12-13_seg001.log.gz", "log_2026-12-13_seg003.log"})
        EXPECT_EQ(mDirectory.Read(pszName), "other");
    EXPECT_EQ(mDirectory.Names().size(), 4u);
}

TEST_F(Files, KeepToTheirSizeAndNumberAndCompress)
{
    mParams.mun32MaxFileSize = CKPCAFLogParams::MIN_FILE_SIZE;
    mParams.mun32MaxFilesPerDay = 3;
    mParams.mfCompress = 1;
    Open(NOON);
    for (int i = 0; i < 1000; ++i)
        Write(NOON, std::to_string(i) + std::string(100, '.'));
    EXPECT_EQ(mFiles.Close(), 0u);

    const Names names = mDirectory.Names();
    ASSERT_EQ(names.size(), 3u);
    EXPECT_EQ(names[0].substr(names[0].size() - 7), ".log.gz");
    EXPECT_EQ(names[1].substr(names[1].size() - 7), ".log.gz");
    EXPECT_EQ(names[2].substr(names[2].size() - 4), ".log");
    int nExpected = 0;
    for (const std::string& name : names) {
        EXPECT_LE(mDirectory.Read(name).size(), mParams.mun32MaxFileSize);
        const Names texts = TextsOf(name);
        EXPECT_EQ(texts[0].substr(0, 16), "Application app,");
        if (nExpected == 0)
            nExpected = std::stoi(texts[1]);
        for (std::size_t i = 1; i < texts.size(); ++i)
            EXPECT_EQ(std::stoi(texts[i]), nExpected++);
    }
    EXPECT_EQ(nExpected, 1000);
}

TEST_F(Files, AreWholeXmlWithAStyleSheetBeside)
{
    mParams.mFormat = CKPCAFLogFormat::Xml;
    Open(NOON);
    Write(NOON + DAY, "second");
    EXPECT_EQ(mFiles.Close(), 0u);
    EXPECT_EQ(mDirectory.Names(), (Names{"kplog.xsl", "log_2026-12-13.log", "log_2026-12-14.log"}));
    EXPECT_FALSE(mDirectory.Read("kplog.xsl").empty());
    for (const char* const pszName : {"log_2026-12-13.log", "log_2026-12-14.log"}) {
        const std::string strText = mDirectory.Read(pszName);
        EXPECT_EQ(strText.find("<?xml version=\"1.0\""), 0u);
        EXPECT_NE(strText.find("href=\"kplog.xsl\"?>\n<log app=\"app\" host=\""), strText.npos);
        EXPECT_EQ(strText.substr(strText.size() - 16), "</trace>\n</log>\n");
    }
}

} // namespace
