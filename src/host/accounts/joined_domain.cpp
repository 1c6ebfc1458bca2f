#include <sys/mman.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>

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

struct JoinedDomain::OwnLogon {
    explicit OwnLogon(const Logon& logon) : user(toUtf8(logon.user)), password(logon.password) {}
    ~OwnLogon() { wipe(password.data(), password.size() * sizeof(char16_t)); }

    const std::string user;
    std::u16string password;
};

bool JoinedDomain::exists() {
    return access(keytabPath().c_str(), R_OK) == 0;
}

JoinedDomain::JoinedDomain(std::string_view server, const Logon* logon)
    : m_server(server), m_logon(logon ? std::make_shared<OwnLogon>(*logon) : nullptr) {}

Result<json> JoinedDomain::ask(json question, const Wait& wait, std::u16string_view newPassword) {
    if (!isValidHostname(m_server))
        return Failure{asResult(Error::BadName)};
    const std::u16string_view password = m_logon ? m_logon->password : std::u16string_view();
    const auto known = readDirectory();
    question["site"] = known ? known->value("site", "") : "";
    question["keytab"] = keytabPath();
    question["server"] = m_server;
    question["user"] = m_logon ? m_logon->user : "";
    question["password"] = password.size();
    question["newPassword"] = newPassword.size();
    std::string line = question.dump() + "\n";

    // Passwords come into no file that has a place on a disk.
    const Descriptor exchange(memfd_create("domain", MFD_CLOEXEC));
    const iovec parts[] = {{line.data(), line.size()}, bytesOf(password), bytesOf(newPassword)};
    const auto self = programOf(getpid());
    if (!exchange || !self || writev(exchange.get(), parts, std::size(parts)) < 0)
        return Failure{asResult(Error::Failed)};

    const ActingAs ourselves(processUser());
    const auto child =
        start({self->substr(0, self->rfind('/') + 1) + "harlen-domain",
               "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(exchange.get())});
    if (!child)
        return Failure{asResult(child.code())};
    const bool isShorter = wait.limit >= 0ms && wait.limit < longestQuestion;
    const auto code = waitFor(*child, {isShorter ? wait.limit : longestQuestion, wait.abort});
    if (!code) {
        kill(*child);
        [[maybe_unused]] const auto ended = waitFor(*child, {});
        return Failure{asResult(code.code())};
    }

    std::string text(size_t(std::max<off_t>(lseek(exchange.get(), 0, SEEK_END), 0)), '\0');
    const bool isRead = pread(exchange.get(), text.data(), text.size(), 0) == ssize_t(text.size());
    const json answer = *code == 0 && isRead ? parseJson(text) : json();
    if (!answer.is_object())
        return Failure{asResult(Error::Failed)};
    const auto error = answer.find("error");
    return error == answer.end() ? Result<json>(answer)
                                 : Failure{asResult(error->get<ErrorCode>())};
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
        return asResult(Error::BadParameter);
    // Once asked, the domain may have it already, so only time breaks that off.
    return ask({{"ask", "setPassword"}, {"name", distinguishedName}}, {wait.limit},
               password.substr(0, password.find(u'\0')))
        .code();
}

ErrorCode JoinedDomain::unlock(const std::string& distinguishedName, const Wait& wait) {
    return ask({{"ask", "unlock"}, {"name", distinguishedName}}, wait).code();
}

}  // namespace host
