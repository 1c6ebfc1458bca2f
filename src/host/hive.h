#pragma once

#include <map>
#include <span>
#include <string>
#include <string_view>

#include "host/access.h"
#include "host/error.h"
#include "host/registry.h"

// The registry as it is stored: a file of nested keys. For registry.cpp only.
namespace host {

struct IgnoreCase {  // of A to Z
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

// Names keep the spelling that they were made with.
struct HiveKey {
    std::map<std::string, RegistryValue, IgnoreCase> values;
    std::map<std::string, HiveKey, IgnoreCase> keys;

    using Path = std::span<const std::string>;
    HiveKey* find(Path path);  // null: there is none
    HiveKey& make(Path path);
    bool remove(Path path);
    void add(const HiveKey& other);  // with all below it
};

class HiveFile {
public:
    // A missing file is an empty hive; 1009: damaged.
    ErrorCode load(const std::string& path);
    // Does nothing when nothing has changed; 87: a text that isn't UTF-8.
    ErrorCode store(const AccessRule& rule);

    HiveKey root;

private:
    std::string m_path;
    std::string m_text;  // as it stands in the file
};

}  // namespace host
