#include "classes/cfg/CKPCAFCfgFileXml.h"

#include "XmlReader.h"
#include "classes/common/RevudLog.h"
#include "utillib/DuzText.h"

#include <libxml/tree.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <string_view>

namespace {

std::string_view Text(const xmlChar* in_pText)
{
    return in_pText ? reinterpret_cast<const char*>(in_pText) : "";
}

// This node or the next one behind it that is an element of the name.
xmlNode* Named(xmlNode* in_pNode, std::string_view in_Name)
{
    while (in_pNode && (in_pNode->type != XML_ELEMENT_NODE || Text(in_pNode->name) != in_Name))
        in_pNode = in_pNode->next;
    return in_pNode;
}

xmlNode* Nth(xmlNode* in_pFirst, std::uint32_t in_un32Index)
{
    while (in_pFirst && in_un32Index-- != 0)
        in_pFirst = Named(in_pFirst->next, Text(in_pFirst->name));
    return in_pFirst;
}

bool IsIndex(std::string_view in_Component, std::uint32_t& out_un32Index)
{
    if (in_Component.size() < 3 || in_Component.front() != '[' || in_Component.back() != ']')
        return false;
    const auto [pEnd, error] =
        std::from_chars(in_Component.begin() + 1, in_Component.end() - 1, out_un32Index);
    return error == std::errc() && pEnd == in_Component.end() - 1;
}

// What a path leads to: the first element of its last name, or just the one that an index at its end selects.
struct Designated {
    xmlNode* pFirst = nullptr;
    bool fSelected = false;

    xmlNode* At(std::uint32_t in_un32Index) const
    {
        return fSelected && in_un32Index != 0 ? nullptr : Nth(pFirst, in_un32Index);
    }
};

Designated Find(xmlDoc* in_pDocument, std::string_view in_Path)
{
    Designated found{in_pDocument ? xmlDocGetRootElement(in_pDocument) : nullptr};
    for (bool fRoot = true; found.pFirst; fRoot = false) {
        const std::string_view component = in_Path.substr(0, in_Path.find(':'));
        std::uint32_t un32Index = 0;
        if (!fRoot && !found.fSelected && IsIndex(component, un32Index))
            found = {Nth(found.pFirst, un32Index), true};
        else
            found = {Named(fRoot ? found.pFirst : found.pFirst->children, component), false};
        if (component.size() == in_Path.size())
            break;
        in_Path.remove_prefix(component.size() + 1);
    }
    return found;
}

DUZ_RESULT FindElement(xmlDoc* in_pDocument, const char* in_pszPath, std::uint32_t in_un32Index,
                       xmlNode*& out_pElement)
{
    if (!in_pDocument)
        return DUZ_RESULT_INVALID_OPERATION;
    out_pElement = Find(in_pDocument, in_pszPath).At(in_un32Index);
    if (out_pElement)
        return DUZ_RESULT_OK;
    CKPCAFString strReason;
    return REVUD::LogFailure("CKPCAFCfgFileXml::Get", strReason.Format("Element (%s) not found.", in_pszPath),
                             DUZ_RESULT_NOT_FOUND);
}

// Hands the value to a function that returns a result.
template <typename USE>
DUZ_RESULT WithValue(xmlDoc* in_pDocument, const char* in_pszPath, std::uint32_t in_un32Index,
                     const char* in_pszField, USE&& in_Use)
{
    xmlNode* pElement = nullptr;
    const DUZ_RESULT result = FindElement(in_pDocument, in_pszPath, in_un32Index, pElement);
    if (DuzFailed(result))
        return result;
    // A missing attribute isn't logged: the caller knows whether it may be missing.
    const auto Free = [](xmlChar* pText) { xmlFree(pText); };
    const std::unique_ptr<xmlChar, decltype(Free)> value(
        xmlGetNoNsProp(pElement, reinterpret_cast<const xmlChar*>(in_pszField)));
    return value ? in_Use(reinterpret_cast<const char*>(value.get())) : DUZ_RESULT_NOT_FOUND;
}

} // namespace

CKPCAFCfgFileXml::CKPCAFCfgFileXml(const CKPCAFString& in_strFileName, std::uint32_t in_fValidate)
    : mstrFileName(in_strFileName), mfValidate(in_fValidate)
{
}

DUZ_RESULT CKPCAFCfgFileXml::SetDbName(const CKPCAFString& in_strFileName)
{
    const CKPCAFMutexAutoGetGive guard(&mMutex);
    return REVUD::CatchToResult("CKPCAFCfgFileXml::SetDbName", [&] {
        mstrFileName = in_strFileName;
        return DUZ_RESULT_OK;
    });
}

