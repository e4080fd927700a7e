#include "classes/common/CKPCAFVariant.h"

#include <cinttypes>

CKPCAFString CKPCAFVariant::ToString() const
{
    if (const auto* const pstrValue = std::get_if<CKPCAFString>(&mValue))
        return *pstrValue;
    CKPCAFString strNumber;
    if (const auto* const pun64Value = std::get_if<std::uint64_t>(&mValue))
        strNumber.Format("%" PRIu64, *pun64Value);
    else
        strNumber.Format("%" PRId64, std::get<std::int64_t>(mValue));
    return strNumber;
}
