#include "classes/common/RevudLog.h"

#include "LogCapture.h"
#include "classes/common/CKPCAFException.h"

#include <gtest/gtest.h>

#include <new>
#include <stdexcept>

namespace {

TEST(RevudLog, GoesToStandardErrorUntilSomebodyTakesIt)
{
    testing::internal::CaptureStderr();
    REVUD::LogTrace(KPMSG, "one %d", 1);
    REVUD::LogTrace(KPERR, "two\n");
    {
        LogCapture log;
        REVUD::LogTrace(KPLV2, "three %s", "x");
        EXPECT_EQ(log.Text(), "three x");
    }
    REVUD::LogTrace(KPERR, "four");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "one 1\ntwo\nfour\n");
}

TEST(RevudLog, TurnsExceptionsIntoCodesAndLinesOnce)
{
    const struct {
        void (*pFctThrow)();
        DUZ_RESULT result;
        const char* pszReason;
    } CASES[] = {
        {[] { throw std::bad_alloc(); }, 0x82000012, "std::bad_alloc"},
        {[] { throw std::length_error("x"); }, 0x8200000A, "std::length_error"},
        {[] { throw std::out_of_range("x"); }, 0x82000006, "std::out_of_range"},
        {[] { throw CKPCAFNewException("gone", 0x82000004); }, 0x82000004, "CKPCAFNewException: gone"},
    };
    for (const auto& test : CASES) {
        LogCapture log;
        const DUZ_RESULT result = REVUD::CatchToResult(
            "Class::Method",
            [&] {
                test.pFctThrow();
                return DUZ_RESULT_OK;
            },
            "some/dir/File.cpp", 12);
        EXPECT_EQ(result, test.result);
        char szLine[128];
        std::snprintf(szLine, sizeof(szLine), "Class::Method: %s (%X) File.cpp:12\n", test.pszReason,
                      test.result);
        EXPECT_EQ(log.Text(), szLine);
    }
    EXPECT_THROW(REVUD::CatchToResult("", []() -> DUZ_RESULT { throw 1; }), int);
}

} // namespace
