#include "Configuration.h"

#include "CZUZerIzazuParamsDaoXml.h"
#include "classes/cfg/CKPCAFCfgFileXml.h"
#include "classes/common/CKPCAFFile.h"
#include "classes/common/RevudLog.h"
#include "classes/dao/CKPCAFAppCommonParamsDaoXml.h"

#include <utility>

namespace {

constexpr const char* LOAD = "CZUZerIzazu::LoadFromXml";
constexpr const char* RELOAD = "CZUZerIzazu::ReloadConfig";

// Of the file's root element, whatever name the application is given.
constexpr const char* NAME = "zuzerizazu";

// Packets of one adapter that may wait. When there are more, the adapter has to wait, and may have to drop
// some itself. From 128000 on the host library keeps more buffers, which costs time: they leave the caches.
constexpr std::uint32_t RECEIVE_FIFO_SIZE = 127000;

// The longest command of the console's pages.
constexpr std::uint32_t NB_PROMPT_LINES = 4;

CKPCAFString Describe(const CZUZerIzazuEntityParams& in_Entity, const CZUZerIzazuCfgCmdLine& in_CmdLine)
{
    const char* const pszAdapter = in_Entity.mstrAdapterName;
    CKPCAFString strText;
    const auto Link = [&](const char* pszKind) {
        return strText.Format("%s (adapter=%s trk=%2u tsmask=%08X-%02X)", pszKind, pszAdapter,
                              in_Entity.mun32Trunk, in_Entity.mun32TimeslotMask,
                              unsigned{in_Entity.mun8TimeslotBitMask});
    };
    switch (in_Entity.mun32Type) {
    case ZUZERIZAZU_ENTITY_TYPE_SS7:
        return Link("SS7 ");
    case ZUZERIZAZU_ENTITY_TYPE_ISDN:
        return Link("ISDN");
    case ZUZERIZAZU_ENTITY_TYPE_LAPD:
        return Link("LAPD");
    case ZUZERIZAZU_ENTITY_TYPE_SIP:
        return strText.Format("IP  (adapter=%s %s %s:%u)", pszAdapter, in_Entity.mstrEthPort.c_str(),
                              in_Entity.mstrIpMask.c_str(), in_Entity.mun32Port);
    case ZUZERIZAZU_ENTITY_TYPE_CASR2:
        return strText.Format("CASR2 (adapter=%s trk=%2u ts=%1u)", pszAdapter, in_Entity.mun32Trunk,
                              in_Entity.mun32TimeslotMask);
    case ZUZERIZAZU_ENTITY_TYPE_H248:
        return strText.Format("H248 capturing to %s", in_CmdLine.mfPcap ? "pcap" : "text");
    default:
        return in_Entity.mstrEntityName;
    }
}

} // namespace

Configuration::Configuration(const CZUZerIzazuCfgCmdLine& in_CmdLine)
{
    mCommParams.mun32ReceiveFifoSize = RECEIVE_FIFO_SIZE;
    Apply(in_CmdLine);
}

void Configuration::Apply(const CZUZerIzazuCfgCmdLine& in_CmdLine)
{
    mLogParams.mstrApplicationName =
        in_CmdLine.mstrApplicationName != "" ? in_CmdLine.mstrApplicationName : CKPCAFString(NAME);
    mCommParams.mstrApplicationName = mLogParams.mstrApplicationName;
    mCommParams.Apply(in_CmdLine);
    mCliParams.mun32MaxPromptLines = NB_PROMPT_LINES;
    mCliParams.mfRemoteControl = 1;
    // The terminal belongs to somebody else, or the standard output to the packets.
    if (in_CmdLine.mfDaemon || in_CmdLine.mfStdout) {
        mCliParams.mfHeadless = 1;
        mLogParams.mfConsoleEcho = 0;
    }
}

DUZ_RESULT Configuration::LoadFromXml(const CKPCAFString& in_strFile, const CZUZerIzazuCfgCmdLine& in_CmdLine,
                                      CKPCAFLogTrace& in_Log)
{
    return Load(in_strFile, in_CmdLine, in_Log, Errors::Skip);
}

DUZ_RESULT Configuration::Load(const CKPCAFString& in_strFile, const CZUZerIzazuCfgCmdLine& in_CmdLine,
                               CKPCAFLogTrace& in_Log, Errors in_Errors)
{
    return REVUD::CatchToResult(LOAD, [&] {
        if (!CKPCAFFile::IsFile(in_strFile)) {
            in_Log.LogTrace(KPMSG, "Config file (%s) not found (using cmd line args)", in_strFile.c_str());
            return DUZ_RESULT_OK;
        }
        Configuration configuration(in_CmdLine);
        const DUZ_RESULT result = configuration.Read(in_strFile, in_CmdLine, in_Log, in_Errors);
        if (!DuzFailed(result))
            *this = std::move(configuration);
        return result;
    });
}

