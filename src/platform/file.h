#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string_view>

#include "host/wait.h"
#include "platform/file_perms.h"
#include "platform/path.h"

// A file that is read or written in pieces, with the modes of the C library ("rb", "wt").
//
//     CFile file;
//     if (!file.open(path, "wb"))
//         throw std::runtime_error("error opening for write: " + path);
//     file.removeOnDestroy();
//     ...
//     if (!file.close() || file.renameTo(result) != 0) ...
//
// Errors are errno numbers. To replace a small file as a whole use host::replaceFile().
class CFile : public CPath {
public:
    CFile() = default;
    explicit CFile(const CPath& path) : CPath(path) {}
    ~CFile();
    CFile(const CFile&) = delete;
    CFile& operator=(const CFile&) = delete;

    bool open(const CPath& path, const char* mode);
    bool openMode(const char* mode);  // the file's own path
    bool isOpen() const { return m_file != nullptr; }
    // False when what was written didn't all reach the file. It can be opened again.
    bool close();

    // Whole items; 0 at the end of the file.
    size_t read(void* buffer, size_t itemSize, size_t items);
    // A line with its line feed, or the next size - 1 bytes of a longer one. Null at the end.
    char* gets(char* buffer, int size);
    bool isEof() const;  // what was read last ended there

    // From where SEEK_SET, SEEK_CUR or SEEK_END says.
    bool seek(int64_t offset, int origin);
    // Cuts the file off there, or fills it up with zeros.
    bool truncate(int64_t size);

    // Waits for others who have locked the file, and keeps them out until it is closed. Those who
    // have opened it to read share it. Whoever doesn't ask isn't kept out.
    bool lock(const host::Wait& wait = {});

    bool writeBytes(const void* bytes, size_t size);
    // Throws std::runtime_error when it fails.
    void writeString(std::string_view text);

    // Of the last operation; 0 after success.
    int lastError() const { return m_error; }

    // For the open file, before anything is written.
    bool setPerms(const FilePerms& perms);

    void removeOnDestroy(bool remove = true) { m_removeOnDestroy = remove; }

    // Moves the closed file, in place of one that is there, and keeps it from then on. 0 or an
    // errno. The object's path stays.
    int renameTo(const CPath& path);
    int removeFile(bool force = false) const { return remove(*this, force); }

    // 0 or an errno. With `force` a file that can't be removed now goes at the next start of the
    // service, which counts as success.
    static int remove(const CPath& path, bool force = false);

    // Replaces a file that is there, or leaves it as it was. Takes the mode along.
    static bool copy(const CPath& from, const CPath& to);

private:
    struct Closer {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };

    bool succeeded(bool success);

    std::unique_ptr<std::FILE, Closer> m_file;
    int m_error = 0;
    bool m_removeOnDestroy = false;
};
