#include "agent/session/protocol_thread.h"

#include <stop_token>

#include "laspio/connection.h"

using namespace std::chrono_literals;

namespace harlen {

HarlenClientProtocolThread::HarlenClientProtocolThread(HarlenClientLogicInterface& logic)
    : m_logic(logic) {
    m_events.eventConnectionState.connect(&m_slots, [this](HarlenClientState state) {
        if (state == HarlenClientState::Connected)
            m_mute.reset();
    });
    m_events.eventUpgradeRequested.connect(
        &m_slots, [this](const std::string& name, bool reset) { onUpgradeRequested(name, reset); });
    m_events.eventEndpointJob.connect(
        &m_slots, [this](const std::string& job) { onEndpointJobRequested(job); });
}

void HarlenClientProtocolThread::start() {
    if (!m_isOver && !m_thread.isRunning())
        m_thread.start("hc_cxn", [this] { run(); });
}

void HarlenClientProtocolThread::requestConnect(const std::string& host, bool isRepeated) {
    const std::lock_guard lock(m_mutex);
    m_request = {host, isRepeated};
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

void HarlenClientProtocolThread::run() {
    while (const auto request = waitForRequest()) {
        m_events.eventConnectionState.emit(HarlenClientState::Connecting);
        if (request->isRepeated)
            m_mute.emplace(std::vector{tavlo::Category::SOCK, tavlo::Category::SOCK_HTTP,
                                       tavlo::Category::SOCK_PROXY, tavlo::Category::SOCK_RESOLV,
                                       tavlo::Category::LASPIO, tavlo::Category::HARLEN_PROTOCOL});
        ConnectionEnd end;
        try {
            end = serve(request->host);
        } catch (const std::exception& error) {
            LOG(HARLEN_CLIENT, ERROR)
                << "caught exception in connection thread -- ignoring -- " << error.what();
        }
        m_mute.reset();
        m_events.eventConnectionEnded.emit(end);
    }
}

// None when the thread is to end.
std::optional<HarlenClientProtocolThread::Request> HarlenClientProtocolThread::waitForRequest() {
    std::unique_lock lock(m_mutex);
    if (AThread::waitFor(m_requested, lock, {{}}, [this] { return m_request.has_value(); }))
        return {};
    return std::exchange(m_request, {});
}

std::unique_ptr<CTCPSocket> HarlenClientProtocolThread::connect(const std::string& host,
                                                                ConnectionEnd& end) {
    LOG(HARLEN_PROTOCOL, DBG1) << "Attempting connection to " << host;
    ConnectionResult result;
    try {
        result = m_logic.processInterface().connectionFactory().connectApp(
            {host}, "tolvane support desk harlen client full thin", {});
    } catch (const std::exception& error) {
        result.trouble = host + ": " + error.what();
    }
    end = {.isBusy = result.isBusy, .isDateWrong = result.isDateWrong, .trouble = result.trouble};
    if (const CTCPSocket* const socket = result.socket.get()) {
        const std::string address = socket->getTargetAddress();
        LOG(HARLEN_PROTOCOL, INFO)
            << "Proxy connected to " << (address.empty() ? socket->getTargetHost() : address) << ":"
            << socket->getTargetPort() << " via " << socket->getPeerAddress() << ":"
            << socket->getPeerPort();
    }
    return std::move(result.socket);
}

ConnectionEnd HarlenClientProtocolThread::serve(const std::string& host) {
    SessionResult result;
    ConnectionEnd& end = result.end;
    std::unique_ptr<CTCPSocket> socket = connect(host, end);
    if (!socket)
        return end;
    m_logic.settings().setLastConnectedNode(host);
    if (m_upgradeThread)
        m_upgradeThread->endIfCutOff();

    const Way way{.peer = socket->getPeerAddress(),
                  .isProxied = socket->getTargetHost() != socket->getRemoteHost() ||
                               socket->getTargetPort() != socket->getRemotePort()};
    auto connection = std::make_unique<laspio::Connection>(
        std::make_unique<laspio::TCPStream>(std::move(socket)));
    connection->setName("HarlenClient");
    connection->addProtocolHandler(
        std::make_unique<ThinHarlenClientHandler>(m_logic, m_events, m_wakeups, result));
    m_eventLoop.addConnection(std::move(connection));
    // As an event, since the loop forgets a stop() that comes before it runs.
    const std::stop_callback stopLoop(AThread::current().stopToken(), [this] {
        m_eventLoop.runnableContext().getQueue().enqueue([this] { leave(); });
    });
    m_eventLoop.run();

    end.trouble = result.loginTime ? "" : host + ": " + end.trouble;
    if (AThread::current().isStopRequested())
        return end;
    if (const auto wasUseful = judge(result, way)) {
        // One silence speaks against the way alone, as a line may be out for a moment.
        end.wasUseless = !*wasUseful && (!result.isSilent || isSecondTime(host));
        end.isAnotherWayNext = m_logic.processInterface().connectionFactory().judgeConnection(
            host, way.peer, *wasUseful);
    }
    return end;
}

// Whether the appliance and the way to it were of use, where the connection tells.
std::optional<bool> HarlenClientProtocolThread::judge(const SessionResult& result, const Way& way) {
    constexpr int64_t aMinute = 60;
    if (!result.loginTime)
        return result.end.isRefused;
    const int64_t now = clocks::monotonicSeconds(), duration = now - *result.loginTime;
    if (result.end.isDone || result.isQuit || duration >= (result.isSilent ? 5 : 1) * aMinute)
        return true;
    if (result.end.hasMoved)
        return {};
    if (result.isSilent)
        return false;
    if (!way.isProxied || !isSecondTime(way.peer))
        return {};
    return false;
}

// Within ten minutes. Once may be chance.
bool HarlenClientProtocolThread::isSecondTime(const std::string& suspect) {
    const int64_t now = clocks::monotonicSeconds();
    if (suspect == m_suspect && now - m_suspicionTime < 600)
        return true;
    m_suspect = suspect;
    m_suspicionTime = now;
    return false;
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
    if (!m_upgradeThread) {
        LOG(HARLEN_CLIENT, DBG1) << "No pre-existing upgrade thread";
    } else if (m_upgradeThread->isInstalling()) {
        LOG(HARLEN_CLIENT, WARNING) << "Request to upgrade when client was ignored";
        return;
    } else {
        LOG(HARLEN_CLIENT, DBG1) << "Pre-existing upgrade thread is "
                                 << (m_upgradeThread->isRunning() ? "stale." : "not running");
    }
    LOG(HARLEN_CLIENT, NOTICE) << "Starting upgrade using app_chooser name [" << appChooserName
                               << "]";
    m_upgradeThread.reset();  // two at a time would write the same settings
    m_upgradeThread =
        std::make_unique<HarlenClientUpgradeThread>(m_logic, m_events, appChooserName, reset);
}

void HarlenClientProtocolThread::end() {
    m_isOver = true;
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
