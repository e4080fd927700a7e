#include "Trace.h"

#include "LibContext.h"
#include "OpenLibrary.h"

#include <atomic>
#include <cstring>
#include <memory>
#include <thread>

namespace {

constexpr std::uint32_t QUEUED = 1;
constexpr std::uint32_t AT_ONCE = 2;

using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

File TemporaryFile()
{
    return {std::tmpfile(), std::fclose};
}

std::string ContentOf(const File& file)
{
    std::string content;
    std::rewind(file.get());
    for (int n = 0; (n = std::fgetc(file.get())) != EOF;)
        content += static_cast<char>(n);
    return content;
}

class TraceModes : public testing::TestWithParam<std::uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Trace, TraceModes, testing::Values(QUEUED, AT_ONCE));

TEST_P(TraceModes, ShapesLinesAndKeepsTheirOrder)
{
    OpenLibrary lib([](_DUZ_LIB_PARAMS& params) { params.un32TraceMode = GetParam(); });
    const std::size_t nbBefore = lib.Errors.Lines().size();
    DUZ_LOG_ERR(lib, "\n\nabc %d", 1);
    DUZ_LOG_ERR(lib, "\n");
    DUZ_LOG_ERR(lib, "%s", "\nnot the format's");
    DUZ_LOG_ERR(lib, "%s", ""); // nothing to write
    DUZ_LOG_ERR(lib, "\x1B[31m%s\x1B[0m", "red");
    DUZ_LOG_ERR(lib, "%s", std::string(3000, 'x').c_str());
    DUZ_LOG_ERR(lib, "last");
    ASSERT_TRUE(lib.Errors.Wait("last"));
    std::vector<std::string> lines = lib.Errors.Lines();
    lines.erase(lines.begin(), lines.begin() + static_cast<std::ptrdiff_t>(nbBefore));
    EXPECT_EQ(lines, (std::vector<std::string>{"abc 1", "\n", "\nnot the format's", "\x1B[31mred\x1B[0m",
                                               std::string(2046, 'x'), "last"}));
}

TEST_P(TraceModes, SortsLinesByLevelAndOutput)
{
    const File errors = TemporaryFile();
    const File traces = TemporaryFile();
    LineCollector traceLines;
    OpenLibrary lib([&](_DUZ_LIB_PARAMS& params) {
        params.un32TraceMode = GetParam();
        params.un32TraceLevel = 3;
        params.pErrorFile = errors.get();
        params.pTraceFile = traces.get();
        params.pFctTracePrint = OpenLibrary::Collect;
        params.pTracePrintContext = &traceLines;
    });
    EXPECT_FALSE(DuzTracesLevel(lib, 2));
    EXPECT_TRUE(DuzTracesLevel(lib, 3));
    DUZ_LOG_TRC(lib, 2, "below\n");
    DUZ_LOG_TRC(lib, 3, "trace\n");
    DUZ_LOG_ERR(lib, "error\n");
    lib.Close(); // writes what is queued

    EXPECT_EQ(traceLines.Count("below") + lib.Errors.Count("below"), 0u);
    EXPECT_EQ(traceLines.Count("trace\n"), 1u);
    EXPECT_EQ(traceLines.Count("error"), 0u);
    EXPECT_EQ(lib.Errors.Count("error\n"), 1u);
    EXPECT_EQ(lib.Errors.Count("trace\n"), 0u);
    EXPECT_NE(ContentOf(traces).find("trace\n"), std::string::npos);
    EXPECT_NE(ContentOf(errors).find("error\n"), std::string::npos);
}

