#include "net/proxy_config_db.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "log/log.h"
#include "net/connect_job.h"
#include "text/strings.h"

using net::HostPortPair;
using net::ProxyServer;

namespace {

constexpr int currentVersion = 2;
constexpr size_t mostDetected = 5;  // for a destination; each takes time from the direct way

// One for all stores: whoever writes an entry does it in several steps, and two objects may stand
// for the same file.
std::recursive_mutex& storeMutex() {
    static std::recursive_mutex mutex;
    return mutex;
}

std::string sectionName(const HostPortPair& destination, ProxyConfigDB::EntryKind kind) {
    constexpr const char* names[] = {"Manual", "Manual", "LastGood", "Detected"};  // by kind
    return joinSections(kind == ProxyConfigDB::GlobalManual ? "" : destination.ToString(),
                        names[kind]);
}

// Where the entries of a kind are.
std::vector<std::string> entrySections(AConfigDB& store, const HostPortPair& destination,
                                       ProxyConfigDB::EntryKind kind) {
    const std::string section = sectionName(destination, kind);
    if (kind != ProxyConfigDB::Detected)
        return {section};
    std::vector<std::string> sections = store.listSections(section);
    for (std::string& name : sections)
        name = joinSections(section, name);
    return sections;
}

auto isFor(const ProxyServer& proxy) {
    return [&](const ProxyConfigEntry& entry) {
        return entry.proxy.scheme == proxy.scheme &&
               (proxy.scheme == ProxyServer::Direct || entry.proxy.hostPort == proxy.hostPort);
    };
}

}  // namespace

std::vector<HostPortPair> destinationsOf(const std::vector<std::string>& hosts) {
    std::vector<HostPortPair> destinations;
    for (const std::string& host : hosts) {
        if (auto destination = net::parseHostPortPair(host))
            destinations.push_back(std::move(*destination));
    }
    return destinations;
}

ProxyConfigDB::ProxyConfigDB(AConfigDB& store, char protectionLevel,
                             std::shared_ptr<net::KnownProxies> known)
    : m_store(store), m_protectionLevel(protectionLevel), m_known(std::move(known)) {
    const std::lock_guard lock(storeMutex());
    const int version = m_store.getInt("version", 1);
    if (version >= currentVersion)
        return;
    LOG(SOCK_PROXY, INFO) << "Migrating proxy configuration: " << version;
    if (version == 1)
        migrate();
    else
        LOG(SOCK_PROXY, WARNING) << "Unknown/unsupported proxy version: " << version;
}

std::shared_ptr<net::KnownProxies> ProxyConfigDB::knownProxiesOf(AConfigDB& store,
                                                                 char protectionLevel) {
    return std::make_shared<net::KnownProxies>(store.openSection("Known"), protectionLevel);
}

std::vector<ProxyConfigEntry> ProxyConfigDB::Get(const HostPortPair& destination,
                                                 EntryKind kind) const {
    TRACE(SOCK_PROXY, DBG3, "ProxyConfigDB::Get");
    const std::lock_guard lock(storeMutex());
    std::vector<ProxyConfigEntry> entries;
    for (const std::string& section : entrySections(m_store, destination, kind)) {
        if (auto entry = read(section))
            entries.push_back(std::move(*entry));
    }
    if (kind == GlobalManual || kind == HostManual) {
        for (const ProxyConfigEntry& entry : entries)
            m_known->trust(entry.proxy, net::Trust::Always);
    }
    return entries;
}

void ProxyConfigDB::Add(const HostPortPair& destination, EntryKind kind,
                        const ProxyConfigEntry& entry) {
    TRACE(SOCK_PROXY, DBG3, "ProxyConfigDB::Add");
    const std::lock_guard lock(storeMutex());
    if (entry.credential)
        m_known->setCredential(entry.proxy, entry.credential);
    const std::string section = sectionName(destination, kind);
    std::vector<ProxyConfigEntry> entries = Get(destination, kind);
    if (!entries.empty() && entries.back().proxy == entry.proxy && !entries.back().credential)
        return;  // most connections come about like the one before; spare the disk
    if (kind != Detected)
        return write(section, entry);

    const size_t count = entries.size();
    std::erase_if(entries, isFor(entry.proxy));
    if (entries.size() < count || count >= mostDetected) {
        while (entries.size() >= mostDetected) {
            // A password is what can't be found again.
            const auto worst = std::ranges::find(entries, nullptr, &ProxyConfigEntry::credential);
            entries.erase(worst == entries.end() ? entries.begin() : worst);
        }
        entries.push_back(entry);
        return rewriteDetected(section, entries);
    }
    // An entry that can't be read keeps its number.
    const std::vector<std::string> taken = m_store.listSections(section);
    size_t number = count + 1;
    while (std::ranges::count(taken, std::to_string(number)) > 0)
        ++number;
    write(joinSections(section, std::to_string(number)), entry);
}

