// Formatted text at the end of a string that is used again and again, so that it soon stops allocating.
#pragma once

#include <string>

void AppendFormat(std::string& io_Text, const char* in_pszFormat, ...) __attribute__((format(printf, 2, 3)));
