#pragma once

#include "agent/common/harlen_client.h"
#include "runtime/context.h"
#include "ui/tray/about_dialog.h"
#include "ui/tray/action_handler.h"
#include "ui/tray/tray.h"

// What the user sees of the agent at a time. The next one takes the tray over before this one goes,
// with all its windows.
class UI : public QObject {
protected:
    explicit UI(Tray& tray);

    void fillMenu(const QList<QAction*>& actions);
    void showOnline(bool isOnline);
    void showToolTip(const std::string& text);
    // Brings the dialog up to date.
    virtual void prepare(AboutDialog& about) = 0;

    Tray& m_tray;

private:
    AboutDialog m_about;
    QAction m_aboutEntry;
};

// While there is no service.
class UIOffline : public UI {
public:
    explicit UIOffline(Tray& tray);

private:
    void prepare(AboutDialog& about) override;
};

// Shows the agent and has it do what the user wants. Before the machine's own screen it also takes
// the statistics that only a process of the user can take.
class UIOnline : public UI {
public:
    UIOnline(Tray& tray, HarlenClient& agent, ev::ContextInterface& context);

private:
    void prepare(AboutDialog& about) override;
    void updateTrayIcon();
    void checkIn();
    void showCheckInResult(HarlenClient::ConnectNowAction::PassiveResult result);
    void onConsoleStatsRequested(const HarlenClient::StatsSelection& requested);
    void lookForConsole();

    HarlenClient& m_agent;
    ContinuousActionHelper m_enable;
    MomentaryActionHelper m_connectNow;
    MomentaryActionHelper m_detectProxy;
    MomentaryActionHelper m_uninstall;
    QMessageBoxFactory::OpenBoxes m_boxes;

    bool m_isResultWanted = false;  // of a check-in that was asked for here
    bool m_wasActiveConsole = false;
    const std::unique_ptr<ev::Timer> m_consoleTimer;
    signals::has_slots m_slots;
};
