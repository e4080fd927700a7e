// The tool's configuration, from the file and the command line. The controller keeps one and hands its parts
// to the framework.
//
// The file is read at the start and whenever the operator asks for it. Each time everything begins anew from
// the defaults, then comes the file, then the command line: so what the file no longer says is gone, and what
// the command line says always holds.
#pragma once

#include "CZUZerIzazuCfgCmdLine.h"
#include "CZUZerIzazuEntityParams.h"
#include "classes/RevudGlobal.h"
#include "classes/log/CKPCAFLogTrace.h"

struct Configuration {
    // Without a file.
    explicit Configuration(const CZUZerIzazuCfgCmdLine& in_CmdLine);

    // For the start. A missing file changes nothing and is no failure; nor are errors in what the file says
    // about signalling, of which all is used that is good. After a failure everything is as it was.
    DUZ_RESULT LoadFromXml(const CKPCAFString& in_strFile, const CZUZerIzazuCfgCmdLine& in_CmdLine,
                           CKPCAFLogTrace& in_Log);
    // For a tool that runs: loads the command line's file and hands the framework its parameters, which have
    // to point here. A file with any error is refused, and all stays as it was.
    DUZ_RESULT Reload(CKPCAFGlobalsParams& io_GlobalsParams, const CZUZerIzazuCfgCmdLine& in_CmdLine,
                      CKPCAFLogTrace& in_Log);
    // Logs what is to be traced, the text in front of each entity.
    DUZ_RESULT PrintCfg(const CKPCAFString& in_strText, const CZUZerIzazuCfgCmdLine& in_CmdLine,
                        CKPCAFLogTrace& in_Log) const;

    CZUZerIzazuParams mSigTraceParams;
    CKPCAFLogParams mLogParams;
    CKPCAFCommParams mCommParams;
    CKPCAFCliParams mCliParams;

  private:
    enum class Errors { Skip, Refuse };

    DUZ_RESULT Load(const CKPCAFString& in_strFile, const CZUZerIzazuCfgCmdLine& in_CmdLine,
                    CKPCAFLogTrace& in_Log, Errors in_Errors);
    DUZ_RESULT Read(const CKPCAFString& in_strFile, const CZUZerIzazuCfgCmdLine& in_CmdLine,
                    CKPCAFLogTrace& in_Log, Errors in_Errors);
    void Apply(const CZUZerIzazuCfgCmdLine& in_CmdLine);
};
