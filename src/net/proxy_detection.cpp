#include <cstdlib>

#include "config/registry_config_db.h"
#include "config/settings_file.h"
#include "host/data_protection.h"
#include "host/files.h"
#include "log/config.h"
#include "log/log.h"
#include "net/connection_factory.h"
#include "net/handed_settings.h"
#include "net/route_runner.h"
#include "platform/impersonator.h"
#include "platform/shexec.h"
#include "platform/temp_file.h"
#include "runtime/thread.h"
#include "text/escaped_text.h"
#include "text/strings.h"

using namespace std::chrono_literals;
using net::HostPortPair;
using net::ProxyServer;

namespace {

const char* const detectOption = "--cxn-factory-proxy-detect";
const char* const resultKey = "detectResult";  // "1", "0" or what went wrong

constexpr size_t largestAnswer = 256 << 10;

// What another process is to do, and the settings that it has to know for that.
struct Order {
    const CConnectionFactory::Hosts& hosts;
    int timeoutSeconds;
    std::string name;
    char protectionLevel;
    std::string settings;
};

// Lets a process of the user that this thread acts for detect proxies, and returns the settings as
// that one has left them. Nothing when it can't be started.
//
// The two exchange a file which that user can replace by a link to any other, so the thread has to
// act for him until this returns. He can also keep it waiting: hold no lock meanwhile.
std::optional<std::string> detectInNewProcess(const Order& order) {
    TempFileMaker file("pd", CEnvironment::GetWritableProbeDir(false));
    LOG(SOCK_PROXY, DBG1) << "proxyDetect temp file will be: [" << file.path() << "]";
    if (!file.writeBytes(order.settings.data(), order.settings.size()) || !file.close())
        return {};

    const int process = shexec_background_argv(
        {CCmdLineArgs::current()[0], detectOption, escapedVectorToText(order.hosts),
         std::to_string(order.timeoutSeconds), "1" /* he may be asked */, file.path(), order.name,
         std::string(1, order.protectionLevel)});
    if (!process)
        return {};

    // It has that time for its search, and the user has as much for the password.
    const std::chrono::seconds limit(2 * order.timeoutSeconds);
    LOG(SOCK_PROXY, DBG1) << "Waiting " << limit.count() << " seconds for proxy detect results...";
    const auto end = host::waitFor(process, {limit + 1s, &AThread::current().stopFlag()});
    if (!end) {
        // Still searching, it would make the file again, with passwords in it.
        host::kill(process);
        [[maybe_unused]] const auto killed = host::waitFor(process, {1s});
    }
    const auto answer = host::readFile(file.path(), 0, largestAnswer);
    if (!end)  // a copy that it was just writing goes with the next one
        host::replaceFile(file.path(), "");
    return answer ? *answer : std::string();
}

// First as the user at the console, then as our own.
std::optional<std::string> detectInNewProcessOfAnyone(const Order& order) {
    {
        const Impersonator consoleUser;
        if (auto answer = detectInNewProcess(order))
            return answer;
    }
    LOG(SOCK_PROXY, WARNING) << "Failed to spawn proxy detect process as console user - trying as "
                                "non-console user";
    auto answer = detectInNewProcess(order);
    if (!answer)
        LOG(SOCK_PROXY, WARNING) << "Failed to spawn proxy detect process as non-console user";
    return answer;
}

}  // namespace

bool CConnectionFactory::proxyDetect(const Hosts& hosts, int timeoutSeconds, bool inConsoleUser,
                                     bool mayAsk) {
    TRACE(NONE, DBG1, "CConnectionFactory::proxyDetect");
    return inConsoleUser ? proxyDetectAsConsoleUser(hosts, timeoutSeconds)
                         : detectHere(hosts, timeoutSeconds, mayAsk).worked > 0;
}

std::string CConnectionFactory::findHost(const Hosts& hosts, int timeoutSeconds) {
    return detectHere(hosts, timeoutSeconds, true).host;
}

RouteResults CConnectionFactory::detectHere(const Hosts& hosts, int timeoutSeconds, bool mayAsk) {
    RouteResults results;
    if (checkProxyOverride())
        results.worked = 1;
    else
        results = proxyDetectPrivate(hosts, {std::chrono::seconds(timeoutSeconds)}, mayAsk);
    if (results.worked > 0)
        searchesFor(hosts).found();
    return results;
}

