// Bytes that grow. Whoever needs them for longer borrows them: until they are given back, the buffer refuses
// to change, so that the address stays good.
//
// A buffer lies in a stream in two forms. As a member of something else it has a 32-bit size in front
// (CKPCAFSerialize::Write), as an object of its own a 64-bit one (Serialize).
#pragma once

#include "classes/common/CKPCAFDebugInfo.h"
#include "classes/common/IKPCAFSerializable.h"

#include <cstdint>
#include <memory>

class CKPCAFBuffer : public IKPCAFSerializable {
  public:
    CKPCAFBuffer() = default;
    // Copies the bytes, not the loan. May throw std::bad_alloc, as the assignment.
    CKPCAFBuffer(const CKPCAFBuffer& in_bufOther);
    CKPCAFBuffer& operator=(const CKPCAFBuffer& in_bufOther);
    ~CKPCAFBuffer() override;

    // DUZ_RESULT_INVALID_STATE while the bytes are lent, from everything that changes them.
    DUZ_RESULT Set(std::uint32_t in_un32Size, const void* in_pData);
    // Keeps the bytes that are there. Added ones are 0 if the flag is set.
    DUZ_RESULT SetSize(std::uint32_t in_un32Size, std::uint32_t in_fZeroFill);
    DUZ_RESULT Clear();
    std::uint32_t GetSize() const { return mun32Size; }

    // Borrows the bytes. An empty buffer gives null and lends nothing.
    unsigned char* GetData(const char* in_pszFile = __builtin_FILE(),
                           std::uint32_t in_un32Line = __builtin_LINE());
    // Once for each loan; does nothing on an empty buffer.
    DUZ_RESULT ReleaseData(const char* in_pszFile = __builtin_FILE(),
                           std::uint32_t in_un32Line = __builtin_LINE());

    DUZ_RESULT Serialize(CKPCAFSerialize& io_Stream) override;
    DUZ_RESULT Unserialize(CKPCAFSerialize& io_Stream) override;
    std::uint32_t SerializeSize() override { return 8 + mun32Size; }

  private:
    friend class CKPCAFSerialize;

    bool MayChange(const char* pszOperation) const;
    void Assign(std::uint32_t un32Size, const void* pData);
    DUZ_RESULT WriteBytes(CKPCAFSerialize& stream) const;
    DUZ_RESULT ReadBytes(CKPCAFSerialize& stream, std::uint64_t un64Size);

    std::unique_ptr<unsigned char[]> mpBytes;
    std::uint32_t mun32Size = 0;
    std::uint32_t mun32Capacity = 0;
    std::uint32_t mun32Loans = 0;
    CKPCAFDebugInfo mLastLoan;
};
