#include "GatewayTexts.h"

#include "hostlib/DuzGwAddr.h"
#include "utillib/BigEndian.h"
#include "utillib/DuzText.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>

namespace {

constexpr std::string_view WHITE = " \t\n\v\f\r";
constexpr std::uint32_t IP_NONE = 0xFFFFFFFF;

bool BeginsWithDigit(std::string_view text)
{
    return !text.empty() && text[0] >= '0' && text[0] <= '9';
}

void SkipWhite(std::string_view& io_Text)
{
    io_Text.remove_prefix(std::min(io_Text.find_first_not_of(WHITE), io_Text.size()));
}

// What lies before the next of these characters, without them.
std::string_view TakeUntil(std::string_view& io_Text, std::string_view in_Ends)
{
    const std::string_view found = io_Text.substr(0, io_Text.find_first_of(in_Ends));
    io_Text.remove_prefix(found.size());
    return found;
}

// The content of one group, read from its beginning to its end.
class GroupReader {
  public:
    GroupReader(std::string_view in_Group, char* out_pszError)
        : mGroup(in_Group), mRest(in_Group), mpszError(out_pszError)
    {
    }

    bool Read(_DUZ_EXTRA_GW_ADDR& out_Entry)
    {
        out_Entry = {};
        if (std::ranges::count(mGroup, '/') > 1)
            return Fail("More than on / between ()");
        if (mGroup.find(':') == std::string_view::npos)
            return Fail("Missing a : between ()");
        if (std::ranges::count(mGroup, ':') > 1)
            return Fail("More than on : between ()");

        SkipWhite(mRest);
        if (mRest.empty())
            return Fail("Found no 'first IP address' in string");
        const std::string strFirst = ReadText(out_Entry.szFirst);
        if (mRest.empty())
            return Fail("Unexpected end of string after 'first IP address'");
        if (BeginsWithDigit(strFirst) &&
            (DUZ_INET_ADDR(strFirst.c_str()) == 0 || DUZ_INET_ADDR(strFirst.c_str()) == IP_NONE))
            return Fail("Invalid 'first IP address'", strFirst);

        TakeUntil(mRest, "/:");
        if (mRest.empty())
            return Fail("Did not find / after 'first IP address'");
        if (mRest[0] == '/') {
            mRest.remove_prefix(1);
            SkipWhite(mRest);
            const std::string strSecond = ReadText(out_Entry.szSecond);
            if (mRest.empty())
                return Fail("Unexpected end of string after 'Second IP address'");
            if (BeginsWithDigit(strSecond) && DUZ_INET_ADDR(strSecond.c_str()) == IP_NONE)
                return Fail("Invalid 'second IP address'", strSecond);
        }

        TakeUntil(mRest, ":");
        if (mRest.empty())
            return Fail("Did not find : after 'second IP address'");
        const std::string strPort(mRest.substr(1));
        char* pszEnd = nullptr;
        out_Entry.un16Port = static_cast<std::uint16_t>(std::strtoul(strPort.c_str(), &pszEnd, 0));
        std::string_view end(pszEnd);
        SkipWhite(end);
        return end.empty() || Fail("Unexpect characters after 'Port'", std::string(end));
    }

  private:
    std::string ReadText(char (&out_szField)[64])
    {
        const std::string strText(TakeUntil(mRest, " \t\n\v\f\r/:"));
        Snprintf(out_szField, sizeof(out_szField), "%s", strText.c_str());
        return out_szField;
    }
    bool Fail(const char* in_pszReason, const std::string& in_strOffending = "")
    {
        const bool fOffending = !in_strOffending.empty();
        Snprintf(mpszError, DUZ_GW_ADDR_ERROR_SIZE, "DUZ_GW_REMOTE_ADDR: %s %s%s%s, String is: '%s'\n",
                 in_pszReason, fOffending ? "(" : "", in_strOffending.c_str(), fOffending ? ")" : "",
                 std::string(mGroup).c_str());
        return false;
    }

