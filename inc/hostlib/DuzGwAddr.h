// The texts that name gateways and subnets, as the environment and configuration files have them.
#pragma once

#include "hostlib/DuzLibParams.h"

constexpr std::uint32_t DUZ_GW_ADDR_ERROR_SIZE = 256;

// Groups of the form "(first/second:port)", the second text being optional. The count is the room on entry
// and the number of entries on return; with null entries they are only counted. A text without any group is
// DUZ_RESULT_OK; a syntax error fills the error text, and the entries before it stay.
DUZ_RESULT DUZParseExtraGwAddr(const char* in_pszText, std::uint32_t* io_pun32Count,
                               _DUZ_EXTRA_GW_ADDR* out_aEntries, char* out_pszError);
inline DUZ_RESULT DuzIpExtraAttachAddrListParse(const char* in_pszText, std::uint32_t* io_pun32Count,
                                                _DUZ_EXTRA_GW_ADDR* out_aEntries, char* out_pszError)
{
    return DUZParseExtraGwAddr(in_pszText, io_pun32Count, out_aEntries, out_pszError);
}
