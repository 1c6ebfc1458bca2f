#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "host/error.h"
#include "host/named_lock.h"
#include "platform/folders.h"

// A text file that is always read and written as a whole, by several processes. In a folder named
// "secure" only its owner may read it.
class SettingsFile {
public:
    explicit SettingsFile(const CPath& path);

    const CPath& path() const { return m_path; }

    // The content of at most 100 MiB; NotFound: there is no file. Never waits, neither for those
    // who write nor for what somebody else has put at the path.
    host::Result<std::string> read() const;

    // Makes an empty file unless there is one.
    host::ErrorCode create();

    // Gives the file the content that `edit` makes of the present one. Nobody else changes it
    // meanwhile. InUse: others have kept it for 10 s.
    using Edit = std::function<std::string(std::string)>;
    host::ErrorCode change(const Edit& edit);

private:
    host::ErrorCode write(std::string_view text) const;

    const CPath m_path;
    host::NamedMutex m_mutex;  // among those who write
};

// Where the agent keeps its settings, and where its installation has left some for it.
CPath ownSettingsFile(const CDir& appData = CEnvironment::GetAppDataDir());
CPath installationSettingsFile();

// A file's text as UTF-8, which may be in UTF-16 or in Windows' Western European encoding. Without
// a byte-order mark. Nothing for damaged UTF-16.
std::optional<std::string> textOfAnyEncoding(std::string_view bytes);

// Rewrites a file as UTF-8 with a byte-order mark, since older installers write others. False when
// it can't; the file stays as it was then.
bool convertSettingsFileToUtf8(const CPath& path);
