#include "classes/common/CKPCAFBuffer.h"

#include "classes/common/CKPCAFSerialize.h"
#include "classes/common/RevudLog.h"
#include "utillib/DuzPlatform.h"

#include <algorithm>
#include <cstring>

CKPCAFBuffer::CKPCAFBuffer(const CKPCAFBuffer& in_bufOther) : IKPCAFSerializable()
{
    Assign(in_bufOther.mun32Size, in_bufOther.mpBytes.get());
}

CKPCAFBuffer& CKPCAFBuffer::operator=(const CKPCAFBuffer& in_bufOther)
{
    if (this != &in_bufOther && MayChange("operator="))
        Assign(in_bufOther.mun32Size, in_bufOther.mpBytes.get());
    return *this;
}

CKPCAFBuffer::~CKPCAFBuffer()
{
    MayChange("~CKPCAFBuffer");
}

bool CKPCAFBuffer::MayChange(const char* pszOperation) const
{
    if (mun32Loans == 0)
        return true;
    REVUD::LogTrace(KPERR, "BUG: CKPCAFBuffer::%s: the data taken at %s:%u are still in use\n", pszOperation,
                    DuzFileNameFromPath(mLastLoan.mpszFile), mLastLoan.mun32Line);
    return false;
}

void CKPCAFBuffer::Assign(std::uint32_t un32Size, const void* pData)
{
    if (un32Size > mun32Capacity) {
        mpBytes = std::make_unique_for_overwrite<unsigned char[]>(un32Size);
        mun32Capacity = un32Size;
    }
    if (un32Size != 0)
        std::memmove(mpBytes.get(), pData, un32Size);
    mun32Size = un32Size;
}

DUZ_RESULT CKPCAFBuffer::Set(std::uint32_t in_un32Size, const void* in_pData)
{
    if (in_un32Size != 0 && !in_pData)
        return DUZ_RESULT_NULL_PARAM;
    if (!MayChange("Set"))
        return DUZ_RESULT_INVALID_STATE;
    return REVUD::CatchToResult("CKPCAFBuffer::Set", [&] {
        Assign(in_un32Size, in_pData);
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CKPCAFBuffer::SetSize(std::uint32_t in_un32Size, std::uint32_t in_fZeroFill)
{
    if (in_un32Size == 0)
        return Clear();
    if (!MayChange("SetSize"))
        return DUZ_RESULT_INVALID_STATE;
    return REVUD::CatchToResult("CKPCAFBuffer::SetSize", [&] {
        if (in_un32Size > mun32Capacity) {
            const auto un32Capacity = static_cast<std::uint32_t>(std::min<std::uint64_t>(
                std::max<std::uint64_t>(in_un32Size, std::uint64_t{mun32Capacity} * 2), 0xFFFFFFFF));
            auto bytes = std::make_unique_for_overwrite<unsigned char[]>(un32Capacity);
            if (mun32Size != 0)
                std::memcpy(bytes.get(), mpBytes.get(), mun32Size);
            mpBytes = std::move(bytes);
            mun32Capacity = un32Capacity;
        }
        if (in_fZeroFill && in_un32Size > mun32Size)
            std::memset(mpBytes.get() + mun32Size, 0, in_un32Size - mun32Size);
        mun32Size = in_un32Size;
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CKPCAFBuffer::Clear()
{
    if (!MayChange("Clear"))
        return DUZ_RESULT_INVALID_STATE;
    mpBytes.reset();
    mun32Size = 0;
    mun32Capacity = 0;
    return DUZ_RESULT_OK;
}

unsigned char* CKPCAFBuffer::GetData(const char* in_pszFile, std::uint32_t in_un32Line)
{
    if (mun32Size == 0)
        return nullptr;
    ++mun32Loans;
    mLastLoan = {in_pszFile, in_un32Line};
    return mpBytes.get();
}

DUZ_RESULT CKPCAFBuffer::ReleaseData(const char* in_pszFile, std::uint32_t in_un32Line)
{
    if (mun32Size == 0)
        return DUZ_RESULT_OK;
    if (mun32Loans == 0) {
        REVUD::LogTrace(KPERR, "BUG: CKPCAFBuffer::ReleaseData: the data are not in use (%s:%u)\n",
                        DuzFileNameFromPath(in_pszFile), in_un32Line);
        return DUZ_RESULT_INVALID_STATE;
    }
    --mun32Loans;
    return DUZ_RESULT_OK;
}

DUZ_RESULT CKPCAFBuffer::Serialize(CKPCAFSerialize& io_Stream)
{
    const DUZ_RESULT result = io_Stream.Write(std::uint64_t{mun32Size});
    return DuzFullyOk(result) ? WriteBytes(io_Stream) : result;
}

DUZ_RESULT CKPCAFBuffer::Unserialize(CKPCAFSerialize& io_Stream)
{
    std::uint64_t un64Size = 0;
    const DUZ_RESULT result = io_Stream.Read(un64Size);
    return DuzFullyOk(result) ? ReadBytes(io_Stream, un64Size) : result;
}

DUZ_RESULT CKPCAFBuffer::WriteBytes(CKPCAFSerialize& stream) const
{
    return mun32Size ? stream.Write(mun32Size, mpBytes.get()) : DUZ_RESULT_OK;
}

DUZ_RESULT CKPCAFBuffer::ReadBytes(CKPCAFSerialize& stream, std::uint64_t un64Size)
{
    if (!MayChange("Unserialize"))
        return DUZ_RESULT_INVALID_STATE;
    if (un64Size == 0)
        return Clear();
    const DUZ_RESULT result = stream.CheckLeft(un64Size);
    if (!DuzFullyOk(result))
        return result;
    return REVUD::CatchToResult("CKPCAFBuffer::Unserialize", [&] {
        const auto un32Size = static_cast<std::uint32_t>(un64Size);
        auto bytes = std::make_unique_for_overwrite<unsigned char[]>(un32Size);
        const DUZ_RESULT readResult = stream.Read(un32Size, bytes.get());
        if (DuzFullyOk(readResult)) {
            mpBytes = std::move(bytes);
            mun32Size = mun32Capacity = un32Size;
        }
        return readResult;
    });
}
