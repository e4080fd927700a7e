// Integers that lie in memory as they travel: most significant byte first, on every host.
//
// A record that leaves the process is a plain struct of be16, be32 and be64. Its fields read and write
// like ordinary integers, so no code around them swaps bytes. Fields that don't lie on their natural
// boundary are read with LoadBe... and written with StoreBe... .
#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <type_traits>

template <std::unsigned_integral T> constexpr T SwapToBigEndian(T value)
{
    if constexpr (std::endian::native == std::endian::big || sizeof(T) == 1) {
        return value;
    } else if constexpr (sizeof(T) == 2) {
        return __builtin_bswap16(value);
    } else if constexpr (sizeof(T) == 4) {
        return __builtin_bswap32(value);
    } else {
        return __builtin_bswap64(value);
    }
}

// Trivial, so that a record of these can be copied as bytes and cleared with a zeroed block. Passed
// through "..." it would print its raw bytes; the compiler's format check refuses that.
template <std::unsigned_integral T> class BigEndian {
  public:
    BigEndian() = default;
    constexpr BigEndian(T value) : mRaw(SwapToBigEndian(value)) {}

    constexpr operator T() const { return SwapToBigEndian(mRaw); }
    // For places that take any integer (format arguments, templates).
    constexpr T Get() const { return SwapToBigEndian(mRaw); }

    constexpr BigEndian& operator=(T value)
    {
        mRaw = SwapToBigEndian(value);
        return *this;
    }
    constexpr BigEndian& operator+=(T value) { return *this = static_cast<T>(Get() + value); }
    constexpr BigEndian& operator-=(T value) { return *this = static_cast<T>(Get() - value); }
    constexpr BigEndian& operator|=(T value) { return *this = static_cast<T>(Get() | value); }
    constexpr BigEndian& operator&=(T value) { return *this = static_cast<T>(Get() & value); }
    constexpr BigEndian& operator++() { return *this += T{1}; }
    constexpr BigEndian& operator--() { return *this -= T{1}; }

  private:
    T mRaw;
};

using be16 = BigEndian<std::uint16_t>;
using be32 = BigEndian<std::uint32_t>;
using be64 = BigEndian<std::uint64_t>;

static_assert(sizeof(be16) == 2 && sizeof(be32) == 4 && sizeof(be64) == 8);
static_assert(std::is_trivial_v<be16> && std::is_trivial_v<be32> && std::is_trivial_v<be64>);

namespace detail {
template <typename T> T LoadBe(const void* p)
{
    T raw;
    std::memcpy(&raw, p, sizeof(raw));
    return SwapToBigEndian(raw);
}
template <typename T> void StoreBe(void* p, T value)
{
    const T raw = SwapToBigEndian(value);
    std::memcpy(p, &raw, sizeof(raw));
}
} // namespace detail

inline std::uint16_t LoadBe16(const void* p)
{
    return detail::LoadBe<std::uint16_t>(p);
}
inline std::uint32_t LoadBe32(const void* p)
{
    return detail::LoadBe<std::uint32_t>(p);
}
inline std::uint64_t LoadBe64(const void* p)
{
    return detail::LoadBe<std::uint64_t>(p);
}
inline void StoreBe16(void* p, std::uint16_t value)
{
    detail::StoreBe(p, value);
}
inline void StoreBe32(void* p, std::uint32_t value)
{
    detail::StoreBe(p, value);
}
inline void StoreBe64(void* p, std::uint64_t value)
{
    detail::StoreBe(p, value);
}
