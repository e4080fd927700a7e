#include "classes/cfg/CKPCAFCfgFileXml.h"

#include "../common/LogCapture.h"
#include "TempDir.h"

#include <gtest/gtest.h>

#include <string>

namespace {

constexpr const char* DTD = "<!ELEMENT tool (part*)>\n"
                            "<!ELEMENT part (item*)>\n"
                            "<!ELEMENT item EMPTY>\n"
                            "<!ATTLIST item id CDATA #REQUIRED size CDATA '0x10' on CDATA 'yes'>\n";
constexpr const char* CATALOG = "<?xml version='1.0'?>\n"
                                "<catalog xmlns='urn:oasis:names:tc:entity:xmlns:xml:catalog'>\n"
                                "<system systemId='tool.dtd' uri='types/tool.dtd'/>\n"
                                "</catalog>\n";

class CKPCAFCfgFileXmlTest : public testing::Test {
  protected:
    CKPCAFCfgFileXmlTest()
    {
        std::filesystem::create_directory(mDir.Path() + "/types");
        mDir.Write("types/tool.dtd", DTD);
        mDir.Write("kpcatalog.xml", CATALOG);
        setenv("KP_PKG_PATH", ("/nowhere:" + mDir.Path()).c_str(), 1);
    }
    ~CKPCAFCfgFileXmlTest() override { unsetenv("KP_PKG_PATH"); }

    DUZ_RESULT Open(const std::string& text)
    {
        mFile.SetDbName(mDir.Write("tool.xml", text).c_str());
        return mFile.Open(CKPCAF_CFG_MODE_READ);
    }
    std::uint32_t Count(const char* pszPath)
    {
        std::uint32_t un32Count = 99;
        EXPECT_EQ(mFile.GetCount(pszPath, &un32Count), DUZ_RESULT_OK);
        return un32Count;
    }
    std::uint32_t Number(const char* pszPath, std::uint32_t un32Index, const char* pszField)
    {
        std::uint32_t un32Value = 99;
        EXPECT_EQ(mFile.Get(pszPath, un32Index, pszField, &un32Value), DUZ_RESULT_OK);
        return un32Value;
    }

    TempDir mDir;
    LogCapture mLog;
    CKPCAFCfgFileXml mFile{"", 1};
};

} // namespace

TEST_F(CKPCAFCfgFileXmlTest, PathsLeadToElements)
{
    ASSERT_EQ(Open("<tool>\n<part><item id='1'/><item id='2'/></part>\n"
                   "<part/><part>\n<item id='3'/>\n<item id='4'/><item id='5'/></part></tool>"),
              DUZ_RESULT_OK);
    EXPECT_EQ(mLog.Text(), "");

    const struct {
        const char* pszPath;
        std::uint32_t un32Count;
    } COUNTS[] = {
        {"tool", 1},          {"tool:part", 3},          {"tool:part:item", 2},     {"tool:part:[0]:item", 2},
        {"tool:part:[2]", 1}, {"tool:part:[2]:item", 3}, {"tool:part:[1]:item", 0}, {"tool:part:[3]:item", 0},
        {"part", 0},          {"tool:part:[x]:item", 0}, {"tool:part:[0]:[0]", 0},  {"", 0},
        {"tool:", 0},         {"tool:none:[0]:item", 0},
    };
    for (const auto& count : COUNTS)
        EXPECT_EQ(Count(count.pszPath), count.un32Count) << count.pszPath;

    EXPECT_EQ(Number("tool:part:item", 1, "id"), 2u);
    EXPECT_EQ(Number("tool:part:[2]:item", 2, "id"), 5u);
    EXPECT_EQ(Number("tool:part:[2]:item:[1]", 0, "id"), 4u);
    std::uint32_t un32Line = 0;
    EXPECT_EQ(mFile.GetLineNumber("tool:part:[2]:item", 1, "id", &un32Line), DUZ_RESULT_OK);
    EXPECT_EQ(un32Line, 5u);

    std::uint32_t un32Value = 99;
    EXPECT_EQ(mFile.Get("tool:part:[2]:item:[1]", 1, "id", &un32Value), DUZ_RESULT_NOT_FOUND);
    EXPECT_EQ(un32Value, 0u);
    EXPECT_TRUE(mLog.Contains("Element (tool:part:[2]:item:[1]) not found."));
}

