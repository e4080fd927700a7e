#include "classes/common/CKPCAFSerialize.h"

#include "classes/common/RevudLog.h"
#include "utillib/BigEndian.h"

#include <algorithm>

namespace {

template <typename T> DUZ_RESULT ReadInteger(CKPCAFSerialize& stream, T& value)
{
    BigEndian<T> raw;
    const DUZ_RESULT result = stream.Read(sizeof(raw), &raw);
    if (DuzFullyOk(result))
        value = raw;
    return result;
}

template <typename T> DUZ_RESULT WriteInteger(CKPCAFSerialize& stream, T value)
{
    const BigEndian<T> raw(value);
    return stream.Write(sizeof(raw), &raw);
}

// The characters of a text that are written, without the NUL.
std::uint32_t WrittenLength(const CKPCAFString& strValue)
{
    return static_cast<std::uint32_t>(
        std::min(strValue.length(), std::size_t{CKPCAFSerialize::MAX_STRING_SIZE - 1}));
}

} // namespace

DUZ_RESULT CKPCAFSerialize::CheckLeft(std::uint64_t in_un64Size)
{
    if (in_un64Size > 0xFFFFFFFF)
        return DUZ_RESULT_OUT_OF_RANGE;
    const std::uint64_t un64Position = GetCurrentSeek();
    const DUZ_RESULT result = Read(static_cast<std::uint32_t>(in_un64Size), nullptr);
    const DUZ_RESULT seekResult = Seek(un64Position);
    return DuzFullyOk(result) ? seekResult : result;
}

// --- Integers ---------------------------------------------------------------------------------------------
DUZ_RESULT CKPCAFSerialize::Read(std::uint32_t& out_un32Value)
{
    return ReadInteger(*this, out_un32Value);
}
DUZ_RESULT CKPCAFSerialize::Read(std::uint64_t& out_un64Value)
{
    return ReadInteger(*this, out_un64Value);
}
DUZ_RESULT CKPCAFSerialize::Write(const std::uint32_t& in_un32Value)
{
    return WriteInteger(*this, in_un32Value);
}
DUZ_RESULT CKPCAFSerialize::Write(const std::uint64_t& in_un64Value)
{
    return WriteInteger(*this, in_un64Value);
}

// --- Texts: length + 1 and, unless it is empty, the text with its NUL -------------------------------------
std::uint32_t CKPCAFSerialize::SerializeSize(const CKPCAFString& in_strValue)
{
    const std::uint32_t un32Length = WrittenLength(in_strValue);
    return un32Length ? 4 + un32Length + 1 : 4;
}

DUZ_RESULT CKPCAFSerialize::Write(const CKPCAFString& in_strValue)
{
    const std::uint32_t un32Length = WrittenLength(in_strValue);
    if (un32Length < in_strValue.length()) {
        REVUD::LogTrace(KPERR, "CKPCAFSerialize::Write(CKPCAFString&) string length too big, not supported "
                               "(by protection). Will truncate");
        return REVUD::CatchToResult("CKPCAFSerialize::Write", [&] {
            CKPCAFString strCut;
            return Write(strCut.AppendData(in_strValue.c_str(), un32Length));
        });
    }
    const DUZ_RESULT result = Write(un32Length + 1);
    return un32Length != 0 && DuzFullyOk(result) ? Write(un32Length + 1, in_strValue.c_str()) : result;
}

DUZ_RESULT CKPCAFSerialize::Read(CKPCAFString& out_strValue)
{
    std::uint32_t un32Size = 0;
    DUZ_RESULT result = Read(un32Size);
    if (!DuzFullyOk(result))
        return result;
    if (un32Size > MAX_STRING_SIZE)
        return DUZ_RESULT_INVALID_MESSAGE;
    if (un32Size <= 1) {
        out_strValue.Clear();
        return result;
    }
    result = CheckLeft(un32Size);
    if (!DuzFullyOk(result))
        return result;
    return REVUD::CatchToResult("CKPCAFSerialize::Read", [&] {
        CKPCAFString strValue;
        const DUZ_RESULT textResult = Read(un32Size, strValue.SetLength(un32Size));
        if (DuzFullyOk(textResult)) {
            // What stands in the place of the NUL doesn't matter.
            strValue.SetLength(un32Size - 1);
            out_strValue = std::move(strValue);
        }
        return textResult;
    });
}

// --- Buffers: size and bytes ------------------------------------------------------------------------------
DUZ_RESULT CKPCAFSerialize::Write(const CKPCAFBuffer& in_bufValue)
{
    // Nobody could read it back.
    if (in_bufValue.GetSize() > MAX_BUFFER_SIZE)
        return DUZ_RESULT_OUT_OF_RANGE;
    const DUZ_RESULT result = Write(in_bufValue.GetSize());
    return DuzFullyOk(result) ? in_bufValue.WriteBytes(*this) : result;
}

DUZ_RESULT CKPCAFSerialize::Read(CKPCAFBuffer& out_bufValue)
{
    std::uint32_t un32Size = 0;
    const DUZ_RESULT result = Read(un32Size);
    if (!DuzFullyOk(result))
        return result;
    if (un32Size > MAX_BUFFER_SIZE)
        return DUZ_RESULT_INVALID_MESSAGE;
    return out_bufValue.ReadBytes(*this, un32Size);
}

// --- Tagged -----------------------------------------------------------------------------------------------
DUZ_RESULT CKPCAFSerialize::WriteWithIdAndSize(std::uint32_t in_un32Id, const std::uint32_t& in_un32Value)
{
    const be32 value(in_un32Value);
    return WriteWithIdAndSize(in_un32Id, sizeof(value), &value);
}

DUZ_RESULT CKPCAFSerialize::WriteWithIdAndSize(std::uint32_t in_un32Id, const CKPCAFString& in_strValue)
{
    const be32 head[] = {in_un32Id, SerializeSize(in_strValue)};
    const DUZ_RESULT result = Write(sizeof(head), head);
    return DuzFullyOk(result) ? Write(in_strValue) : result;
}

DUZ_RESULT CKPCAFSerialize::WriteWithIdAndSize(std::uint32_t in_un32Id, std::uint32_t in_un32Size,
                                               const void* in_pData)
{
    const be32 head[] = {in_un32Id, in_un32Size};
    const DUZ_RESULT result = Write(sizeof(head), head);
    return DuzFullyOk(result) ? Write(in_un32Size, in_pData) : result;
}
