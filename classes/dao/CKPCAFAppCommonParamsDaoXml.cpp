#include "classes/dao/CKPCAFAppCommonParamsDaoXml.h"

#include "classes/comm/CKPCAFComm.h"
#include "classes/common/RevudLog.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>

namespace {

// Reads the attributes of one element. Those that it lacks change nothing; the first one that is wrong is
// kept as the result.
class Element {
  public:
    Element(IKPCAFCfgFile& in_File, const CKPCAFString& in_strPath, const char* in_pszName,
            std::uint32_t in_un32Index = 0)
        : mFile(in_File), mstrPath(in_strPath), mpszName(in_pszName), mun32Index(in_un32Index)
    {
    }

    template <typename NUMBER>
    void Number(const char* in_pszField, NUMBER& io_Number, std::uint32_t in_un32Min = 0,
                std::uint32_t in_un32Max = std::numeric_limits<NUMBER>::max())
    {
        std::uint32_t un32Value = 0;
        if (!Get(in_pszField, &un32Value))
            return;
        if (un32Value < in_un32Min || un32Value > in_un32Max)
            Refuse(in_pszField);
        else
            io_Number = static_cast<NUMBER>(un32Value);
    }
    void Flag(const char* in_pszField, std::uint32_t& io_fFlag)
    {
        std::uint8_t fValue = 0;
        if (Get(in_pszField, &fValue))
            io_fFlag = fValue;
    }
    // An array or a CKPCAFString; an array limits the length.
    template <std::size_t SIZE> void Text(const char* in_pszField, char (&io_szText)[SIZE])
    {
        char szValue[SIZE];
        if (Get(in_pszField, static_cast<std::uint32_t>(SIZE), szValue))
            std::copy_n(szValue, SIZE, io_szText);
    }
    void Text(const char* in_pszField, CKPCAFString& io_strText)
    {
        char szValue[4096];
        if (Get(in_pszField, static_cast<std::uint32_t>(sizeof(szValue)), szValue))
            io_strText = szValue;
    }

    void Refuse(const char* in_pszField)
    {
        CKPCAFString strReason;
        std::uint32_t un32Line = 0;
        mFile.GetLineNumber(mstrPath, mun32Index, in_pszField, &un32Line);
        strReason.Format("Invalid xml file : %s '%s' value invalid (%s:%u)", mpszName, in_pszField,
                         mFile.GetDbName().c_str(), un32Line);
        mResult =
            REVUD::LogFailure("CKPCAFAppCommonParamsDaoXml::GetParams", strReason, DUZ_RESULT_INVALID_CONFIG);
    }
    DUZ_RESULT Result() const { return mResult; }

  private:
    template <typename... ARGS> bool Get(const char* in_pszField, ARGS... in_Args)
    {
        const DUZ_RESULT result = mFile.Get(mstrPath, mun32Index, in_pszField, in_Args...);
        if (DuzFailed(result) && result != DUZ_RESULT_NOT_FOUND)
            Refuse(in_pszField);
        return !DuzFailed(result);
    }

    IKPCAFCfgFile& mFile;
    const CKPCAFString& mstrPath;
    const char* const mpszName;
    const std::uint32_t mun32Index;
    DUZ_RESULT mResult = DUZ_RESULT_OK;
};

void ReadFormat(Element& io_Element, CKPCAFLogFormat& io_Format)
{
    CKPCAFString strFormat = io_Format == CKPCAFLogFormat::Xml ? "xml" : "text";
    io_Element.Text("format", strFormat);
    if (strFormat == "xml")
        io_Format = CKPCAFLogFormat::Xml;
    else if (strFormat == "text")
        io_Format = CKPCAFLogFormat::Text;
    else
        io_Element.Refuse("format");
}

} // namespace

CKPCAFAppCommonParamsDaoXml::CKPCAFAppCommonParamsDaoXml(CKPCAFPtr<IKPCAFCfgFile> in_pConfigFile,
                                                         const char* in_pszRoot)
    : mpConfigFile(std::move(in_pConfigFile)), mstrParamsPath(in_pszRoot + CKPCAFString(":params:"))
{
}

DUZ_RESULT CKPCAFAppCommonParamsDaoXml::Init()
{
    constexpr const char* FUNCTION = "CKPCAFAppCommonParamsDaoXml::Init";
    if (!mpConfigFile)
        return REVUD::LogFailure(FUNCTION, "NULL in_pConfigFile passed to constructor!",
                                 DUZ_RESULT_INVALID_STATE);
    if (!mpConfigFile->IsOpened())
        return REVUD::LogFailure(FUNCTION, "in_pConfigFile from constructor has not been opened",
                                 DUZ_RESULT_INVALID_STATE);
    return DUZ_RESULT_OK;
}

