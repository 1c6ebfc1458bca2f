/*
 * Keeps the site's settings in one table for the whole process, behind a mutex, and fills it from
 * signed files. Loading reads the file, checks the signature in its first line, parses the rest
 * and only then replaces the table and tells the listeners. A failure in the steps before that
 * throws and leaves the table alone.
 */
#include "config/site_settings.h"

#include <mutex>
#include <stdexcept>

#include "config/settings_file.h"
#include "crypto/asymmetric.h"
#include "platform/base64.h"
#include "text/escaped_text.h"

namespace {

struct Table {
    std::mutex mutex;
    // std::less<> lets find() take a string_view without making a string of it.
    std::map<std::string, std::string, std::less<>> values;
};

Table& table() {
    // Not destroyed at exit, so that destructors of other static objects can still ask for
    // settings.
    static auto& instance = *new Table;
    return instance;
}

// The settings behind the signature, which is the first line.
std::string_view signedText(std::string_view content, const std::string& publicKey) {
    // Without a line end the whole content is decoded here, and the check below refuses it. The
    // view that is returned points into `content`, which must outlive it.
    const size_t lineEnd = content.find('\n');
    const std::string bytes = base64Decode(content.substr(0, lineEnd));
    if (lineEnd == content.npos || bytes.empty())
        throw std::runtime_error("the site settings aren't signed");

    const crypto::util::Buffer signature(bytes.data(), bytes.size());
    const std::string_view text = content.substr(lineEnd + 1);
    const auto& engine = crypto::asymmetric::engine();
    // Asked before the text is verified, so that a foreign key and a changed text get different
    // messages.
    if (!engine.isSignatureOf(signature, publicKey))
        throw std::runtime_error("the site settings are signed with another key");
    if (!engine.verifySignature(text.data(), text.size(), crypto::hash::Algorithm::SHA256,
                                signature, publicKey))
        throw std::runtime_error("the site settings have been changed since they were signed");
    return text;
}

}  // namespace

std::string getSiteSetting(std::string_view key, std::string_view fallback) {
    const std::lock_guard lock(table().mutex);
    const auto found = table().values.find(key);
    // The value is copied while the lock is held, as a reference could dangle after the next load.
    // An empty setting counts as found and doesn't give the fallback.
    return found == table().values.end() ? std::string(fallback) : found->second;
}

void setSiteSetting(std::string_view key, std::string_view value) {
    const std::lock_guard lock(table().mutex);
    table().values.insert_or_assign(std::string(key), value);
}

void clearSiteSettings() {
    const std::lock_guard lock(table().mutex);
    table().values.clear();
}

std::string siteSettingsKey() {
    return base64Decode(VORLA_SITE_KEY);
}

void loadSiteSettings(const CPath& file, const std::string& publicKey) {
    const auto content = SettingsFile(file).read();
    if (!content)
        throw std::runtime_error("can't read " + file.path() + ": " +
                                 host::errorText(content.code()));
    const auto settings = escapedTextToMap(signedText(*content, publicKey));

    {
        // The lock ends with this block, before the signal is emitted. A slot that called
        // getSiteSetting() under it would wait for its own thread.
        const std::lock_guard lock(table().mutex);
        table().values = {settings.begin(), settings.end()};
    }
    siteSettingsLoaded().emit(settings);
}

signals::signal<std::map<std::string, std::string>>& siteSettingsLoaded() {
    static auto& signal = *new signals::signal<std::map<std::string, std::string>>;
    return signal;
}
