#include "CZUZerIzazuCfgCmdLine.h"

#include "classes/common/RevudLog.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

namespace {

using CmdLine = CZUZerIzazuCfgCmdLine;

constexpr const char* FUNCTION = "CZUZerIzazuCfgCmdLine::ParseCmdLineArgs";

constexpr std::uint32_t CmdLine::*PROTOCOLS[] = {&CmdLine::mfSs7, &CmdLine::mfIsdn, &CmdLine::mfCasr2,
                                                 &CmdLine::mfIp, &CmdLine::mfH248};

struct Option {
    std::string_view Name;
    const char* pszUsage;        // may be null
    bool fChoosesWhat;           // the first of these switches off all protocols that aren't named
    void (*pFctApply)(CmdLine&); // null when there is nothing else to do
};

constexpr Option OPTIONS[] = {
    {"-ss7", "   -ss7           Default ss7 trace activation", true, [](CmdLine& c) { c.mfSs7 = 1; }},
    {"-isdn", "   -isdn          Default isdn trace activation", true, [](CmdLine& c) { c.mfIsdn = 1; }},
    {"-lapd", "   -lapd          Default lapd trace activation", true, [](CmdLine& c) { c.mfIsdn = 1; }},
    {"-casr2", "   -casr2         Default casr2 trace activation", true, [](CmdLine& c) { c.mfCasr2 = 1; }},
    {"-ip", "   -ip            Default ip trace activation (sip and sigtran)", true,
     [](CmdLine& c) { c.mfIp = 1; }},
    {"-sip", nullptr, true, [](CmdLine& c) { c.mfIp = 1; }},
    {"-cap", "   -cap           CAP format enabled", false, [](CmdLine& c) { c.mfPcap = 1; }},
    {"-format", "   -format        Text format enabled (no cap file)", false,
     [](CmdLine& c) { c.mfPcap = 0; }},
    {"-old", "   -old           Old ISDN CAP format enabled", false,
     [](CmdLine& c) { c.mfPcap = c.mfOldIsdn = 1; }},
    {"-regroup", "   -regroup       Regroup entity of same type", false, [](CmdLine& c) { c.mfRegroup = 1; }},
    {"-single", "   -single        Individual file for each entity", false,
     [](CmdLine& c) { c.mfRegroup = 0; }},
    {"-e", "   -e XXXX        Execution time in milliseconds", false, nullptr},
    {"-x", "   -x             Casr2 format eXtended (with call state)", false,
     [](CmdLine& c) { c.mfCasr2Extended = 1; }},
    {"-h248", "   -h248          Default h248 trace activation", true, [](CmdLine& c) { c.mfH248 = 1; }},
    // What the file names is traced. The base has read its name.
    {"-c", nullptr, true, nullptr},
    {"-stdout",
     "   -stdout        Output traces to standard output\n"
     "                  Examples:\n"
     "                  ssh root@device \"zuzerizazu -ss7 -stdout\" | wireshark -k -i -\n",
     false, [](CmdLine& c) { c.mfStdout = 1; }},
};

constexpr std::string_view HELP[] = {"-help", "--help", "-h", "-?", "/h", "/?", "?"};

std::string_view ToLower(char* io_pszText)
{
    const std::string_view text = io_pszText;
    std::transform(text.begin(), text.end(), io_pszText,
                   [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c; });
    return text;
}

// Decimal, hexadecimal or octal, as in C. Less than 0 is no limit.
bool ReadDuration(const char* in_pszValue, std::uint32_t& out_un32DurationMs)
{
    char* pszEnd = nullptr;
    const long long n64Value = std::strtoll(in_pszValue, &pszEnd, 0);
    if (pszEnd == in_pszValue || *pszEnd != '\0')
        return false;
    const bool fLimit = n64Value >= 0 && n64Value < ZUZERIZAZU_DURATION_NO_LIMIT;
    out_un32DurationMs = fLimit ? static_cast<std::uint32_t>(n64Value) : ZUZERIZAZU_DURATION_NO_LIMIT;
    return true;
}

DUZ_RESULT ParseOwn(CmdLine& io_CmdLine, int in_nArgs, char** in_ppszArgs)
{
    bool fChosen = false;
    for (int i = 1; i < in_nArgs; ++i) {
        const std::string_view argument = ToLower(in_ppszArgs[i]);
        if (std::ranges::find(HELP, argument) != std::end(HELP)) {
            for (const Option& option : OPTIONS)
                if (option.pszUsage)
                    REVUD::LogTrace(KPMSG, "%s", option.pszUsage);
            return DUZ_RESULT_FAIL;
        }
        const Option* const pOption = std::ranges::find(OPTIONS, argument, &Option::Name);
        if (pOption == std::end(OPTIONS))
            continue;
        if (pOption->fChoosesWhat && !fChosen) {
            for (const auto pfProtocol : PROTOCOLS)
                io_CmdLine.*pfProtocol = 0;
            fChosen = true;
        }
        if (pOption->pFctApply)
            pOption->pFctApply(io_CmdLine);
        if (argument == "-e" && i + 1 < in_nArgs &&
            !ReadDuration(in_ppszArgs[++i], io_CmdLine.mun32DurationMs)) {
            CKPCAFString strReason;
            strReason.Format("Invalid argument '%s' for option '-e'", in_ppszArgs[i]);
            return REVUD::LogFailure(FUNCTION, strReason, DUZ_RESULT_INVALID_PARAM);
        }
    }
    return DUZ_RESULT_OK;
}

} // namespace

DUZ_RESULT CZUZerIzazuCfgCmdLine::ParseCmdLineArgs(int in_nArgs, char** in_ppszArgs)
{
    return REVUD::CatchToResult(FUNCTION, [&] {
        if (in_nArgs < 2)
            return REVUD::LogFailure(FUNCTION, "No parameter to parse on the command line",
                                     DUZ_RESULT_INVALID_PARAM);
        // Before the arguments are changed. It has said what it refuses, but help goes first.
        const DUZ_RESULT commonResult = CKPCAFCfgCmdLine::ParseCmdLineArgs(in_nArgs, in_ppszArgs);
        const DUZ_RESULT result = ParseOwn(*this, in_nArgs, in_ppszArgs);
        if (DuzFailed(result))
            return result;
        if (DuzFailed(commonResult))
            return commonResult;
        mstrAdapter.duz_toupper(true);

        if (!mfStdout)
            return DUZ_RESULT_OK;
        // A stream has one header, and so packets of one kind.
        if (std::ranges::count_if(PROTOCOLS, [this](auto pf) { return this->*pf != 0; }) > 1)
            return REVUD::LogFailure(
                FUNCTION, "Only one (1) protocol is allowed at a time when \"stdout\" mode is being used",
                DUZ_RESULT_INVALID_PARAM);
        mfRegroup = 1;
        return DUZ_RESULT_OK;
    });
}
