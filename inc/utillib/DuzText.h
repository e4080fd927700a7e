// Small text functions without state or locks: hexadecimal digits, a tokenizer, printf helpers that can't
// overrun, and comparison without regard to case. Letters are those of the C locale, whatever the process
// has set.
#pragma once

#include <cstdarg>
#include <cstdint>

// --- Hexadecimal ----------------------------------------------------------------------------------
// What is no digit counts as 0.
std::uint8_t HexCharToByte(char in_cDigit);
char ByteToHexChar(std::uint8_t in_un8Value);

// The count is the capacity on entry, the number of whole bytes on return. Returns the digits read; an odd
// last one is the high half of the byte after the counted ones.
std::uint32_t HexStringToByteArray(const char* in_pszHex, std::uint8_t* out_pun8Bytes,
                                   std::uint32_t* io_pun32Count);
// The text takes 2 x count + 1 characters. Returns the count.
std::uint32_t ByteArrayToHexString(const std::uint8_t* in_pun8Bytes, std::uint32_t in_un32Count,
                                   char* out_pszHex);

// --- Tokenizer ------------------------------------------------------------------------------------
// The next field of a text, without the white space at its end, or null. The caller keeps the cursor (the
// text, for the first call) and the saved character (0, for the first call). The text is cut at the end of
// the returned field until the next call mends it; after the call that returns null it is whole.
char* DuzStrTok(char** io_ppszCursor, char* io_pcSaved, const char* in_pszDelimiters,
                std::uint32_t in_fSkipWhiteSpace);

// --- Formatting -----------------------------------------------------------------------------------
// 1 when the arguments can be formatted: no %s whose text is null. The list stays usable.
int DuzValidatePrintfFormat(const char* in_pszFormat, va_list in_Args) __attribute__((format(printf, 1, 0)));

// Always terminate the text and return at most size - 1, also when it was cut or can't be formatted, so
// that callers may append at buffer + result. A size of 0 writes nothing.
std::uint32_t Vsnprintf(char* out_pszBuffer, std::uint32_t in_un32Size, const char* in_pszFormat,
                        va_list in_Args) __attribute__((format(printf, 3, 0)));
std::uint32_t Snprintf(char* out_pszBuffer, std::uint32_t in_un32Size, const char* in_pszFormat, ...)
    __attribute__((format(printf, 3, 4)));

// --- Without regard to case -----------------------------------------------------------------------
int Stricmp(const char* in_pszFirst, const char* in_pszSecond);
int Strnicmp(const char* in_pszFirst, const char* in_pszSecond, std::uint32_t in_un32MaxLength);

// The first match, or null. An empty pattern matches at once.
const char* Stristr(const char* in_pszText, const char* in_pszPattern);
// The match has to lie within the first characters of the text.
const char* Strnistr(const char* in_pszText, const char* in_pszPattern, std::int32_t in_n32MaxLength);
