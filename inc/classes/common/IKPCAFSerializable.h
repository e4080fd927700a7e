// What can be written to a stream and read back.
#pragma once

#include "utillib/DuzResult.h"

#include <cstdint>

class CKPCAFSerialize;

class IKPCAFSerializable {
  public:
    virtual ~IKPCAFSerializable() = default;

    virtual DUZ_RESULT Serialize(CKPCAFSerialize& io_Stream) = 0;
    virtual DUZ_RESULT Unserialize(CKPCAFSerialize& io_Stream) = 0;
    // The number of bytes that Serialize writes.
    virtual std::uint32_t SerializeSize() = 0;
};
