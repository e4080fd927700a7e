// Reading an XML file into a checked document.
#pragma once

#include "classes/cfg/CKPCAFCfgFileXml.h"

// Every error is logged with file and line. No document is left after a failure.
DUZ_RESULT XmlRead(const CKPCAFString& in_strFileName, bool in_fValidate, CKPCAFXmlDoc& out_Document);
