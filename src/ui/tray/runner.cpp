#include "ui/tray/runner.h"

#include <unistd.h>

#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QTimer>
#include <chrono>

#include "host/desktop/screen.h"
#include "host/desktop/settings.h"
#include "host/shell/shortcuts.h"
#include "log/log.h"
#include "platform/singleton_app.h"
#include "runtime/async.h"
#include "runtime/thread.h"
#include "text/strings.h"
#include "ui/application.h"
#include "ui/tray/service_connection.h"
#include "ui/tray/ui.h"

namespace {

// For whoever looks into the log for what he misses. The README tells more.
void tellWhatTheDesktopLacks() {
    if (qEnvironmentVariableIsSet("WAYLAND_DISPLAY") && host::screen().probe().first)
        LOG(HARLEN_CLIENT, WARNING) << "This desktop runs on Wayland and shows nobody its "
                                       "screen. KDE does, GNOME with the package "
                                       "libpipewire-0.3-0, and all do on Xorg.";
    if (!QSystemTrayIcon::isSystemTrayAvailable())
        LOG(HARLEN_CLIENT, WARNING) << "This desktop shows no icons of programs in its panel, so "
                                       "the user doesn't see the agent. On GNOME an extension "
                                       "shows them.";
}

// GNOME's extension now and then drops an icon that has just come, and may do so again. A panel
// that has the icon ignores this. Where Qt shows the icon in another way, it has no such connection
// or no such name on the bus.
void announceIconAgain() {
    constexpr auto watcher = "org.kde.StatusNotifierWatcher";
    // Qt's name for the first icon of a process, and for its connection
    const auto icon = QString("org.kde.StatusNotifierItem-%1-1").arg(getpid());
    auto call = QDBusMessage::createMethodCall(watcher, "/StatusNotifierWatcher", watcher,
                                               "RegisterStatusNotifierItem");
    call << icon;
    const QDBusConnection connection(icon);
    if (connection.isConnected() && connection.interface()->isServiceRegistered(icon))
        connection.send(call);
}

class Session {
public:
    Session(const std::string& endpoint, signals::signal<std::string>& urlOpen)
        : m_endpoint(endpoint) {
        m_application.eventURLOpen.connect(urlOpen);
        m_tray.icon.show();
        m_timer->eventFired.connect(&m_slots, [this] { followService(); });
        m_timer->restart(2000);
        for (const int seconds : {5, 10, 20, 40, 80})
            QTimer::singleShot(seconds * 1000, &m_application, announceIconAgain);
        // The panel may come later than its icons.
        QTimer::singleShot(30'000, &m_application, tellWhatTheDesktopLacks);
    }

    int exec() { return m_application.exec(); }

private:
    void followService();
    void connectToService();
    void onFarewell();

    const std::string& m_endpoint;
    HarlApplication m_application;
    ev::Context m_context{m_application.queue()};
    Tray m_tray;
    std::unique_ptr<ServiceConnection> m_service;  // none: offline
    std::unique_ptr<UI> m_ui = std::make_unique<UIOffline>(m_tray);
    const std::unique_ptr<ev::Timer> m_timer = m_context.createTimer();
    std::unique_ptr<ev::Async<void>> m_search;
    std::string m_lastFailure;  // of the search, which goes on for as long as the service is away
    signals::has_slots m_slots;
};

void Session::followService() {
    if (AThread::current().isStopRequested())
        throw ev::ExitException(0, "");
    host::followSharedDesktop();
    if (m_service && m_service->isOver()) {
        m_ui = std::make_unique<UIOffline>(m_tray);
        m_service.reset();
    } else if (!m_service && (!m_search || m_search->isDone())) {
        m_search = std::make_unique<ev::Async<void>>(
            m_context, [endpoint = m_endpoint] { ServiceConnection::findOut(endpoint); },
            [this](std::future<void> found) {
                try {
                    found.get();
                    connectToService();
                    m_lastFailure.clear();
                } catch (const std::exception& error) {
                    if (std::exchange(m_lastFailure, error.what()) != error.what())
                        LOG(HARLEN_CLIENT, ERROR)
                            << "failed to connect to service -- " << error.what();
                }
            },
            std::chrono::milliseconds::zero());
    }
}

void Session::connectToService() {
    auto service = std::make_unique<ServiceConnection>(m_context, m_endpoint);
    service->agent().eventFarewell.connect(
        &m_slots, [this] { onFarewell(); }, m_context.getCallDelegator(),
        signals::Delivery::AlwaysQueued);
    const auto show = [this, &agent = service->agent()] {
        m_ui = std::make_unique<UIOnline>(m_tray, agent, m_context);
    };
    service->eventLanguageChanged.connect(&m_slots, show);
    show();
    m_service = std::move(service);
}

void Session::onFarewell() {
    LOG(HARLEN_CLIENT, INFO) << "received farewell from service -- exiting";
    throw ev::ExitException(0, "");
}

}  // namespace

int UIRunner::run() {
    ASingletonApp guard(lockName(), false);
    if (useSingleInstanceLock && !guard.tryLock(std::chrono::seconds(3), false)) {
        LOG(HARLEN_CLIENT, INFO) << "another process running the UI is running already -- "
                                    "returning 31";
        return 31;
    }
    // Or else its windows may have the wrong size for as long as the user is logged on.
    host::waitForDesktopSettings({std::chrono::seconds(5), &AThread::current().stopFlag()});
    try {
        return Session(m_endpoint, eventURLOpen).exec();
    } catch (const ev::ExitException& exit) {
        LOG(HARLEN_CLIENT, INFO) << "exit exception caught -- " << exit.text() << " ("
                                 << exit.code() << ")";
        return exit.code();
    }
}

// Each installation has its own.
std::string UIRunner::lockName() const {
    return "harl-ui-" + std::to_string(hashText(m_endpoint));
}
