// Which platform this host is: one of the maker's own, or any other Linux. The platform says so by a
// release file and small identification programs; each is asked once per process.
#pragma once

#include <cstdint>

constexpr std::uint32_t DUZ_PLATFORM_KP_LINUX = 0;
constexpr std::uint32_t DUZ_PLATFORM_VELM_B0 = 1;
constexpr std::uint32_t DUZ_PLATFORM_VELM_C00 = 2;
constexpr std::uint32_t DUZ_PLATFORM_VELM_D00 = 3;
constexpr std::uint32_t DUZ_PLATFORM_OTHER = 4;

constexpr std::uint32_t DUZ_PARTNER_NONE = 0;
constexpr std::uint32_t DUZ_PARTNER_VENDRA = 1;
constexpr std::uint32_t DUZ_PARTNER_QUORLA = 2;

std::uint32_t DUZ_GET_PLATFORM_FLAVOR();

constexpr bool DUZ_PLATFORM_FLAVOR_IS_KP_LINUX(std::uint32_t in_un32Flavor)
{
    return in_un32Flavor == DUZ_PLATFORM_KP_LINUX;
}
constexpr bool DUZ_PLATFORM_FLAVOR_IS_VELM(std::uint32_t in_un32Flavor)
{
    return in_un32Flavor <= DUZ_PLATFORM_VELM_D00;
}
constexpr bool DUZ_PLATFORM_FLAVOR_IS_VELM_1P1(std::uint32_t in_un32Flavor)
{
    return in_un32Flavor >= DUZ_PLATFORM_VELM_B0 && in_un32Flavor <= DUZ_PLATFORM_VELM_D00;
}
constexpr bool DUZ_PLATFORM_FLAVOR_HAS_LOCAL_TELCO_BOARD(std::uint32_t in_un32Flavor)
{
    return in_un32Flavor <= DUZ_PLATFORM_VELM_C00;
}
constexpr bool DUZ_PLATFORM_FLAVOR_SUPPORTS_MULTIPLE_NUVREL_UNITS(std::uint32_t in_un32Flavor)
{
    return in_un32Flavor == DUZ_PLATFORM_VELM_D00 || in_un32Flavor == DUZ_PLATFORM_OTHER;
}

std::uint32_t DUZ_GET_PARTNER_ID();
bool DUZ_PROD_DATE_VALID_FOR_VENDRA();
bool DUZ_PROD_DATE_VALID_FOR_QUORLA();
bool DUZ_PLATFORM_FLAVOR_IS_VENDRA();
bool DUZ_PLATFORM_FLAVOR_IS_PARTNER();

// The name under which the maker or its partner sells the model.
const char* DUZ_PLATFORM_FLAVOR_TO_PARTNER_STRING(std::uint32_t in_un32Flavor);

// At most 3 characters; empty when the platform has no serial text.
const char* DUZ_GET_KPSERIAL();
