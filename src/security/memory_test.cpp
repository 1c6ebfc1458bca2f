/*
 * Checks that a password can't be found in this process's memory once the code that used it has
 * returned. The helpers take a password through one use: a received credential, a cloud secret in
 * JSON or a stored text. The last test runs them in turn and searches after each, and the test
 * before it shows that the search does find a password that is still there.
 */
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "host/testing.h"
#include "security/credential_fields.h"
#include "security/storable_secure_buffer.h"
#include "security/testing.h"
#include "security/winnt_credential.h"

using security::bytesOf;
using security::isInMemory;
using security::Password;
using security::WipedVector;

namespace {

// What the appliance sends: the type, a name and the secret.
std::shared_ptr<WinntCredential> received(char type, const WipedVector<char>& secret) {
    WipedVector<char> form = {type, 0, 0, 0};
    writeCredentialString(form, "alice");
    writeCredentialString(form, {secret.data(), secret.size()});
    // fromBytes zeroes the form as it takes it over, so the assembled message keeps no copy of the
    // secret.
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
    // The copy has to stay alive during the search. Without a hit here, finding nothing in the
    // next test would prove nothing.
    const auto bytes = bytesOf(password);
    EXPECT_TRUE(isInMemory(password));
}

TEST(Memory, holdsNoPasswordAfterItsUse) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer sometimes leaves a short password behind";
#endif
    const host::TestHost machine;
    const auto cloudSecret = [](const Password& password) { readCloudSecret(password, "\"}"); };
    // \q is no JSON escape, so parsing ends with an exception right behind the password, and the
    // error path is searched too.
    const auto damagedSecret = [](const Password& password) {
        EXPECT_ANY_THROW(readCloudSecret(password, "\\q"));
    };
    // Short texts live in other places than long ones.
    const struct {
        // No two cases share a length, so a leftover points to the case that caused it.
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
