#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "config/config_db.h"

// What came of connecting to some hosts and of searching for proxies that lead there, and whether
// another search is due. They take time, and are in vain where no proxy leads any further.
//
// It is told what happens, and keeps that in a settings store, so objects may come and go.
class ProxySearches {
public:
    // The store has to outlive it.
    ProxySearches(AConfigDB& store, const std::vector<std::string>& hosts);

    // What has happened:

    void connected();
    void failedToConnect();
    void begun();   // a search, whatever comes of it
    void found();   // a way, by a search
    void forget();  // all that, as no way that was found is of use

    // What is due:

    // Nobody has ever found a way.
    bool isFirst() const;
    // The machine has come to another network since this was asked last.
    bool isNetworkNew();
    // There has been no connection since the last one.
    bool wasLastInVain() const;
    // For a day there was none, so that there may be a better way by now.
    bool isLastOld() const;
    // After a failure to connect: another one may find a way.
    bool isAnotherDue(bool isLastProxyDead) const;

private:
    int64_t timeOf(const char* event) const;  // in seconds since 1970. 0: never
    void record(const char* event);
    bool isIn(const char* network) const;
    void recordNetwork(const char* network);

    AConfigDB& m_store;
    const std::string m_section;
};
