#include "DuzPlatformReaders.h"

#include "hostlib/DuzPlatformInfo.h"

#include "utillib/DuzText.h"

#include <sys/stat.h>

#include <cstdio>
#include <cstdlib>
#include <iterator>

namespace {

bool IsRegularFile(const char* pszPath, mode_t requiredMode = 0)
{
    struct stat status {};
    return stat(pszPath, &status) == 0 && S_ISREG(status.st_mode) &&
           (status.st_mode & requiredMode) == requiredMode;
}

// Empty when the program is missing or prints nothing.
std::string FirstLineFrom(const char* pszProgram)
{
    if (!IsRegularFile(pszProgram, S_IXUSR))
        return {};
    // Closed on exec: another thread may start a program meanwhile, which would keep the pipe open.
    std::FILE* const pPipe = popen(pszProgram, "re");
    if (!pPipe)
        return {};
    char line[512];
    std::string first = std::fgets(line, sizeof(line), pPipe) ? line : "";
    pclose(pPipe);
    if (first.ends_with('\n'))
        first.pop_back();
    return first;
}

} // namespace

std::uint32_t duz_get_platform_driver(const char* pszReleaseFile, const char* pszProgram)
{
    if (IsRegularFile(pszReleaseFile))
        return DUZ_PLATFORM_KP_LINUX;
    const std::string product = FirstLineFrom(pszProgram);
    if (product.starts_with("VelmB0"))
        return DUZ_PLATFORM_VELM_B0;
    if (product.starts_with("VelmC00"))
        return DUZ_PLATFORM_VELM_C00;
    if (product.starts_with("VelmD00"))
        return DUZ_PLATFORM_VELM_D00;
    return DUZ_PLATFORM_OTHER;
}

std::uint32_t duz_get_partner_id_driver(const char* pszProgram)
{
    const std::string partner = FirstLineFrom(pszProgram);
    if (partner.starts_with("vendra"))
        return DUZ_PARTNER_VENDRA;
    if (partner.starts_with("quorla"))
        return DUZ_PARTNER_QUORLA;
    return DUZ_PARTNER_NONE;
}

DuzProductionDate duz_get_prod_date_driver(const char* pszProgram)
{
    std::string line = FirstLineFrom(pszProgram);
    char* pszCursor = line.data();
    char cSaved = 0;
    const auto next = [&] {
        const char* const pszField = DuzStrTok(&pszCursor, &cSaved, "-:", 1);
        return pszField ? static_cast<std::uint32_t>(std::strtoul(pszField, nullptr, 10)) : 0;
    };
    DuzProductionDate date;
    date.un32Year = next();
    date.un32Month = next();
    date.un32Day = next();
    return date;
}

std::string duz_get_telco_serial(const char* pszProgram)
{
    return FirstLineFrom(pszProgram).substr(0, 3);
}

bool DuzMaker::IsVendra() const
{
    return un32PartnerId <= DUZ_PARTNER_VENDRA && date.ValidForVendra();
}

bool DuzMaker::IsPartner() const
{
    return un32PartnerId <= DUZ_PARTNER_QUORLA && date.ValidForQuorla();
}

const char* DuzMaker::ModelName(std::uint32_t un32Flavor) const
{
    static constexpr const char* VENDRA_MODELS[] = {"Velmv1", "VelmB0v2", "VelmC00v2", "VelmD00-ctrl",
                                                    "Generic"};
    static constexpr const char* QUORLA_MODELS[] = {"QRA4410", "QRA4410", "QRA4420", "QRA4430", "Generic"};

    if (IsVendra())
        return un32Flavor < std::size(VENDRA_MODELS) ? VENDRA_MODELS[un32Flavor] : "(Unknown)  ";
    if (un32PartnerId == DUZ_PARTNER_QUORLA && date.ValidForQuorla() && un32Flavor < std::size(QUORLA_MODELS))
        return QUORLA_MODELS[un32Flavor];
    return "Unknown";
}
