#pragma once

#include <map>
#include <span>
#include <string>
#include <string_view>

#include "host/access.h"
#include "host/error.h"
#include "host/registry.h"
#include "text/strings.h"

// The registry as it is stored: a file of nested keys. For registry.cpp only.
namespace host {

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
    // NotFound: the file is missing, and the hive empty. DamagedStore: it is none, or larger than
    // `largest` bytes.
    ErrorCode load(const std::string& path, size_t largest);
    // Does nothing when nothing has changed. BadParameter: a text isn't UTF-8; TooLarge: load()
    // would refuse it.
    ErrorCode store(const AccessRule& rule);

    HiveKey root;

private:
    std::string m_path;
    size_t m_largest = 0;
    std::string m_text;  // as it stands in the file
};

}  // namespace host
