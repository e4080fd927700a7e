#include "classes/common/CKPCAFSerialize.h"

#include "LogCapture.h"
#include "classes/common/CKPCAFVariant.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <string>
#include <vector>

namespace {

class MemoryStream : public CKPCAFSerialize {
  public:
    explicit MemoryStream(std::string bytes = {}) : mBytes(std::move(bytes)) {}

    using CKPCAFSerialize::Read;
    using CKPCAFSerialize::Write;
    DUZ_RESULT Read(std::uint32_t in_un32Size, void* out_pData) override
    {
        if (mBytes.size() - mPosition < in_un32Size)
            return DUZ_RESULT_OUT_OF_RESOURCE;
        if (out_pData)
            std::memcpy(out_pData, mBytes.data() + mPosition, in_un32Size);
        mPosition += in_un32Size;
        return DUZ_RESULT_OK;
    }
    DUZ_RESULT Write(std::uint32_t in_un32Size, const void* in_pData) override
    {
        mBytes.append(static_cast<const char*>(in_pData), in_un32Size);
        return DUZ_RESULT_OK;
    }
    DUZ_RESULT Clear() override { return DUZ_RESULT_OK; }
    DUZ_RESULT Seek(std::uint64_t in_un64Position) override
    {
        mPosition = in_un64Position;
        return DUZ_RESULT_OK;
    }
    std::uint64_t GetCurrentSeek() override { return mPosition; }

