// Division by a number that is known early and used often: two multiplications in place of the processor's
// slow 64-bit division.
#pragma once

#include <cstdint>

class Divisor {
  public:
    struct Result {
        std::uint64_t mQuotient;
        std::uint32_t mRemainder;
    };

    explicit constexpr Divisor(std::uint32_t un32Divisor)
        : mun32Divisor(un32Divisor), mun64Reciprocal(~std::uint64_t{0} / un32Divisor)
    {
    }

    constexpr Result Divide(std::uint64_t un64Value) const
    {
        __extension__ using Wide = unsigned __int128;
        // The reciprocal is rounded down, so the quotient may be one too small.
        std::uint64_t un64Quotient = static_cast<std::uint64_t>(Wide{un64Value} * mun64Reciprocal >> 64);
        std::uint64_t un64Remainder = un64Value - un64Quotient * mun32Divisor;
        if (un64Remainder >= mun32Divisor) {
            ++un64Quotient;
            un64Remainder -= mun32Divisor;
        }
        return {un64Quotient, static_cast<std::uint32_t>(un64Remainder)};
    }
    constexpr std::uint32_t Value() const { return mun32Divisor; }

  private:
    std::uint32_t mun32Divisor;
    std::uint64_t mun64Reciprocal;
};

static_assert(Divisor(131).Divide(131).mQuotient == 1 && Divisor(131).Divide(130).mRemainder == 130);
static_assert(Divisor(64).Divide(~std::uint64_t{0}).mQuotient == ~std::uint64_t{0} / 64);
static_assert(Divisor(1294957).Divide(~std::uint64_t{0}).mRemainder == ~std::uint64_t{0} % 1294957);
