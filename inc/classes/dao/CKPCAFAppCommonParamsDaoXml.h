// The common parameters in an XML configuration file, under the root's "params" element.
#pragma once

#include "classes/cfg/IKPCAFCfgFile.h"
#include "classes/common/CKPCAFPtr.h"
#include "classes/dao/IKPCAFAppCommonParamsDao.h"

class CKPCAFAppCommonParamsDaoXml : public IKPCAFAppCommonParamsDao {
  public:
    CKPCAFAppCommonParamsDaoXml(CKPCAFPtr<IKPCAFCfgFile> in_pConfigFile, const char* in_pszRoot);

    // The file has to be open.
    DUZ_RESULT Init() override;
    // Every GetParams reads the file as it is then: there is nothing to do.
    DUZ_RESULT Reload() override { return DUZ_RESULT_OK; }
    DUZ_RESULT GetParams(CKPCAFLogParams& io_Params) override;
    DUZ_RESULT GetParams(CKPCAFCommParams& io_Params, unsigned int in_un32Number) override;
    DUZ_RESULT GetParams(CKPCAFCliParams& io_Params) override;

  private:
    template <typename PARAMS, typename READ>
    DUZ_RESULT Read(const char* in_pszSection, PARAMS& io_Params, READ&& in_Read);

    CKPCAFPtr<IKPCAFCfgFile> mpConfigFile;
    CKPCAFString mstrParamsPath;
};
