#include "config/config_db.h"

#include <system_error>

#include "log/log.h"
#include "platform/base64.h"
#include "text/strings.h"

namespace {

constexpr std::string_view anyPrefix = "~!";
constexpr std::string_view base64Prefix = "~!b64~";
constexpr std::string_view securedPrefix = "~!sv1~";

// Whether the next attempt may succeed.
bool isPassing(const std::exception& error) {
    const auto* failure = dynamic_cast<const std::system_error*>(&error);
    const host::ErrorCode code = failure ? failure->code().value() : int(host::Error::BadData);
    return code != host::Error::BadData && code != host::Error::NotAllowed;
}

// Nothing for a value that is damaged or protected by another machine or user.
std::optional<security::SecureBuffer> secured(std::string_view stored) {
    try {
        stored.remove_prefix(securedPrefix.size());
        auto value = security::SecureBuffer::importText(base64Decode(stored));
        return value.empty() ? std::nullopt : std::optional(std::move(value));
    } catch (const std::exception& error) {
        if (isPassing(error))
            throw;
        LOG(UTIL, ERROR) << "can't read a secured setting -- " << error.what();
        return std::nullopt;
    }
}

std::string decoded(const std::string& stored) {
    if (stored.starts_with(base64Prefix))
        return base64Decode(std::string_view(stored).substr(base64Prefix.size()));
    if (!stored.starts_with(securedPrefix))
        return stored;
    const auto value = secured(stored);
    if (!value)
        return {};
    const auto clear = value->data();
    return {clear.begin(), clear.end()};
}

std::string itemKey(std::string_view array, size_t index) {
    return std::string(array) + "_" + std::to_string(index);
}

}  // namespace

std::string AConfigDB::getValue(std::string_view key, std::string_view fallback,
                                std::string_view section, uint32_t* type) {
    const auto stored = getStored(key, section);
    std::string text = stored ? decoded(stored->text) : std::string();
    if (text.empty())
        return std::string(fallback);
    if (type)
        *type = stored->type;
    return text;
}

bool AConfigDB::setValue(std::string_view key, std::string_view value, std::string_view section,
                         uint32_t type) {
    const bool looksEncoded = value.starts_with(anyPrefix);
    return setStored(key, section, {looksEncoded ? encoded(value) : std::string(value), type});
}

int AConfigDB::getInt(std::string_view key, int fallback, std::string_view section) {
    return stringToInt(getValue(key, std::to_string(fallback), section));
}

bool AConfigDB::setInt(std::string_view key, int value, std::string_view section) {
    return setValue(key, std::to_string(value), section, Number);
}

security::SecureBuffer AConfigDB::getSecureValue(std::string_view key,
                                                 const security::SecureBuffer& fallback,
                                                 std::string_view section) {
    const auto stored = getStored(key, section);
    if (!stored || stored->text.empty())
        return fallback;
    if (stored->text.starts_with(securedPrefix))
        return secured(stored->text).value_or(fallback);

    const std::string clear = decoded(stored->text);
    const char level = fallback.protectionLevel();
    const security::SecureBuffer value(clear.data(), clear.size(), level);
    // What is encrypted for this process would be lost when it ends.
    if (level != 'n' && level != 'p')
        setSecureValue(key, value, section);
    return value;
}

bool AConfigDB::setSecureValue(std::string_view key, const security::SecureBuffer& value,
                               std::string_view section) {
    if (value.protectionLevel() == 'n') {
        const auto clear = value.data();
        return setValue(key, {clear.data(), clear.size()}, section);
    }
    return setStored(key, section, {std::string(securedPrefix) + base64Encode(value.exportText())});
}

std::vector<std::string> AConfigDB::getArray(std::string_view name, std::string_view section) {
    std::vector<std::string> items;
    const int count = getInt(std::string(name) + "_count", 0, section);
    for (int i = 0; i < count; ++i) {
        const std::string key = itemKey(name, i);
        if (!getStored(key, section))
            break;  // a damaged count may be any number
        items.push_back(getValue(key, {}, section));
    }
    return items;
}

bool AConfigDB::setArray(std::string_view name, const std::vector<std::string>& items,
                         std::string_view section) {
    const size_t oldSize = getArray(name, section).size();
    bool stored = true;
    for (size_t i = 0; i < items.size(); ++i)
        stored &= setValue(itemKey(name, i), items[i], section);
    stored &= setInt(std::string(name) + "_count", int(items.size()), section);
    for (size_t i = items.size(); i < oldSize; ++i)
        deleteValue(itemKey(name, i), section);
    return stored;
}

bool AConfigDB::renameValue(std::string_view key, std::string_view newKey,
                            std::string_view section) {
    const auto value = getStored(key, section);
    if (!value || !setStored(newKey, section, *value))
        return false;
    if (!equalsIgnoreCase(key, newKey))
        deleteValue(key, section);
    return true;
}

void AConfigDB::copySubtree(std::string_view from, AConfigDB& target, std::string_view to,
                            bool recursive) {
    const auto sections = recursive ? listSections(from) : std::vector<std::string>();
    for (const std::string& key : listKeys(from)) {
        if (const auto value = getStored(key, from))
            target.setStored(key, to, *value);
    }
    for (const std::string& section : sections)
        copySubtree(joinSections(from, section), target, joinSections(to, section), true);
}

std::string AConfigDB::encoded(std::string_view text) {
    return std::string(base64Prefix) + base64Encode(text);
}

std::string joinSections(std::string_view parent, std::string_view name) {
    std::string joined(parent);
    if (!parent.empty() && !name.empty())
        joined += '\\';
    return joined += name;
}
