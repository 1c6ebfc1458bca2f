#include "config/ini_text.h"

#include <algorithm>

#include "config/name_list.h"
#include "text/utf.h"

namespace {

constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";

bool fitsIntoLine(std::string_view text) {
    return text.find_first_of(std::string_view("\r\n\0", 3)) == text.npos && trim(text) == text;
}

}  // namespace

// Goes through the text line by line.
class IniText::Lines {
public:
    explicit Lines(std::string_view text)
        : m_text(text), m_end(text.starts_with(byteOrderMark) ? byteOrderMark.size() : 0) {}

    bool next() {
        m_begin = m_end;
        if (m_begin == m_text.size())
            return false;
        m_end = std::min(m_text.find('\n', m_begin), m_text.size() - 1) + 1;
        m_line = trim(m_text.substr(m_begin, m_end - m_begin));
        m_isHeader = m_line.starts_with('[') && m_line.find(']') != m_line.npos;
        if (m_isHeader)
            m_section = trim(m_line.substr(1, m_line.rfind(']') - 1));
        return true;
    }

    // Goes on to the next header or value of one section.
    bool nextOf(std::string_view section) {
        while (next()) {
            if (m_isHeader)
                m_isWanted = equalsIgnoreCase(m_section, section);
            if (m_isWanted && (m_isHeader || isEntry()))
                return true;
        }
        return false;
    }

    size_t begin() const { return m_begin; }
    size_t end() const { return m_end; }  // behind the line feed
    size_t contentEnd() const { return m_line.data() + m_line.size() - m_text.data(); }

    bool isHeader() const { return m_isHeader; }
    bool isComment() const { return m_line.starts_with(';') || m_line.starts_with('#'); }
    bool isEntry() const { return !m_isHeader && !isComment() && m_line.find('=') != m_line.npos; }

    // The section that the line belongs to; of a header the new one.
    std::string_view section() const { return m_section; }

    std::string_view key() const { return trimRight(m_line.substr(0, m_line.find('='))); }
    std::string_view value() const { return trimLeft(m_line.substr(m_line.find('=') + 1)); }

private:
    const std::string_view m_text;
    size_t m_begin = 0;
    size_t m_end;
    std::string_view m_line;
    std::string_view m_section;
    bool m_isHeader = false;
    bool m_isWanted = false;
};

std::optional<std::string_view> IniText::value(std::string_view section,
                                               std::string_view key) const {
    for (Lines line(m_text); line.nextOf(section);) {
        if (line.isEntry() && equalsIgnoreCase(line.key(), key))
            return line.value();
    }
    return std::nullopt;
}

void IniText::setValue(std::string_view section, std::string_view key, std::string_view value) {
    size_t sectionEnd = 0;
    for (Lines line(m_text); line.nextOf(section);) {
        sectionEnd = line.contentEnd();
        if (line.isEntry() && equalsIgnoreCase(line.key(), key)) {
            const size_t start = line.contentEnd() - line.value().size();
            m_text.replace(start, line.value().size(), value);
            return;
        }
    }

    const std::string entry = std::string(key) + "=" + std::string(value);
    if (sectionEnd > 0) {
        m_text.insert(sectionEnd, "\n" + entry);
        return;
    }
    m_text.resize(trimRight(m_text).size());
    if (!m_text.empty())
        m_text += "\n\n";
    m_text += "[" + std::string(section) + "]\n" + entry + "\n";
}

void IniText::removeValue(std::string_view section, std::string_view key) {
    std::string kept;
    size_t keptUpTo = 0;
    for (Lines line(m_text); line.nextOf(section);) {
        if (line.isEntry() && equalsIgnoreCase(line.key(), key)) {
            kept.append(m_text, keptUpTo, line.begin() - keptUpTo);
            keptUpTo = line.end();
        }
    }
    m_text = kept.append(m_text, keptUpTo);
}

void IniText::removeSection(std::string_view name) {
    std::string kept;
    size_t keptFrom = 0;
    bool removing = false;
    size_t sectionStart = 0;  // comments right above a header belong to it
    for (Lines line(m_text); line.next();) {
        if (line.isHeader()) {
            const bool isConcerned = isSectionWithin(line.section(), name);
            if (isConcerned && !removing)
                kept.append(m_text, keptFrom, sectionStart - keptFrom);
            if (!isConcerned && removing)
                keptFrom = sectionStart;
            removing = isConcerned;
        }
        if (!line.isComment())
            sectionStart = line.end();
    }
    if (!removing)
        kept.append(m_text, keptFrom);
    m_text = std::move(kept);
}

std::vector<std::string> IniText::keys(std::string_view section) const {
    NameList names;
    for (Lines line(m_text); line.nextOf(section);) {
        if (line.isEntry())
            names.add(line.key());
    }
    return names.take();
}

std::vector<std::string> IniText::sections() const {
    NameList names;
    for (Lines line(m_text); line.next();) {
        if (line.isHeader())
            names.add(line.section());
    }
    return names.take();
}

bool IniText::canBeSection(std::string_view name) {
    return fitsIntoLine(name);
}

bool IniText::canBeKey(std::string_view name) {
    return !name.empty() && fitsIntoLine(name) && name.find('=') == name.npos &&
           std::string_view(";#[").find(name.front()) == std::string_view::npos;
}

bool IniText::canBeValue(std::string_view text) {
    // One value that isn't UTF-8 would make the whole file look like another encoding.
    return fitsIntoLine(text) && (text.empty() || !toWide(text).empty());
}

void IniEdit::operator()(IniText& text) const {
    if (key.empty())
        text.removeSection(section);
    else if (value)
        text.setValue(section, key, *value);
    else
        text.removeValue(section, key);
}

bool IniEdit::supersedes(const IniEdit& other) const {
    return key.empty()
               ? isSectionWithin(other.section, section)
               : equalsIgnoreCase(other.section, section) && equalsIgnoreCase(other.key, key);
}

bool isSectionWithin(std::string_view section, std::string_view other) {
    return other.empty() || equalsIgnoreCase(section, other) ||
           (section.size() > other.size() && section[other.size()] == '\\' &&
            startsWith(section, other, false));
}
