#pragma once

#include <cstdio>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/access.h"
#include "host/descriptor.h"
#include "host/error.h"
#include "host/wait.h"

namespace host {

enum class Folder { Home, Desktop, Temp, UserData, CommonData, Configuration, Programs, Firefox };

// Where things of that kind lie for currentUser(). Ends with "/".
std::string folder(Folder which);

// A file that somebody else may have put there has to be opened like this. Neither waits for the
// other end of a pipe, as the C library's own functions do.
//
// readFile() takes only a regular file (BadParameter); TooLarge: it is larger than `largest`.
// `flags` go to open(): O_NOFOLLOW where a link would lead to what the owner of the folder may not
// see.
std::FILE* openStream(const std::string& path, const char* mode);  // like fopen()
Result<std::string> readFile(const std::string& path, int flags = 0, size_t largest = 16 << 20);
std::vector<std::string> linesOf(const std::string& path);  // none when it can't be read

ErrorCode writeAll(int file, std::string_view content);
std::string randomName();  // for a file that isn't there yet

// The names of all that lies in a folder, as far as it can be read.
std::vector<std::string> namesIn(const std::string& folder);

// Whether it is a folder, no link to one, that belongs to this process's user and that nobody else
// can write to.
bool isPrivateFolder(const std::string& path);

// Gives a new file the owner of another one, and nobody more rights than he has there.
ErrorCode copyAccess(const Descriptor& from, const Descriptor& to);

// Gives a file new content as a whole: whoever reads it, also after a crash or a power cut, sees
// the old content or the new. With a default rule the file keeps its owner and who may use it.
// Whoever reads a file in order to write it holds a FileLock meanwhile, as the last writer wins.
//
// Of a link that root or this process's user has made it replaces what that leads to. One that
// somebody else has put there gives way to the file.
ErrorCode replaceFile(std::string_view path, std::string_view content, const AccessRule& rule = {});
// After a power cut it may be the old content. Not once this has returned, which takes its time.
void syncFolderOf(std::string_view path);

// Locks an open file until it is closed: for itself when it may be written to, else together with
// others who only read it. Threads keep each other out, too.
ErrorCode lockFile(int file, const Wait& wait);

// Keeps other processes and threads out while the object lives. It locks a file of its own beside
// the data, as replaceFile() exchanges the data's file. Ends with the process, however that ends.
class FileLock {
public:
    // Makes the file when it is missing; it is never deleted.
    static Result<FileLock> take(std::string_view path, Wait wait);

private:
    explicit FileLock(Descriptor file) : m_file(std::move(file)) {}

    Descriptor m_file;
};

}  // namespace host
