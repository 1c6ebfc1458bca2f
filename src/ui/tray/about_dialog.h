#pragma once

#include <QDialog>
#include <QLabel>
#include <string>

// Tells which program this is, for which site, and how the agent is doing.
class AboutDialog : public QDialog {
public:
    AboutDialog();

    void setStatus(const std::string& text);  // none: the line goes
    // What the user is told about access to this computer.
    void setNotificationIndicatorVisible(bool visible);
    void setAuthorizationIndicatorVisible(bool visible);
    void setScheduleIndicatorVisible(bool visible);

    // With Control, Alt and Shift held the process crashes, to see what becomes of its dump.
    void accept() override;

private:
    QWidget* makeHeader();
    QWidget* makeBody();

    QLabel* m_statusLabel;
    QLabel* m_status;
    QLabel* m_notification;
    QLabel* m_authorization;
    QLabel* m_schedule;
};
