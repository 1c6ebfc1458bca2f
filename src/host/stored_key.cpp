#include "host/stored_key.h"

#include <fcntl.h>
#include <openssl/rand.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>
#include <string>

#include "host/descriptor.h"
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
        status.st_size != sizeof key.bytes ||
        read(file.get(), key.bytes.data(), key.bytes.size()) != sizeof key.bytes)
        return Failure{Error::BadData};
    return key;
}

ErrorCode writeKey(int file, mode_t mode) {
    SecretKey key;
    if (RAND_priv_bytes(key.bytes.data(), key.bytes.size()) != 1)
        return Error::Failed;
    if (write(file, key.bytes.data(), key.bytes.size()) != sizeof key.bytes)
        return fromErrno(errno);
    return fchmod(file, mode) == 0 && fsync(file) == 0 ? 0 : fromErrno(errno);
}

// The key appears under its name when it is complete, so another process sees all of it or none.
// Of two that make one at once the first wins.
ErrorCode makeKey(const std::string& folder, const std::string& path, mode_t mode) {
    std::string draft = path + ".XXXXXX";
    const Descriptor file(mkostemp(draft.data(), O_CLOEXEC));
    if (!file)
        return fromErrno(errno);
    ErrorCode error = writeKey(file.get(), mode);
    if (!error && link(draft.c_str(), path.c_str()) != 0 && errno != EEXIST)
        error = fromErrno(errno);
    unlink(draft.c_str());
    // What it protects is lost with it, so the name has to be on the disk, too.
    const Descriptor names(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!error && fsync(names.get()) != 0)
        error = fromErrno(errno);
    return error;
}

}  // namespace

Result<SecretKey> storedKey(KeyOf whose, IfMissing ifMissing) {
    const bool isMachines = whose == KeyOf::Machine;
    const std::string folder = isMachines ? machineRoot() : userRoot(currentUid());
    const std::string path = folder + (isMachines ? "machine.key" : "user.key");
    auto key = readKey(path);
    if (key || key.code() != Error::NotFound || ifMissing == IfMissing::Fail)
        return key;
    if (const ErrorCode error = makeKey(folder, path, isMachines ? 0644 : 0600))
        return Failure{error};
    return readKey(path);
}

}  // namespace host