void ProxyConfigDB::Remove(const HostPortPair& destination, EntryKind kind,
                           const std::optional<ProxyServer>& proxy) {
    TRACE(SOCK_PROXY, DBG3, "ProxyConfigDB::Remove");
    const std::lock_guard lock(storeMutex());
    const std::string section = sectionName(destination, kind);
    std::vector<ProxyConfigEntry> entries;
    if (proxy) {
        entries = Get(destination, kind);
        if (std::erase_if(entries, isFor(*proxy)) == 0)
            return;
    }
    rewriteDetected(section, entries);
}

std::vector<ProxyCandidate> ProxyConfigDB::buildCandidates(
    const std::vector<HostPortPair>& destinations) const {
    std::vector<ProxyCandidate> routes;
    const auto add = [&](const ProxyCandidate& route) {
        if (std::ranges::count(routes, route) == 0)
            routes.push_back(route);
    };
    const auto addKind = [&](EntryKind kind) {
        for (const HostPortPair& destination : destinations) {
            for (const ProxyConfigEntry& entry : Get(destination, kind))
                add({entry.proxy, destination, {}, m_known->trustIn(entry.proxy)});
        }
    };
    addKind(GlobalManual);
    addKind(HostManual);
    addKind(LastGood);
    // Before proxies that a network may have named which the machine has left since.
    const ProxyServer direct{ProxyServer::Direct, {}};
    for (const HostPortPair& destination : destinations)
        add({direct, destination, {}, net::Trust::Always});
    addKind(Detected);
    std::ranges::stable_partition(routes, &ProxyCandidate::isTrusted);
    return routes;
}

std::vector<ProxyCandidate> ProxyConfigDB::provenRoutes(
    const std::vector<HostPortPair>& destinations) const {
    std::vector<ProxyServer> proxies;
    const auto add = [&](const HostPortPair& destination, EntryKind kind) {
        for (const ProxyConfigEntry& entry : Get(destination, kind))
            proxies.push_back(entry.proxy);
    };
    add({}, GlobalManual);
    add({}, Detected);
    for (const HostPortPair& destination : destinationsOf(m_store.listSections()))
        add(destination, LastGood);

    std::vector<ProxyCandidate> routes;
    for (const HostPortPair& destination : destinations) {
        for (const ProxyServer& proxy : proxies)
            routes.push_back({proxy, destination, {}, m_known->trustIn(proxy)});
    }
    return routes;
}

void ProxyConfigDB::copyEntriesFrom(AConfigDB& other, const std::vector<HostPortPair>& destinations,
                                    size_t most) {
    const std::lock_guard lock(storeMutex());
    other.setInt("version", currentVersion);  // nothing in it is worth a migration
    const ProxyConfigDB theirs(other, m_protectionLevel);
    for (const EntryKind kind : {LastGood, Detected}) {
        for (const HostPortPair& destination : destinations) {
            const bool hasTrusted = std::ranges::any_of(
                Get(destination, LastGood),
                [this](const auto& ours) { return m_known->isTrusted(ours.proxy); });
            for (const std::string& section : entrySections(other, destination, kind)) {
                if (most-- == 0)
                    return;
                const auto entry = theirs.read(section);
                if (!entry)
                    continue;
                m_known->offerCredential(entry->proxy, entry->credential);
                Add(destination, hasTrusted ? Detected : kind, {entry->proxy, nullptr});
            }
        }
    }
}

void ProxyConfigDB::recordResult(const ProxyCandidate& route, int result) {
    const std::lock_guard lock(storeMutex());
    const ProxyConfigEntry entry{route.proxy, nullptr};
    if (result == net::Connected || result == net::AuthRequired || result == net::SlowDown)
        m_known->trust(route.proxy, route.trust, route.network);
    if (result == net::Connected) {
        m_known->hasConnected(route.proxy);
        Add(route.destination, LastGood, entry);
    }
    const auto isNew = [&] {
        return std::ranges::none_of(Get(route.destination, Detected), isFor(route.proxy));
    };
    if (result == net::Connected || (result == net::AuthRequired && isNew()))
        Add(route.destination, Detected, entry);
}

std::optional<ProxyConfigEntry> ProxyConfigDB::read(const std::string& section) const {
    const std::string text = m_store.getValue("Proxy", {}, section);
    if (text.empty()) {
        LOG(SOCK_PROXY, WARNING) << "Proxy settings in " << section << " not found";
        return {};
    }
    LOG(SOCK_PROXY, DBG1) << "Found proxy: " << net::withoutUser(text) << " in " << section;
    ProxyConfigEntry entry{ProxyServer::FromPacString(text), nullptr};
    if (entry.proxy.scheme == ProxyServer::Invalid) {
        LOG(SOCK_PROXY, WARNING) << "Unable to parse proxy: " << net::withoutUser(text);
        return {};
    }
    entry.credential = m_known->credential(entry.proxy);
    if (!entry.credential && m_store.getStored("ProxyPass", section)) {
        inheritCredentials(entry.proxy);
        entry.credential = m_known->credential(entry.proxy);
    }
    return entry;
}

