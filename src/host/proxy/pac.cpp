#include "host/proxy/pac.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <cstdlib>
#include <sstream>

#include "host/descriptor.h"
#include "host/files.h"
#include "host/process.h"
#include "host/user.h"
#include "text/strings.h"

namespace host {

namespace {

using namespace std::chrono_literals;

constexpr auto longestRun = 10s;
constexpr size_t longestAnswer = 8192;

// Carries the script to the other program and its answer back.
class Exchange {
public:
    Exchange() {
        m_path = folder(Folder::Temp) + "pac-XXXXXX";
        m_file = Descriptor(mkostemp(m_path.data(), O_CLOEXEC));
    }
    ~Exchange() {
        if (m_file)
            unlink(m_path.c_str());
    }
    Exchange(const Exchange&) = delete;
    Exchange& operator=(const Exchange&) = delete;

    const std::string& path() const { return m_path; }

    bool write(std::string_view text) const {
        return m_file && ::write(m_file.get(), text.data(), text.size()) == ssize_t(text.size());
    }
    std::string read() const {
        std::string text(longestAnswer, '\0');
        text.resize(std::max<ssize_t>(pread(m_file.get(), text.data(), text.size(), 0), 0));
        return text;
    }

private:
    std::string m_path;
    Descriptor m_file;
};

// "PROXY a:1; DIRECT" becomes "a:1;direct://". Kinds of proxies that nobody here can talk to are
// left out.
std::string toURIs(const std::string& answer) {
    constexpr std::array<std::pair<std::string_view, std::string_view>, 6> prefixes{{
        {"DIRECT", "direct://"},
        {"PROXY", ""},
        {"HTTP", ""},
        {"SOCKS", "socks://"},
        {"SOCKS4", "socks://"},
        {"SOCKS5", "socks5://"},
    }};
    std::string uris;
    for (const std::string& entry : splitAny(answer, ";")) {
        std::istringstream words(entry);
        std::string kind, server;
        words >> kind >> server;
        kind = toUpper(kind);
        const auto* prefix =
            std::ranges::find(prefixes, kind, &decltype(prefixes)::value_type::first);
        if (prefix != prefixes.end() && server.empty() == (kind == "DIRECT"))
            uris.append(uris.empty() ? "" : ";").append(prefix->second).append(server);
    }
    return uris;
}

}  // namespace

Result<std::string> evaluatePac(std::string_view script, std::string_view url,
                                std::string_view host, Wait wait) {
    // The other program opens the file with our own rights, so it has to lie where nobody else can
    // put a link in its place, whomever this thread acts for.
    const ActingAs ourselves(processUser());
    const Exchange exchange;
    const auto self = programOf(getpid());
    if (!self || !exchange.write(script))
        return Failure{Error::ProxyScriptFailed};
    // A name that DNS knows nothing about mustn't use up the time of the whole script.
    const auto child = start({self->substr(0, self->rfind('/') + 1) + "harlen-pac", exchange.path(),
                              std::string(url), std::string(host)},
                             {.variables = {{"RES_OPTIONS", "timeout:2 attempts:1"}}});
    if (!child)
        return Failure{Error::ProxyScriptFailed};

    const bool isShorter = wait.limit >= 0ms && wait.limit < longestRun;
    const auto code = waitFor(*child, {isShorter ? wait.limit : longestRun, wait.abort});
    if (!code) {
        kill(*child);
        [[maybe_unused]] const auto ended = waitFor(*child, {});
        return Failure{code.code() == Error::TimedOut ? Error::RequestTimedOut : code.code()};
    }
    if (*code == 128 + SIGXCPU)
        return Failure{Error::RequestTimedOut};
    if (*code != 0)
        return Failure{Error::ProxyScriptFailed};

    const std::string answer = exchange.read();
    std::string uris = toURIs(answer);
    if (uris.empty() && !answer.empty())
        return Failure{Error::ProxyScriptFailed};
    return uris;
}

}  // namespace host