    std::string mBytes;
    std::size_t mPosition = 0;
};

CKPCAFBuffer Bytes(const std::string& bytes)
{
    CKPCAFBuffer buffer;
    buffer.Set(static_cast<std::uint32_t>(bytes.size()), bytes.data());
    return buffer;
}
std::string Text(CKPCAFBuffer& buffer)
{
    const std::string text(reinterpret_cast<const char*>(buffer.GetData()), buffer.GetSize());
    buffer.ReleaseData();
    return text;
}

// Each value with its bytes, and each of these streams cut short wherever it can be.
TEST(Serialize, HasOneFormForEachType)
{
    using Stream = CKPCAFSerialize;
    const std::uint32_t un32Id = 0x0B030101;
    const CKPCAFString strText = "ok", strEmpty;
    CKPCAFBuffer buffer = Bytes("abc"), empty;
    const auto Hex = [](const char* pszHex) {
        std::string bytes;
        for (; *pszHex; pszHex += pszHex[2] ? 3 : 2)
            bytes += static_cast<char>(std::stoi(std::string(pszHex, 2), nullptr, 16));
        return bytes;
    };
    const struct {
        std::function<DUZ_RESULT(Stream&)> write;
        std::uint32_t un32Size;
        const char* pszHex;
    } CASES[] = {
        {[&](Stream& s) { return s.Write(un32Id); }, Stream::SerializeSize(un32Id), "0B 03 01 01"},
        {[&](Stream& s) { return s.Write(std::uint64_t{0x0102030405060708}); },
         Stream::SerializeSize(std::uint64_t{0}), "01 02 03 04 05 06 07 08"},
        {[&](Stream& s) { return s.Write(strText); }, Stream::SerializeSize(strText), "00 00 00 03 6F 6B 00"},
        {[&](Stream& s) { return s.Write(strEmpty); }, Stream::SerializeSize(strEmpty), "00 00 00 01"},
        {[&](Stream& s) { return s.Write(buffer); }, Stream::SerializeSize(buffer), "00 00 00 03 61 62 63"},
        {[&](Stream& s) { return s.Write(empty); }, Stream::SerializeSize(empty), "00 00 00 00"},
        {[&](Stream& s) { return buffer.Serialize(s); }, buffer.SerializeSize(),
         "00 00 00 00 00 00 00 03 61 62 63"},
        {[&](Stream& s) { return s.WriteWithIdAndSize(un32Id, 12u); },
         Stream::SerializeSizeWithIdAndSize(12u), "0B 03 01 01 00 00 00 04 00 00 00 0C"},
        {[&](Stream& s) { return s.WriteWithIdAndSize(un32Id, strText); },
         Stream::SerializeSizeWithIdAndSize(strText), "0B 03 01 01 00 00 00 07 00 00 00 03 6F 6B 00"},
        {[&](Stream& s) { return s.WriteWithIdAndSize(un32Id, strEmpty); },
         Stream::SerializeSizeWithIdAndSize(strEmpty), "0B 03 01 01 00 00 00 04 00 00 00 01"},
        {[&](Stream& s) { return s.WriteWithIdAndSize(un32Id, 2, "xy"); },
         Stream::SerializeSizeWithIdAndSize(2u, "xy"), "0B 03 01 01 00 00 00 02 78 79"},
    };
    for (const auto& test : CASES) {
        MemoryStream stream;
        EXPECT_EQ(test.write(stream), DUZ_RESULT_OK);
        EXPECT_EQ(stream.mBytes, Hex(test.pszHex)) << test.pszHex;
        EXPECT_EQ(test.un32Size, stream.mBytes.size()) << test.pszHex;
    }
}

// Reads a value that has one already from a stream: whole, cut anywhere, or with a length that lies.
template <typename T, typename READ>
void ExpectSafeRead(const std::string& bytes, READ read, const std::function<bool(T&)>& isNew,
                    const std::function<bool(T&)>& isOld, T value)
{
    for (std::size_t size = 0; size < bytes.size(); ++size) {
        MemoryStream stream(bytes.substr(0, size));
        EXPECT_TRUE(DuzFailed(read(stream, value))) << size;
        EXPECT_TRUE(isOld(value)) << size;
    }
    MemoryStream stream(bytes + "rest");
    EXPECT_EQ(read(stream, value), DUZ_RESULT_OK);
    EXPECT_TRUE(isNew(value));
    EXPECT_EQ(stream.mPosition, bytes.size());
}

TEST(Serialize, ReadsOnlyWhatIsThere)
{
    const auto ReadMember = [](CKPCAFSerialize& stream, auto& value) { return stream.Read(value); };
    const auto ReadObject = [](CKPCAFSerialize& stream, CKPCAFBuffer& value) {
        return value.Unserialize(stream);
    };
    using namespace std::string_literals;
    ExpectSafeRead<std::uint64_t>(
        "\0\0\0\1\0\0\0\2"s, ReadMember, [](auto& v) { return v == 0x100000002; },
        [](auto& v) { return v == 5; }, 5);
    // The last character stands in the place of the NUL.
    ExpectSafeRead<CKPCAFString>(
        "\0\0\0\4abcd"s, ReadMember, [](auto& v) { return v == "abc"; }, [](auto& v) { return v == "old"; },
        "old");
    ExpectSafeRead<CKPCAFBuffer>(
        "\0\0\0\3abc"s, ReadMember, [](auto& v) { return Text(v) == "abc"; },
        [](auto& v) { return Text(v) == "old"; }, Bytes("old"));
    ExpectSafeRead<CKPCAFBuffer>(
        "\0\0\0\0\0\0\0\3abc"s, ReadObject, [](auto& v) { return Text(v) == "abc"; },
        [](auto& v) { return Text(v) == "old"; }, Bytes("old"));

    CKPCAFString strText;
    CKPCAFBuffer buffer;
    const std::string longer(0x1000010, 'x');
    MemoryStream stringStream("\0\x10\0\1"s + longer), bufferStream("\1\0\0\1"s + longer);
    EXPECT_TRUE(DuzFailed(stringStream.Read(strText)));
    EXPECT_TRUE(DuzFailed(bufferStream.Read(buffer)));
    MemoryStream hugeStream("\0\0\0\1\0\0\0\1"s + longer);
    EXPECT_TRUE(DuzFailed(buffer.Unserialize(hugeStream)));
}

TEST(Serialize, CutsATextThatNobodyWouldRead)
{
    LogCapture log;
    CKPCAFString strLong;
    strLong.AppendData(std::string(0x100000, 'x').data(), 0x100000);
    MemoryStream stream;
    EXPECT_EQ(stream.Write(strLong), DUZ_RESULT_OK);
    EXPECT_TRUE(log.Contains("Will truncate"));
    EXPECT_EQ(stream.mBytes.size(), CKPCAFSerialize::SerializeSize(strLong));
    CKPCAFString strRead;
    EXPECT_EQ(stream.Read(strRead), DUZ_RESULT_OK);
    EXPECT_EQ(strRead.length(), 0xFFFFFu);
}

TEST(Buffer, DoesNotChangeWhileItIsLent)
{
    LogCapture log;
    CKPCAFBuffer buffer;
    EXPECT_EQ(buffer.GetData(), nullptr); // lends nothing
    EXPECT_EQ(buffer.Set(3, "abc"), DUZ_RESULT_OK);

    const unsigned char* const pbyData = buffer.GetData("dir/Borrower.cpp", 3);
    buffer.GetData("dir/Borrower.cpp", 4);
    buffer.ReleaseData();
    EXPECT_EQ(buffer.Set(1, "x"), 0x8200000Fu);
    EXPECT_EQ(buffer.SetSize(100, 0), 0x8200000Fu);
    EXPECT_EQ(buffer.Clear(), 0x8200000Fu);
    buffer = Bytes("other");
    EXPECT_TRUE(log.Contains("Borrower.cpp:4"));
    EXPECT_EQ(std::memcmp(pbyData, "abc", 3), 0);
    CKPCAFBuffer copy = buffer;
    EXPECT_EQ(copy.Clear(), DUZ_RESULT_OK);
    buffer.ReleaseData();
    EXPECT_EQ(buffer.ReleaseData(), 0x8200000Fu);

    EXPECT_EQ(buffer.SetSize(2, 1), DUZ_RESULT_OK);
    EXPECT_EQ(buffer.SetSize(5, 1), DUZ_RESULT_OK);
    EXPECT_EQ(Text(buffer), std::string("ab\0\0\0", 5));
    EXPECT_EQ(buffer.SetSize(0, 0), DUZ_RESULT_OK);
    EXPECT_EQ(buffer.GetData(), nullptr);
}

TEST(Variant, ShowsItsValue)
{
    EXPECT_STREQ(CKPCAFVariant(4294967295u).ToString(), "4294967295");
    EXPECT_STREQ(CKPCAFVariant(std::int8_t{-5}).ToString(), "-5");
    EXPECT_STREQ(CKPCAFVariant(UINT64_MAX).ToString(), "18446744073709551615");
    EXPECT_STREQ(CKPCAFVariant("text").ToString(), "text");
}

} // namespace
