// A value that is an integer of any width or a text.
#pragma once

#include "classes/common/CKPCAFString.h"

#include <concepts>
#include <cstdint>
#include <variant>

class CKPCAFVariant {
  public:
    CKPCAFVariant(std::unsigned_integral auto in_Value) : mValue(std::uint64_t{in_Value}) {}
    CKPCAFVariant(std::signed_integral auto in_Value) : mValue(std::int64_t{in_Value}) {}
    CKPCAFVariant(const CKPCAFString& in_strValue) : mValue(in_strValue) {}
    CKPCAFVariant(const char* in_pszValue) : mValue(CKPCAFString(in_pszValue)) {}

    // Integers in decimal.
    CKPCAFString ToString() const;

  private:
    std::variant<std::uint64_t, std::int64_t, CKPCAFString> mValue;
};
