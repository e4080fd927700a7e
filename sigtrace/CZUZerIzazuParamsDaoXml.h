// Reads what the configuration file says about signalling: which links, trunks and ports to trace, and into
// which groups.
//
// The file's "signaling" element holds a section for each kind of entity; data/zuzerizazu.dtd lists their
// attributes and defaults.
#pragma once

#include "CZUZerIzazuEntityParams.h"
#include "classes/cfg/IKPCAFCfgFile.h"
#include "classes/common/CKPCAFPtr.h"
#include "utillib/DuzResult.h"

class CZUZerIzazuParamsDaoXml {
  public:
    CZUZerIzazuParamsDaoXml(CKPCAFPtr<IKPCAFCfgFile> in_pConfigFile, const char* in_pszRoot);
    virtual ~CZUZerIzazuParamsDaoXml() = default;

    // The file has to be open.
    virtual DUZ_RESULT Init();
    // Every GetParams reads the file as it is then: there is nothing to keep or renew.
    virtual DUZ_RESULT Uninit() { return DUZ_RESULT_OK; }
    virtual DUZ_RESULT Reload() { return DUZ_RESULT_OK; }
    // Appends the entities. An error, which is logged with its line, ends the reading and leaves what was
    // read before; one in an IP section ends only that section.
    virtual DUZ_RESULT GetParams(CZUZerIzazuParams& io_Params);

    // Whether the last GetParams found nothing wrong anywhere.
    bool IsComplete() const { return mfComplete; }

  private:
    struct TrunkSection;
    static const TrunkSection TRUNK_SECTIONS[];

    DUZ_RESULT CheckStore(const char* in_pszFunction) const;
    DUZ_RESULT Count(const char* in_pszFunction, const CKPCAFString& in_strPath,
                     std::uint32_t& out_un32Count) const;
    DUZ_RESULT GetNamed(CZUZerIzazuParams& io_Params);
    DUZ_RESULT GetTrunks(const TrunkSection& in_Section, CZUZerIzazuParams& io_Params);
    DUZ_RESULT GetIpParams(const CKPCAFString& in_strPath, CZUZerIzazuParams& io_Params);
    DUZ_RESULT GetH248(CZUZerIzazuParams& io_Params);

    CKPCAFPtr<IKPCAFCfgFile> mpConfigFile;
    CKPCAFString mstrSignalingPath;
    bool mfComplete = false;
};
