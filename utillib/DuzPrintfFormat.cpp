// Walks a printf format beside its arguments. Every argument has to be taken with its own type: one taken
// too narrow, or not at all, would make an innocent number look like the text of the next %s.
#include "utillib/DuzText.h"

#include <cstddef>
#include <cstring>
#include <cwchar>

namespace {

// A va_list that can be handed on by reference on every platform.
struct Arguments {
    explicit Arguments(va_list from) { va_copy(mList, from); }
    ~Arguments() { va_end(mList); }
    Arguments(const Arguments&) = delete;
    Arguments& operator=(const Arguments&) = delete;

    va_list mList;
};

enum class Length { Int, Long, LongLong, Size, Difference, Max };

// hh and h stay Int: such arguments are promoted.
Length ReadLength(const char*& psz)
{
    Length length = Length::Int;
    for (;; ++psz) {
        switch (*psz) {
        case 'h':
            break;
        case 'l':
            length = length == Length::Long ? Length::LongLong : Length::Long;
            break;
        case 'L':
        case 'q':
            length = Length::LongLong;
            break;
        case 'j':
            length = Length::Max;
            break;
        case 'z':
            length = Length::Size;
            break;
        case 't':
            length = Length::Difference;
            break;
        default:
            return length;
        }
    }
}

void SkipNumber(const char*& psz, Arguments& args)
{
    if (*psz == '*') {
        (void)va_arg(args.mList, int);
        ++psz;
    } else {
        psz += std::strspn(psz, "0123456789");
    }
}

void SkipInteger(Length length, Arguments& args)
{
    switch (length) {
    case Length::Int:
        (void)va_arg(args.mList, int);
        break;
    case Length::Long:
        (void)va_arg(args.mList, long);
        break;
    case Length::LongLong:
        (void)va_arg(args.mList, long long);
        break;
    case Length::Size:
        (void)va_arg(args.mList, std::size_t);
        break;
    case Length::Difference:
        (void)va_arg(args.mList, std::ptrdiff_t);
        break;
    case Length::Max:
        (void)va_arg(args.mList, std::intmax_t);
        break;
    }
}

// False when the argument can't be formatted.
bool CheckConversion(char cConversion, Length length, Arguments& args)
{
    switch (cConversion) {
    case 's':
    case 'S':
        return va_arg(args.mList, const void*) != nullptr;
    case 'p':
    case 'n':
        (void)va_arg(args.mList, void*);
        return true;
    case 'c':
    case 'C':
        if (cConversion == 'C' || length == Length::Long)
            (void)va_arg(args.mList, std::wint_t);
        else
            (void)va_arg(args.mList, int);
        return true;
    case 'd':
    case 'i':
    case 'o':
    case 'u':
    case 'x':
    case 'X':
        SkipInteger(length, args);
        return true;
    case 'f':
    case 'F':
    case 'e':
    case 'E':
    case 'g':
    case 'G':
    case 'a':
    case 'A':
        if (length == Length::LongLong)
            (void)va_arg(args.mList, long double);
        else
            (void)va_arg(args.mList, double);
        return true;
    case 'I': // another platform's length, which this one misreads
        return false;
    default:
        return true;
    }
}

} // namespace

int DuzValidatePrintfFormat(const char* in_pszFormat, va_list in_Args)
{
    if (!in_pszFormat)
        return 0;
    Arguments args(in_Args);
    const char* psz = in_pszFormat;
    while ((psz = std::strchr(psz, '%'))) {
        ++psz;
        psz += std::strspn(psz, "-+ #0'");
        SkipNumber(psz, args);
        if (*psz == '.') {
            ++psz;
            SkipNumber(psz, args);
        }
        const Length length = ReadLength(psz);
        if (*psz == '\0')
            return 1;
        if (!CheckConversion(*psz, length, args))
            return 0;
        ++psz;
    }
    return 1;
}
