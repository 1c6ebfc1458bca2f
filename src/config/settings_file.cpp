#include "config/settings_file.h"

#include <boost/endian/conversion.hpp>

#include "host/files.h"
#include "log/log.h"
#include "text/utf.h"

using host::Error;

namespace {

constexpr size_t largestFile = 100 << 20;

// The lock's file can lie in the folder of another user, who may keep it for as long as he likes.
constexpr host::Wait lockLimit{std::chrono::seconds(10)};

constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";

std::u16string fromUtf16(std::string_view bytes, bool bigEndian) {
    const auto* at = reinterpret_cast<const unsigned char*>(bytes.data());
    std::u16string text(bytes.size() / 2, 0);
    for (char16_t& unit : text) {
        unit = bigEndian ? boost::endian::load_big_u16(at) : boost::endian::load_little_u16(at);
        at += 2;
    }
    return text;
}

// Windows-1252, the Latin alphabet with punctuation in place of the upper control characters.
std::u16string fromWesternEuropean(std::string_view bytes) {
    constexpr char16_t from80[] =
        u"\u20AC\x81\u201A\u0192\u201E\u2026\u2020\u2021\u02C6\u2030\u0160\u2039\u0152\x8D\u017D"
        u"\x8F\x90\u2018\u2019\u201C\u201D\u2022\u2013\u2014\u02DC\u2122\u0161\u203A\u0153\x9D"
        u"\u017E\u0178";
    std::u16string text;
    for (const char byte : bytes) {
        const auto code = uint8_t(byte);
        text += code >= 0x80 && code < 0xA0 ? from80[code - 0x80] : code;
    }
    return text;
}

}  // namespace

SettingsFile::SettingsFile(const CPath& path)
    : m_path(path.getFullPath()), m_mutex("Global\\OLVANE-INI-LOCK:" + m_path.path()) {}

host::Result<std::string> SettingsFile::read() const {
    return host::readFile(m_path.path(), 0, largestFile);
}

host::ErrorCode SettingsFile::create() {
    const auto lock = m_mutex.hold(lockLimit);
    if (!lock)
        return Error::InUse;
    return m_path.exists() ? Error::None : write({});
}

host::ErrorCode SettingsFile::change(const Edit& edit) {
    const auto lock = m_mutex.hold(lockLimit);
    if (!lock)
        return Error::InUse;
    auto present = read();
    if (!present && present.code() != Error::NotFound)
        return present.code();  // what can't be read mustn't be overwritten

    const std::string old = present ? *std::move(present) : std::string();
    const std::string text = edit(old);
    return text == old ? Error::None : write(text);
}

host::ErrorCode SettingsFile::write(std::string_view text) const {
    const CDir folder = m_path.getDirectory();
    if (folder.getFileName() != "secure")
        return host::replaceFile(m_path.path(), text);
    folder.create(FilePerms::ownerOnly());
    return host::replaceFile(m_path.path(), text, host::AccessRule::ownerOnly());
}

CPath ownSettingsFile(const CDir& appData) {
    return appData / "secure/settings.ini";
}

CPath installationSettingsFile() {
    return CEnvironment::GetExeDir() / "settings.ini";
}

std::optional<std::string> textOfAnyEncoding(std::string_view bytes) {
    if (bytes.starts_with(byteOrderMark))
        return std::string(bytes.substr(byteOrderMark.size()));
    if (bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF")) {
        const std::u16string wide = fromUtf16(bytes.substr(2), bytes.starts_with('\xFE'));
        std::string text = toUtf8(wide);
        return text.empty() && !wide.empty() ? std::nullopt : std::optional(std::move(text));
    }
    const bool isUtf8 = !toWide(bytes).empty();
    return isUtf8 ? std::string(bytes) : toUtf8(fromWesternEuropean(bytes));
}

bool convertSettingsFileToUtf8(const CPath& path) {
    if (!path.exists())
        return true;
    bool isText = true;
    const host::ErrorCode error = SettingsFile(path).change([&](const std::string& bytes) {
        const auto text = textOfAnyEncoding(bytes);
        isText = text.has_value();
        return !isText || bytes.empty() ? bytes : std::string(byteOrderMark) + *text;
    });
    if (error || !isText)
        LOG(UTIL, ERROR) << "can't convert " << path.path() << " to UTF-8 -- "
                         << (error ? host::errorText(error) : "damaged text");
    return !error && isText;
}
