#include "platform/path.h"

#include <chrono>
#include <filesystem>
#include <stdexcept>

#include "platform/dir_enum.h"
#include "platform/file.h"

namespace fs = std::filesystem;

namespace {

std::string_view withoutTrailingSeparator(std::string_view path) {
    if (path.size() > 1 && path.ends_with('/'))
        path.remove_suffix(1);
    return path;
}

}  // namespace

std::string CPath::normalise(std::string_view path) {
    std::string result;
    result.reserve(path.size() + 1);
    for (char c : path) {
        if (c == '\\')
            c = '/';
        if (c != '"' && !(c == '/' && result.ends_with('/')))
            result += c;
    }
    return result;
}

bool CPath::exists() const {
    std::error_code error;
    return fs::exists(m_path, error);
}

bool CPath::isFile() const {
    std::error_code error;
    return fs::is_regular_file(m_path, error);
}

bool CPath::isDirectory() const {
    std::error_code error;
    return fs::is_directory(m_path, error);
}

bool CPath::isReadable() const {
    return CFile().open(*this, "r");
}

int64_t CPath::getModificationTime() const {
    std::error_code error;
    const auto time = fs::last_write_time(m_path, error);
    if (error)
        throw std::runtime_error(m_path + " -- path did not exist or was inaccessible");
    const auto since1970 = fs::file_time_type::clock::to_sys(time).time_since_epoch();
    return std::chrono::floor<std::chrono::seconds>(since1970).count();
}

std::string CPath::getFullPath(bool trailingSeparator) const {
    if (m_path.empty())
        return {};
    const std::string full = fs::absolute(m_path).lexically_normal();
    std::string result(withoutTrailingSeparator(full));
    if (trailingSeparator && !result.ends_with('/'))
        result += '/';
    return result;
}

std::string CPath::getDirectory(bool trailingSeparator) const {
    const std::string_view path = withoutTrailingSeparator(m_path);
    const size_t separator = path.rfind('/');
    if (separator == path.npos)
        return {};
    const bool isRoot = separator == 0;
    return std::string(path.substr(0, separator + (trailingSeparator || isRoot)));
}

std::string CPath::getFileName() const {
    const std::string_view path = withoutTrailingSeparator(m_path);
    return std::string(path.substr(path.rfind('/') + 1));
}

std::string CPath::getExtension(bool withDot) const {
    const std::string name = getFileName();
    const size_t dot = name.rfind('.');
    return dot == name.npos ? "" : name.substr(dot + !withDot);
}

std::vector<CPath> CPath::listEntries(const CPath& folder) {
    std::vector<CPath> entries;
    CDirEnum all(folder);
    while (auto entry = all.next())
        entries.push_back(std::move(entry->path));
    return entries;
}

int CPath::touch(const CPath& path) {
    CFile file;
    if (!file.open(path, "a"))
        return file.lastError();
    std::error_code error;
    fs::last_write_time(path.path(), fs::file_time_type::clock::now(), error);
    return error.value();
}
