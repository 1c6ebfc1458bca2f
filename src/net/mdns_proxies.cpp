#include "net/mdns_proxies.h"

#include <algorithm>

#include "config/site_settings.h"
#include "log/log.h"
#include "socket/mdns.h"

namespace net {
namespace {

using namespace std::chrono_literals;
using mdns::QueryResult;

constexpr size_t mostServices = 2;

class ProxyConfigServiceMDNS : public ProxyConfigService {
public:
    explicit ProxyConfigServiceMDNS(QueryResult answer) : m_answer(std::move(answer)) {}

    bool GetProxyConfig(ProxyConfig* config) override {
        TRACE(SOCK_PROXY, DBG1, "net::ProxyConfigServiceMDNS::GetProxyConfig");
        if (m_answer.ipv4Address.empty())
            return false;
        const uint16_t port = m_answer.srv.port;
        config->proxies = SchemeProxies::parse("http=http://" + m_answer.ipv4Address +
                                               (port ? ":" + std::to_string(port) : ""));
        return true;
    }

private:
    const QueryResult m_answer;
};

std::vector<QueryResult> profiles() {
    TRACE(SOCK_PROXY, DBG1, "net::ProxyConfigServiceMDNS::Profiles");
    mdns::setLogSink([](const std::string& line) {
        LOG(SOCK_PROXY, DBG1) << "MDNS service log: [" << line << "]";
    });
    const auto logAnswer = [](const QueryResult& answer) {
        LOG(SOCK_PROXY, DBG1) << "MDNS executeQuery result: [" << answer.name << "]["
                              << answer.ipv4Address << "][" << answer.ipv6Address << "]["
                              << answer.srv.target << "][" << answer.srv.port << "]["
                              << answer.srv.priority << "][" << answer.srv.weight << "]["
                              << answer.txt.size() << "]";
    };
    try {
        return mdns::mDNS().executeQuery("_kvq-" + getSiteSetting("COMPANY") + "._tcp.local.",
                                         mdns::PTR, logAnswer, 2s);
    } catch (const std::runtime_error& error) {
        // Without a network there are still the proxies that people have entered.
        LOG(SOCK_PROXY, ERROR) << "MDNS query failed: " << error.what();
        return {};
    }
}

}  // namespace

ProxyConfigServices mdnsProxies() {
    std::vector<QueryResult> answers = profiles();
    LOG(SOCK_PROXY, DBG1) << "Number of mDNS profiles returned: " << answers.size();
    for (const QueryResult& each : answers)
        LOG(SOCK_PROXY, DBG3) << "mDNS proxy profile: Host: " << each.name
                              << ", Ipv4: " << each.ipv4Address << ", Ipv6: " << each.ipv6Address
                              << ",  weight: " << each.srv.weight
                              << ", priority: " << each.srv.priority
                              << ", mDNS name: " << each.srv.target;

    std::ranges::stable_sort(answers, {}, &QueryResult::name);
    const auto duplicates = std::ranges::unique(answers, {}, &QueryResult::name);
    LOG(SOCK_PROXY, DBG3) << "Number of duplicate mDNS profiles removed: " << duplicates.size();
    answers.erase(duplicates.begin(), duplicates.end());
    std::ranges::stable_sort(answers, {}, [](const QueryResult& each) { return each.srv.weight; });
    if (answers.size() > mostServices)
        answers.resize(mostServices);

    ProxyConfigServices services;
    for (const QueryResult& each : answers) {
        LOG(SOCK_PROXY, DBG1) << "Adding mDNS proxy profile: Host: " << each.name
                              << ", Ip4: " << each.ipv4Address << ", weight: " << each.srv.weight
                              << ", priority: " << each.srv.priority
                              << ", mDNS name: " << each.srv.target;
        services.push_back(std::make_shared<ProxyConfigServiceMDNS>(each));
    }
    return services;
}

}  // namespace net
