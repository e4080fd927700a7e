#include "LogFormat.h"

#include <cstdio>
#include <cstring>

namespace {

constexpr char ESCAPE = '\033';

std::string_view LevelName(_DUZ_TRACE_LEVEL level, char (&buffer)[12])
{
    if (level == KPMSG)
        return "MSG";
    if (level == KPERR)
        return "ERR";
    return {buffer, static_cast<std::size_t>(std::snprintf(buffer, sizeof(buffer), "%u", level))};
}

// Hands on the pieces between the colour sequences: from ESC to the next 'm'. One without an end takes the
// rest of the text with it.
template <typename USE> void ForEachPlainPiece(std::string_view text, USE&& use)
{
    while (!text.empty()) {
        const std::size_t escape = text.find(ESCAPE);
        use(text.substr(0, escape));
        const std::size_t end = escape == text.npos ? text.npos : text.find('m', escape);
        if (end == text.npos)
            return;
        text.remove_prefix(end + 1);
    }
}

class TextFormat final : public LogFormat {
    void AppendStart(std::string&, const LogIdentity&) const override {}
    void AppendLine(std::string& out, const LogClock& clock, const CKPCAFLogLine& line) const override
    {
        char aLevel[12];
        out.append(clock.DateTime()).append(1, ' ');
        out.append(REVUD::GetSubModName(line.mSubModule), 4).append(1, ' ');
        out.append(LevelName(line.mLevel, aLevel)).append(1, ' ');
        ForEachPlainPiece(line.mpszText, [&](std::string_view piece) { out.append(piece); });
        out.append(1, '\n');
    }
    void AppendEnd(std::string&) const override {}
};

// --- XML --------------------------------------------------------------------------------------------------

// The length of the character at the start of a text, or 0 when it is none that XML allows.
std::size_t XmlCharacterLength(std::string_view text)
{
    const auto Byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    const unsigned first = Byte(0);
    if (first < 0x80)
        return first >= 0x20 || first == '\t' || first == '\n' ? 1 : 0;
    const std::size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
    if (first < 0xC2 || first > 0xF4 || text.size() < length)
        return 0;
    unsigned character = first & (0x7Fu >> length);
    for (std::size_t i = 1; i < length; ++i) {
        if ((Byte(i) & 0xC0) != 0x80)
            return 0;
        character = character << 6 | (Byte(i) & 0x3F);
    }
    constexpr unsigned SMALLEST[] = {0, 0, 0x80, 0x800, 0x10000};
    const bool fSurrogate = character >= 0xD800 && character <= 0xDFFF;
    const bool fAllowed = character >= SMALLEST[length] && character <= 0x10FFFF && !fSurrogate &&
                          character != 0xFFFE && character != 0xFFFF;
    return fAllowed ? length : 0;
}

void AppendEscaped(std::string& out, std::string_view text)
{
    while (!text.empty()) {
        const std::size_t length = XmlCharacterLength(text);
        switch (length == 0 ? '\0' : text[0]) {
        case '\0':
            out.append("\uFFFD");
            break;
        case '&':
            out.append("&amp;");
            break;
        case '<':
            out.append("&lt;");
            break;
        case '>':
            out.append("&gt;");
            break;
        case '"':
            out.append("&quot;");
            break;
        default:
            out.append(text.substr(0, length));
        }
        text.remove_prefix(length == 0 ? 1 : length);
    }
}

// Of the sequence that a text begins with.
const char* ColourName(const char* pszText)
{
    static constexpr const char* NAMES[] = {"red", "green", "yellow", "blue", "magenta", "cyan", "white"};
    const bool fColour = std::strncmp(pszText, "\033[3", 3) == 0 && pszText[3] >= '1' && pszText[3] <= '7' &&
                         pszText[4] == 'm';
    return fColour ? NAMES[pszText[3] - '1'] : "";
}

class XmlFormat final : public LogFormat {
    void AppendStart(std::string& out, const LogIdentity& identity) const override
    {
        out.append("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
                   "<?xml-stylesheet type=\"text/xsl\" href=\"kplog.xsl\"?>\n<log");
        AppendAttribute(out, " app=\"", identity.mstrApplication);
        AppendAttribute(out, " host=\"", identity.mstrHost);
        AppendAttribute(out, " pid=\"", std::to_string(identity.mnPid));
        AppendAttribute(out, " version=\"", identity.mstrVersion);
        out.append(">\n");
    }
    void AppendLine(std::string& out, const LogClock& clock, const CKPCAFLogLine& line) const override
    {
        char aLevel[12];
        AppendAttribute(out, "<trace date=\"", clock.Date());
        AppendAttribute(out, " time=\"", clock.Time());
        AppendAttribute(out, " mod=\"", REVUD::GetSubModName(line.mSubModule));
        AppendAttribute(out, " level=\"", LevelName(line.mLevel, aLevel));
        AppendAttribute(out, " color=\"", ColourName(line.mpszText));
        out.append(1, '>');
        ForEachPlainPiece(line.mpszText, [&](std::string_view piece) { AppendEscaped(out, piece); });
        out.append("</trace>\n");
    }
    void AppendEnd(std::string& out) const override { out.append("</log>\n"); }

    static void AppendAttribute(std::string& out, std::string_view start, std::string_view value)
    {
        out.append(start);
        AppendEscaped(out, value);
        out.append(1, '"');
    }
};

} // namespace

void LogClock::Set(const std::timespec& time)
{
    const std::time_t minute = time.tv_sec / 60;
    if (minute != mMinute) {
        std::tm local{};
        localtime_r(&time.tv_sec, &local);
        std::strftime(mszMinute, sizeof(mszMinute), "%Y-%m-%d %H:%M:00.000%z", &local);
        mMinute = minute;
    }
    const auto second = static_cast<int>(time.tv_sec % 60);
    const auto millisecond = static_cast<int>(time.tv_nsec / 1'000'000);
    const auto Digit = [](int nValue) { return static_cast<char>('0' + nValue % 10); };
    mszMinute[17] = Digit(second / 10);
    mszMinute[18] = Digit(second);
    mszMinute[20] = Digit(millisecond / 100);
    mszMinute[21] = Digit(millisecond / 10);
    mszMinute[22] = Digit(millisecond);
}

const LogFormat& LogFormat::Get(CKPCAFLogFormat format)
{
    static const TextFormat sText;
    static const XmlFormat sXml;
    if (format == CKPCAFLogFormat::Xml)
        return sXml;
    return sText;
}
