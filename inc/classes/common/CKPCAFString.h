// The text that every interface of the framework passes around.
//
// Short texts (adapter, entity and group names, dates, keys) lie inside the object, so that copying them by
// value costs no allocation. A null C text is an empty one wherever a C text is taken. A text too long to
// hold throws std::length_error.
#pragma once

#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string_view>

class CKPCAFString {
  public:
    CKPCAFString() noexcept { maInline[0] = '\0'; }
    CKPCAFString(const char* in_pszText) : CKPCAFString() { Assign(View(in_pszText)); }
    CKPCAFString(const CKPCAFString& in_strText) : CKPCAFString() { Assign(in_strText.View()); }
    CKPCAFString(CKPCAFString&& in_strText) noexcept : CKPCAFString() { Take(in_strText); }
    ~CKPCAFString() { Release(); }

    CKPCAFString& operator=(const CKPCAFString& in_strText) { return Assign(in_strText.View()); }
    CKPCAFString& operator=(const char* in_pszText) { return Assign(View(in_pszText)); }
    CKPCAFString& operator=(CKPCAFString&& in_strText) noexcept;

    const char* c_str() const noexcept { return mpText; }
    operator const char*() const noexcept { return mpText; }
    std::size_t length() const noexcept { return mun32Length; }

    CKPCAFString& operator+=(const CKPCAFString& in_strText) { return Append(in_strText.View()); }
    CKPCAFString& operator+=(const char* in_pszText) { return Append(View(in_pszText)); }
    // Bytes as they are, NULs included.
    CKPCAFString& AppendData(const void* in_pData, std::size_t in_Size);
    // Throws std::out_of_range when the position lies behind the end.
    CKPCAFString& Insert(const char* in_pszText, std::size_t in_Position);
    void Clear() noexcept;

    // The arguments may point into this text.
    CKPCAFString& Format(const char* in_pszFormat, ...) __attribute__((format(printf, 2, 3)));

    // A converted copy; with true the text itself is converted too. Only the letters of the C locale change.
    CKPCAFString duz_toupper(bool in_fInPlace);
    CKPCAFString duz_tolower(bool in_fInPlace);
    CKPCAFString duz_toupper() const;
    CKPCAFString duz_tolower() const;

    friend CKPCAFString operator+(CKPCAFString in_strLeft, const CKPCAFString& in_strRight)
    {
        in_strLeft += in_strRight;
        return in_strLeft;
    }
    friend CKPCAFString operator+(CKPCAFString in_strLeft, const char* in_pszRight)
    {
        in_strLeft += in_pszRight;
        return in_strLeft;
    }

    friend bool operator==(const CKPCAFString& in_strLeft, const CKPCAFString& in_strRight) noexcept
    {
        return in_strLeft.View() == in_strRight.View();
    }
    friend bool operator==(const CKPCAFString& in_strLeft, const char* in_pszRight) noexcept
    {
        return in_strLeft.View() == View(in_pszRight);
    }
    friend std::strong_ordering operator<=>(const CKPCAFString& in_strLeft,
                                            const CKPCAFString& in_strRight) noexcept
    {
        return in_strLeft.View() <=> in_strRight.View();
    }
    friend std::strong_ordering operator<=>(const CKPCAFString& in_strLeft, const char* in_pszRight) noexcept
    {
        return in_strLeft.View() <=> View(in_pszRight);
    }

    // Without these, the conversion to a C text would let an address be tested or counted on instead.
    explicit operator bool() const = delete;
    friend void operator+(const CKPCAFString&, std::integral auto) = delete;

  private:
    friend class CKPCAFSerialize;

    // Makes the whole object one cache line.
    static constexpr std::uint32_t INLINE_SIZE = 48;

    static std::string_view View(const char* in_pszText) noexcept { return in_pszText ? in_pszText : ""; }
    std::string_view View() const noexcept { return {mpText, mun32Length}; }

    CKPCAFString& Assign(std::string_view in_Text);
    CKPCAFString& Append(std::string_view in_Text);
    // Gives the text a length; what is new in it is not initialised. Returns its first character.
    char* SetLength(std::size_t in_Length);
    void Grow(std::size_t in_Length);
    void Take(CKPCAFString& io_strText) noexcept;
    void Release() noexcept;

    char* mpText = maInline;
    std::uint32_t mun32Length = 0;
    std::uint32_t mun32Capacity = INLINE_SIZE - 1;
    char maInline[INLINE_SIZE];
};
