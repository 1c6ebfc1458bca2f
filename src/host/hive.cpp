#include "host/hive.h"

#include <fcntl.h>

#include <algorithm>
#include <nlohmann/json.hpp>

#include "host/files.h"
#include "host/root.h"

namespace host {

namespace {

using nlohmann::json;

char lower(char c) {
    return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c;
}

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
    static const json::object_t none;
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

// A hive of another user may hold anything, also keys nested so deep that they exhaust the stack.
json parseShallow(const std::string& text) {
    constexpr int maxDepth = 1000;
    bool tooDeep = false;
    json parsed = json::parse(
        text,
        [&](int depth, json::parse_event_t, json&) {
            tooDeep |= depth > maxDepth;
            return !tooDeep;
        },
        false);
    return tooDeep ? json(json::value_t::discarded) : parsed;
}

}  // namespace

bool IgnoreCase::operator()(std::string_view a, std::string_view b) const {
    return std::ranges::lexicographical_compare(a, b, {}, lower, lower);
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

ErrorCode HiveFile::load(const std::string& path) {
    constexpr ErrorCode missing = 2;
    constexpr ErrorCode notAllowed = 5;
    constexpr ErrorCode damaged = 1009;

    m_path = path;
    const auto text = readFile(path, O_NOFOLLOW);
    if (!text && text.code() != missing)
        return text.code() == notAllowed ? notAllowed : damaged;
    m_text = text ? *text : "{}";
    try {
        root = fromJson(parseShallow(m_text));
    } catch (const json::exception&) {
        return damaged;
    }
    return 0;
}

ErrorCode HiveFile::store(const AccessRule& rule) {
    constexpr ErrorCode badParameter = 87;
    std::string text;
    try {
        text = toJson(root).dump();
    } catch (const json::exception&) {
        return badParameter;
    }
    if (text == m_text)
        return 0;
    const ErrorCode error = replaceFile(m_path, text, rule);
    if (!error)
        m_text = std::move(text);
    return error;
}

}  // namespace host
