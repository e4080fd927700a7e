#include "AppendFormat.h"

#include <cstdarg>
#include <cstdio>

void AppendFormat(std::string& io_Text, const char* in_pszFormat, ...)
{
    const std::size_t start = io_Text.size();
    std::size_t room = 256;
    for (;;) {
        io_Text.resize(start + room);
        va_list args;
        va_start(args, in_pszFormat);
        const int nLength = std::vsnprintf(io_Text.data() + start, room, in_pszFormat, args);
        va_end(args);
        const std::size_t length = nLength < 0 ? 0 : static_cast<std::size_t>(nLength);
        if (length < room) {
            io_Text.resize(start + length);
            return;
        }
        room = length + 1;
    }
}
