/*
 * Gives a test its site settings, in this process through the table and for other programs through
 * a signed file. TestSite keeps its own copy of what it sets, since install() writes that copy and
 * not the table. The file has the form that loadSiteSettings() reads: the Base64 signature, a line
 * end, then the escaped settings that it covers.
 */
#include "config/testing.h"

#include <stdexcept>

#include "config/settings_file.h"
#include "config/site_settings.h"
#include "crypto/asymmetric.h"
#include "host/files.h"
#include "host/testing.h"
#include "platform/base64.h"
#include "text/escaped_text.h"

namespace {

// The one that belongs to siteSettingsKey().
security::SecureBuffer signingKey() {
    // Decodes what stands between the first line end and the END line of the PEM file. The key
    // comes from the build folder, and without it only install() fails.
    const std::string file = host::builtFile("../keys/site.key");
    const auto pem = SettingsFile(file).read();
    if (!pem)
        throw std::runtime_error("can't sign site settings: there is no " + file);
    const size_t start = pem->find('\n');
    const std::string key = base64Decode(pem->substr(start, pem->find("-----END") - start));
    return {key.data(), key.size(), 'n'};
}

}  // namespace

TestSite::TestSite(std::initializer_list<Settings::value_type> settings) : m_settings(settings) {
    // Adds to the table without emptying it first.
    for (const auto& [name, value] : m_settings)
        setSiteSetting(name, value);
}

TestSite::~TestSite() {
    // Empties the whole table, including what others have set, so two of these objects shouldn't
    // overlap.
    clearSiteSettings();
}

void TestSite::set(const std::string& name, const std::string& value) {
    m_settings[name] = value;
    setSiteSetting(name, value);
}

void TestSite::trust(const std::vector<std::string>& authorities) {
    set("CACERT", escapedVectorToText(authorities));
}

std::string TestSite::install(const std::string& folder) const {
    const std::string text = mapToEscapedText(m_settings);
    // Signs exactly the text that is written below. A byte added after this would make the file
    // invalid.
    const auto stream = crypto::asymmetric::engine().createSignStream(
        crypto::hash::Algorithm::SHA256, signingKey());
    const std::string signature = stream->update(text.data(), text.size()).final().toBase64();
    const std::string file = folder + "/server.lic";
    if (const auto error = host::replaceFile(file, signature + "\n" + text))
        throw std::runtime_error("can't write " + file + ": " + host::errorText(error));
    return file;
}
