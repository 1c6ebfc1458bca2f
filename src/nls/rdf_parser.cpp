#include "nls/rdf_parser.h"

#include <stdexcept>

#include "log/log.h"
#include "platform/file.h"

namespace {

constexpr size_t magicSize = 4;

constexpr uint8_t firstTag = 0x80;
constexpr uint8_t translationsSection = 0x86;
constexpr uint8_t formattersSection = 0x94;
constexpr uint8_t firstUnknownTag = 0x9F;
constexpr uint8_t firstSizePrefix = 0x91;  // of 1 byte; then of 2 and of 4
constexpr uint8_t lastSizePrefix = 0x93;

// From the first tag on. 0: a size prefix tells.
constexpr uint8_t fixedSizes[] = {
    2, 0, 8, 0, 1, 0, 0, 4, 0, 0, 0, 2, 0, 4, 0, 4,  // 0x80 to 0x8F
    0, 1, 2, 4, 0, 2, 0, 0, 0, 0, 1, 0, 0, 0, 0,     // 0x90 to 0x9E
};

constexpr bool isSizePrefix(uint8_t tag) {
    return tag >= firstSizePrefix && tag <= lastSizePrefix;
}

uint64_t bigEndian(std::string_view bytes) {
    uint64_t number = 0;
    for (const char byte : bytes)
        number = number << 8 | uint8_t(byte);
    return number;
}

}  // namespace

std::optional<uint64_t> CRDFParser::Items::number(uint8_t tag) const {
    const auto item = m_data.find(tag);
    if (item == m_data.end())
        return {};
    return bigEndian(item->second);
}

std::optional<std::string_view> CRDFParser::Items::text(uint8_t tag) const {
    const auto item = m_data.find(tag);
    if (item == m_data.end())
        return {};
    return item->second.substr(0, item->second.find('\0'));
}

bool CRDFParser::OpenFile(const CPath& path) {
    TRACE(NLS, DBG1, "CRDFParser::OpenFile");
    CFile file;
    if (!file.open(path, "rb")) {
        LOGF(NLS, ERROR, "error opening file '%s' -- %d", path.path().c_str(), file.lastError());
        return false;
    }
    std::string content;
    char buffer[16 * 1024];
    while (const size_t size = file.read(buffer, 1, sizeof buffer))
        content.append(buffer, size);
    if (content.size() < magicSize) {
        LOGF(NLS, ERROR, "error reading magic number -- %d", file.lastError());
        return false;
    }
    return setContent(std::move(content));
}

bool CRDFParser::setContent(std::string content) {
    if (!content.starts_with("ORDF")) {
        LOGF(NLS, ERROR, "bad magic number -- %d",
             int32_t(bigEndian(std::string_view(content).substr(0, magicSize))));
        return false;
    }
    m_content = std::make_shared<const std::string>(std::move(content));
    restart();
    return true;
}

// The size before a section tells where it ends. Every pack has these two.
bool CRDFParser::isWhole(std::string content) try {
    CRDFParser parser;
    if (!parser.setContent(std::move(content)))
        return false;
    bool hasTranslations = false, hasFormatters = false;
    while (const auto byte = parser.take(1)) {
        const auto tag = uint8_t(byte->front());
        hasTranslations |= tag == translationsSection;
        hasFormatters |= tag == formattersSection;
        if (!parser.skip(tag))
            return false;
    }
    return hasTranslations && hasFormatters;
} catch (const std::runtime_error&) {
    return false;
}

void CRDFParser::restart() {
    m_rest = std::string_view(*m_content).substr(magicSize);
}

bool CRDFParser::ReadUntil(uint8_t endTag, Items& items) {
    items.m_data.clear();
    uint32_t sizeInThisWalk = 0;  // since the last item
    while (const auto byte = take(1)) {
        const auto tag = uint8_t(byte->front());
        if (tag < firstTag)
            return false;
        if (isSizePrefix(tag)) {
            if (!takeSize(tag))
                return false;
            sizeInThisWalk = m_pendingSize;
        } else if (tag == endTag) {
            return true;
        } else if (tag >= firstUnknownTag) {
            if (sizeInThisWalk == 0 || !take(sizeInThisWalk))
                return false;
            m_pendingSize = 0;
        } else {
            const auto data = take(itemSize(tag));
            if (!data)
                return false;
            items.m_data.emplace(tag, *data);
            sizeInThisWalk = 0;
        }
    }
    return false;
}

bool CRDFParser::SkipTo(uint8_t wanted) {
    while (const auto byte = take(1)) {
        const auto tag = uint8_t(byte->front());
        if (tag == wanted)
            return true;
        if (!skip(tag))
            return false;
    }
    return false;
}

bool CRDFParser::skip(uint8_t tag) {
    if (isSizePrefix(tag))
        return takeSize(tag);
    const bool isKnown = tag >= firstTag && tag < firstUnknownTag;
    const size_t size = isKnown ? itemSize(tag) : m_pendingSize;
    return size != 0 && take(size);
}

// Too large a size uses up the rest.
std::optional<std::string_view> CRDFParser::take(size_t size) {
    const std::string_view data = m_rest.substr(0, size);
    m_rest.remove_prefix(data.size());
    if (data.size() < size)
        return {};
    return data;
}

bool CRDFParser::takeSize(uint8_t prefix) {
    const auto size = take(fixedSizes[prefix - firstTag]);
    if (size)
        m_pendingSize = uint32_t(bigEndian(*size));
    return size.has_value();
}

size_t CRDFParser::itemSize(uint8_t tag) const {
    const size_t size = fixedSizes[tag - firstTag];
    if (size == 0 && m_pendingSize == 0)
        throw std::runtime_error("CRDFParser::TagSize() -- unable to locate tag size");
    return size ? size : m_pendingSize;
}
