// The keys under which pools keep their elements.
#pragma once

#include "classes/common/CKPCAFString.h"

#include <cstdint>

class CKPCAFHashKeyString {
  public:
    CKPCAFHashKeyString(const char* in_pszKey) : mstrKey(in_pszKey) {}
    CKPCAFHashKeyString(const CKPCAFString& in_strKey) : mstrKey(in_strKey) {}
    CKPCAFHashKeyString(const CKPCAFHashKeyString&) = default;
    CKPCAFHashKeyString(CKPCAFHashKeyString&&) noexcept = default;
    CKPCAFHashKeyString& operator=(const CKPCAFHashKeyString&) = default;
    CKPCAFHashKeyString& operator=(CKPCAFHashKeyString&&) noexcept = default;
    virtual ~CKPCAFHashKeyString() = default;

    virtual const char* Key() const { return mstrKey.c_str(); }

  private:
    CKPCAFString mstrKey;
};

template <typename INTEGER> class CKPCAFHashKeyInteger {
  public:
    CKPCAFHashKeyInteger(INTEGER in_Key) : mKey(in_Key) {}
    virtual ~CKPCAFHashKeyInteger() = default;

    virtual INTEGER Key() const { return mKey; }

  private:
    INTEGER mKey;
};

using CKPCAFHashKeyUInt32 = CKPCAFHashKeyInteger<std::uint32_t>;
using CKPCAFHashKeyUInt64 = CKPCAFHashKeyInteger<std::uint64_t>;