TEST_F(CKPCAFCfgFileXmlTest, ValuesAreReadAsWhatTheyAreAskedFor)
{
    ASSERT_EQ(Open("<tool><part><item id='010' on='OFF'/><item id='any' on='False'/><item id='-1' on='0'/>"
                   "<item id='99999999999' on='No'/><item id='&lt;&#233;' on=''/></part></tool>"),
              DUZ_RESULT_OK);
    const char* const pszPath = "tool:part:item";
    const std::uint32_t NUMBERS[] = {8, 0, 0xFFFFFFFF, 0xFFFFFFFF, 0};
    for (std::uint32_t i = 0; i < 5; ++i) {
        EXPECT_EQ(Number(pszPath, i, "id"), NUMBERS[i]);
        std::uint8_t fOn = 9;
        EXPECT_EQ(mFile.Get(pszPath, i, "on", &fOn), DUZ_RESULT_OK);
        EXPECT_EQ(fOn, i == 4) << i;
    }

    char szText[5] = "full";
    EXPECT_EQ(mFile.Get(pszPath, 4, "id", 4, szText), DUZ_RESULT_OK);
    EXPECT_STREQ(szText, "<\xC3\xA9");
    EXPECT_EQ(mFile.Get(pszPath, 4, "id", 3, szText), DUZ_RESULT_BUFFER_TOO_SMALL);
    EXPECT_STREQ(szText, "");
    EXPECT_TRUE(mLog.Contains("The length of the field is bigger than in_un32FieldValueMaximumLength"));

    mLog.Text();
    EXPECT_EQ(mFile.Get(pszPath, 0, "none", 4, szText), DUZ_RESULT_NOT_FOUND);
    EXPECT_EQ(mLog.Text(), "") << "an attribute may be missing";
}

// Also when the file says something else about its type.
TEST_F(CKPCAFCfgFileXmlTest, DefaultsComeFromTheDocumentType)
{
    for (const char* const pszDocType :
         {"", "<!DOCTYPE tool>", "<!DOCTYPE tool SYSTEM '/nowhere/other.dtd'>"}) {
        ASSERT_EQ(Open(pszDocType + std::string("<tool><part><item id='1'/></part></tool>")), DUZ_RESULT_OK);
        EXPECT_EQ(Number("tool:part:item", 0, "size"), 16u) << pszDocType;
        EXPECT_EQ(mLog.Text(), "") << pszDocType;
    }
}

TEST_F(CKPCAFCfgFileXmlTest, ErrorsNameFileAndLine)
{
    const struct {
        const char* pszText;
        const char* pszError;
    } CASES[] = {
        {"<tool>\n<part>\n</tool>", "/tool.xml:3: Opening and ending tag mismatch"},
        {"<tool>\n<part>\n<item/></part></tool>", "/tool.xml:3: Element item does not carry attribute id"},
        {"<tool>\n<part/>\n\n<other/></tool>", "/tool.xml:4: No declaration for element other"},
        {"", "/tool.xml:1: Document is empty"},
    };
    for (const auto& test : CASES) {
        EXPECT_EQ(Open(test.pszText), DUZ_RESULT_INVALID_CONFIG);
        EXPECT_TRUE(mLog.Contains(test.pszError)) << mLog.Text();
        EXPECT_EQ(mFile.IsOpened(), 0u);
    }
    mFile.SetDbName("/nowhere/tool.xml");
    EXPECT_EQ(mFile.Open(CKPCAF_CFG_MODE_READ), DUZ_RESULT_NOT_FOUND);
    EXPECT_TRUE(mLog.Contains("/nowhere/tool.xml: No such file"));

    std::uint32_t un32Value = 0;
    EXPECT_EQ(mFile.Get("tool", 0, "id", &un32Value), DUZ_RESULT_INVALID_OPERATION);
    EXPECT_EQ(Count("tool"), 0u);
}

TEST_F(CKPCAFCfgFileXmlTest, WithoutADocumentTypeTheFileIsReadUnchecked)
{
    const std::string path = mDir.Write("tool.xml", "<unknown size='7'><x/></unknown>");
    mFile.SetDbName(path.c_str());
    EXPECT_EQ(mFile.Open(CKPCAF_CFG_MODE_READ), DUZ_RESULT_OK);
    EXPECT_TRUE(mLog.Contains("unknown.dtd"));
    EXPECT_EQ(Number("unknown", 0, "size"), 7u);

    mLog.Text();
    CKPCAFCfgFileXml unchecked(path.c_str(), 0);
    EXPECT_EQ(unchecked.Open(CKPCAF_CFG_MODE_READ), DUZ_RESULT_OK);
    EXPECT_EQ(mLog.Text(), "");
}

TEST_F(CKPCAFCfgFileXmlTest, ACatalogOfItsOwnComesFirst)
{
    const TempDir other;
    other.Write("tool.dtd", "<!ELEMENT tool EMPTY><!ATTLIST tool size CDATA '3'>");
    const std::string catalog =
        other.Write("mine.xml", "<catalog xmlns='urn:oasis:names:tc:entity:xmlns:xml:"
                                "catalog'><system systemId='tool.dtd' uri='tool.dtd'/>"
                                "</catalog>");
    setenv("KP_XML_CATALOG", catalog.c_str(), 1);
    EXPECT_EQ(Open("<tool/>"), DUZ_RESULT_OK);
    unsetenv("KP_XML_CATALOG");
    EXPECT_EQ(Number("tool", 0, "size"), 3u);
}
