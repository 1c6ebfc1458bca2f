#include "host/stored_key.h"

#include <fcntl.h>
#include <openssl/rand.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "host/descriptor.h"
#include "host/files.h"
#include "host/root.h"
#include "host/user.h"

namespace host {

namespace {

Result<SecretKey> readKey(const std::string& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
    if (!file)
        return Failure{fromErrno(errno)};
    SecretKey key;
    struct stat status;
    if (fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode) ||
        status.st_size != sizeof key.bytes)
        return Failure{Error::BadData};
    if (read(file.get(), key.bytes.data(), key.bytes.size()) != sizeof key.bytes)
        return Failure{fromErrno(errno)};
    return key;
}

// Of two processes that make one at once the first wins. What a key protects is lost with it, so
// only one of the wrong size, with which nothing can be read, is replaced.
Result<SecretKey> makeKey(const std::string& path, const AccessRule& rule) {
    const auto lock = FileLock::take(path + ".lock", {std::chrono::seconds(10)});
    if (!lock)
        return Failure{lock.code()};
    auto key = readKey(path);
    if (key || (key.code() != Error::NotFound && key.code() != Error::BadData))
        return key;
    SecretKey made;
    if (RAND_priv_bytes(made.bytes.data(), made.bytes.size()) != 1)
        return Failure{Error::Failed};
    const std::string_view bytes(reinterpret_cast<const char*>(made.bytes.data()),
                                 made.bytes.size());
    if (const ErrorCode error = replaceFile(path, bytes, rule))
        return Failure{error};
    return made;
}

}  // namespace

Result<SecretKey> storedKey(KeyOf whose, IfMissing ifMissing) {
    const bool isMachines = whose == KeyOf::Machine;
    const std::string folder = isMachines ? machineRoot() : userRoot(currentUid());
    const std::string path = folder + (isMachines ? "machine.key" : "user.key");
    auto key = readKey(path);
    if (key || ifMissing == IfMissing::Fail ||
        (key.code() != Error::NotFound && key.code() != Error::BadData))
        return key;
    return makeKey(path, isMachines ? AccessRule::localUsers() : AccessRule::ownerOnly());
}

}  // namespace host
