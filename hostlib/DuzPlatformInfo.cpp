#include "hostlib/DuzPlatformInfo.h"

#include "DuzPlatformReaders.h"

// Function-local statics: whichever thread asks first runs the program, the others wait for its answer.

namespace {

const DuzProductionDate& ProductionDate()
{
    static const DuzProductionDate sDate = duz_get_prod_date_driver("/usr/bin/kpproddate");
    return sDate;
}

DuzMaker Maker()
{
    return {DUZ_GET_PARTNER_ID(), ProductionDate()};
}

} // namespace

std::uint32_t DUZ_GET_PLATFORM_FLAVOR()
{
    static const std::uint32_t sPlatformFlavor =
        duz_get_platform_driver("/etc/dudedid-release", "/usr/bin/didizizor");
    return sPlatformFlavor;
}

std::uint32_t DUZ_GET_PARTNER_ID()
{
    static const std::uint32_t sPartnerId = duz_get_partner_id_driver("/usr/bin/kppartner");
    return sPartnerId;
}

bool DUZ_PROD_DATE_VALID_FOR_VENDRA()
{
    return ProductionDate().ValidForVendra();
}

bool DUZ_PROD_DATE_VALID_FOR_QUORLA()
{
    return ProductionDate().ValidForQuorla();
}

bool DUZ_PLATFORM_FLAVOR_IS_VENDRA()
{
    return Maker().IsVendra();
}

bool DUZ_PLATFORM_FLAVOR_IS_PARTNER()
{
    return Maker().IsPartner();
}

const char* DUZ_PLATFORM_FLAVOR_TO_PARTNER_STRING(std::uint32_t in_un32Flavor)
{
    return Maker().ModelName(in_un32Flavor);
}

const char* DUZ_GET_KPSERIAL()
{
    static const std::string sSerial = duz_get_telco_serial("/usr/bin/kpserial");
    return sSerial.c_str();
}