// Both would never come to an end if the callback got its own lines.
TEST_P(TraceModes, CallbackMayLogAndMayNotClose)
{
    struct Context {
        LineCollector lines;
        std::atomic<DUZ_RESULT> closeResult = DUZ_RESULT_API_OK;
    } context;
    const File errors = TemporaryFile();
    OpenLibrary lib([&](_DUZ_LIB_PARAMS& params) {
        params.un32TraceMode = GetParam();
        params.pErrorFile = errors.get();
        params.pErrorPrintContext = &context;
        params.pFctErrorPrint = [](void* pContext, DUZ_LIB_HANDLE hLib, const char* pszText) {
            auto& own = *static_cast<Context*>(pContext);
            DUZ_LOG_ERR(hLib, "from the callback\n");
            DUZ_LIB_HANDLE hToClose = hLib;
            own.closeResult = DUZCloseLibEx(&hToClose);
            own.lines.Add(pszText);
        };
    });
    DUZ_LOG_ERR(lib, "from outside\n");
    ASSERT_TRUE(context.lines.Wait("from outside"));
    lib.Close();
    EXPECT_EQ(context.closeResult, DUZ_RESULT_API_INVALID_STATE);
    EXPECT_EQ(context.lines.Count("from the callback"), 0u);
    EXPECT_NE(ContentOf(errors).find("from the callback\n"), std::string::npos);
}

TEST(Trace, CountsWhatItDropsWhenTheOutputStalls)
{
    struct Context {
        LineCollector lines;
        std::atomic<bool> fStalled = false;
        std::atomic<bool> fGo = false;
    } context;
    OpenLibrary lib([&](_DUZ_LIB_PARAMS& params) {
        params.pErrorPrintContext = &context;
        params.pFctErrorPrint = [](void* pContext, DUZ_LIB_HANDLE, const char* pszText) {
            auto& own = *static_cast<Context*>(pContext);
            if (std::strcmp(pszText, "stall") == 0) {
                own.fStalled = true;
                own.fGo.wait(false);
            }
            own.lines.Add(pszText);
        };
    });
    DUZ_LOG_ERR(lib, "stall");
    while (!context.fStalled)
        std::this_thread::yield();
    for (int i = 0; i < 3000; ++i)
        DUZ_LOG_ERR(lib, "line %d", i);
    context.fGo = true;
    context.fGo.notify_all();

    ASSERT_TRUE(context.lines.Wait("dropped"));
    EXPECT_EQ(context.lines.Count("line "), DUZ_MAX_QUEUED_TRACES);
    EXPECT_EQ(context.lines.Lines().back(),
              "ERROR: Hostlib dropped 952 traces, due to higher traces rate than print rate\n");
}

TEST(Trace, PrintsAllQueuedLinesBeforeItCloses)
{
    OpenLibrary lib;
    for (int i = 0; i < 1000; ++i)
        DUZ_LOG_ERR(lib, "line %d\n", i);
    lib.Close();
    EXPECT_EQ(lib.Errors.Count("line "), 1000u);
}

TEST(Trace, FallsBackToTheStandardErrorStream)
{
    testing::internal::CaptureStderr();
    DUZ_LOG_ERR(nullptr, "no library\n");
    {
        OpenLibrary lib([](_DUZ_LIB_PARAMS& params) { params.pFctErrorPrint = nullptr; });
        EXPECT_EQ(DuzLogFailure(lib, "SomeCall", DUZ_RESULT_API_NULL_PARAM), DUZ_RESULT_API_NULL_PARAM);
    }
    const std::string text = testing::internal::GetCapturedStderr();
    EXPECT_NE(text.find("no library\n"), std::string::npos);
    EXPECT_NE(text.find("SomeCall: DUZ_RESULT_API_NULL_PARAM\n"), std::string::npos);
}

TEST(Trace, AppendsWithinTheBuffer)
{
    char szText[8];
    EXPECT_EQ(duz_snprintf(szText, sizeof(szText), "%s", "01234567890123456789"), 7u);
    EXPECT_STREQ(szText, "0123456");
}

// The complaints of the process's pools go to the library that opened first, and never to one that is closed.
TEST(Trace, PrintsForThePoolsWhileOpen)
{
    OpenLibrary first;
    {
        OpenLibrary second;
    }
    EXPECT_EQ(DUZPoolOfBuffersFreePrivate(nullptr, nullptr), DUZ_RESULT_NULL_PARAM);
    EXPECT_TRUE(first.Errors.Wait("DUZPool:BUG!!!"));
    first.Close();
    EXPECT_EQ(g_pFctDuzPoolOfBuffersvPrintf, nullptr);
    EXPECT_EQ(g_pCtxDuzPoolOfBuffersvPrintf, nullptr);
}

} // namespace
