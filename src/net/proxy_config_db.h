#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "config/config_db.h"
#include "net/proxy_candidate.h"

// Of texts like "example.com:443" those that can be read.
std::vector<net::HostPortPair> destinationsOf(const std::vector<std::string>& hosts);

struct ProxyConfigEntry {
    net::ProxyServer proxy;
    std::shared_ptr<ICredential> credential;  // may be empty
};

// The proxies that the agent knows, in a settings store: those that people have entered, the last
// one that led to a destination, and the last few that were found for it.
//
// The entries aren't kept in memory, so objects may come and go. Any number of threads may work on
// the same store, each with an object of its own: each call is complete in itself. Here the names
// of proxies ignore the case of letters, and all direct connections are one.
//
// An entry's password is that of the known proxy, which is good for all hosts behind it.
class ProxyConfigDB {
public:
    enum EntryKind {
        GlobalManual,  // one, for all destinations: whichever is given doesn't matter
        HostManual,    // one
        LastGood,      // one
        // A few, the last one added at the end. Without a destination: those that another process
        // hands to this one, to be tried for all.
        Detected,
    };

    // Brings a store of an earlier version up to date. The level says how passwords are stored
    // (security/storable_secure_buffer.h).
    ProxyConfigDB(AConfigDB& store, char protectionLevel)
        : ProxyConfigDB(store, protectionLevel, knownProxiesOf(store, protectionLevel)) {}
    // With those that the caller has made for the same store.
    ProxyConfigDB(AConfigDB& store, char protectionLevel, std::shared_ptr<net::KnownProxies> known);

    static std::shared_ptr<net::KnownProxies> knownProxiesOf(AConfigDB& store,
                                                             char protectionLevel);
    const std::shared_ptr<net::KnownProxies>& known() const { return m_known; }

    std::vector<ProxyConfigEntry> Get(const net::HostPortPair& destination, EntryKind kind) const;
    // Replaces the entry with the same proxy, or the only one of its kind. Without a credential it
    // leaves the proxy's own. Whoever enters one has to be trusted (see ProxyCandidate).
    void Add(const net::HostPortPair& destination, EntryKind kind, const ProxyConfigEntry& entry);
    // The entry with that proxy, or all of the kind. What is known of the proxy stays.
    void Remove(const net::HostPortPair& destination, EntryKind kind,
                const std::optional<net::ProxyServer>& proxy = {});

    // All routes worth trying, the most promising first: proxies that were entered or worked last,
    // the direct ones, proxies that were detected, and then in the same order those that aren't
    // trusted.
    std::vector<ProxyCandidate> buildCandidates(
        const std::vector<net::HostPortPair>& destinations) const;
    // The same without what was detected earlier: through the proxies that are for all
    // destinations, and through those that led to any other last, as nobody else may know them.
    // Some come twice.
    std::vector<ProxyCandidate> provenRoutes(
        const std::vector<net::HostPortPair>& destinations) const;
    // Adds what another store knows of the destinations, but no more than so many proxies of those
    // that worked last or were detected. Anything may be in that store, so none of it is trusted.
    void copyEntriesFrom(AConfigDB& other, const std::vector<net::HostPortPair>& destinations,
                         size_t most);
    // Learns from an attempt; the result is a net::ConnectResult. A route that has failed is kept:
    // it may be the network that was out.
    void recordResult(const ProxyCandidate& route, int result);

private:
    std::optional<ProxyConfigEntry> read(const std::string& section) const;
    void inheritCredentials(const net::ProxyServer& proxy) const;
    void write(const std::string& section, const ProxyConfigEntry& entry);
    void rewriteDetected(const std::string& section, const std::vector<ProxyConfigEntry>& entries);
    void migrate();
    void migrateSection(const std::string& section, EntryKind kind,
                        const std::shared_ptr<ICredential>& credential);

    AConfigDB& m_store;
    const char m_protectionLevel;
    const std::shared_ptr<net::KnownProxies> m_known;
};
