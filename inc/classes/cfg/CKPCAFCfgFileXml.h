// Configuration in an XML file: values are attributes.
//
// The file is checked against the document type of its root element ("<root>.dtd"), which the system's
// catalogue locates, and attributes that it leaves out have the defaults given there. What the file itself
// says about its type isn't followed. Without such a document type the file is read unchecked.
#pragma once

#include "classes/cfg/IKPCAFCfgFile.h"
#include "classes/common/CKPCAFMutex.h"

#include <memory>

struct _xmlDoc;

struct CKPCAFXmlDocDelete {
    void operator()(_xmlDoc* in_pDocument) const;
};
using CKPCAFXmlDoc = std::unique_ptr<_xmlDoc, CKPCAFXmlDocDelete>;

class CKPCAFCfgFileXml : public IKPCAFCfgFile {
  public:
    CKPCAFCfgFileXml(const CKPCAFString& in_strFileName, std::uint32_t in_fValidate);

    DUZ_RESULT SetDbName(const CKPCAFString& in_strFileName) override;
    CKPCAFString GetDbName() override;
    DUZ_RESULT Open(_CKPCAF_CFG_MODE in_Mode) override;
    std::uint32_t IsOpened() override;
    DUZ_RESULT Close() override;
    DUZ_RESULT GetCount(const char* in_pszPath, std::uint32_t* out_pun32Count) override;
    DUZ_RESULT Get(const char* in_pszPath, std::uint32_t in_un32Index, const char* in_pszField,
                   std::uint32_t in_un32FieldValueMaximumLength, char* out_pszValue) override;
    DUZ_RESULT Get(const char* in_pszPath, std::uint32_t in_un32Index, const char* in_pszField,
                   std::uint32_t* out_pun32Value) override;
    DUZ_RESULT Get(const char* in_pszPath, std::uint32_t in_un32Index, const char* in_pszField,
                   std::uint8_t* out_pfValue) override;
    DUZ_RESULT GetLineNumber(const char* in_pszPath, std::uint32_t in_un32Index, const char* in_pszField,
                             std::uint32_t* out_pun32Line) override;

  private:
    CKPCAFMutex mMutex; // guards what follows
    CKPCAFString mstrFileName;
    const std::uint32_t mfValidate;
    CKPCAFXmlDoc mDocument;
};
