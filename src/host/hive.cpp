#include "host/hive.h"

#include <fcntl.h>

#include "host/files.h"
#include "text/json.h"

namespace host {

namespace {

using nlohmann::json;

// A key is {"values": {name: [type, text]}, "keys": {name: key}}; either may be missing.
json toJson(const HiveKey& key) {
    json stored = json::object();
    for (const auto& [name, value] : key.values)
        stored["values"][name] = {value.type, value.text};
    for (const auto& [name, below] : key.keys)
        stored["keys"][name] = toJson(below);
    return stored;
}

// Throws for anything but an object; a missing one has no members.
const json::object_t& membersOf(const json& key, const char* group) {
    static const json::object_t& none = *new json::object_t;
    const auto& groups = key.get_ref<const json::object_t&>();
    const auto found = groups.find(group);
    return found == groups.end() ? none : found->second.get_ref<const json::object_t&>();
}

HiveKey fromJson(const json& stored) {
    HiveKey key;
    for (const auto& [name, value] : membersOf(stored, "values"))
        key.values[name] = {value.at(0).get<uint32_t>(), value.at(1).get<std::string>()};
    for (const auto& [name, below] : membersOf(stored, "keys"))
        key.keys[name] = fromJson(below);
    return key;
}

}  // namespace

HiveKey* HiveKey::find(Path path) {
    HiveKey* key = this;
    for (const std::string& name : path) {
        const auto next = key->keys.find(name);
        if (next == key->keys.end())
            return nullptr;
        key = &next->second;
    }
    return key;
}

HiveKey& HiveKey::make(Path path) {
    HiveKey* key = this;
    for (const std::string& name : path)
        key = &key->keys[name];
    return *key;
}

bool HiveKey::remove(Path path) {
    HiveKey* parent = find(path.first(path.size() - 1));
    return parent && parent->keys.erase(path.back());
}

void HiveKey::add(const HiveKey& other) {
    for (const auto& [name, value] : other.values)
        values[name] = value;
    for (const auto& [name, key] : other.keys)
        keys[name].add(key);
}

ErrorCode HiveFile::load(const std::string& path, size_t largest) {
    m_path = path;
    m_largest = largest;
    const auto text = readFile(path, O_NOFOLLOW, largest);
    if (text.code() == Error::BadParameter || text.code() == Error::TooLarge)
        return Error::DamagedStore;
    if (!text && text.code() != Error::NotFound)
        return text.code();  // it may be whole, and readable later
    m_text = text ? *text : "{}";
    try {
        root = fromJson(parseJson(m_text));
    } catch (const json::exception&) {
        return Error::DamagedStore;
    }
    return Error::None;
}

ErrorCode HiveFile::store(const AccessRule& rule) {
    std::string text;
    try {
        text = toJson(root).dump();
    } catch (const json::exception&) {
        return Error::BadParameter;
    }
    if (text == m_text)
        return Error::None;
    // Nobody could read it again.
    if (text.size() > m_largest || parseJson(text).is_discarded())
        return Error::TooLarge;
    const ErrorCode error = replaceFile(m_path, text, rule);
    if (!error)
        m_text = std::move(text);
    return error;
}

}  // namespace host
