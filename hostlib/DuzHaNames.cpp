#include "hostlib/DuzHaNames.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

namespace {

constexpr std::size_t DIGITS_PER_CONTEXT = 12;
constexpr std::string_view UNDEFINED = "[Undefined]";

// A character's place is its digit. The NUL at the last place marks the positions after the end of a name.
constexpr std::string_view ALPHABET("ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_\0", 38);

DUZ_RESULT Build(std::string_view name, std::span<std::uint64_t* const> contexts)
{
    if (name.size() > contexts.size() * DIGITS_PER_CONTEXT)
        return DUZ_RESULT_BUFFER_TOO_SMALL;
    if (name.find_first_not_of(ALPHABET) != std::string_view::npos)
        return DUZ_RESULT_NOT_SUPPORTED;

    std::size_t position = 0;
    for (std::uint64_t* const pContext : contexts) {
        std::uint64_t un64Value = 0;
        for (std::size_t i = 0; i < DIGITS_PER_CONTEXT; ++i, ++position)
            un64Value =
                un64Value * ALPHABET.size() + ALPHABET.find(position < name.size() ? name[position] : '\0');
        *pContext = un64Value;
    }
    return DUZ_RESULT_OK;
}

void Copy(std::string_view name, char* pszBuffer, std::uint32_t un32Size)
{
    if (un32Size == 0)
        return;
    const std::size_t length = std::min<std::size_t>(name.size(), un32Size - 1);
    std::memcpy(pszBuffer, name.data(), length);
    pszBuffer[length] = '\0';
}

void Extract(std::span<const std::uint64_t> contexts, char* pszBuffer, std::uint32_t un32Size)
{
    char name[2 * DIGITS_PER_CONTEXT + 1] = {};
    char* pEnd = name;
    for (std::uint64_t un64Value : contexts) {
        pEnd += DIGITS_PER_CONTEXT;
        for (std::size_t i = 1; i <= DIGITS_PER_CONTEXT; ++i, un64Value /= ALPHABET.size())
            *(pEnd - i) = ALPHABET[un64Value % ALPHABET.size()];
    }
    Copy(name, pszBuffer, un32Size);
}

} // namespace

DUZ_RESULT HaManagerBuildOneUserContext(const char* in_pszName, std::uint64_t* out_pun64Context)
{
    std::uint64_t* const contexts[] = {out_pun64Context};
    return Build(in_pszName, contexts);
}

DUZ_RESULT HaManagerBuildUserContexts(const char* in_pszName, std::uint64_t* out_pun64Context1,
                                      std::uint64_t* out_pun64Context2)
{
    if (in_pszName == UNDEFINED) {
        *out_pun64Context1 = *out_pun64Context2 = 0;
        return DUZ_RESULT_OK;
    }
    std::uint64_t* const contexts[] = {out_pun64Context1, out_pun64Context2};
    return Build(in_pszName, contexts);
}

DUZ_RESULT HaManagerExtractOneUserContext(std::uint64_t in_un64Context, char* out_pszName,
                                          std::uint32_t in_un32Size)
{
    Extract({&in_un64Context, 1}, out_pszName, in_un32Size);
    return DUZ_RESULT_OK;
}

DUZ_RESULT HaManagerExtractUserContexts(std::uint64_t in_un64Context1, std::uint64_t in_un64Context2,
                                        char* out_pszName, std::uint32_t in_un32Size)
{
    const std::uint64_t contexts[] = {in_un64Context1, in_un64Context2};
    if (in_un64Context1 == 0 && in_un64Context2 == 0)
        Copy(UNDEFINED, out_pszName, in_un32Size);
    else
        Extract(contexts, out_pszName, in_un32Size);
    return DUZ_RESULT_OK;
}
