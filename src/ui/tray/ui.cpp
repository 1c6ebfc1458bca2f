#include "ui/tray/ui.h"

#include "agent/endpoint/stats.h"
#include "agent/endpoint/thumbnail.h"
#include "log/log.h"
#include "nls/text.h"
#include "platform/environment.h"
#include "ui/application.h"

UI::UI(Tray& tray) : m_tray(tray), m_aboutEntry(QString::fromStdString(TR("&About..."))) {
    connect(&m_aboutEntry, &QAction::triggered, this, [this] {
        prepare(m_about);
        m_about.showNormal();  // also when it is minimised
        m_about.raise();
        m_about.activateWindow();
    });
}

void UI::fillMenu(const QList<QAction*>& actions) {
    m_tray.menu.clear();
    m_tray.menu.addAction(&m_aboutEntry);
    m_tray.menu.addSeparator();  // which shows only between entries
    m_tray.menu.addActions(actions);
}

void UI::showOnline(bool isOnline) {
    m_tray.icon.setIcon(m_tray.icons.at(isOnline));
}

void UI::showToolTip(const std::string& text) {
    m_tray.icon.setToolTip(QString::fromStdString(text));
}

UIOffline::UIOffline(Tray& tray) : UI(tray) {
    TRACE(HARLEN_CLIENT, DBG1, "UIRunner::UIOffline::UIOffline");
    LOG(NONE, INFO) << "disconnected from service";
    fillMenu({});
    showOnline(false);
    showToolTip(TR("Service not available"));
}

void UIOffline::prepare(AboutDialog& about) {
    about.setStatus(TR("Unable to communicate with service"));
}

UIOnline::UIOnline(Tray& tray, HarlenClient& agent, ev::ContextInterface& context)
    : UI(tray),
      m_agent(agent),
      m_enable(agent.enableAction(), [&agent] { agent.enableAction().start(); }),
      m_connectNow(agent.connectNowAction(), [this] { checkIn(); }),
      m_detectProxy(agent.detectProxyAction(), [&agent] { agent.detectProxyAction().start(); }),
      m_uninstall(agent.uninstallAction(), [&agent] { agent.uninstallAction().start(false); }),
      m_consoleTimer(context.createTimer()) {
    TRACE(HARLEN_CLIENT, DBG1, "UIRunner::UIOnline::UIOnline");
    LOG(NONE, INFO) << "connected to service";
    agent.connectNowAction().eventPassiveResult.connect(
        &m_slots, [this](auto result) { showCheckInResult(result); });
    agent.eventConsoleStatsRequested.connect(
        &m_slots, [this](const auto& requested) { onConsoleStatsRequested(requested); });
    m_consoleTimer->setSingleShot(true);
    m_consoleTimer->eventFired.connect(&m_slots, [this] { lookForConsole(); });
    m_consoleTimer->restart(3000);

    fillMenu({&m_enable.entry, &m_connectNow.entry, &m_detectProxy.entry, &m_uninstall.entry});
    connect(&tray.icon, &QSystemTrayIcon::activated, this, [this](auto reason) {
        if (reason == QSystemTrayIcon::DoubleClick)
            m_agent.connectNowAction().start(false);
    });

    agent.description().eventValueChanged.connect(
        &m_slots, [this](const std::string& text) { showToolTip(text); });
    showToolTip(agent.description().getValue());
    agent.state().eventChanged.connect(&m_slots, [this] { updateTrayIcon(); });
    agent.connectionType().eventChanged.connect(&m_slots, [this] { updateTrayIcon(); });
    agent.passiveAvailable().eventChanged.connect(&m_slots, [this] { updateTrayIcon(); });
    agent.enableAction().availability().eventChanged.connect(&m_slots,
                                                             [this] { updateTrayIcon(); });
    updateTrayIcon();
    agent.ready();
}

void UIOnline::prepare(AboutDialog& about) {
    about.setStatus(m_agent.description().getValue());
    about.setNotificationIndicatorVisible(m_agent.vorlaNotificationEnabled().getValue());
    about.setAuthorizationIndicatorVisible(m_agent.vorlaAuthorizationEnabled().getValue());
    about.setScheduleIndicatorVisible(m_agent.vorlaScheduleEnabled().getValue());
}

void UIOnline::updateTrayIcon() {
    if (m_agent.enableAction().availability().getValue() == Availability::Disabled)
        showOnline(false);
    else if (m_agent.connectionType().getValue() == HarlenClientConnectionType::Passive)
        showOnline(m_agent.passiveAvailable().getValue());
    else
        showOnline(m_agent.state().getValue() == HarlenClientState::Connected);
}

void UIOnline::checkIn() {
    m_isResultWanted = m_agent.connectionType().getValue() == HarlenClientConnectionType::Passive;
    m_agent.connectNowAction().start(true);
}

// All users' processes hear of it.
void UIOnline::showCheckInResult(HarlenClient::ConnectNowAction::PassiveResult result) {
    if (!std::exchange(m_isResultWanted, false))
        return;
    const auto text = [result]() -> std::string {
        using Result = HarlenClient::ConnectNowAction::PassiveResult;
        switch (result) {
            case Result::Succeeded:
                return TR("Check In successful!");
            case Result::NowActive:
                return TR("This #HARLEN_CLIENT is now in active connection mode.");
            case Result::Failed:
                return TR("Unable to Check In at this time.");
        }
        return {};
    }();
    if (!text.empty())
        m_boxes.open(QMessageBoxFactory::information(
            "", nullptr,
            {.title = QString::fromStdString(TR("#COMPANY #HARLEN_CLIENT")),
             .text = QString::fromStdString(text)}));
}

void UIOnline::onConsoleStatsRequested(const HarlenClient::StatsSelection& requested) {
    if (!CEnvironment::IsConsoleSession()) {
        LOG(HARLEN_CLIENT, DBG1) << "ignoring request for console stats -- not the active console";
        return;
    }
    wire::HarlenClient record;
    PerformanceSampler sampler;
    collectHarlenClientStats(record, requested, sampler, true, false, nullptr, grabScreenThumbnail);
    m_agent.submitConsoleStats(record);
}

// When the user comes to the machine's own screen, what the appliance knows of it is out of date.
void UIOnline::lookForConsole() {
    const bool isConsole = CEnvironment::IsConsoleSession();
    m_consoleTimer->restart(isConsole ? 10'000 : 5'000);
    if (isConsole && !m_wasActiveConsole)
        m_agent.requestSendStats();
    m_wasActiveConsole = isConsole;
}