DUZ_RESULT Configuration::Read(const CKPCAFString& in_strFile, const CZUZerIzazuCfgCmdLine& in_CmdLine,
                               CKPCAFLogTrace& in_Log, Errors in_Errors)
{
    const CKPCAFPtr<IKPCAFCfgFile> pFile(new CKPCAFCfgFileXml(in_strFile, 1));
    DUZ_RESULT result = pFile->Open(CKPCAF_CFG_MODE_READ);
    if (DuzFailed(result))
        return REVUD::LogFailure(LOAD, "Could not open config file", result);

    CKPCAFAppCommonParamsDaoXml common(pFile, NAME);
    // Management applications decide about the log of a program that they run.
    result = in_CmdLine.mfDb ? DUZ_RESULT_OK : common.GetParams(mLogParams);
    if (DuzFailed(result))
        return REVUD::LogFailure(LOAD, "mptrAppCommonParamsDaoXml->Load(LogParams) failed", result);
    result = common.GetParams(mCommParams, 1);
    if (DuzFailed(result))
        return REVUD::LogFailure(LOAD, "mptrAppCommonParamsDaoXml->Load(CommParams) failed", result);
    result = common.GetParams(mCliParams);
    if (DuzFailed(result))
        return REVUD::LogFailure(LOAD, "mptrAppCommonParamsDaoXml->Load(CliParams) failed", result);
    Apply(in_CmdLine);

    CZUZerIzazuParamsDaoXml signaling(pFile, NAME);
    if (DuzFailed(signaling.GetParams(mSigTraceParams)))
        in_Log.LogTrace(KPERR, "mptrSigTraceParamsDaoXml->GetParams(mSigTraceParams) failed");
    return signaling.IsComplete() || in_Errors == Errors::Skip ? DUZ_RESULT_OK : DUZ_RESULT_INVALID_CONFIG;
}

DUZ_RESULT Configuration::Reload(CKPCAFGlobalsParams& io_GlobalsParams,
                                 const CZUZerIzazuCfgCmdLine& in_CmdLine, CKPCAFLogTrace& in_Log)
{
    return REVUD::CatchToResult(RELOAD, [&] {
        Configuration old = *this;
        DUZ_RESULT result = Load(in_CmdLine.mstrConfigFile, in_CmdLine, in_Log, Errors::Refuse);
        if (DuzFailed(result))
            return REVUD::LogFailure(RELOAD, "LoadFromFile failed", result);
        result = REVUD::GlobalSetParam(io_GlobalsParams);
        if (DuzFailed(result)) {
            REVUD::LogFailure(RELOAD, "GlobalSetParam Failed", result);
            *this = std::move(old);
            REVUD::GlobalSetParam(io_GlobalsParams);
            return result;
        }
        result = PrintCfg(in_CmdLine.mstrConfigFile, in_CmdLine, in_Log);
        if (DuzFailed(result))
            return REVUD::LogFailure(RELOAD, "PrintCfg Failed", result);
        in_Log.LogTrace(KPMSG, "Config successfully reloaded\n");
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT Configuration::PrintCfg(const CKPCAFString& in_strText, const CZUZerIzazuCfgCmdLine& in_CmdLine,
                                   CKPCAFLogTrace& in_Log) const
{
    return REVUD::CatchToResult("CZUZerIzazu::PrintCfg", [&] {
        const CZUZerIzazuCfgCmdLine& c = in_CmdLine;
        in_Log.LogTrace(KPMSG, "\033[35mCmdLineArgs adapter='%s'%s%s%s%s%s%s%s%s%s", c.mstrAdapter.c_str(),
                        c.mfSs7 ? " SS7" : "", c.mfIsdn ? " ISDN" : "", c.mfOldIsdn ? " OLD" : "",
                        c.mfCasr2 ? " CASR2" : "", c.mfCasr2Extended ? " EXTENDED" : "", c.mfIp ? " IP" : "",
                        c.mfH248 ? " H248" : "", c.mfPcap ? " CAP" : "FORMAT",
                        c.mfRegroup ? " REGROUP" : "SINGLE");
        for (const CZUZerIzazuEntityParams& entity : mSigTraceParams.mEntities)
            in_Log.LogTrace(KPMSG, "\033[35m%s: %s", in_strText.c_str(), Describe(entity, c).c_str());
        return DUZ_RESULT_OK;
    });
}
