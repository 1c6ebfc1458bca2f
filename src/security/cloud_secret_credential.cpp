#include "security/cloud_secret_credential.h"

#include <map>
#include <nlohmann/json.hpp>
#include <stdexcept>
#include <string>
#include <vector>

#include "security/secure_text.h"
#include "text/utf.h"

namespace {

// The JSON library copies what it reads and quotes it in its errors. With these types nothing of
// that outlives the reading, and the errors show asterisks.
struct SecretChar {
    SecretChar(char c) : value(c) {}
    SecretChar(const SecretChar&) = default;
    SecretChar& operator=(const SecretChar&) = default;
    ~SecretChar() { const_cast<volatile char&>(value) = 0; }

    bool operator==(const SecretChar&) const = default;
    explicit operator char() const { return '*'; }
    explicit operator unsigned char() const { return '*'; }

    char value;
};

class SecretText
    : public std::basic_string<char, std::char_traits<char>, security::WipingAllocator<char>> {
public:
    using basic_string::basic_string;
    SecretText(const SecretText&) = default;
    SecretText(SecretText&&) = default;
    SecretText& operator=(const SecretText&) = default;
    SecretText& operator=(SecretText&&) = default;
    ~SecretText() {
        clear();
        shrink_to_fit();  // back to the bytes inside the object, which short texts live in
        host::wipe(data(), capacity());
    }
};

using SecretJson = nlohmann::basic_json<std::map, std::vector, SecretText, bool, int64_t, uint64_t,
                                        double, security::WipingAllocator>;

}  // namespace

template <>
struct std::char_traits<SecretChar> {
    using int_type = int;
    static constexpr int eof() { return -1; }
    static int to_int_type(const SecretChar& c) { return static_cast<unsigned char>(c.value); }
    static SecretChar to_char_type(int c) { return static_cast<char>(c); }
};

std::shared_ptr<UsernamePasswordCredential> decodeSecretJson(
    const AWSStringSecretCredential& credential) {
    const auto text = secureWideToUtf8(credential.getSecureField());
    const std::vector<SecretChar> characters(text.begin(), text.end());
    const SecretJson json = SecretJson::parse(characters.begin(), characters.end());

    const auto hasUser = [&json](const char* username, const char* password) {
        return json.contains(username) && json.contains(password);
    };
    if (!hasUser("username", "password") &&
        !hasUser("awsSeamlessDomainUsername", "awsSeamlessDomainPassword"))
        throw std::runtime_error("password or username field not present");

    SecretText username, password;
    const auto read = [&json](const char* key, SecretText& value) {
        if (json.contains(key))
            value = json[key].get<SecretText>();
    };
    read("username", username);
    read("password", password);
    read("awsSeamlessDomainUsername", username);
    read("awsSeamlessDomainPassword", password);
    return std::make_shared<UsernamePasswordCredential>(
        toWide(username), secureUtf8ToWide(password.data(), password.size()));
}
