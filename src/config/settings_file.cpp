#include "config/settings_file.h"

#include <filesystem>
#include <string_view>

#include "host/files.h"
#include "log/log.h"
#include "platform/dir.h"
#include "platform/file.h"
#include "text/utf.h"

namespace fs = std::filesystem;

namespace {

constexpr host::ErrorCode missing = 2;
constexpr host::ErrorCode notAllowed = 5;
constexpr host::ErrorCode tooLarge = 223;
constexpr size_t sizeLimit = 100 << 20;

constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";

std::u16string fromUtf16(std::string_view bytes, bool bigEndian) {
    std::u16string text(bytes.size() / 2, 0);
    for (size_t i = 0; i < text.size(); ++i) {
        const auto first = uint8_t(bytes[2 * i]);
        const auto second = uint8_t(bytes[2 * i + 1]);
        text[i] = char16_t(bigEndian ? first << 8 | second : second << 8 | first);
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

// With a byte-order mark, unless there is no text. Empty also when UTF-16 is damaged.
std::string asUtf8(const std::string& bytes) {
    if (bytes.empty() || bytes.starts_with(byteOrderMark))
        return bytes;
    if (bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF"))
        return toUtf8(fromUtf16(bytes, bytes.starts_with('\xFE')));
    const bool isUtf8 = !toWide(bytes).empty();
    return std::string(byteOrderMark) + (isUtf8 ? bytes : toUtf8(fromWesternEuropean(bytes)));
}

}  // namespace

SettingsFile::SettingsFile(const CPath& path)
    : m_path(path.getFullPath()), m_mutex("Global\\OLVANE-INI-LOCK:" + m_path.path()) {}

host::Result<std::string> SettingsFile::read() const {
    std::error_code error;
    const uintmax_t size = fs::file_size(m_path.path(), error);  // only of regular files
    CFile file(m_path);
    if (error || !file.openMode("rb"))
        return host::Failure{host::fromErrno(error ? error.value() : file.lastError())};

    std::string text;
    size_t used = 0;
    // One byte more, to see the end. The file may have become a larger one since.
    for (size_t room = size + 1; used == text.size(); room = 2 * used) {
        if (room > sizeLimit + 1)
            return host::Failure{tooLarge};
        text.resize(room);
        used += file.read(text.data() + used, 1, text.size() - used);
    }
    if (file.lastError())
        return host::Failure{host::fromErrno(file.lastError())};
    text.resize(used);
    return text;
}

host::ErrorCode SettingsFile::create() {
    const auto lock = m_mutex.hold();
    if (!lock)
        return notAllowed;
    return m_path.exists() ? 0 : write({});
}

host::ErrorCode SettingsFile::change(const Edit& edit) {
    const auto lock = m_mutex.hold();
    if (!lock)
        return notAllowed;
    auto present = read();
    if (!present && present.code() != missing)
        return present.code();  // what can't be read mustn't be overwritten

    const std::string old = present ? *std::move(present) : std::string();
    const std::string text = edit(old);
    return text == old ? 0 : write(text);
}

host::ErrorCode SettingsFile::write(std::string_view text) const {
    const CDir folder = m_path.getDirectory();
    if (folder.getFileName() != "secure")
        return host::replaceFile(m_path.path(), text);
    folder.create(FilePerms::ownerOnly());
    return host::replaceFile(m_path.path(), text, host::AccessRule::ownerOnly());
}

bool convertSettingsFileToUtf8(const CPath& path) {
    if (!path.exists())
        return true;
    bool isText = true;
    const host::ErrorCode error = SettingsFile(path).change([&](const std::string& bytes) {
        const std::string text = asUtf8(bytes);
        isText = bytes.empty() || !text.empty();
        return isText ? text : bytes;
    });
    if (error || !isText)
        LOG(UTIL, ERROR) << "can't convert " << path.path() << " to UTF-8 -- "
                         << (error ? host::errorText(error) : "damaged text");
    return !error && isText;
}
