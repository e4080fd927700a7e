// The names of a group's files: the group's own name, a number, and an extension.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The group's name as the beginning of a path. Names may come from a board: then nothing in them reaches
// outside the working directory. A name that the operator wrote may name a folder.
std::string GrpFileStem(std::string_view in_GroupName, bool in_fTrusted);

std::string GrpFileName(const std::string& in_Stem, std::uint32_t in_un32Index, const char* in_pszExtension);
