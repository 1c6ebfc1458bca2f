#include "ui/tray/about_dialog.h"

#include <QDialogButtonBox>
#include <QGridLayout>

#include "config/site_settings.h"
#include "crash/crash_dump.h"
#include "nls/text.h"
#include "platform/environment.h"
#include "ui/application.h"

namespace {

QLabel* makeLabel(const char* name, const std::string& text) {
    auto* label = new QLabel(QString::fromStdString(text));
    label->setObjectName(name);
    label->setTextFormat(Qt::PlainText);
    return label;
}

QLabel* makeWrapped(const char* name, const std::string& text) {
    QLabel* const label = makeLabel(name, text);
    label->setWordWrap(true);
    return label;
}

}  // namespace

AboutDialog::AboutDialog() {
    setObjectName("AboutDialog");
    setWindowFlag(Qt::WindowContextHelpButtonHint, false);
    setWindowTitle(QString::fromStdString(TR("About #HARLEN_CLIENT")));

    auto* layout = new QVBoxLayout(this);
    layout->setSpacing(0);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(makeHeader());
    layout->addWidget(makeBody(), 1);
    // The dialog grows and shrinks with what it shows.
    layout->setSizeConstraint(QLayout::SetFixedSize);
}

QWidget* AboutDialog::makeHeader() {
    auto* header = new QFrame;
    // Light in a dark theme, too, as the logo's own ground.
    header->setPalette(QPalette(Qt::black, QColor(255, 251, 247)));
    header->setAutoFillBackground(true);

    QLabel* const logo = makeLabel("logoLabel", "");
    logo->setFixedSize(66, 66);
    logo->setScaledContents(true);
    logo->setPixmap(HarlApplication::graphics().icon(GraphicsProvider::Icon::App).pixmap(256));
    QLabel* const title = makeLabel("label_2", TR("#PRODUCT - #HARLEN_CLIENT"));
    title->setFont(QFont("Arial", 16));

    auto* layout = new QHBoxLayout(header);
    layout->setSpacing(16);
    layout->setContentsMargins(20, 20, 20, 20);
    layout->addWidget(logo);
    layout->addWidget(title, 1);
    return header;
}

QWidget* AboutDialog::makeBody() {
    auto* body = new QWidget;
    auto* layout = new QGridLayout(body);
    layout->setSpacing(12);
    layout->setContentsMargins(20, 20, 20, 20);
    layout->setColumnStretch(1, 1);
    layout->setColumnMinimumWidth(1, 420);

    const auto addLine = [layout](QLabel* caption, QLabel* value) {
        const int row = layout->rowCount();
        layout->addWidget(caption, row, 0, Qt::AlignTop);
        layout->addWidget(value, row, 1);
        return value;
    };
    const auto addNotice = [layout](QLabel* notice) {
        layout->addWidget(notice, layout->rowCount(), 1);
        return notice;
    };
    addLine(makeLabel("label_3", TR("Build:")),
            makeLabel("buildLabel", CEnvironment::GetBuildVersion()));
    addLine(makeLabel("label_5", TR("Address:")),
            makeLabel("addressLabel", getSiteSetting("WWWHOST")));
    m_statusLabel = makeLabel("statusLabelLabel", TR("Status:"));
    m_status = addLine(m_statusLabel, makeWrapped("statusLabel", ""));
    m_notification = addNotice(
        makeWrapped("notificationIndicator",
                    TR("This #HARLEN_CLIENT is configured to send a notification when accessed.")));
    m_authorization = addNotice(
        makeWrapped("authorizationIndicator",
                    TR("This #HARLEN_CLIENT requires authorization before it can accessed.")));
    m_schedule = addNotice(makeWrapped(
        "vorlaScheduleIndicator", TR("Access to this #HARLEN_CLIENT is limited by a schedule.")));
    addNotice(makeWrapped("label_7", TR("Copyright #COPYRIGHT_YEAR #FORMAL_COMPANY")));
    for (QLabel* each : {m_statusLabel, m_status, m_notification, m_authorization, m_schedule})
        each->hide();

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok);
    buttons->setObjectName("buttonBox");
    connect(buttons, &QDialogButtonBox::accepted, this, &AboutDialog::accept);
    layout->addWidget(buttons, layout->rowCount(), 0, 1, -1);
    return body;
}

void AboutDialog::setStatus(const std::string& text) {
    m_status->setText(QString::fromStdString(text));
    m_statusLabel->setVisible(!text.empty());
    m_status->setVisible(!text.empty());
}

void AboutDialog::setNotificationIndicatorVisible(bool visible) {
    m_notification->setVisible(visible);
}
void AboutDialog::setAuthorizationIndicatorVisible(bool visible) {
    m_authorization->setVisible(visible);
}
void AboutDialog::setScheduleIndicatorVisible(bool visible) {
    m_schedule->setVisible(visible);
}

void AboutDialog::accept() {
    constexpr Qt::KeyboardModifiers all = Qt::ControlModifier | Qt::AltModifier | Qt::ShiftModifier;
    if ((QGuiApplication::keyboardModifiers() & all) == all)
        CrashNow("qel-harl manual crash");
    QDialog::accept();
}
