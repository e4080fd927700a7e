// The high-availability manager names the parties of its messages in the two 64-bit user contexts of the
// message header. A name has up to 24 characters of 'A' to 'Z', '0' to '9' and '_'; each context holds
// twelve of them as digits in base 38, the first the most significant. No name is the pair (0, 0), which
// reads "[Undefined]".
#pragma once

#include "utillib/DuzResult.h"

#include <cstdint>

// DUZ_RESULT_BUFFER_TOO_SMALL for a name that is too long, DUZ_RESULT_NOT_SUPPORTED for a character that
// has no digit; nothing is written then.
DUZ_RESULT HaManagerBuildOneUserContext(const char* in_pszName, std::uint64_t* out_pun64Context);
DUZ_RESULT HaManagerBuildUserContexts(const char* in_pszName, std::uint64_t* out_pun64Context1,
                                      std::uint64_t* out_pun64Context2);

// The text is cut to the buffer and always terminated.
DUZ_RESULT HaManagerExtractOneUserContext(std::uint64_t in_un64Context, char* out_pszName,
                                          std::uint32_t in_un32Size);
DUZ_RESULT HaManagerExtractUserContexts(std::uint64_t in_un64Context1, std::uint64_t in_un64Context2,
                                        char* out_pszName, std::uint32_t in_un32Size);
