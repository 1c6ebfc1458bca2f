#include "host/secure_memory.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <string>

#include "host/openssl.h"
#include "host/session.h"
#include "host/stored_key.h"

namespace host {

namespace {

size_t wholePages(size_t size) {
    const size_t page = sysconf(_SC_PAGESIZE);
    return ((std::max<size_t>(size, 1) - 1) / page + 1) * page;  // 0 when that is too much
}

void lockPages(void* block, size_t size) {
    if (mlock(block, size) == 0)
        return;
    rlimit limit{};
    getrlimit(RLIMIT_MEMLOCK, &limit);
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_MEMLOCK, &limit);
    mlock(block, size);
}

Result<SecretKey> processKey() {
    static const SecretKey* const key = [] {
        void* block = allocateLocked(sizeof(SecretKey));
        auto* made = block ? new (block) SecretKey : nullptr;
        return made && RAND_priv_bytes(made->bytes.data(), made->bytes.size()) == 1 ? made
                                                                                    : nullptr;
    }();
    return key ? Result(*key) : Failure{Error::OutOfMemory};
}

// A new key would turn what the lost one protects into garbage, so only new secrets make one.
Result<SecretKey> keyFor(Within reach, IfMissing ifMissing) {
    if (reach == Within::Process)
        return processKey();
    const auto machine = storedKey(KeyOf::Machine, ifMissing);
    if (!machine)
        return machine;
    const std::string purpose =
        reach == Within::Machine ? "memory" : "memory of session " + std::to_string(ownSession());
    SecretKey key;
    HMAC(EVP_sha256(), machine->bytes.data(), machine->bytes.size(),
         reinterpret_cast<const unsigned char*>(purpose.data()), purpose.size(), key.bytes.data(),
         nullptr);
    return key;
}

ErrorCode cipher(std::span<std::byte> block, Within reach, bool encrypt) {
    if (block.size() % 16 != 0 || block.size() > INT_MAX)
        return Error::BadParameter;
    const auto key = keyFor(reach, encrypt ? IfMissing::Make : IfMissing::Fail);
    if (!key)
        return key.code();
    const openssl::Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> context(EVP_CIPHER_CTX_new());
    const unsigned char start[16] = {};
    auto* bytes = reinterpret_cast<unsigned char*>(block.data());
    int size = 0;
    const bool done = EVP_CipherInit_ex2(context.get(), EVP_aes_256_cbc(), key->bytes.data(), start,
                                         encrypt, nullptr) &&
                      EVP_CIPHER_CTX_set_padding(context.get(), 0) &&
                      EVP_CipherUpdate(context.get(), bytes, &size, bytes, block.size());
    return done ? Error::None : Error::Failed;
}

}  // namespace

void* allocateLocked(size_t size) {
    const size_t whole = wholePages(size);
    void* block = mmap(nullptr, whole, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (block == MAP_FAILED)
        return nullptr;
    madvise(block, whole, MADV_DONTDUMP);
    lockPages(block, whole);
    return block;
}

void freeLocked(void* block, size_t size) {
    if (!block)
        return;
    wipe(block, size);
    munmap(block, wholePages(size));
}

void wipe(void* block, size_t size) {
    if (size > 0)  // an empty container may have no block
        explicit_bzero(block, size);
}

ErrorCode protectMemory(std::span<std::byte> block, Within reach) {
    return cipher(block, reach, true);
}

ErrorCode unprotectMemory(std::span<std::byte> block, Within reach) {
    return cipher(block, reach, false);
}

}  // namespace host
