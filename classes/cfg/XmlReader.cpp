#include "XmlReader.h"

#include "classes/common/RevudDataFile.h"
#include "classes/common/RevudLog.h"

#include <libxml/catalog.h>
#include <libxml/parser.h>
#include <libxml/valid.h>

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {

constexpr const char* FUNCTION = "CKPCAFCfgFileXml::Open";

template <auto FREE> struct Free {
    template <typename T> void operator()(T* in_pObject) const { FREE(in_pObject); }
};
using XmlDtd = std::unique_ptr<xmlDtd, Free<xmlFreeDtd>>;
using XmlCatalog = std::unique_ptr<xmlCatalog, Free<xmlFreeCatalog>>;
using XmlValidCtxt = std::unique_ptr<xmlValidCtxt, Free<xmlFreeValidCtxt>>;
// The library's own free function is a variable.
using XmlText = std::unique_ptr<xmlChar, decltype([](xmlChar* pText) { xmlFree(pText); })>;

const char* Chars(const xmlChar* in_pText)
{
    return reinterpret_cast<const char*>(in_pText);
}

// Logs the errors that the XML library finds on this thread.
class ErrorsToLog {
  public:
    explicit ErrorsToLog(const CKPCAFString& in_strFileName)
        : mstrFileName(in_strFileName), mpOldContext(xmlStructuredErrorContext), mpFctOld(xmlStructuredError)
    {
        xmlSetStructuredErrorFunc(this, Log);
    }
    ~ErrorsToLog()
    {
        xmlSetStructuredErrorFunc(mpOldContext, mpFctOld);
        xmlResetLastError();
    }
    ErrorsToLog(const ErrorsToLog&) = delete;
    ErrorsToLog& operator=(const ErrorsToLog&) = delete;

  private:
    static void Log(void* in_pSelf, xmlErrorPtr in_pError)
    {
        std::string text = in_pError->message ? in_pError->message : "unknown error";
        text.erase(text.find_last_not_of('\n') + 1);
        const char* const pszFile =
            in_pError->file ? in_pError->file : static_cast<ErrorsToLog*>(in_pSelf)->mstrFileName.c_str();
        REVUD::LogTrace(KPERR, "%s:%d: %s\n", pszFile, in_pError->line, text.c_str());
    }

    const CKPCAFString& mstrFileName;
    void* const mpOldContext;
    const xmlStructuredErrorFunc mpFctOld;
};

CKPCAFXmlDoc Parse(const CKPCAFString& in_strFileName, DUZ_RESULT& out_Result)
{
    // Opened here, because the XML library would take the name for an address and search catalogues for it.
    const int nFile = open(in_strFileName, O_RDONLY | O_CLOEXEC);
    if (nFile < 0) {
        CKPCAFString strReason;
        out_Result = REVUD::LogFailure(
            FUNCTION, strReason.Format("%s: %s", in_strFileName.c_str(), std::strerror(errno)),
            DUZ_RESULT_NOT_FOUND);
        return nullptr;
    }
    CKPCAFXmlDoc document(xmlReadFd(nFile, in_strFileName, nullptr, XML_PARSE_NONET | XML_PARSE_BIG_LINES));
    close(nFile);
    out_Result = document ? DUZ_RESULT_OK : DUZ_RESULT_INVALID_CONFIG;
    return document;
}

// Where a catalogue says that a document type lies.
XmlText Locate(const char* in_pszCatalog, const CKPCAFString& in_strDtd)
{
    if (!in_pszCatalog || !*in_pszCatalog)
        return nullptr;
    const XmlCatalog catalog(xmlLoadACatalog(in_pszCatalog));
    return XmlText(
        catalog ? xmlACatalogResolveSystem(catalog.get(), reinterpret_cast<const xmlChar*>(in_strDtd.c_str()))
                : nullptr);
}

XmlDtd FindDtd(const CKPCAFString& in_strDtd)
{
    XmlText place = Locate(std::getenv("KP_XML_CATALOG"), in_strDtd);
    if (!place)
        place = Locate(REVUD::FindDataFile("kpcatalog.xml"), in_strDtd);
    return XmlDtd(place ? xmlParseDTD(nullptr, place.get()) : nullptr);
}

// An attribute that the file declares itself hides our declaration, and our default with it.
void AddDefaults(xmlDtd& io_Own, xmlDtd& in_Ours)
{
    for (xmlNode* pNode = io_Own.children; pNode; pNode = pNode->next) {
        if (pNode->type != XML_ATTRIBUTE_DECL)
            continue;
        xmlAttribute& own = *reinterpret_cast<xmlAttribute*>(pNode);
        const xmlAttribute* const pOurs = xmlGetDtdAttrDesc(&in_Ours, own.elem, own.name);
        if (!own.defaultValue && pOurs)
            own.defaultValue = xmlStrdup(pOurs->defaultValue);
    }
}

DUZ_RESULT Validate(xmlDoc& io_Document, const CKPCAFString& in_strFileName)
{
    const xmlChar* const pRoot = xmlDocGetRootElement(&io_Document)->name;
    const CKPCAFString strDtd = Chars(pRoot) + CKPCAFString(".dtd");
    XmlDtd dtd = FindDtd(strDtd);
    if (!dtd) {
        REVUD::LogTrace(KPERR, "%s isn't validated: no catalogue leads to a usable %s\n",
                        in_strFileName.c_str(), strDtd.c_str());
        return DUZ_RESULT_OK;
    }
    const XmlValidCtxt context(xmlNewValidCtxt());
    if (!context)
        return REVUD::LogFailure(FUNCTION, "xmlNewValidCtxt failed", DUZ_RESULT_NOT_ENOUGH_MEMORY);
    if (!xmlValidateDtd(context.get(), &io_Document, dtd.get()))
        return DUZ_RESULT_INVALID_CONFIG;

    // From now on attributes have their defaults; the XML library looks for them only in documents that
    // have a document type of their own, be it an empty one.
    if (io_Document.intSubset)
        AddDefaults(*io_Document.intSubset, *dtd);
    else
        xmlCreateIntSubset(&io_Document, pRoot, nullptr, nullptr);
    dtd->doc = &io_Document;
    io_Document.extSubset = dtd.release();
    return DUZ_RESULT_OK;
}

} // namespace

void CKPCAFXmlDocDelete::operator()(_xmlDoc* in_pDocument) const
{
    xmlFreeDoc(in_pDocument);
}

DUZ_RESULT XmlRead(const CKPCAFString& in_strFileName, bool in_fValidate, CKPCAFXmlDoc& out_Document)
{
    xmlInitParser();
    const ErrorsToLog errorsToLog(in_strFileName);
    DUZ_RESULT result = DUZ_RESULT_OK;
    CKPCAFXmlDoc document = Parse(in_strFileName, result);
    if (document && in_fValidate)
        result = Validate(*document, in_strFileName);
    out_Document = DuzFailed(result) ? nullptr : std::move(document);
    return result;
}
