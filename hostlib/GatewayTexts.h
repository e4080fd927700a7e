// Reading the texts that configure the networks.
#pragma once

#include <cstdint>
#include <vector>

// The variable's value in the buffer, or null when it has none.
const char* DuzGetEnv(const char* in_pszName, char* out_pszBuffer, std::uint32_t in_un32Size);
// In host order: 0 for no text, 0xFFFFFFFF for what is no address.
std::uint32_t DUZ_INET_ADDR(const char* in_pszText);
// Addresses of a list like "!(10.0.0.0,10.1.0.0)"; with the "!" they are the ones to leave out.
std::vector<std::uint32_t> DuzHostParseGwSubnets(const char* in_pszText, bool* out_pfNegate);