// Earlier versions keep passwords only in the entries, in each its own. The one that worked last is
// the best; the one that somebody has entered may be newer.
void ProxyConfigDB::inheritCredentials(const ProxyServer& proxy) const try {
    std::vector<HostPortPair> all = destinationsOf(m_store.listSections());
    all.emplace_back();  // for the one that is for all
    for (const EntryKind kind : {Detected, HostManual, GlobalManual, LastGood}) {
        for (const HostPortPair& destination : all) {
            for (const std::string& section : entrySections(m_store, destination, kind)) {
                const std::string text = m_store.getValue("Proxy", {}, section);
                if (text.empty() || !isFor(proxy)({ProxyServer::FromPacString(text), nullptr}))
                    continue;
                if (const auto credential =
                        net::readProxyCredential(m_store, section, m_protectionLevel))
                    m_known->setCredential(proxy, credential);
            }
        }
    }
} catch (const std::exception& error) {
    LOG(SOCK_PROXY, ERROR) << "can't read a proxy's password -- " << error.what();
}

void ProxyConfigDB::write(const std::string& section, const ProxyConfigEntry& entry) {
    const std::string text = entry.proxy.ToPacString();
    LOG(SOCK_PROXY, DBG1) << "Saving " << text << " to " << section;
    m_store.deleteSection(section);
    m_store.setValue("Proxy", text, section);
    // For versions that look for it here.
    net::writeProxyCredential(m_store, section, m_known->credential(entry.proxy),
                              m_protectionLevel);
}

void ProxyConfigDB::rewriteDetected(const std::string& section,
                                    const std::vector<ProxyConfigEntry>& entries) {
    m_store.deleteSection(section);
    std::set<ProxyServer> written;
    for (const ProxyConfigEntry& entry : entries) {
        if (written.insert(entry.proxy).second)
            write(joinSections(section, std::to_string(written.size())), entry);
    }
}

// The first version had one section for each kind, with the destination in it, and one password for
// all proxies.
void ProxyConfigDB::migrate() {
    std::shared_ptr<ICredential> credential;
    const std::string user = m_store.getValue("ProxyUser");
    std::string password = m_store.getValue("ProxyPass");
    if (!user.empty() && !password.empty())
        credential = net::makeProxyCredential(user, password.data(), password.size());
    else
        LOG(SOCK_PROXY, DBG1) << "No legacy credentials present";

    const bool isForAll = !m_store.getValue("ProxyMethod", {}, "Manual").empty() &&
                          m_store.getValue("Address", {}, "Manual").empty();
    migrateSection("Manual", isForAll ? GlobalManual : HostManual, credential);
    migrateSection("LastGood", LastGood, credential);
    for (const std::string& section : m_store.listKeys("Detected"))
        migrateSection(section, Detected, credential);
    if (credential) {
        m_store.deleteValue("ProxyUser");
        m_store.deleteValue("ProxyPass");
    }
    m_store.setInt("version", currentVersion);
}

void ProxyConfigDB::migrateSection(const std::string& section, EntryKind kind,
                                   const std::shared_ptr<ICredential>& credential) {
    const std::string method = m_store.getValue("ProxyMethod", {}, section);
    if (method.empty()) {
        LOG(SOCK_PROXY, DBG1) << "Skipping section " << section << ", no proxy method found";
        return;
    }
    LOG(SOCK_PROXY, DBG1) << "Migrating legacy proxy config from " << section;
    const std::string proxyHost = m_store.getValue("ProxyHost", {}, section);
    const int proxyPort = m_store.getInt("ProxyPort", 0, section);
    const std::string host = m_store.getValue("Address", {}, section);
    const int port = m_store.getInt("Port", 0, section);

    const auto scheme = method == "0"     ? ProxyServer::Direct
                        : method == "100" ? ProxyServer::Http
                        : method == "200" ? ProxyServer::Socks4
                                          : ProxyServer::Invalid;
    const auto isPort = [](int number) { return number == uint16_t(number); };
    const std::pair<bool, std::string> flaws[] = {
        {scheme == ProxyServer::Invalid, "Unrecognized proxy method: " + method},
        {!isPort(proxyPort), "Invalid proxy port: " + std::to_string(proxyPort)},
        {!isPort(port), "Invalid port: " + std::to_string(port)},
        {host.empty() && kind != GlobalManual, "Missing host"},
        {!isValidHostname(host) || !isValidHostname(proxyHost),
         "Invalid host: " + host + ", " + proxyHost},
    };
    for (const auto& [isThere, flaw] : flaws) {
        if (isThere) {
            LOG(SOCK_PROXY, DBG1) << flaw;
            return;
        }
    }

    const ProxyServer proxy{scheme, {proxyHost, uint16_t(proxyPort)}};
    LOG(SOCK_PROXY, DBG1) << "Found proxy: " << proxy.ToURI();
    Add({host, uint16_t(port)}, kind, {proxy, credential});

    for (const char* key :
         {"ProxyMethod", "ProxyHost", "ProxyPort", "Address", "Port", "AuthenticationMethod"})
        m_store.deleteValue(key, section);
    if (m_store.listKeys(section).empty())
        m_store.deleteSection(section);
}
