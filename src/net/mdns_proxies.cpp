#include <algorithm>

#include "config/site_settings.h"
#include "log/log.h"
#include "net/proxy_config.h"
#include "socket/mdns.h"

namespace net {
namespace {

using namespace std::chrono_literals;
using mdns::QueryResult;

constexpr size_t mostServices = 2;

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
    return mdns::mDNS().executeQuery("_kvq-" + getSiteSetting("COMPANY") + "._tcp.local.",
                                     mdns::PTR, logAnswer, 2s);
}

}  // namespace

std::vector<ProxyConfig> mdnsProxies() {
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

    std::vector<ProxyConfig> configs;
    for (const QueryResult& each : answers) {
        LOG(SOCK_PROXY, DBG1) << "Adding mDNS proxy profile: Host: " << each.name
                              << ", Ip4: " << each.ipv4Address << ", weight: " << each.srv.weight
                              << ", priority: " << each.srv.priority
                              << ", mDNS name: " << each.srv.target;
        ProxyConfig& config = configs.emplace_back();
        config.trust = Trust::None;  // anybody may announce one
        const std::string port = each.srv.port ? ":" + std::to_string(each.srv.port) : "";
        if (!each.ipv4Address.empty())
            config.proxies = SchemeProxies::parse("http=http://" + each.ipv4Address + port);
    }
    return configs;
}

}  // namespace net