// The work changes a copy, so that a file with an error leaves everything as it was.
template <typename PARAMS, typename READ>
DUZ_RESULT CKPCAFAppCommonParamsDaoXml::Read(const char* in_pszSection, PARAMS& io_Params, READ&& in_Read)
{
    return REVUD::CatchToResult("CKPCAFAppCommonParamsDaoXml::GetParams", [&] {
        DUZ_RESULT result = Init();
        if (DuzFailed(result))
            return result;
        const CKPCAFString strPath = mstrParamsPath + in_pszSection;
        std::uint32_t un32Count = 0;
        mpConfigFile->GetCount(strPath, &un32Count);
        if (un32Count == 0)
            return result;
        PARAMS params = io_Params;
        Element element(*mpConfigFile, strPath, in_pszSection);
        result = in_Read(element, params, strPath);
        if (!DuzFailed(result))
            io_Params = std::move(params);
        return result;
    });
}

DUZ_RESULT CKPCAFAppCommonParamsDaoXml::GetParams(CKPCAFLogParams& io_Params)
{
    return Read("log", io_Params, [this](Element& log, CKPCAFLogParams& params, const CKPCAFString& strPath) {
        log.Text("path", params.mstrPath);
        ReadFormat(log, params.mFormat);
        log.Flag("console", params.mfConsoleEcho);
        log.Number("level", params.mLevel, KPLV0, CKPCAFLogParams::MAX_LEVEL);
        log.Number("maxFileSize", params.mun32MaxFileSize, CKPCAFLogParams::MIN_FILE_SIZE,
                   CKPCAFLogParams::MAX_FILE_SIZE);
        log.Number("maxFilesPerDay", params.mun32MaxFilesPerDay);
        log.Flag("compress", params.mfCompress);
        DUZ_RESULT result = log.Result();

        const CKPCAFString strSubModules = strPath + ":submodule";
        std::uint32_t un32Count = 0;
        mpConfigFile->GetCount(strSubModules, &un32Count);
        for (std::uint32_t i = 0; i < un32Count; ++i) {
            Element subModule(*mpConfigFile, strSubModules, "submodule", i);
            std::uint32_t un32Id = REVUD_NB_SUBMODULES;
            subModule.Number("id", un32Id);
            if (un32Id >= REVUD_NB_SUBMODULES)
                subModule.Refuse("id");
            else
                subModule.Number("level", params.maSubModuleLevels[un32Id], KPLV0,
                                 CKPCAFLogParams::MAX_LEVEL);
            if (DuzFailed(subModule.Result()))
                result = subModule.Result();
        }
        return result;
    });
}

DUZ_RESULT CKPCAFAppCommonParamsDaoXml::GetParams(CKPCAFCommParams& io_Params, unsigned int)
{
    return Read("comm", io_Params, [](Element& comm, CKPCAFCommParams& params, const CKPCAFString&) {
        comm.Number("gwPort", params.mun16GwPort);
        comm.Text("gwAddress0", params.mszGwAddress0);
        comm.Text("gwAddress1", params.mszGwAddress1);
        comm.Text("remoteAddr", params.mstrRemoteAddr);
        comm.Number("pollDelayMs", params.mun32PollDelayMs);
        comm.Number("networkDownDelayMs", params.mun32NetworkDownDelayMs);
        comm.Number("adapterDownDelayMs", params.mun32AdapterDownDelayMs);
        // The library says what is wrong, but not where it comes from.
        if (!DuzFailed(comm.Result()) && DuzFailed(CKPCAFComm::ValidateParam(params)))
            comm.Refuse("remoteAddr' or '...DelayMs");
        return comm.Result();
    });
}

DUZ_RESULT CKPCAFAppCommonParamsDaoXml::GetParams(CKPCAFCliParams& io_Params)
{
    return Read("cli", io_Params, [](Element& cli, CKPCAFCliParams& params, const CKPCAFString&) {
        cli.Number("maxPromptLines", params.mun32MaxPromptLines);
        cli.Flag("showLogWindow", params.mfShowLogWindow);
        cli.Flag("hideCommandLine", params.mfHideCommandLine);
        cli.Number("minRefreshMs", params.mun32MinRefreshMs);
        cli.Number("maxRefreshMs", params.mun32MaxRefreshMs);
        cli.Number("clsDelay", params.mun32ClsDelay);
        cli.Number("logLines", params.mun32LogLines);
        cli.Flag("remoteControl", params.mfRemoteControl);
        return cli.Result();
    });
}
