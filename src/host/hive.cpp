#include "host/hive.h"

#include <fcntl.h>

#include "host/files.h"
#include "text/json.h"

namespace host {

using nlohmann::json;

// A key is {"values": {name: [type, text]}, "keys": {name: key}}; either may be missing.

static void to_json(json& stored, const RegistryValue& value) {
    stored = {value.type, value.text};
}

static void from_json(const json& stored, RegistryValue& value) {
    stored.at(0).get_to(value.type);
    stored.at(1).get_to(value.text);
}

static void to_json(json& stored, const HiveKey& key) {
    stored = json::object();
    if (!key.values.empty())
        stored["values"] = key.values;
    if (!key.keys.empty())
        stored["keys"] = key.keys;
}

static void from_json(const json& stored, HiveKey& key) {
    key.values = stored.value("values", key.values);
    key.keys = stored.value("keys", key.keys);
}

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
        root = parseJson(m_text).get<HiveKey>();
    } catch (const json::exception&) {
        return Error::DamagedStore;
    }
    return text.code();
}

ErrorCode HiveFile::store(const AccessRule& rule) {
    std::string text;
    try {
        text = json(root).dump();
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
