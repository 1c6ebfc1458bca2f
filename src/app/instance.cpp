#include "app/instance.h"

#include <unistd.h>

#include <mutex>
#include <stdexcept>

#include "agent/core/product_type.h"
#include "app/deploy_parameters.h"
#include "app/launch.h"
#include "app/legacy_installation.h"
#include "app/run.h"
#include "app/session_link.h"
#include "host/memory.h"
#include "host/user.h"
#include "log/config.h"
#include "nls/translator.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "service/service_win32.h"
#include "text/strings.h"

using namespace std::chrono_literals;
namespace names = harlen::remote::names;

namespace dharl {
namespace {

constexpr int stoppedByThread = 12;
constexpr int endedForUpgrade = 17;

std::mutex currentMutex;
Instance* current = nullptr;
std::optional<int> earlyEnd;  // ordered before there was one

// Any user may talk to the service.
constexpr auto servicePerms =
    "D:PAI(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICIIO;GA;;;CO)(A;OICI;0x1200a9;;;BU)"
    "(A;OICI;DCLCRPCR;;;BU)";

// But only with the programs of this installation.
void checkPeer(ipc::MessageStream* stream) {
    const ipc::PeerIdentity peer = stream->peerIdentity();
    if (!equalsIgnoreCase(peer.bin.getDirectory(), CEnvironment::GetExePath().getDirectory()))
        throw std::runtime_error("invalid binary path of peer");
    if (peer.uid == peer.accountableUser)  // some can have thousands of ids
        host::rememberUser(peer.uid);      // his home gets what has to go with the agent
}

}  // namespace

Instance::Presence::Presence(Instance& instance) {
    const std::lock_guard lock(currentMutex);
    if (earlyEnd)
        throw ev::ExitException(*earlyEnd, {});
    current = &instance;
}

Instance::Presence::~Presence() {
    const std::lock_guard lock(currentMutex);
    current = nullptr;
}

Instance::Instance(const std::string& endpoint, AConfigDB& settings, AConfigDB& proxySettings,
                   Kind kind)
    : m_kind(kind),
      m_proxyPrompt(kind == Kind::Combined ? std::make_optional<ProxiedProxyGUIClient>(m_server)
                                           : std::nullopt),
      m_factory(proxySettings, m_proxyPrompt ? &*m_proxyPrompt : nullptr, 's'),
      m_application(m_context, settings, m_factory),
      m_agent(m_context, m_factory, settings) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::Instance::runService_p");
    m_application.handleCommandLine();
    transferDeployTimeInfo(m_agent.settings(), m_factory);
    loadLanguage();
    if (getProductType() == ProductType::Tolvane)
        m_callbackButton.emplace(m_agent.logic(), m_agent.logic().session().events(),
                                 m_agent.sessionClient(), m_application.nls(), m_server);
    connectSignals();
    listen(endpoint);
    m_agent.ready();
    m_rest.eventFired.connect(&m_slots, host::releaseMemory);
    m_rest.start();
}

