#include <cstdlib>
#include <map>

#include "config/ini_file_config_db.h"
#include "config/registry_config_db.h"
#include "log/config.h"
#include "log/log.h"
#include "net/connection_factory.h"
#include "platform/impersonator.h"
#include "platform/shexec.h"
#include "platform/temp_file.h"
#include "runtime/clocks.h"
#include "runtime/thread.h"
#include "text/escaped_text.h"
#include "text/strings.h"

using net::HostPortPair;
using net::ProxyServer;

namespace {

const char* const detectOption = "--cxn-factory-proxy-detect";
const char* const resultKey = "detectResult";  // "1", "0" or what went wrong

// What another process is to do, and what it has to know for that.
struct Order {
    const CConnectionFactory::Hosts& hosts;
    int timeoutSeconds;
    bool isUIEnabled;
    std::string name;
    char protectionLevel;
    std::vector<ProxyConfigEntry> manual;
    std::string eventsSection;
};

struct Findings {
    struct Proxy {
        HostPortPair destination;
        ProxyConfigDB::EntryKind kind;
        ProxyConfigEntry entry;
    };

    std::string result;
    std::vector<Proxy> proxies;
    std::map<std::string, std::string> events;
};

Findings readFindings(const Order& order, AConfigDB& store) {
    Findings findings;
    findings.result = store.getValue(resultKey);
    const ProxyConfigDB proxies(store, order.protectionLevel);
    for (const std::string& host : order.hosts) {
        const auto destination = net::parseHostPortPair(host);
        if (!destination)
            continue;
        for (const auto kind : {ProxyConfigDB::LastGood, ProxyConfigDB::Detected}) {
            for (ProxyConfigEntry& entry : proxies.Get(*destination, kind))
                findings.proxies.push_back({*destination, kind, std::move(entry)});
        }
    }
    for (const std::string& key : store.listKeys(order.eventsSection))
        findings.events[key] = store.getValue(key, {}, order.eventsSection);
    return findings;
}

// Lets a process of the user that this thread acts for detect proxies. Nothing when it can't be
// started.
//
// The two exchange a file which that user can replace by a link to any other. So the thread has to
// act for him until this returns, and the file's content stays in memory.
std::optional<Findings> detectInNewProcess(const Order& order) {
    const TempFileMaker file("pd", CEnvironment::GetWritableProbeDir(false));
    LOG(SOCK_PROXY, DBG1) << "proxyDetect temp file will be: [" << file.path() << "]";
    CINIFileConfigDB store(file, order.name);

    LOG(NONE, DBG3) << "Copying any global manual sections to temp file";
    ProxyConfigDB proxies(store, order.protectionLevel);
    for (const ProxyConfigEntry& entry : order.manual) {
        LOG(NONE, DBG3) << "Copying global manual for [" << entry.proxy.ToURI() << "]";
        proxies.Add({}, ProxyConfigDB::GlobalManual, entry);
    }

    const int process = shexec_background_argv(
        {CCmdLineArgs::current()[0], detectOption, escapedVectorToText(order.hosts),
         std::to_string(order.timeoutSeconds), order.isUIEnabled ? "1" : "0", file.path(),
         order.name, std::string(1, order.protectionLevel)});
    if (!process)
        return {};

    LOG(SOCK_PROXY, DBG1) << "Waiting " << order.timeoutSeconds
                          << " seconds for proxy detect results...";
    const host::Waiting waiting({std::chrono::seconds(order.timeoutSeconds + 1)});
    while (store.getValue(resultKey).empty() && !waiting.over() &&
           interruptibleSleep(std::chrono::milliseconds(250)))
        ;
    Findings findings = readFindings(order, store);
    // One that is still searching would make the file again, with passwords in it.
    if (!shexec_bg_wait(process, 1000)) {
        host::kill(process);
        [[maybe_unused]] const auto end = host::waitFor(process, {std::chrono::milliseconds(-1)});
    }
    return findings;
}

// First as the user at the console, then as our own.
std::optional<Findings> detectInNewProcessOfAnyone(const Order& order) {
    {
        const Impersonator consoleUser;
        if (auto findings = detectInNewProcess(order))
            return findings;
    }
    LOG(SOCK_PROXY, WARNING) << "Failed to spawn proxy detect process as console user - trying as "
                                "non-console user";
    auto findings = detectInNewProcess(order);
    if (!findings)
        LOG(SOCK_PROXY, WARNING) << "Failed to spawn proxy detect process as non-console user";
    return findings;
}

}  // namespace

bool CConnectionFactory::proxyDetect(const Hosts& hosts, int timeoutSeconds, bool inConsoleUser) {
    TRACE(NONE, DBG1, "CConnectionFactory::proxyDetect");
    recordConnectionEvent(hosts, ProxyDetect);
    if (checkProxyOverride())
        return true;
    if (!inConsoleUser)
        return proxyDetectPrivate(hosts, {std::chrono::seconds(timeoutSeconds)});
    if (m_protectionLevel == 'p' || m_protectionLevel == 'u') {
        LOG(SOCK_PROXY, ERROR) << "proxy detection requested to be done in the current console "
                                  "user, but the protection level is such that we will not be able "
                                  "to read the results -- ["
                               << m_protectionLevel << "]";
        return false;
    }

    const auto findings = detectInNewProcessOfAnyone(
        {hosts, timeoutSeconds, m_uiEnabled, m_name, m_protectionLevel,
         proxies().Get({}, ProxyConfigDB::GlobalManual), connectionEventsSection(hosts)});
    if (!findings)
        return true;
    if (findings->result == "0") {
        LOG(SOCK_PROXY, ERROR) << "error while waiting on console user process to detect proxy";
        return false;
    }
    if (findings->result != "1")
        LOG(SOCK_PROXY, WARNING) << "timeout while waiting on console user process to detect proxy";

    LOG(NONE, DBG3) << "Merging proxy detect results from temp file";
    ProxyConfigDB own = proxies();
    for (const auto& [destination, kind, entry] : findings->proxies)
        own.Add(destination, kind, entry);
    for (const auto& [key, value] : findings->events)
        m_store->setValue(key, value, connectionEventsSection(hosts));
    return true;
}

void CConnectionFactory::main_hook(const CCmdLineArgs& args, ProxyGUI* gui) {
    TRACE(NONE, DBG1, "CConnectionFactory::main_hook");
    const int option = CCmdLineArgs::current().find(detectOption);
    if (option < 0)
        return;
    constexpr size_t valueCount = 6;
    if (args.size() <= option + valueCount)
        std::exit(1);
    const std::string* const values = &args[option + 1];
    const Hosts hosts = escapedTextToVector(values[0]);
    const int timeoutSeconds = stringToInt(values[1]);
    const bool isUIEnabled = stringToInt(values[2]) != 0;
    const std::string& name = values[4];
    const std::string level(trimLeft(values[5]));

    CINIFileConfigDB store(values[3], {}, false);
    std::string result;
    try {
        CConnectionFactory factory(store, name, gui, level[0]);
        factory.setUIEnabled(isUIEnabled);
        result =
            factory.proxyDetectPrivate(hosts, {std::chrono::seconds(timeoutSeconds)}) ? "1" : "0";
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