bool CConnectionFactory::proxyDetectAsConsoleUser(const Hosts& hosts, int timeoutSeconds) {
    ProxySearches searches = searchesFor(hosts);
    if (checkProxyOverride()) {
        searches.found();
        return true;
    }
    if (m_protectionLevel == 'p' || m_protectionLevel == 'u') {
        LOG(SOCK_PROXY, ERROR) << "proxy detection requested to be done in the current console "
                                  "user, but the protection level is such that we will not be able "
                                  "to read the results -- ["
                               << m_protectionLevel << "]";
        return false;
    }

    // The company's proxies, which the user may not know. Nor may he know their passwords, so we
    // try the proxies first, and he is asked for those that we lack.
    const host::Waiting time({std::chrono::seconds(timeoutSeconds)});
    const std::vector<HostPortPair> destinations = destinationsOf(hosts);
    ProxyConfigDB store = proxies();
    GatheredRoutes own;
    const std::vector<ProxyConfigEntry> manual = store.Get({}, ProxyConfigDB::GlobalManual);
    for (const ProxyConfigEntry& entry : manual) {
        for (const HostPortPair& destination : destinations)
            own.routes.push_back({entry.proxy, destination, {}, net::Trust::Always});
    }
    GetMachineProxyConfig(destinations, own);
    std::erase_if(own.routes, [](const ProxyCandidate& route) {
        return route.proxy.scheme == ProxyServer::Direct;
    });
    const host::Wait half{std::chrono::seconds(timeoutSeconds) / 2};
    const RouteResults results =
        tryRoutes(own, destinations, {ApplianceConnectJob::Ping}, store, half);
    if (results.worked > 0) {
        searches.connected();
        searches.found();
        return true;
    }

    HandedSettings order;
    const auto section = order.openSection(m_name);
    ProxyConfigDB handed(*section, m_protectionLevel);
    m_known->copyFactsTo(*handed.known());
    LOG(NONE, DBG3) << "Copying any global manual sections to temp file";
    for (const ProxyConfigEntry& entry : manual) {
        LOG(NONE, DBG3) << "Copying global manual for [" << entry.proxy.ToURI() << "]";
        handed.Add({}, ProxyConfigDB::GlobalManual, {entry.proxy, nullptr});
    }
    for (const ProxyCandidate& route : results.wantPassword)
        handed.Add({}, ProxyConfigDB::Detected, {route.proxy, nullptr});

    // The user's process may have a password to encrypt, but only we can make the machine's key.
    if (const auto made = host::protectData({}, host::KeyOf::Machine); !made)
        LOG(SOCK_PROXY, ERROR) << "no key for passwords -- " << host::errorText(made.code());

    const auto left = std::chrono::ceil<std::chrono::seconds>(time.rest().limit);
    auto text = detectInNewProcessOfAnyone(
        {hosts, int(left.count()), m_name, m_protectionLevel, order.text()});
    if (!text)
        return true;

    HandedSettings answer(*std::move(text));
    const auto found = answer.openSection(m_name);
    const std::string result = found->getValue(resultKey);
    if (result == "0") {
        LOG(SOCK_PROXY, ERROR) << "error while waiting on console user process to detect proxy";
        return false;
    }
    if (result != "1") {
        LOG(SOCK_PROXY, WARNING) << "timeout while waiting on console user process to detect proxy";
    } else {
        searches.connected();
        searches.found();
    }
    LOG(NONE, DBG3) << "Merging proxy detect results from temp file";
    store.copyEntriesFrom(*found, destinations, mostPings);
    return true;
}

void CConnectionFactory::main_hook(const CCmdLineArgs& args, ProxyGUI* gui) {
    TRACE(NONE, DBG1, "CConnectionFactory::main_hook");
    const int option = CCmdLineArgs::current().find(detectOption);
    if (option < 0)
        return;
    host::endWithParent();
    constexpr size_t valueCount = 6;
    if (args.size() <= option + valueCount)
        std::exit(1);
    const std::string* const values = &args[option + 1];
    const Hosts hosts = escapedTextToVector(values[0]);
    const int timeoutSeconds = stringToInt(values[1]);
    const bool mayAsk = stringToInt(values[2]) != 0;
    const std::string& name = values[4];
    const std::string level(trimLeft(values[5]));

    const std::string& path = values[3];
    auto order = SettingsFile(path).read();
    if (!order)
        std::exit(1);
    HandedSettings store(*std::move(order), [&](const std::string& text) {
        if (const host::ErrorCode error = host::replaceFile(path, text))
            LOG(SOCK_PROXY, ERROR) << "can't write " << path << " -- " << host::errorText(error);
    });
    std::string result;
    try {
        CConnectionFactory factory(store, name, gui, level[0]);
        const host::Wait wait{std::chrono::seconds(timeoutSeconds)};
        result = factory.proxyDetectPrivate(hosts, wait, mayAsk).worked > 0 ? "1" : "0";
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "Writing Exception Proxy Result -- " << error.what();
        result = error.what();
    }
    store.setValue(resultKey, result, name);
    LOG(NONE, INFO) << "process done";
    // Without tidying up, as attempts that were left behind may still be at work.
    tavlo::flush();
    std::_Exit(0);
}

bool CConnectionFactory::checkProxyOverride() {
    TRACE(NONE, DBG1, "CConnectionFactory::checkProxyOverride");
    CRegistryConfigDB prescribed(host::Hive::LocalMachine, R"(Software\Kestrim\proxy)");
    const std::string host = prescribed.getValue("host"), port = prescribed.getValue("port");
    if (host.empty() || port.empty())
        return false;
    LOG(SOCK_PROXY, INFO) << "Found proxy config override: [" << host << ":" << port << "]";
    if (!isValidHostname(host)) {
        LOG(SOCK_PROXY, ERROR) << "No host can have that name";
        return false;
    }
    proxies().Add({}, ProxyConfigDB::GlobalManual,
                  {{ProxyServer::Http, HostPortPair(host, uint16_t(stringToInt(port)))}, nullptr});
    return true;
}
