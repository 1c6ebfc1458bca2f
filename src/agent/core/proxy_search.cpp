#include "agent/core/proxy_search.h"

#include <system_error>

#include "log/log.h"

namespace harlen {
namespace {

constexpr int limit = 60;  // seconds

}  // namespace

void ProxySearch::start(const CConnectionFactory::Hosts& hosts) {
    start([this, hosts] { return m_factory.findHost(hosts, limit); });
}

void ProxySearch::startForUser() {
    start([this] {
        m_factory.detectProxy(limit, true);
        return std::string();
    });
}

void ProxySearch::start(std::function<std::string()> search) {
    m_thread.wait();  // the one before has told its end, but may not have quite reached it
    try {
        m_thread.start("proxy-detect", [this, search = std::move(search)] {
            std::string host;
            try {
                host = search();
            } catch (const std::exception& error) {
                LOG(HARLEN_CLIENT, ERROR) << "exception detecting proxy settings: " << error.what();
            }
            eventFinished.emit(host);
        });
    } catch (const std::system_error& error) {
        LOG(HARLEN_CLIENT, ERROR) << "can't detect proxy settings: " << error.what();
        eventFinished.emit({});
    }
}

}  // namespace harlen
