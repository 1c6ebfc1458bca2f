#include "host/accounts/password.h"

#include <crypt.h>
#include <utf8.h>

#include <cerrno>
#include <iterator>
#include <memory>

#include "host/secure_memory.h"

namespace host {
namespace {

std::u16string_view withoutEnd(std::u16string_view password) {
    return password.substr(0, password.find(u'\0'));
}

// crypt() of the C library, with everything that it saw wiped afterwards.
std::string hashOf(std::u16string_view password, const char* setting) {
    struct Secrets {
        std::string text;
        crypt_data work{};
        ~Secrets() {
            wipe(text.data(), text.capacity());
            wipe(&work, sizeof work);
        }
    };
    const auto secrets = std::make_unique<Secrets>();
    secrets->text.reserve(password.size() * 3);  // never moves, so there is one copy
    utf8::utf16to8(password.begin(), password.end(), std::back_inserter(secrets->text));
    const char* hash =
        crypt_rn(secrets->text.c_str(), setting, &secrets->work, sizeof secrets->work);
    return hash ? hash : "";
}

}  // namespace

bool canBeTyped(std::u16string_view password) {
    return withoutEnd(password).find_first_of(u"\n\r\x7F") == password.npos;
}

Result<std::string> passwordHash(std::u16string_view password) try {
    password = withoutEnd(password);
    if (!canBeTyped(password))
        return Failure{Error::BadParameter};
    char setting[CRYPT_GENSALT_OUTPUT_SIZE];
    if (!crypt_gensalt_rn(nullptr, 0, nullptr, 0, setting, sizeof setting))
        return Failure{fromErrno(errno)};
    const std::string hash = hashOf(password, setting);
    return hash.empty() ? Result<std::string>(Failure{fromErrno(errno)}) : hash;
} catch (const utf8::exception&) {
    return Failure{Error::BadParameter};
}

bool isPassword(std::u16string_view password, const std::string& hash) try {
    return !hash.empty() && hashOf(withoutEnd(password), hash.c_str()) == hash;
} catch (const utf8::exception&) {
    return false;
}

}  // namespace host
