#include "classes/common/CKPCAFString.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <stdexcept>
#include <utility>

namespace {

constexpr std::size_t MAX_LENGTH = 0x7FFFFFFF;

char ToUpper(char c)
{
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}
char ToLower(char c)
{
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

} // namespace

CKPCAFString& CKPCAFString::operator=(CKPCAFString&& in_strText) noexcept
{
    if (this != &in_strText) {
        Release();
        Take(in_strText);
    }
    return *this;
}

// Expects an object that holds no memory of its own.
void CKPCAFString::Take(CKPCAFString& io_strText) noexcept
{
    if (io_strText.mpText == io_strText.maInline) {
        std::memcpy(maInline, io_strText.maInline, io_strText.mun32Length + 1);
        mpText = maInline;
    } else {
        mpText = io_strText.mpText;
        io_strText.mpText = io_strText.maInline;
    }
    mun32Length = io_strText.mun32Length;
    mun32Capacity = io_strText.mun32Capacity;
    io_strText.mun32Capacity = INLINE_SIZE - 1;
    io_strText.Clear();
}

void CKPCAFString::Release() noexcept
{
    if (mpText != maInline)
        delete[] mpText;
}

void CKPCAFString::Clear() noexcept
{
    mun32Length = 0;
    mpText[0] = '\0';
}

// Keeps the text and makes room for a longer one.
void CKPCAFString::Grow(std::size_t in_Length)
{
    if (in_Length > MAX_LENGTH)
        throw std::length_error("CKPCAFString");
    const std::size_t capacity = std::min(std::max(in_Length, std::size_t{mun32Capacity} * 2), MAX_LENGTH);
    char* const pText = new char[capacity + 1];
    std::memcpy(pText, mpText, std::size_t{mun32Length} + 1);
    Release();
    mpText = pText;
    mun32Capacity = static_cast<std::uint32_t>(capacity);
}

char* CKPCAFString::SetLength(std::size_t in_Length)
{
    if (in_Length > mun32Capacity)
        Grow(in_Length);
    mun32Length = static_cast<std::uint32_t>(in_Length);
    mpText[in_Length] = '\0';
    return mpText;
}

// The source may be a part of this text. Then it is no longer than the text, and nothing grows.
CKPCAFString& CKPCAFString::Assign(std::string_view in_Text)
{
    if (in_Text.size() > mun32Capacity) {
        Clear();
        Grow(in_Text.size());
    }
    std::memmove(mpText, in_Text.data(), in_Text.size());
    SetLength(in_Text.size());
    return *this;
}

CKPCAFString& CKPCAFString::Append(std::string_view in_Text)
{
    const std::size_t length = mun32Length + in_Text.size();
    if (length > mun32Capacity) {
        const bool fOwnText = in_Text.data() >= mpText && in_Text.data() <= mpText + mun32Length;
        const std::ptrdiff_t offset = fOwnText ? in_Text.data() - mpText : 0;
        Grow(length);
        if (fOwnText)
            in_Text = {mpText + offset, in_Text.size()};
    }
    std::memmove(mpText + mun32Length, in_Text.data(), in_Text.size());
    SetLength(length);
    return *this;
}

CKPCAFString& CKPCAFString::AppendData(const void* in_pData, std::size_t in_Size)
{
    return in_pData ? Append({static_cast<const char*>(in_pData), in_Size}) : *this;
}

CKPCAFString& CKPCAFString::Insert(const char* in_pszText, std::size_t in_Position)
{
    if (in_Position > mun32Length)
        throw std::out_of_range("CKPCAFString");
    CKPCAFString strResult;
    strResult.Append(View().substr(0, in_Position));
    strResult.Append(View(in_pszText));
    strResult.Append(View().substr(in_Position));
    return *this = std::move(strResult);
}

// Formatted aside, since an argument may be this very text.
CKPCAFString& CKPCAFString::Format(const char* in_pszFormat, ...)
{
    char aText[512];
    va_list args;
    va_start(args, in_pszFormat);
    const int nLength = std::vsnprintf(aText, sizeof(aText), in_pszFormat, args);
    va_end(args);
    if (nLength < static_cast<int>(sizeof(aText)))
        return Assign({aText, nLength < 0 ? 0 : static_cast<std::size_t>(nLength)});

    CKPCAFString strLong;
    strLong.SetLength(static_cast<std::size_t>(nLength));
    va_start(args, in_pszFormat);
    std::vsnprintf(strLong.mpText, static_cast<std::size_t>(nLength) + 1, in_pszFormat, args);
    va_end(args);
    return *this = std::move(strLong);
}

CKPCAFString CKPCAFString::duz_toupper() const
{
    CKPCAFString strResult = *this;
    std::transform(strResult.mpText, strResult.mpText + mun32Length, strResult.mpText, ToUpper);
    return strResult;
}

CKPCAFString CKPCAFString::duz_tolower() const
{
    CKPCAFString strResult = *this;
    std::transform(strResult.mpText, strResult.mpText + mun32Length, strResult.mpText, ToLower);
    return strResult;
}

CKPCAFString CKPCAFString::duz_toupper(bool in_fInPlace)
{
    CKPCAFString strResult = std::as_const(*this).duz_toupper();
    if (in_fInPlace)
        *this = strResult;
    return strResult;
}

CKPCAFString CKPCAFString::duz_tolower(bool in_fInPlace)
{
    CKPCAFString strResult = std::as_const(*this).duz_tolower();
    if (in_fInPlace)
        *this = strResult;
    return strResult;
}