    std::string_view mGroup;
    std::string_view mRest;
    char* mpszError;
};

// Where the group that has just been opened ends. Null when it does.
const char* FindGroupEnd(std::string_view in_Text, std::size_t& out_End)
{
    out_End = in_Text.find_first_of("()");
    if (in_Text.empty())
        return "Missing an opening parenthesis";
    if (out_End == std::string_view::npos)
        return "Missing a closing parenthesis";
    if (in_Text[out_End] == '(')
        return "Double-opening parenthesis";
    return out_End == 0 ? "Missing a : between ()" : nullptr;
}

} // namespace

const char* DuzGetEnv(const char* in_pszName, char* out_pszBuffer, std::uint32_t in_un32Size)
{
    const char* const pszValue = std::getenv(in_pszName);
    if (!pszValue || !*pszValue)
        return nullptr;
    Snprintf(out_pszBuffer, in_un32Size, "%s", pszValue);
    return out_pszBuffer;
}

std::uint32_t DUZ_INET_ADDR(const char* in_pszText)
{
    if (!in_pszText || !*in_pszText)
        return 0;
    const in_addr_t address = inet_addr(in_pszText);
    return LoadBe32(&address);
}

DUZ_RESULT DUZParseExtraGwAddr(const char* in_pszText, std::uint32_t* io_pun32Count,
                               _DUZ_EXTRA_GW_ADDR* out_aEntries, char* out_pszError)
{
    const std::uint32_t un32Room = out_aEntries ? *io_pun32Count : 0xFFFFFFFF;
    *io_pun32Count = 0;
    *out_pszError = '\0';
    std::string_view rest(in_pszText);
    while (*io_pun32Count < un32Room) {
        TakeUntil(rest, "(");
        if (rest.empty())
            break;
        rest.remove_prefix(1);
        std::size_t end = 0;
        if (const char* const pszFailure = FindGroupEnd(rest, end)) {
            Snprintf(out_pszError, DUZ_GW_ADDR_ERROR_SIZE, "DUZ_GW_REMOTE_ADDR: %s \n", pszFailure);
            return DUZ_RESULT_API_INVALID_PARAM;
        }
        _DUZ_EXTRA_GW_ADDR entry;
        if (!GroupReader(rest.substr(0, end), out_pszError).Read(entry))
            return DUZ_RESULT_API_INVALID_PARAM;
        if (out_aEntries)
            out_aEntries[*io_pun32Count] = entry;
        ++*io_pun32Count;
        rest.remove_prefix(end + 1);
    }
    return *io_pun32Count > 0 ? DUZ_RESULT_API_OK : DUZ_RESULT_OK;
}

std::vector<std::uint32_t> DuzHostParseGwSubnets(const char* in_pszText, bool* out_pfNegate)
{
    std::vector<std::uint32_t> Addresses;
    *out_pfNegate = false;
    std::string_view rest(in_pszText ? in_pszText : "");
    SkipWhite(rest);
    if (rest.starts_with('"')) {
        rest.remove_prefix(1);
        SkipWhite(rest);
    }
    if (rest.starts_with('!'))
        *out_pfNegate = true;
    TakeUntil(rest, "(");
    while (!rest.empty()) {
        rest.remove_prefix(1); // "(" or ","
        SkipWhite(rest);
        char szItem[64];
        Snprintf(szItem, sizeof(szItem), "%s", std::string(TakeUntil(rest, " \t\n\v\f\r,)")).c_str());
        const std::uint32_t un32Address = DUZ_INET_ADDR(szItem);
        if (un32Address != 0 && un32Address != IP_NONE && un32Address != INADDR_LOOPBACK)
            Addresses.push_back(un32Address);
        SkipWhite(rest);
        if (!rest.starts_with(','))
            break;
    }
    return Addresses;
}
