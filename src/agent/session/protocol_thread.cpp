#include "agent/session/protocol_thread.h"

#include <algorithm>
#include <stop_token>

#include "agent/session/client_handler.h"
#include "laspio/connection.h"

using namespace std::chrono_literals;

namespace harlen {

HarlenClientProtocolThread::HarlenClientProtocolThread(HarlenClientLogicInterface& logic)
    : m_logic(logic) {
    m_events.eventConnectionState.connect(&m_slots, [this](HarlenClientState state) {
        if (state == HarlenClientState::Connected)
            m_loginTime = clocks::monotonicSeconds();
    });
    m_events.eventTimeout.connect(&m_slots, [this] {
        constexpr int64_t soon = 300;
        if (m_loginTime && clocks::monotonicSeconds() - *m_loginTime < soon)
            m_loginTime.reset();
    });
    m_events.eventUpgradeRequested.connect(
        &m_slots, [this](const std::string& name, bool reset) { onUpgradeRequested(name, reset); });
    m_events.eventEndpointJob.connect(
        &m_slots, [this](const std::string& job) { onEndpointJobRequested(job); });
}

void HarlenClientProtocolThread::start() {
    if (!m_thread.isRunning())
        m_thread.start("hc_cxn", [this] { run(); });
}

void HarlenClientProtocolThread::requestConnect() {
    const std::lock_guard lock(m_mutex);
    m_isConnectRequested = true;
    m_requested.notify_all();
}

void HarlenClientProtocolThread::disconnect() {
    if (checkRequestAllowed("harlen::HarlenClientProtocolThread::disconnect"))
        m_events.eventDisconnect.emit();
}

void HarlenClientProtocolThread::requestUnharlToServer() {
    const char* const name = "harlen::HarlenClientProtocolThread::requestUnharlToServer";
    TRACE(HARLEN_CLIENT, DBG1, name);
    if (checkRequestAllowed(name))
        m_events.eventUnharlToServer.emit();
}

void HarlenClientProtocolThread::uploadStats(const wire::HarlenClient& record,
                                             const HarlenClientEvents::StatsSelection& selection) {
    if (checkRequestAllowed("harlen::HarlenClientProtocolThread::uploadStats"))
        m_events.eventUploadStats.emit(record, selection);
}

bool HarlenClientProtocolThread::checkRequestAllowed(const char* name) const {
    if (m_thread.isRunning() && m_eventLoop.isRunning())
        return true;
    LOG(HARLEN_PROTOCOL, WARNING) << "Ignoring " << name << " request since "
                                  << (m_thread.isRunning() ? "event loop" : "thread")
                                  << " is not running.";
    return false;
}

std::string HarlenClientProtocolThread::currentHost() const {
    const std::lock_guard lock(m_mutex);
    return m_connectedHost;
}

void HarlenClientProtocolThread::run() {
    std::vector<std::string> hosts;
    size_t next = 0;
    while (waitForRequest()) {
        if (auto present = applianceHosts(); present != hosts) {
            hosts = std::move(present);
            next = 0;
        }
        if (hosts.empty()) {
            interruptibleSleep(1s);  // the request stays until there is one
            continue;
        }

        m_loginTime.reset();
        m_events.eventConnectionState.emit(HarlenClientState::Connecting);
        try {
            serve(hosts[next]);
        } catch (const std::exception& error) {
            LOG(HARLEN_CLIENT, ERROR)
                << "caught exception in connection thread -- ignoring -- " << error.what();
        }
        if (!m_loginTime || m_logic.isConnectionThresholdExceeded())
            next = (next + 1) % hosts.size();
        {
            const std::lock_guard lock(m_mutex);
            m_isConnectRequested = false;
        }
        m_events.eventConnectionState.emit(HarlenClientState::Disconnected);
    }
}

// False when the thread is to end.
bool HarlenClientProtocolThread::waitForRequest() {
    std::unique_lock lock(m_mutex);
    return AThread::waitFor(m_requested, lock, {{}}, [this] { return m_isConnectRequested; }) ==
           host::Error::None;
}

std::vector<std::string> HarlenClientProtocolThread::applianceHosts() const {
    std::vector<std::string> hosts = m_logic.getClusterNodesAddresses();
    for (std::string& host : getSiteHosts()) {
        if (!host.empty() && std::ranges::find(hosts, host) == hosts.end())
            hosts.push_back(std::move(host));
    }
    return hosts;
}

std::unique_ptr<CTCPSocket> HarlenClientProtocolThread::connect(const std::string& host) {
    LOG(HARLEN_PROTOCOL, DBG1) << "Attempting connection to " << host;
    ConnectionResult result;
    try {
        result = m_logic.processInterface().connectionFactory().connectApp(
            {host}, "tolvane support desk harlen client full thin", {});
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "caught exception trying to create socket to appliance ["
                                  << error.what() << "]";
    }
    m_isBusy = result.isBusy;
    m_isDateWrong = result.isDateWrong;
    std::unique_ptr<CTCPSocket> socket = std::move(result.socket);
    if (!socket) {
        LOG(HARLEN_CLIENT, ERROR) << "Could not connect to appliance";
        return nullptr;
    }
    const std::string address = socket->getTargetAddress();
    LOG(HARLEN_CLIENT, INFO) << "Proxy connected to "
                             << (address.empty() ? socket->getTargetHost() : address) << ":"
                             << socket->getTargetPort() << " via " << socket->getPeerAddress()
                             << ":" << socket->getPeerPort();
    return socket;
}

void HarlenClientProtocolThread::serve(const std::string& host) {
    std::unique_ptr<CTCPSocket> socket = connect(host);
    if (!socket)
        return;
    {
        const std::lock_guard lock(m_mutex);
        m_connectedHost = host;
    }
    m_logic.settings().setLastConnectedNode(host);

    const std::string peer = socket->getPeerAddress();
    auto connection = std::make_unique<laspio::Connection>(
        std::make_unique<laspio::TCPStream>(std::move(socket)));
    connection->setName("HarlenClient");
    connection->addProtocolHandler(
        std::make_unique<ThinHarlenClientHandler>(m_logic, m_events, m_wakeups));
    m_eventLoop.addConnection(std::move(connection));
    // As an event, since the loop forgets a stop() that comes before it runs.
    const std::stop_callback stopLoop(AThread::current().stopToken(), [this] {
        m_eventLoop.runnableContext().getQueue().enqueue([this] { leave(); });
    });
    m_eventLoop.run();
    if (!m_loginTime && AThread::current().isStopRequested())
        return;
    m_logic.processInterface().connectionFactory().judgeConnection(host, peer, bool(m_loginTime));
}

void HarlenClientProtocolThread::onEndpointJobRequested(const std::string& job) {
    if (m_upgradeThread && m_upgradeThread->isInstalling())
        LOG(HARLEN_PROTOCOL, NOTICE) << "ignoring endpoint job launch request because an upgrade "
                                        "request has been previous received";
    else
        m_logic.processInterface().launchEndpointJob(job);
}

void HarlenClientProtocolThread::onUpgradeRequested(const std::string& appChooserName, bool reset) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::HarlenClientProtocolThread::onUpgradeRequested");
    LOG(HARLEN_CLIENT, NOTICE) << "Received request to start upgrade connection.";
    if (m_upgradeThread && m_upgradeThread->isInstalling()) {
        LOG(HARLEN_CLIENT, WARNING) << "Request to upgrade when client was ignored";
        return;
    }
    LOG(HARLEN_CLIENT, NOTICE) << "Starting upgrade using app_chooser name [" << appChooserName
                               << "]";
    m_upgradeThread.reset();  // two at a time would write the same settings
    m_upgradeThread =
        std::make_unique<HarlenClientUpgradeThread>(m_logic, m_events, appChooserName, reset);
}

void HarlenClientProtocolThread::end() {
    m_thread.requestStop();
    m_thread.wait({5s});
}

// Ends the session, if there is one, with the answers that the appliance waits for, such as which
// accounts have their new passwords. It has to take them soon.
void HarlenClientProtocolThread::leave() {
    const bool isLoggedIn = m_events.eventDisconnect.connectionCount() > 0;
    m_events.eventDisconnect.emit();
    m_eventLoop.runnableContext().getQueue().postDelayed([this] { m_eventLoop.stop(); },
                                                         isLoggedIn ? 3000 : 0);
}

}  // namespace harlen
