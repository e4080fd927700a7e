#include "Stacks.h"

#include "Control.h"

#include <algorithm>
#include <cstdio>
#include <stdexcept>

namespace board {
namespace {

constexpr std::array KIND_NAMES{"ss7", "isdn", "casr2", "tucl", "lapd"};

void setName(Stack& stack, const std::string& text)
{
    const std::string name = text == "-" ? "" : text;
    const bool hasOneContext = stack.kind == StackKind::ISDN || stack.kind == StackKind::CASR2;
    if (name.size() > (hasOneContext ? 12 : 24)) {
        throw std::invalid_argument("too long for a name: " + text);
    }
    packName(name.substr(0, 12));
    packName(name.size() > 12 ? name.substr(12) : "");
    stack.name = name;
}

void setValue(Stack& stack, const std::string& text)
{
    const std::size_t sign = text.find('=');
    if (sign == std::string::npos) {
        throw std::invalid_argument("neither KEY=VALUE nor a place for a name: " + text);
    }
    const std::string key = text.substr(0, sign);
    const std::uint32_t value = Arguments({text.substr(sign + 1)}).word(0);
    if (key == "trunk") {
        stack.trunk = value;
    } else if (key == "timeslots") {
        stack.timeslots = value;
    } else if (key == "bits" &&
               (value == 0xFF || value == 0x7F || (value == 0x7E && stack.kind != StackKind::ISDN))) {
        stack.bits = static_cast<std::uint8_t>(value);
    } else if (key == "family") {
        stack.family = value;
    } else if (key == "backup") {
        stack.backupTrunk = value;
    } else if (key == "variant") {
        stack.variant = value;
        stack.timeslots = value == 4 ? 0x00010000 : 0x01000000;
    } else if (key == "user") {
        stack.userSide = value != 0;
    } else if (key == "annexa") {
        stack.annexA = value != 0;
    } else {
        throw std::invalid_argument("no such value: " + text);
    }
}

void setValues(Stack& stack, const Arguments& arguments, std::size_t first)
{
    for (std::size_t i = first; arguments.has(i); ++i) {
        setValue(stack, arguments.text(i));
    }
}

} // namespace

StackKind parseStackKind(const std::string& text)
{
    const auto found = std::find(KIND_NAMES.begin(), KIND_NAMES.end(), text);
    if (found == KIND_NAMES.end()) {
        throw std::invalid_argument("no such kind of stack: " + text);
    }
    return static_cast<StackKind>(found - KIND_NAMES.begin());
}

std::uint64_t packName(std::string_view name)
{
    std::uint64_t value = 0;
    for (std::size_t i = 0; i < 12; ++i) {
        std::uint64_t digit = 37; // behind the end
        if (i < name.size()) {
            constexpr std::string_view ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_";
            digit = ALPHABET.find(name[i]);
            if (digit == std::string_view::npos) {
                throw std::invalid_argument("a name has A to Z, 0 to 9 and _ only");
            }
        }
        value = value * 38 + digit;
    }
    return value;
}

Stack* Stacks::pick(StackKind kind, std::uint64_t turn)
{
    const auto count = static_cast<std::uint64_t>(std::count_if(
        m_stacks.begin(), m_stacks.end(), [kind](const Stack& stack) { return stack.kind == kind; }));
    std::uint64_t left = count == 0 ? 0 : turn % count;
    for (Stack& stack : m_stacks) {
        if (stack.kind == kind && left-- == 0) {
            return &stack;
        }
    }
    return nullptr;
}

Stack* Stacks::find(StackKind kind, std::uint32_t id)
{
    const auto found = std::find_if(m_stacks.begin(), m_stacks.end(), [kind, id](const Stack& stack) {
        return stack.kind == kind && stack.id == id;
    });
    return found == m_stacks.end() ? nullptr : &*found;
}

void Stacks::add(const Arguments& arguments)
{
    Stack stack;
    stack.kind = parseStackKind(arguments.text(0));
    stack.id = m_nextId;
    setName(stack, arguments.text(1));
    setValues(stack, arguments, 2);
    m_stacks.push_back(stack);
    ++m_nextId;
}

void Stacks::change(const Arguments& arguments)
{
    const std::uint64_t number = arguments.number(0);
    if (number >= m_stacks.size()) {
        throw std::invalid_argument("no such stack");
    }
    Stack changed = m_stacks[number];
    const bool hasName = arguments.has(1) && arguments.text(1).find('=') == std::string::npos;
    if (hasName) {
        setName(changed, arguments.text(1));
    }
    setValues(changed, arguments, hasName ? 2 : 1);
    m_stacks[number] = changed;
}

void Stacks::remove(std::size_t number)
{
    if (number >= m_stacks.size()) {
        throw std::invalid_argument("no such stack");
    }
    m_stacks.erase(m_stacks.begin() + static_cast<std::ptrdiff_t>(number));
}

std::string Stacks::describe() const
{
    std::string text = "count=" + std::to_string(m_stacks.size());
    for (std::size_t i = 0; i < m_stacks.size(); ++i) {
        const Stack& stack = m_stacks[i];
        std::array<char, 160> line;
        std::snprintf(line.data(), line.size(), " %zu=%s:%s:trunk=%u:timeslots=0x%08X:bits=0x%02X:id=0x%08X",
                      i, KIND_NAMES[static_cast<std::size_t>(stack.kind)],
                      stack.name.empty() ? "-" : stack.name.c_str(), stack.trunk, stack.timeslots, stack.bits,
                      stack.id);
        text += line.data();
    }
    return text;
}

} // namespace board
