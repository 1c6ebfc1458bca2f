#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <functional>
#include <string>
#include <vector>

#include "host/testing.h"
#include "security/credential_fields.h"
#include "security/storable_secure_buffer.h"
#include "security/winnt_credential.h"

using security::WipedVector;

namespace {

// A password that no memory holds but that of the code under test.
struct Password {
    size_t length;

    char operator[](size_t i) const {
        return static_cast<char>('a' + (i + 3) * length * 2654435761 / 65536 % 26);
    }
};

// Whether a core file written now would show the second half of the password, as UTF-8 or UTF-16.
// Memory that is released loses its beginning to the allocator.
bool isInMemory(const Password& password) {
    const auto isAt = [&password](const char* at, size_t width) {
        for (size_t i = password.length / 2; i < password.length; ++i, at += width)
            if (at[0] != password[i] || (width == 2 && at[1] != 0))
                return false;
        return true;
    };

    static char chunk[1 << 20];
    const ssize_t overlap = 2 * password.length;
    const int memory = open("/proc/self/mem", O_RDONLY);
    bool found = false;
    const auto search = [&](size_t from, size_t to) {
        for (; from < to && !found; from += sizeof chunk - overlap) {
            const ssize_t size = pread(memory, chunk, std::min(sizeof chunk, to - from), from);
            const char* const end = chunk + std::max<ssize_t>(size - overlap, 0);
            for (const char* at = chunk; at < end && !found; ++at) {
                at = static_cast<const char*>(memchr(at, password[password.length / 2], end - at));
                if (!at)
                    break;
                found = isAt(at, 1) || isAt(at, 2);
            }
        }
    };

    std::ifstream maps("/proc/self/smaps");
    size_t from = 0, to = 0;
    for (std::string line; std::getline(maps, line);) {
        char access[5];
        size_t begin, end;
        if (sscanf(line.c_str(), "%zx-%zx %4s", &begin, &end, access) == 3) {
            from = begin;
            to = access[1] == 'w' ? end : begin;
        } else if (line.starts_with("VmFlags:") && line.find(" dd") == line.npos) {
            search(from, to);
        }
    }
    close(memory);
    return found;
}

WipedVector<char> bytesOf(const Password& password, std::string_view before = "",
                          std::string_view after = "") {
    WipedVector<char> bytes(before.begin(), before.end());
    for (size_t i = 0; i < password.length; ++i)
        bytes.push_back(password[i]);
    bytes.insert(bytes.end(), after.begin(), after.end());
    return bytes;
}

// What the appliance sends: the type, a name and the secret.
std::shared_ptr<WinntCredential> received(char type, const WipedVector<char>& secret) {
    WipedVector<char> form = {type, 0, 0, 0};
    writeCredentialString(form, "alice");
    writeCredentialString(form, {secret.data(), secret.size()});
    return ICredential::SecureBufferTo(SecureBuffer::fromBytes(form.data(), form.size()));
}

void logOn(const Password& password) {
    const auto credential = received(1, bytesOf(password));
    const SecureBuffer::ClearTextScope clear(credential->getPassword());
    EXPECT_EQ(credential->getAuthIdentity(clear)->password.size(), password.length);
    EXPECT_GT(ICredential::Serialize(credential).size(), 0u);
}

void readCloudSecret(const Password& password, std::string_view end) {
    EXPECT_TRUE(received(11, bytesOf(password, R"({"username": "alice", "password": ")", end)));
}

void store(const Password& password, char level) {
    const auto bytes = bytesOf(password);
    const security::SecureBuffer buffer(bytes.data(), bytes.size(), level);
    const auto read = security::SecureBuffer::importText(buffer.exportText());
    EXPECT_EQ(read.data().size(), password.length);
}

TEST(Memory, searchFindsWhatIsThere) {
    const Password password{50};
    const auto bytes = bytesOf(password);
    EXPECT_TRUE(isInMemory(password));
}

TEST(Memory, holdsNoPasswordAfterItsUse) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer sometimes leaves a short password behind";
#endif
    const host::TestHost machine;
    const auto cloudSecret = [](const Password& password) { readCloudSecret(password, "\"}"); };
    const auto damagedSecret = [](const Password& password) {
        EXPECT_ANY_THROW(readCloudSecret(password, "\\q"));
    };
    // Short texts live in other places than long ones.
    const struct {
        size_t length;
        std::function<void(const Password&)> use;
    } cases[] = {
        {12, logOn},
        {13, cloudSecret},
        {70, cloudSecret},
        {14, damagedSecret},
        {71, damagedSecret},
        {15, [](const Password& password) { store(password, 'p'); }},
        {11, [](const Password& password) { store(password, 's'); }},
        {72, [](const Password& password) { store(password, 's'); }},
    };
    for (const auto& [length, use] : cases) {
        use({length});
        EXPECT_FALSE(isInMemory({length})) << length;
    }
}

}  // namespace