CKPCAFString CKPCAFCfgFileXml::GetDbName()
{
    const CKPCAFMutexAutoGetGive guard(&mMutex);
    return mstrFileName;
}

DUZ_RESULT CKPCAFCfgFileXml::Open(_CKPCAF_CFG_MODE in_Mode)
{
    const CKPCAFMutexAutoGetGive guard(&mMutex);
    if (in_Mode != CKPCAF_CFG_MODE_READ)
        return REVUD::LogFailure("CKPCAFCfgFileXml::Open", "Only reading is supported",
                                 DUZ_RESULT_NOT_SUPPORTED);
    return REVUD::CatchToResult("CKPCAFCfgFileXml::Open",
                                [&] { return XmlRead(mstrFileName, mfValidate != 0, mDocument); });
}

std::uint32_t CKPCAFCfgFileXml::IsOpened()
{
    const CKPCAFMutexAutoGetGive guard(&mMutex);
    return mDocument != nullptr;
}

DUZ_RESULT CKPCAFCfgFileXml::Close()
{
    const CKPCAFMutexAutoGetGive guard(&mMutex);
    mDocument.reset();
    return DUZ_RESULT_OK;
}

DUZ_RESULT CKPCAFCfgFileXml::GetCount(const char* in_pszPath, std::uint32_t* out_pun32Count)
{
    const CKPCAFMutexAutoGetGive guard(&mMutex);
    const Designated found = Find(mDocument.get(), in_pszPath);
    *out_pun32Count = 0;
    for (xmlNode* pElement = found.pFirst; pElement; pElement = found.fSelected ? nullptr : Nth(pElement, 1))
        ++*out_pun32Count;
    return DUZ_RESULT_OK;
}

DUZ_RESULT CKPCAFCfgFileXml::Get(const char* in_pszPath, std::uint32_t in_un32Index, const char* in_pszField,
                                 std::uint32_t in_un32FieldValueMaximumLength, char* out_pszValue)
{
    const CKPCAFMutexAutoGetGive guard(&mMutex);
    if (in_un32FieldValueMaximumLength != 0)
        *out_pszValue = '\0';
    return WithValue(mDocument.get(), in_pszPath, in_un32Index, in_pszField, [&](const char* pszValue) {
        if (std::strlen(pszValue) >= in_un32FieldValueMaximumLength)
            return REVUD::LogFailure("CKPCAFCfgFileXml::Get",
                                     "The length of the field is bigger than in_un32FieldValueMaximumLength",
                                     DUZ_RESULT_BUFFER_TOO_SMALL);
        std::strcpy(out_pszValue, pszValue);
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CKPCAFCfgFileXml::Get(const char* in_pszPath, std::uint32_t in_un32Index, const char* in_pszField,
                                 std::uint32_t* out_pun32Value)
{
    const CKPCAFMutexAutoGetGive guard(&mMutex);
    *out_pun32Value = 0;
    return WithValue(mDocument.get(), in_pszPath, in_un32Index, in_pszField, [&](const char* pszValue) {
        // -1 is the largest value, as it is where a long has 32 bits; what is too large is, too.
        constexpr long long LARGEST = std::numeric_limits<std::uint32_t>::max();
        *out_pun32Value = static_cast<std::uint32_t>(std::min(std::strtoll(pszValue, nullptr, 0), LARGEST));
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CKPCAFCfgFileXml::Get(const char* in_pszPath, std::uint32_t in_un32Index, const char* in_pszField,
                                 std::uint8_t* out_pfValue)
{
    const CKPCAFMutexAutoGetGive guard(&mMutex);
    *out_pfValue = 0;
    return WithValue(mDocument.get(), in_pszPath, in_un32Index, in_pszField, [&](const char* pszValue) {
        const auto Is = [&](const char* pszWord) { return Stricmp(pszValue, pszWord) == 0; };
        *out_pfValue = !(Is("false") || Is("off") || Is("no") || Is("0"));
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CKPCAFCfgFileXml::GetLineNumber(const char* in_pszPath, std::uint32_t in_un32Index, const char*,
                                           std::uint32_t* out_pun32Line)
{
    const CKPCAFMutexAutoGetGive guard(&mMutex);
    *out_pun32Line = 0;
    xmlNode* pElement = nullptr;
    const DUZ_RESULT result = FindElement(mDocument.get(), in_pszPath, in_un32Index, pElement);
    if (pElement)
        *out_pun32Line = static_cast<std::uint32_t>(std::max(xmlGetLineNo(pElement), 0L));
    return result;
}
