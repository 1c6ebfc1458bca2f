#include "dato/ar/unarchiver.h"

#include <algorithm>

#include "dato/ar/type_name.h"
#include "text/strings.h"

namespace dato::ar {
namespace {

// The input around the place where reading stopped, 20 bytes to either side.
std::string quote(std::string_view input, size_t position) {
    constexpr size_t reach = 20;
    std::string text = "'";
    if (position > reach)
        text += "...";
    text += input.substr(position > reach ? position - reach : 0, std::min(position, reach));
    text += '>';
    text += input[position];
    text += '<';
    text += input.substr(position + 1, reach);
    if (input.size() - position - 1 > reach)
        text += "...";
    return text + "'";
}

std::string errorText(const Unarchiver& in, std::string_view failure, const std::type_info* type) {
    const size_t position = in.position();
    std::string text = "error unarchiving -- ";
    text += failure;
    text += " [near position " + std::to_string(position) + " ";
    if (position == 0 || position >= in.input().size())
        return text + "which is out of range: >= " + std::to_string(in.input().size()) + "]";
    text += in.isHidden() ? "'****'" : quote(in.input(), position);
    if (type)
        text += "  type: " + cppTypeName(*type);
    return text + "]";
}

}  // namespace

UnarchiveError::UnarchiveError(const Unarchiver& in, std::string_view failure,
                               const std::type_info* type)
    : std::runtime_error(errorText(in, failure, type)) {}

Unarchiver::Unarchiver(const std::string& input, size_t start)
    : m_input(input), m_position(std::min(start, input.size())) {
    if (!readDelimited(m_prefix, '|'))
        throw UnarchiveError(*this, "failed to parse prefix");
    if (rest().empty())
        throw UnarchiveError(*this, "failed to read archive format");
    const char format = m_input[m_position++];
    if (format != 'L' && format != 'B')
        throw UnarchiveError(*this, std::string("invalid log format: ") + format);
    m_textMode = format == 'L';
}

bool Unarchiver::readDelimited(std::string& text, char delimiter) {
    const std::string_view input = rest();
    const size_t end = input.find(delimiter);
    if (end != input.npos && input.substr(0, end).find('\\') == input.npos) {
        text = input.substr(0, end);
        m_position += end + 1;
        return true;
    }

    text.clear();
    for (size_t i = 0; i < input.size(); ++i) {
        if (input[i] == delimiter) {
            m_position += i + 1;
            return true;
        }
        if (input[i] == '\\' && ++i == input.size())
            break;
        text += input[i];
    }
    text.clear();
    return false;
}

bool Unarchiver::readVarint(uint64_t& number) {
    constexpr size_t longest = 10;
    number = 0;
    size_t size = 0;
    for (const char byte : rest().substr(0, longest)) {
        number = number << 7 | (byte & 0x7F);
        ++size;
        if (!(byte & 0x80)) {
            m_position += size;
            return true;
        }
    }
    return false;
}

void Unarchiver::readString(std::string& text) {
    if (m_textMode) {
        if (!readDelimited(text, '|'))
            throw UnarchiveError(*this, "failed to read delimited string value", &typeid(text));
        return;
    }
    uint64_t size;
    if (!readVarint(size) || size > rest().size())
        throw UnarchiveError(*this, "failed to read binary string value", &typeid(text));
    text = rest().substr(0, size);
    m_position += size;
}

template <std::integral T>
bool Unarchiver::tryReadNumber(T& number) {
    if (m_textMode) {
        using Parsed = std::conditional_t<sizeof(T) == 1, int, T>;
        std::string text;
        if (!readDelimited(text, '|'))
            return false;
        number = T(stringToNumber<Parsed>(text));
        return true;
    }
    if constexpr (std::same_as<T, bool>) {
        if (rest().empty())
            return false;
        number = m_input[m_position++] == 1;
        return true;
    } else {
        uint64_t bits;
        if (!readVarint(bits))
            return false;
        number = T(bits);
        return true;
    }
}

template <std::integral T>
T Unarchiver::readNumber(const std::type_info& type) {
    T number;
    if (!tryReadNumber(number))
        throw UnarchiveError(
            *this, m_textMode ? "failed to read delimited value" : "failed to read binary value",
            &type);
    return number;
}

template bool Unarchiver::readNumber(const std::type_info&);
template uint8_t Unarchiver::readNumber(const std::type_info&);
template int Unarchiver::readNumber(const std::type_info&);
template unsigned Unarchiver::readNumber(const std::type_info&);
template int64_t Unarchiver::readNumber(const std::type_info&);
template uint64_t Unarchiver::readNumber(const std::type_info&);

uint64_t Unarchiver::readCount() {
    const auto count = readNumber<uint64_t>();
    if (count > m_mostItems)
        throw UnarchiveError(*this, "more than " + std::to_string(m_mostItems) + " items");
    return count;
}

bool Unarchiver::readPresence(const std::type_info& type) {
    bool present;
    if (!tryReadNumber(present))
        throw UnarchiveError(*this,
                             m_textMode ? "failed to read delimited std::optional indicator value"
                                        : "failed to read binary std::optional indicator value",
                             &type);
    return present;
}

}  // namespace dato::ar
