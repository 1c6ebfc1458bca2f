#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/path.h"

// Walks through the items of a language pack. An item is a tag and its data, whose length is that
// of the tag or, for texts and sections, that of the last size prefix.
//
// Packs are downloaded: one that is cut short or lies about a length only ends the walk.
class CRDFParser {
public:
    // Whether this is a pack of which nothing is missing, as when a download broke off.
    static bool isWhole(std::string content);

    // The first item of each tag.
    class Items {
    public:
        std::optional<uint64_t> number(uint8_t tag) const;
        std::optional<std::string_view> text(uint8_t tag) const;  // part of content()

    private:
        friend class CRDFParser;
        std::map<uint8_t, std::string_view> m_data;
    };

    // Reads the file and stands at its first item. False after a line in the log.
    bool OpenFile(const CPath& path);
    void restart();

    // Collects the items up to the next `endTag` and stands behind it; false when there is none.
    // Both throw std::runtime_error for an item whose length nothing tells.
    bool ReadUntil(uint8_t endTag, Items& items);
    // Steps over sections as a whole.
    bool SkipTo(uint8_t tag);

    const std::shared_ptr<const std::string>& content() const { return m_content; }

private:
    bool setContent(std::string content);
    bool skip(uint8_t tag);
    std::optional<std::string_view> take(size_t size);
    bool takeSize(uint8_t prefix);
    size_t itemSize(uint8_t tag) const;

    std::shared_ptr<const std::string> m_content;
    std::string_view m_rest;
    uint32_t m_pendingSize = 0;  // stays until the next prefix, also from one walk to another
};
