#include "host/proxy/pac.h"

#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <map>
#include <sstream>

#include "host/descriptor.h"
#include "host/files.h"
#include "host/process.h"
#include "host/user.h"
#include "text/strings.h"

namespace host {

namespace {

using namespace std::chrono_literals;

constexpr auto longestRun = 20s;
constexpr size_t longestAnswer = 8192;

// Carries the script to the other program and its answer back.
struct Exchange {
    std::string path = folder(Folder::Temp) + "pac-XXXXXX";
    Descriptor file{mkostemp(path.data(), O_CLOEXEC)};

    ~Exchange() { unlink(path.c_str()); }
};

// "PROXY a:1; DIRECT" becomes "a:1;direct://". Kinds of proxies that nobody here can talk to are
// left out.
std::string toURIs(const std::string& answer) {
    const std::map<std::string, std::string> prefixes = {
        {"DIRECT", "direct://"}, {"PROXY", ""},          {"HTTP", ""},
        {"SOCKS", "socks://"},   {"SOCKS4", "socks://"}, {"SOCKS5", "socks5://"},
    };
    std::string uris;
    for (const std::string& entry : splitAny(answer, ";")) {
        std::istringstream words(entry);
        std::string kind, server;
        words >> kind >> server;
        const auto prefix = prefixes.find(toUpper(kind));
        if (prefix != prefixes.end() && server.empty() == (prefix->first == "DIRECT"))
            uris += (uris.empty() ? "" : ";") + prefix->second + server;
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
    if (!self || !exchange.file ||
        write(exchange.file.get(), script.data(), script.size()) != ssize_t(script.size()))
        return Failure{Error::ProxyScriptFailed};
    // A name that DNS knows nothing about mustn't use up the time of the whole script.
    const auto child = start({self->substr(0, self->rfind('/') + 1) + "harlen-pac", exchange.path,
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
    const auto answer = readFile(exchange.path, 0, longestAnswer);
    std::string uris = answer ? toURIs(*answer) : "";
    if (*code != 0 || !answer || (uris.empty() && !answer->empty()))
        return Failure{Error::ProxyScriptFailed};
    return uris;
}

}  // namespace host
