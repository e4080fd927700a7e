#include "classes/cfg/CKPCAFCfgCmdLine.h"

#include "classes/common/RevudLog.h"

#include <algorithm>
#include <charconv>
#include <string_view>

namespace {

constexpr const char* FUNCTION = "CKPCAFCfgCmdLine::ParseCmdLineArgs";

// False when the value can't be used.
using TAKE_VALUE = bool (*)(CKPCAFCfgCmdLine& io_CmdLine, const char* in_pszValue);

template <CKPCAFString CKPCAFCfgCmdLine::*FIELD>
bool TakeText(CKPCAFCfgCmdLine& io_CmdLine, const char* in_pszValue)
{
    io_CmdLine.*FIELD = in_pszValue;
    return true;
}

bool TakePort(CKPCAFCfgCmdLine& io_CmdLine, const char* in_pszValue)
{
    const std::string_view value = in_pszValue;
    std::uint16_t un16Port = 0;
    const auto [pEnd, error] = std::from_chars(value.begin(), value.end(), un16Port);
    if (error != std::errc() || pEnd != value.end())
        return false;
    io_CmdLine.mun16GwPort = un16Port;
    return true;
}

bool TakeAdapters(CKPCAFCfgCmdLine& io_CmdLine, const char* in_pszValue)
{
    io_CmdLine.mstrAdapter = in_pszValue;
    io_CmdLine.mstrAdapters.clear();
    std::string_view rest = in_pszValue;
    while (!rest.empty()) {
        const std::string_view name = rest.substr(0, rest.find(','));
        rest.remove_prefix(std::min(name.size() + 1, rest.size()));
        if (!name.empty())
            io_CmdLine.mstrAdapters.emplace_back().AppendData(name.data(), name.size());
    }
    return true;
}

bool Skip(CKPCAFCfgCmdLine&, const char*)
{
    return true;
}

struct Option {
    const char* pszName;
    const char* pszUsage;
    TAKE_VALUE pFctTake;                      // null for a flag,
    std::uint32_t CKPCAFCfgCmdLine::*pFlag{}; // which is set here
};

// -port and -pid are given by programs that start this one, for their own use.
constexpr Option OPTIONS[] = {
    {"-name", "   -name XXXX     Application name", TakeText<&CKPCAFCfgCmdLine::mstrApplicationName>},
    {"-d", "   -d             Run as a daemon", nullptr, &CKPCAFCfgCmdLine::mfDaemon},
    {"-db", "   -db            Run under management applications", nullptr, &CKPCAFCfgCmdLine::mfDb},
    {"-c", "   -c XXXX        Configuration file", TakeText<&CKPCAFCfgCmdLine::mstrConfigFile>},
    {"-gw", "   -gw XXXX       Gateway port", TakePort},
    {"-gw_addr_0", "   -gw_addr_0 XX  Local address on the first network",
     TakeText<&CKPCAFCfgCmdLine::mstrGwAddress0>},
    {"-gw_addr_1", "   -gw_addr_1 XX  Local address on the second network",
     TakeText<&CKPCAFCfgCmdLine::mstrGwAddress1>},
    {"-port", "   -port XXXX     Accepted and ignored", Skip},
    {"-pid", "   -pid XXXX      Accepted and ignored", Skip},
    {"-adapter", "   -adapter X,Y   Adapter names", TakeAdapters},
};

bool AsksForHelp(std::string_view in_Argument)
{
    return in_Argument == "-help" || in_Argument == "--help" || in_Argument == "/?" || in_Argument == "?";
}

DUZ_RESULT Parse(CKPCAFCfgCmdLine& io_CmdLine, int in_nArgs, char** in_ppszArgs)
{
    if (in_nArgs < 2)
        return REVUD::LogFailure(FUNCTION, "No parameter to parse on the command line",
                                 DUZ_RESULT_INVALID_PARAM);

    DUZ_RESULT result = DUZ_RESULT_OK;
    for (int i = 1; i < in_nArgs; ++i) {
        const std::string_view argument = in_ppszArgs[i];
        if (AsksForHelp(argument)) {
            REVUD::LogTrace(KPMSG, "Options available:");
            for (const Option& option : OPTIONS)
                REVUD::LogTrace(KPMSG, "%s", option.pszUsage);
            return DUZ_RESULT_FAIL;
        }
        const Option* const pOption =
            std::ranges::find_if(OPTIONS, [&](const Option& option) { return argument == option.pszName; });
        if (pOption == std::end(OPTIONS))
            continue;
        if (!pOption->pFctTake) {
            io_CmdLine.*pOption->pFlag = 1;
            continue;
        }
        CKPCAFString strReason;
        if (i + 1 == in_nArgs)
            strReason.Format("Missing argument for option '%s'", pOption->pszName);
        else if (!pOption->pFctTake(io_CmdLine, in_ppszArgs[++i]))
            strReason.Format("Invalid argument '%s' for option '%s'", in_ppszArgs[i], pOption->pszName);
        if (strReason.length() != 0)
            result = REVUD::LogFailure(FUNCTION, strReason, DUZ_RESULT_INVALID_PARAM);
    }
    return result;
}

} // namespace

DUZ_RESULT CKPCAFCfgCmdLine::ParseCmdLineArgs(int in_nArgs, char** in_ppszArgs)
{
    return REVUD::CatchToResult(FUNCTION, [&] { return Parse(*this, in_nArgs, in_ppszArgs); });
}
