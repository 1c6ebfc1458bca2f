#include <sys/mman.h>
#include <sys/uio.h>
#include <unistd.h>

#include "host/accounts/domain.h"
#include "host/accounts/password.h"
#include "host/descriptor.h"
#include "host/files.h"
#include "host/process.h"
#include "host/root.h"
#include "host/secure_memory.h"
#include "host/user.h"
#include "text/json.h"
#include "text/strings.h"
#include "text/utf.h"

// The libraries for a real domain are large, and wait for silent servers as long as they like. So a
// program of its own asks, harlen-domain, and is ended when it takes too long.
namespace host {

using nlohmann::json;
using namespace std::chrono_literals;

namespace {

constexpr auto longestQuestion = 30s;

std::string keytabPath() {
    return systemPath("/etc/krb5.keytab");
}

iovec bytesOf(std::u16string_view text) {
    return {const_cast<char16_t*>(text.data()), text.size() * sizeof(char16_t)};
}

}  // namespace

bool JoinedDomain::exists() {
    return access(keytabPath().c_str(), R_OK) == 0;
}

JoinedDomain::JoinedDomain(std::string_view server, const Logon& logon)
    : m_server(server), m_user(toUtf8(logon.user)), m_password(logon.password) {}

JoinedDomain::~JoinedDomain() {
    wipe(m_password.data(), m_password.size() * sizeof(char16_t));
}

Result<json> JoinedDomain::ask(json question, const Wait& wait, std::u16string_view newPassword) {
    if (!isValidHostname(m_server))
        return Failure{Error::BadName};
    const auto known = readDirectory();
    question["site"] = known ? known->value("site", "") : "";
    question["keytab"] = keytabPath();
    question["server"] = m_server;
    question["user"] = m_user;
    question["password"] = m_password.size();
    question["newPassword"] = newPassword.size();
    std::string line = question.dump() + "\n";

    // Passwords come into no file that has a place on a disk.
    const Descriptor exchange(memfd_create("domain", MFD_CLOEXEC));
    const iovec parts[] = {{line.data(), line.size()}, bytesOf(m_password), bytesOf(newPassword)};
    const auto self = programOf(getpid());
    if (!exchange || !self || writev(exchange.get(), parts, std::size(parts)) < 0)
        return Failure{Error::Failed};

    const ActingAs ourselves(processUser());
    const std::string path =
        "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(exchange.get());
    const auto child = start({self->substr(0, self->rfind('/') + 1) + "harlen-domain", path});
    if (!child)
        return Failure{child.code()};
    const bool isShorter = wait.limit >= 0ms && wait.limit < longestQuestion;
    const auto code = waitFor(*child, {isShorter ? wait.limit : longestQuestion, wait.abort});
    if (!code) {
        kill(*child);
        [[maybe_unused]] const auto ended = waitFor(*child, {});
        return Failure{code.code()};
    }

    const auto text = readFile(path);
    const json answer = *code == 0 && text ? parseJson(*text) : json();
    if (!answer.is_object())
        return Failure{Error::Failed};
    const auto error = answer.find("error");
    return error == answer.end() ? Result<json>(answer) : Failure{error->get<ErrorCode>()};
}

Result<json> JoinedDomain::facts(const Wait& wait) {
    return ask({{"ask", "facts"}, {"name", ""}}, wait);
}

Result<json> JoinedDomain::find(std::string_view key, std::string_view name, const Wait& wait) {
    return ask({{"ask", "find"}, {"key", key}, {"name", name}}, wait);
}

ErrorCode JoinedDomain::setPassword(const std::string& distinguishedName,
                                    std::u16string_view password, const Wait& wait) {
    if (!canBeTyped(password))
        return Error::BadParameter;
    // Once asked, the domain may have it already, so only time breaks that off.
    return ask({{"ask", "setPassword"}, {"name", distinguishedName}}, {wait.limit},
               password.substr(0, password.find(u'\0')))
        .code();
}

ErrorCode JoinedDomain::unlock(const std::string& distinguishedName, const Wait& wait) {
    return ask({{"ask", "unlock"}, {"name", distinguishedName}}, wait).code();
}

}  // namespace host