// An agent that has no key yet speaks the language that its appliance prefers.
void Instance::loadLanguage() try {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::`anonymous-namespace'::fetchAndLoadRDF");
    const std::string code = m_application.nls().localeCode(false);
    const std::string key = code.empty() ? m_agent.settings().authKey() : "";
    if (!m_application.nls().loadGlobalRDF(code, key, false))
        throw std::runtime_error("could not fetch or load");
} catch (const std::exception& error) {
    LOG(HARLEN_CLIENT, ERROR) << "fetchAndLoadRDF failed -- " << error.what();
}

void Instance::connectSignals() {
    const auto onQueue = [this](auto& signal, auto slot) {
        signal.connect(&m_slots, slot, m_context.getCallDelegator(),
                       signals::Delivery::AlwaysQueued);
    };
    onQueue(m_agent.eventRespawn, [] { throw Respawn(); });
    onQueue(m_agent.state().eventChanged, [this](const auto& change) {
        if (change.newValue == HarlenClientState::Uninstalled)
            onUninstalled(change.newText);
        else if (change.valueChanged && change.newValue == HarlenClientState::Connected)
            m_application.nls().askForChoice(m_agent.settings().authKey());
    });

    onQueue(m_application.nls().eventLoaded, [this] { m_agent.speak(); });

    m_agent.sessionClient().eventLaunchWQC.connect(
        &m_slots, [](auto& program, auto& startInfo, auto& desktop) {
            if (!launchSupportSession(program, startInfo, desktop))
                throw std::runtime_error("the session client didn't start");
        });
    m_agent.eventAboutToUpgrade.connect(&m_slots, installer_about_to_upgrade);
    m_agent.eventTerminateForUpgrade.connect(&m_slots, [this] { onTerminateForUpgrade(); });
}

void Instance::listen(const std::string& endpoint) {
    m_offer.function(
        names::launchSession, [this](const auto& link) { launchSession(link.value); }, &m_links);
    m_offer.function(names::indicateFarewell, [this] { onFarewell(); });
    m_offer.function(names::language, [this] {
        const std::string code = currentTranslator().localeCode();
        return std::pair(code, m_application.nls().lastDownloadedRDFFilename(code));
    });
    m_offer.event(names::languageChanged, m_application.nls().eventLoaded);
    m_server.transport().eventVerifyStream.connect(&m_slots, checkPeer);
    m_server.transport().listen(
        endpoint, m_kind == Kind::Service ? FilePerms(servicePerms) : FilePerms::ownerOnly());
}

int Instance::exec() {
    const int exitCode = m_context.exec();
    return exitCode == ev::RunnableQueue::stopped ? stoppedByThread : exitCode;
}

void Instance::quit(int exitCode) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::Instance::quit");
    const std::lock_guard lock(currentMutex);
    if (current)
        current->m_context.enqueue([exitCode] { throw ev::ExitException(exitCode, {}); });
    else
        earlyEnd = exitCode;
}

void Instance::setEnabled(bool enabled) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::Instance::setEnabled");
    const std::lock_guard lock(currentMutex);
    if (!current)
        return;
    current->m_context.enqueue([&agent = current->m_agent, enabled] {
        HarlenClient::EnableAction& action = agent.enableAction();
        if (enabled && !action.isRunning().getValue())
            action.start();
        else if (!enabled && action.isRunning().getValue())
            action.stop();
    });
}

void Instance::onUninstalled(const std::string& reason) {
    if (m_isFarewellSaid)
        throw ev::ExitException(0, {});
    m_shown.eventFarewell();
    throw Uninstall(reason, true);
}

// On the thread of the upgrade. The process ends at once, as the new version may be waiting for it.
void Instance::onTerminateForUpgrade() {
    LOG(HARLEN_CLIENT, INFO) << "terminating for upgrade";
    if (m_kind == Kind::Service) {
        m_shown.eventFarewell();
        m_context.waitForFlush({2s});  // it leaves from there
    }
    m_agent.logic().session().end();
    installer_terminate_for_upgrade(m_context);
    AServiceWin32::CreateDeadmanThread(2s);  // the log may hang
    tavlo::flush();
    _exit(endedForUpgrade);
}

// On a thread of its own, as the caller may hold up whoever looks for his desktop.
void Instance::launchSession(const std::string& link) {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::`anonymous-namespace'::handleLaunchSessionFromURL");
    if (!m_agent.settings().allowPortalsToStartSession()) {
        LOG(HARLEN_CLIENT, ERROR)
            << "launchSessionFromURL called when not configured to be allowed";
        return;
    }
    const auto startInfo = startInfoOf(link);
    if (!startInfo)
        return;
    const auto& call = dato::rp::Server::currentInvokation();
    const auto caller = m_server.transport().peerIdentity(call.address);
    m_context.enqueue([this, startInfo = *startInfo, user = call.request.sender->user,
                       desktop = harlen::desktopOf(caller.pid, caller.uid)] {
        m_agent.sessionClient().spawnSessionFromLink(startInfo, user, desktop);
    });
}

void Instance::onFarewell() {
    TRACE(HARLEN_CLIENT, DBG1, "dharl::`anonymous-namespace'::handleFarewellIndication");
    const auto peer =
        m_server.transport().peerIdentity(dato::rp::Server::currentInvokation().address);
    if (peer.pid == 0)
        throw std::runtime_error("ignoring farewell message not from any peer");
    if (peer.uid != CEnvironmentUser::GetCurrentProcessUserId())
        throw std::runtime_error("ignoring farewell message not from same user");
    if (m_kind == Kind::Service)
        m_shown.eventFarewell();
    m_isFarewellSaid = true;
    m_agent.uninstallAction().start(true);
}

}  // namespace dharl
