#include "net/proxy_searches.h"

#include <set>

#include "log/log.h"
#include "net/present_network.h"
#include "runtime/clocks.h"
#include "text/strings.h"

using clocks::aDay;
using clocks::isRecent;

namespace {

constexpr const char* wayFound = "proxyDetect";
constexpr const char* searchBegun = "proxySearch";
constexpr const char* success = "connectSuccess";
constexpr const char* failure = "connectFailure";  // the first since a success

// In which that was.
constexpr const char* networkOfWay = "network";
constexpr const char* networkOfSearch = "searchNetwork";
constexpr const char* lastNetwork = "lastNetwork";

// A cable or a VPN changes the machine's own addresses, and another home perhaps only the gateway.
std::string networkHere() {
    return computeNetworkFingerprint() + presentNetwork();
}

std::string sectionOf(const std::vector<std::string>& hosts) {
    const std::set<std::string> sorted(hosts.begin(), hosts.end());
    return "ConnectionEvents\\" + joinStrings({sorted.begin(), sorted.end()}, ";");
}

}  // namespace

ProxySearches::ProxySearches(AConfigDB& store, const std::vector<std::string>& hosts)
    : m_store(store), m_section(sectionOf(hosts)) {}

void ProxySearches::connected() {
    m_store.deleteValue(failure, m_section);
    // An agent that its appliance refuses comes every few seconds, and shall spare the disk.
    if (!isRecent(timeOf(success), 3600))
        record(success);
}

void ProxySearches::failedToConnect() {
    if (timeOf(failure) <= 0)  // the first counts: that is how long there has been no way
        record(failure);
}

void ProxySearches::begun() {
    record(searchBegun);
    recordNetwork(networkOfSearch);
}

void ProxySearches::found() {
    record(wayFound);
    recordNetwork(networkOfWay);
}

void ProxySearches::forget() {
    m_store.deleteSection(m_section);
}

bool ProxySearches::isFirst() const {
    return timeOf(wayFound) <= 0;
}

bool ProxySearches::isNetworkNew() {
    if (!isNetworkThere() || isIn(lastNetwork))
        return false;
    const std::string here = networkHere();
    if (isIn(lastNetwork))  // whose gateway had only to answer
        return false;
    m_store.setValue(lastNetwork, here, m_section);
    return true;
}

bool ProxySearches::wasLastInVain() const {
    return timeOf(failure) > 0 && timeOf(searchBegun) >= timeOf(failure);
}

bool ProxySearches::isLastOld() const {
    return !isRecent(timeOf(wayFound), aDay) && !isRecent(timeOf(searchBegun), aDay);
}

bool ProxySearches::isAnotherDue(bool isLastProxyDead) const {
    constexpr int64_t aQuarter = 900, anHour = 3600;
    const int64_t lastSearch = timeOf(searchBegun);
    if (!isNetworkThere() || (isRecent(lastSearch, aQuarter) && isIn(networkOfSearch)))
        return false;
    const int64_t last = timeOf(wayFound);
    if (!isRecent(last, aDay)) {
        LOG(SOCK_PROXY, DBG1) << "4 re-detecting proxy because it's been more than 24 hours ["
                              << clocks::wallSeconds().value << " - " << last << "]";
        return true;
    }
    if (!isRecent(timeOf(failure), anHour) && !isRecent(lastSearch, anHour)) {
        LOG(SOCK_PROXY, DBG1) << "4 re-detecting proxy because there has been no way for an hour";
        return true;
    }
    if (isLastProxyDead) {
        LOG(SOCK_PROXY, DBG1) << "4 re-detecting proxy because the last good one is dead";
        return true;
    }
    if (isIn(networkOfWay))
        return false;
    LOG(SOCK_PROXY, DBG1) << "4 re-detecting proxy because this is another network";
    return true;
}

int64_t ProxySearches::timeOf(const char* event) const {
    return stringToInt64(m_store.getValue(event, {}, m_section));
}

void ProxySearches::record(const char* event) {
    m_store.setValue(event, std::to_string(clocks::wallSeconds().value), m_section);
}

bool ProxySearches::isIn(const char* network) const {
    const std::string stored = m_store.getValue(network, {}, m_section);
    const std::string addresses = computeNetworkFingerprint();
    return stored.starts_with(addresses) && isPresentNetwork(stored.substr(addresses.size()));
}

// That of a search is also the last one.
void ProxySearches::recordNetwork(const char* network) {
    const std::string here = networkHere();
    m_store.setValue(network, here, m_section);
    m_store.setValue(lastNetwork, here, m_section);
}
