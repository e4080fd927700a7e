#include "utillib/DuzText.h"

#include <cstddef>
#include <cstdio>
#include <cstring>
#include <limits>

namespace {

constexpr char WHITE_SPACE[] = " \t\n\v\f\r";

int ToUpper(char c)
{
    const auto unsignedChar = static_cast<unsigned char>(c);
    return c >= 'a' && c <= 'z' ? unsignedChar - 'a' + 'A' : unsignedChar;
}

int CompareNoCase(const char* pszFirst, const char* pszSecond, std::size_t maxLength)
{
    for (std::size_t i = 0; i < maxLength; ++i) {
        const int nDifference = ToUpper(pszFirst[i]) - ToUpper(pszSecond[i]);
        if (nDifference != 0 || pszFirst[i] == '\0')
            return nDifference;
    }
    return 0;
}

const char* FindNoCase(const char* pszText, const char* pszPattern, std::size_t maxLength)
{
    const std::size_t length = std::strlen(pszPattern);
    if (length == 0)
        return pszText;
    for (; maxLength >= length && *pszText != '\0'; ++pszText, --maxLength) {
        if (CompareNoCase(pszText, pszPattern, length) == 0)
            return pszText;
    }
    return nullptr;
}

} // namespace

std::uint8_t HexCharToByte(char in_cDigit)
{
    if (in_cDigit >= '0' && in_cDigit <= '9')
        return static_cast<std::uint8_t>(in_cDigit - '0');
    const int nUpper = ToUpper(in_cDigit);
    return static_cast<std::uint8_t>(nUpper >= 'A' && nUpper <= 'F' ? nUpper - 'A' + 10 : 0);
}

char ByteToHexChar(std::uint8_t in_un8Value)
{
    return in_un8Value < 16 ? "0123456789abcdef"[in_un8Value] : '0';
}

std::uint32_t HexStringToByteArray(const char* in_pszHex, std::uint8_t* out_pun8Bytes,
                                   std::uint32_t* io_pun32Count)
{
    if (!in_pszHex || !out_pun8Bytes || !io_pun32Count)
        return 0;
    const std::uint32_t un32Capacity = *io_pun32Count;
    *io_pun32Count = 0;
    std::uint32_t un32NbDigits = 0;
    while (*io_pun32Count < un32Capacity && in_pszHex[un32NbDigits] != '\0') {
        const std::uint8_t un8Digit = HexCharToByte(in_pszHex[un32NbDigits]);
        std::uint8_t& byte = out_pun8Bytes[*io_pun32Count];
        if (un32NbDigits % 2 == 0) {
            byte = static_cast<std::uint8_t>(un8Digit << 4);
        } else {
            byte = static_cast<std::uint8_t>(byte | un8Digit);
            ++*io_pun32Count;
        }
        ++un32NbDigits;
    }
    return un32NbDigits;
}

std::uint32_t ByteArrayToHexString(const std::uint8_t* in_pun8Bytes, std::uint32_t in_un32Count,
                                   char* out_pszHex)
{
    if (!in_pun8Bytes || !out_pszHex || in_un32Count == 0)
        return 0;
    for (std::uint32_t i = 0; i < in_un32Count; ++i) {
        *out_pszHex++ = ByteToHexChar(in_pun8Bytes[i] >> 4);
        *out_pszHex++ = ByteToHexChar(in_pun8Bytes[i] & 0x0F);
    }
    *out_pszHex = '\0';
    return in_un32Count;
}

char* DuzStrTok(char** io_ppszCursor, char* io_pcSaved, const char* in_pszDelimiters,
                std::uint32_t in_fSkipWhiteSpace)
{
    if (!in_pszDelimiters || !io_pcSaved || !io_ppszCursor || !*io_ppszCursor)
        return nullptr;

    char* pszNext = *io_ppszCursor;
    if (*io_pcSaved != '\0') {
        *pszNext = *io_pcSaved;
        // The white space between here and the delimiter was the tail of the last field. Taken for a field
        // of its own it would be found again by every further call.
        pszNext += std::strcspn(pszNext, in_pszDelimiters);
    }
    if (in_fSkipWhiteSpace)
        pszNext += std::strspn(pszNext, WHITE_SPACE);
    pszNext += std::strspn(pszNext, in_pszDelimiters);
    if (in_fSkipWhiteSpace)
        pszNext += std::strspn(pszNext, WHITE_SPACE);
    if (*pszNext == '\0') {
        *io_ppszCursor = nullptr;
        *io_pcSaved = '\0';
        return nullptr;
    }

    char* pEnd = pszNext + std::strcspn(pszNext, in_pszDelimiters);
    while (pEnd > pszNext && std::strchr(WHITE_SPACE, pEnd[-1]))
        --pEnd;
    *io_pcSaved = *pEnd;
    *pEnd = '\0';
    *io_ppszCursor = pEnd;
    return pszNext;
}

std::uint32_t Vsnprintf(char* out_pszBuffer, std::uint32_t in_un32Size, const char* in_pszFormat,
                        va_list in_Args)
{
    if (in_un32Size == 0)
        return 0;
    const int nLength = std::vsnprintf(out_pszBuffer, in_un32Size, in_pszFormat, in_Args);
    out_pszBuffer[in_un32Size - 1] = '\0';
    // A failure is negative, and so larger than any size.
    const auto un32Length = static_cast<std::uint32_t>(nLength);
    return un32Length < in_un32Size ? un32Length : in_un32Size - 1;
}

std::uint32_t Snprintf(char* out_pszBuffer, std::uint32_t in_un32Size, const char* in_pszFormat, ...)
{
    va_list args;
    va_start(args, in_pszFormat);
    const std::uint32_t un32Length = Vsnprintf(out_pszBuffer, in_un32Size, in_pszFormat, args);
    va_end(args);
    return un32Length;
}

int Stricmp(const char* in_pszFirst, const char* in_pszSecond)
{
    return CompareNoCase(in_pszFirst, in_pszSecond, std::numeric_limits<std::size_t>::max());
}

int Strnicmp(const char* in_pszFirst, const char* in_pszSecond, std::uint32_t in_un32MaxLength)
{
    return CompareNoCase(in_pszFirst, in_pszSecond, in_un32MaxLength);
}

const char* Stristr(const char* in_pszText, const char* in_pszPattern)
{
    return FindNoCase(in_pszText, in_pszPattern, std::numeric_limits<std::size_t>::max());
}

const char* Strnistr(const char* in_pszText, const char* in_pszPattern, std::int32_t in_n32MaxLength)
{
    return FindNoCase(in_pszText, in_pszPattern,
                      in_n32MaxLength > 0 ? static_cast<std::size_t>(in_n32MaxLength) : 0);
}
