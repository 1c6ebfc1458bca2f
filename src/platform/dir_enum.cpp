#include "platform/dir_enum.h"

#include <sys/stat.h>

#include <string>

CDirEnum::CDirEnum(const CPath& folder, int kinds)
    : m_kinds(kinds), m_next(folder.path(), m_error) {}

std::optional<CDirEnum::Entry> CDirEnum::next() {
    while (!m_error && m_next != std::filesystem::directory_iterator()) {
        const std::string path = m_next->path();
        const std::string name = m_next->path().filename();
        m_next.increment(m_error);
        struct stat status;
        if (name.find_first_of("\\\"") != name.npos ||
            (stat(path.c_str(), &status) != 0 && lstat(path.c_str(), &status) != 0))
            continue;
        const Kinds kind = S_ISREG(status.st_mode)   ? Files
                           : S_ISDIR(status.st_mode) ? Folders
                                                     : Others;
        if (m_kinds & kind)
            return Entry{path, kind, kind == Files ? status.st_size : 0, status.st_mtime};
    }
    return std::nullopt;
}
