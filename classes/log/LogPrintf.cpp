#include "LogPrintf.h"

#include "utillib/DuzText.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string_view>

namespace {

// Appends to a text of limited size, and ignores what finds no room.
class Output {
  public:
    Output(char* pszText, std::uint32_t un32Size) : mpStart(pszText), mpNext(pszText), mnRoom(un32Size - 1) {}

    void Append(const char* pText, std::size_t length)
    {
        length = std::min(length, mnRoom);
        std::memcpy(mpNext, pText, length);
        mpNext += length;
        mnRoom -= length;
    }
    void Fill(char cFill, std::size_t length)
    {
        length = std::min(length, mnRoom);
        std::memset(mpNext, cFill, length);
        mpNext += length;
        mnRoom -= length;
    }
    std::uint32_t Finish()
    {
        *mpNext = '\0';
        return static_cast<std::uint32_t>(mpNext - mpStart);
    }

  private:
    char* const mpStart;
    char* mpNext;
    std::size_t mnRoom;
};

// What stands between '%' and the letter of the conversion.
struct Conversion {
    char mcFill = ' ';
    std::uint32_t mun32Width = 0;
    std::uint32_t mun32NbLongs = 0; // the 'l' in front of the letter
};

// Returns where the letter is.
const char* ParseConversion(const char* pszFormat, Conversion* out_pConversion)
{
    if (*pszFormat == '0') {
        out_pConversion->mcFill = '0';
        ++pszFormat;
    }
    // Two digits at most: the letter of anything wider is none that is known here.
    for (int i = 0; i < 2 && *pszFormat >= '0' && *pszFormat <= '9'; ++i)
        out_pConversion->mun32Width =
            out_pConversion->mun32Width * 10 + static_cast<std::uint32_t>(*pszFormat++ - '0');
    for (; *pszFormat == 'l' && out_pConversion->mun32NbLongs < 2; ++pszFormat)
        ++out_pConversion->mun32NbLongs;
    return pszFormat;
}

template <typename VALUE>
void AppendNumber(Output& output, const Conversion& conversion, char cLetter, VALUE value)
{
    char aDigits[24];
    char* const pEnd =
        std::to_chars(aDigits, aDigits + sizeof(aDigits), value, (cLetter | 0x20) == 'x' ? 16 : 10).ptr;
    if (cLetter == 'X')
        std::transform(aDigits, pEnd, aDigits, [](char c) { return c >= 'a' ? char(c - 0x20) : c; });
    const auto length = static_cast<std::size_t>(pEnd - aDigits);
    if (length < conversion.mun32Width)
        output.Fill(conversion.mcFill, conversion.mun32Width - length);
    output.Append(aDigits, length);
}

// False when the format holds a conversion that isn't known here.
bool FormatPlain(Output& output, const char* pszFormat, va_list& args)
{
    for (;;) {
        const char* const pPercent = strchrnul(pszFormat, '%');
        output.Append(pszFormat, static_cast<std::size_t>(pPercent - pszFormat));
        if (*pPercent == '\0')
            return true;
        Conversion conversion;
        const char* const pLetter = ParseConversion(pPercent + 1, &conversion);
        switch (*pLetter) {
        case 's': {
            const char* const pszText = va_arg(args, const char*);
            if (!pszText || pLetter != pPercent + 1)
                return false;
            output.Append(pszText, std::strlen(pszText));
            break;
        }
        case 'u':
        case 'x':
        case 'X':
            if (conversion.mun32NbLongs != 0)
                AppendNumber(output, conversion, *pLetter, va_arg(args, unsigned long));
            else
                AppendNumber(output, conversion, *pLetter, va_arg(args, unsigned));
            break;
        case 'd':
        case 'i':
            if (conversion.mcFill == '0') // would stand between sign and digits
                return false;
            if (conversion.mun32NbLongs != 0)
                AppendNumber(output, conversion, *pLetter, va_arg(args, long));
            else
                AppendNumber(output, conversion, *pLetter, va_arg(args, int));
            break;
        case '%':
            if (pLetter != pPercent + 1)
                return false;
            output.Append(pLetter, 1);
            break;
        default:
            return false;
        }
        pszFormat = pLetter + 1;
    }
}
static_assert(sizeof(long) == sizeof(long long));

} // namespace

std::uint32_t LogPrintf(char* out_pszText, std::uint32_t un32Size, const char* pszFormat, va_list args)
{
    Output output(out_pszText, un32Size);
    va_list plainArgs;
    va_copy(plainArgs, args);
    const bool fDone = FormatPlain(output, pszFormat, plainArgs);
    va_end(plainArgs);
    return fDone ? output.Finish() : Vsnprintf(out_pszText, un32Size, pszFormat, args);
}
