#include "classes/common/CKPCAFString.h"

#include <gtest/gtest.h>

#include <random>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

void ExpectText(const CKPCAFString& strText, const std::string& expected)
{
    EXPECT_EQ(std::string(strText.c_str(), strText.length()), expected);
    EXPECT_EQ(strText.c_str()[strText.length()], '\0');
}

// Whatever is done to a text, whether it lies inside the object or on the heap, and also when a part of the
// text itself is the argument, gives what the standard string gives.
TEST(String, FollowsTheStandardString)
{
    std::mt19937 random(1);
    const auto Below = [&](std::size_t limit) { return static_cast<std::size_t>(random() % limit); };

    std::vector<CKPCAFString> ours(3);
    std::vector<std::string> standard(3);
    for (int i = 0; i < 20000; ++i) {
        const std::size_t to = Below(3), from = Below(3);
        CKPCAFString& strOur = ours[to];
        std::string& standardOne = standard[to];
        const std::size_t skip = Below(standard[from].size() + 1);
        const char* const pszPart = ours[from].c_str() + skip;
        const std::string part = standard[from].substr(skip);
        switch (Below(9)) {
        case 0:
            strOur = ours[from];
            standardOne = standard[from];
            break;
        case 1:
            strOur = pszPart;
            standardOne = part;
            break;
        case 2:
            strOur += pszPart;
            standardOne += part;
            break;
        case 3:
            strOur = std::move(ours[from]);
            standardOne = standard[from];
            if (to != from) {
                ExpectText(ours[from], "");
                standard[from].clear();
            }
            break;
        case 4: {
            const std::size_t position = Below(standardOne.size() + 1);
            strOur.Insert(pszPart, position);
            standardOne.insert(position, part);
            break;
        }
        case 5:
            strOur.Format("%s-%d", pszPart, i);
            standardOne = part + "-" + std::to_string(i);
            break;
        case 6:
            strOur = "x" + ours[from] + "y" + strOur;
            standardOne = "x" + standard[from] + "y" + standardOne;
            break;
        case 7:
            strOur.AppendData("abc", 2);
            standardOne += "ab";
            break;
        case 8:
            ASSERT_EQ(strOur == ours[from], standardOne == standard[from]);
            ASSERT_EQ(strOur < ours[from], standardOne < standard[from]);
            break;
        }
        if (standardOne.size() > 3000) {
            strOur.Clear();
            standardOne.clear();
        }
        ExpectText(strOur, standardOne);
        ASSERT_FALSE(HasFailure()) << "step " << i;
    }
}

TEST(String, TakesNullForEmpty)
{
    const char* const pszNull = nullptr;
    CKPCAFString strText(pszNull);
    ExpectText(strText, "");
    EXPECT_TRUE(strText == pszNull);
    strText = "a";
    strText += pszNull;
    strText.Insert(pszNull, 1).AppendData(nullptr, 5);
    ExpectText(strText + pszNull, "a");
    strText = pszNull;
    ExpectText(strText, "");
}

TEST(String, ConvertsCase)
{
    CKPCAFString strText = "aZ_\xE9";
    EXPECT_TRUE(strText.duz_toupper(false) == "AZ_\xE9");
    EXPECT_TRUE(strText == "aZ_\xE9");
    EXPECT_TRUE(strText.duz_toupper(true) == "AZ_\xE9");
    EXPECT_TRUE(strText == "AZ_\xE9");
    EXPECT_TRUE(std::as_const(strText).duz_tolower() == "az_\xE9");
    EXPECT_TRUE(strText.duz_tolower(true) == strText);
}

TEST(String, RefusesAPositionBehindTheEnd)
{
    CKPCAFString strText = "ab";
    EXPECT_THROW(strText.Insert("c", 3), std::out_of_range);
    EXPECT_TRUE(strText == "ab");
}

} // namespace
