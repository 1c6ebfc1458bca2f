#include "platform/file.h"

#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <stdexcept>
#include <string>

#include "host/files.h"
#include "host/removals.h"
#include "log/log.h"
#include "platform/temp_file.h"

namespace fs = std::filesystem;

CFile::~CFile() {
    m_file.reset();
    if (m_removeOnDestroy)
        removeFile();
}

bool CFile::succeeded(bool success) {
    m_error = success ? 0 : errno;
    return success;
}

bool CFile::open(const CPath& path, const char* mode) {
    static_cast<CPath&>(*this) = path;
    return openMode(mode);
}

bool CFile::openMode(const char* mode) {
    m_file.reset(host::openStream(path(), mode));
    return succeeded(isOpen());
}

bool CFile::close() {
    if (!m_file)
        return true;
    errno = EIO;  // for an earlier write that failed
    const bool wroteAll = !std::ferror(m_file.get());
    return succeeded(std::fclose(m_file.release()) == 0 && wroteAll);
}

size_t CFile::read(void* buffer, size_t itemSize, size_t items) {
    if (!m_file)
        return 0;
    const size_t got = std::fread(buffer, itemSize, items, m_file.get());
    succeeded(got == items || !std::ferror(m_file.get()));
    return got;
}

char* CFile::gets(char* buffer, int size) {
    if (!m_file)
        return nullptr;
    char* const line = std::fgets(buffer, size, m_file.get());
    succeeded(line || !std::ferror(m_file.get()));
    return line;
}

bool CFile::isEof() const {
    return m_file && std::feof(m_file.get());
}

bool CFile::seek(int64_t offset, int origin) {
    errno = EBADF;
    return succeeded(m_file && fseeko(m_file.get(), offset, origin) == 0);
}

bool CFile::truncate(int64_t size) {
    errno = EBADF;
    return succeeded(m_file && std::fflush(m_file.get()) == 0 &&
                     ftruncate(fileno(m_file.get()), size) == 0);
}

bool CFile::lock(const host::Wait& wait) {
    errno = EBADF;
    if (!m_file)
        return succeeded(false);
    const host::ErrorCode error = host::lockFile(fileno(m_file.get()), wait);
    errno = error == host::Error::TimedOut ? ETIMEDOUT : EIO;
    return succeeded(!error);
}

bool CFile::writeBytes(const void* bytes, size_t size) {
    errno = EBADF;
    return succeeded(m_file && std::fwrite(bytes, 1, size, m_file.get()) == size);
}

void CFile::writeString(std::string_view text) {
    if (!writeBytes(text.data(), text.size()))
        throw std::runtime_error(path() + " -- error while writing to file -- " +
                                 std::generic_category().message(m_error));
}

bool CFile::setPerms(const FilePerms& perms) {
    errno = EPERM;
    return succeeded(m_file && perms.rule().applyTo(fileno(m_file.get())) == 0);
}

int CFile::renameTo(const CPath& path) {
    std::error_code error;
    fs::rename(this->path(), path.path(), error);
    if (error == std::errc::cross_device_link && copy(*this, path))
        error = std::error_code(removeFile(), std::generic_category());
    if (!error)
        m_removeOnDestroy = false;
    return m_error = error.value();
}

int CFile::remove(const CPath& path, bool force) {
    std::error_code error;
    int result = 0;
    if (fs::is_directory(fs::symlink_status(path.path(), error)))
        result = EISDIR;
    else if (!fs::remove(path.path(), error))
        result = error ? error.value() : ENOENT;
    if (error && force && host::removeLater(path.getFullPath()) == 0)
        result = 0;
    LOGF(UTIL, DBG1, "%sremoving: '%s' (%d)", force ? "force " : "", path.path().c_str(), result);
    return result;
}

bool CFile::copy(const CPath& from, const CPath& to) {
    LOGF(UTIL, DBG1, "copying: '%s' to '%s'", from.path().c_str(), to.path().c_str());
    // Under another name first: a full disk must not cost the old file, and a program that runs
    // can't be written to.
    const CPath part = CEnvironment::MakeTempFile(to.getFileName(), to.getDirectory());
    std::error_code error;
    const uintmax_t size = fs::file_size(from.path(), error);
    // The library takes a copy that a full disk has cut short for a complete one.
    if (!error && fs::copy_file(from.path(), part.path(), error) &&
        fs::file_size(part.path(), error) < size)
        error = std::make_error_code(std::errc::no_space_on_device);
    if (!error)
        fs::rename(part.path(), to.path(), error);
    if (!error)
        return true;
    LOG(UTIL, INFO) << "error copying to " << to.path() << " -- " << error.message();
    fs::remove(part.path(), error);
    return false;
}
