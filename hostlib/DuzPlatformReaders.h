// What the platform's identification says, read anew at every call and from any path; and what follows
// from it. The public functions ask once and keep the answers.
#pragma once

#include <compare>
#include <cstdint>
#include <string>

struct DuzProductionDate {
    std::uint32_t un32Year = 0;
    std::uint32_t un32Month = 0;
    std::uint32_t un32Day = 0;

    bool ValidForVendra() const { return un32Year > 2002; }
    bool ValidForQuorla() const { return *this >= DuzProductionDate{2012, 3, 8}; }
    auto operator<=>(const DuzProductionDate&) const = default;
};

struct DuzMaker {
    std::uint32_t un32PartnerId = 0;
    DuzProductionDate date;

    bool IsVendra() const;
    bool IsPartner() const;
    const char* ModelName(std::uint32_t un32Flavor) const;
};

std::uint32_t duz_get_platform_driver(const char* pszReleaseFile, const char* pszProgram);
std::uint32_t duz_get_partner_id_driver(const char* pszProgram);
DuzProductionDate duz_get_prod_date_driver(const char* pszProgram);
std::string duz_get_telco_serial(const char* pszProgram);
