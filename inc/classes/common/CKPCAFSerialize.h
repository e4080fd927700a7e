// A stream of bytes, and the forms in which integers, texts and buffers lie in it.
//
// Integers are written most significant byte first. A tagged member is its identifier, the size of its value
// and the value, so that a reader can skip what it doesn't know.
//
// What is read may come from anybody: no length is believed that the stream can't back. A read that fails
// leaves its target alone.
//
// A stream implements the five raw operations. As that hides the typed ones, it adds
// "using CKPCAFSerialize::Read;" and the same for Write.
#pragma once

#include "classes/common/CKPCAFBuffer.h"
#include "classes/common/CKPCAFString.h"
#include "utillib/DuzResult.h"

#include <cstdint>

class CKPCAFSerialize {
  public:
    // With its NUL. Longer texts are cut when they are written and refused when they are read.
    static constexpr std::uint32_t MAX_STRING_SIZE = 0x100000;
    static constexpr std::uint32_t MAX_BUFFER_SIZE = 0x1000000;

    virtual ~CKPCAFSerialize() = default;

    // --- Raw ----------------------------------------------------------------------------------------------
    // Exactly so many bytes or a failure; without a destination they are skipped.
    virtual DUZ_RESULT Read(std::uint32_t in_un32Size, void* out_pData) = 0;
    virtual DUZ_RESULT Write(std::uint32_t in_un32Size, const void* in_pData) = 0;
    virtual DUZ_RESULT Clear() = 0;
    virtual DUZ_RESULT Seek(std::uint64_t in_un64Position) = 0;
    virtual std::uint64_t GetCurrentSeek() = 0;

    // --- Typed --------------------------------------------------------------------------------------------
    virtual DUZ_RESULT Read(std::uint32_t& out_un32Value);
    virtual DUZ_RESULT Read(std::uint64_t& out_un64Value);
    virtual DUZ_RESULT Read(CKPCAFString& out_strValue);
    virtual DUZ_RESULT Read(CKPCAFBuffer& out_bufValue);
    virtual DUZ_RESULT Write(const std::uint32_t& in_un32Value);
    virtual DUZ_RESULT Write(const std::uint64_t& in_un64Value);
    virtual DUZ_RESULT Write(const CKPCAFString& in_strValue);
    virtual DUZ_RESULT Write(const CKPCAFBuffer& in_bufValue);

    // --- Tagged -------------------------------------------------------------------------------------------
    virtual DUZ_RESULT WriteWithIdAndSize(std::uint32_t in_un32Id, const std::uint32_t& in_un32Value);
    virtual DUZ_RESULT WriteWithIdAndSize(std::uint32_t in_un32Id, const CKPCAFString& in_strValue);
    virtual DUZ_RESULT WriteWithIdAndSize(std::uint32_t in_un32Id, std::uint32_t in_un32Size,
                                          const void* in_pData);

    // --- The sizes of all these ---------------------------------------------------------------------------
    static std::uint32_t SerializeSize(const std::uint32_t&) { return 4; }
    static std::uint32_t SerializeSize(const std::uint64_t&) { return 8; }
    static std::uint32_t SerializeSize(const CKPCAFString& in_strValue);
    static std::uint32_t SerializeSize(const CKPCAFBuffer& in_bufValue) { return 4 + in_bufValue.GetSize(); }
    static std::uint32_t SerializeSize(std::uint32_t in_un32Size, const void*) { return in_un32Size; }
    template <typename... VALUE> static std::uint32_t SerializeSizeWithIdAndSize(const VALUE&... in_Value)
    {
        return 8 + SerializeSize(in_Value...);
    }

    // Fails when fewer bytes are left to read; stays where it is.
    DUZ_RESULT CheckLeft(std::uint64_t in_un64Size);
};
