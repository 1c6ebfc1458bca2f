#include "ui/callback/pages.h"

#include <QMovie>
#include <QScrollArea>
#include <QStyleOptionButton>
#include <QStylePainter>
#include <QVBoxLayout>
#include <algorithm>

#include "forms/bbcode.h"
#include "nls/text.h"
#include "text/utf.h"
#include "ui/application.h"
#include "ui/forms/plain_text_edit.h"
#include "ui/forms/screen_reader.h"
#include "ui/read_only_text.h"

namespace {

constexpr size_t maxMessageSize = 4096;
constexpr int enoughMessages = 0x40000;  // characters of all together

constexpr int buttonMargin = 9;
constexpr int buttonTextFlags =
    Qt::TextShowMnemonic | Qt::TextWordWrap | Qt::AlignLeft | Qt::AlignVCenter;

QString joinMessages(const std::vector<std::string>& messages) {
    QString all;
    for (const std::string& message : messages) {
        const std::string text = bbcodeToText(message);
        const auto shown = firstBytes(text, maxMessageSize);
        all += "\n\n" + QString::fromUtf8(shown.data(), int(shown.size()));
        if (all.size() > enoughMessages)
            break;
    }
    return all;
}

}  // namespace

QLabel* makeText(const QString& text, Qt::Alignment alignment) {
    auto* label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    label->setMinimumWidth(1);  // a long word doesn't widen the window
    label->setAlignment(alignment);
    return label;
}

QWidget* makeScrolling(QWidget* content) {
    auto* area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    area->setFocusPolicy(Qt::NoFocus);  // it follows the focus of what is in it
    area->setWidgetResizable(true);
    area->setWidget(content);
    return area;
}

QWidget* makeWaitingPage(const QString& text) {
    auto* spinner = new QLabel;
    spinner->setFixedSize(64, 64);
    spinner->setScaledContents(true);
    spinner->setMovie(
        &HarlApplication::graphics().findMovie(GraphicsProvider::Movie::LargeSpinner));

    auto* page = new QWidget;
    page->setAccessibleDescription(text);
    auto* layout = makeLayout<QVBoxLayout>(page, {}, 14);
    layout->addStretch();
    layout->addWidget(spinner, 0, Qt::AlignHCenter);
    layout->addWidget(makeText(text, Qt::AlignHCenter));
    layout->addStretch();
    return page;
}

QWidget* makeMessagesPage(const std::vector<std::string>& messages) {
    auto* text = new PlainTextEdit(joinMessages(messages));
    makeReadOnly(*text);
    auto* page = new QWidget;
    page->setAccessibleDescription(text->accessibleDescription());
    auto* layout = makeLayout<QVBoxLayout>(page, {}, 28);
    layout->addWidget(text);
    layout->addWidget(
        makeText(QString::fromStdString(TR("Please try again later.")), Qt::AlignHCenter));
    return page;
}

MethodButton::MethodButton(const QIcon& icon, const QString& text) : QPushButton(icon, text) {
    QFont bold = font();
    bold.setBold(true);
    setFont(bold);
    setIconSize({32, 32});
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Minimum);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
}

QSize MethodButton::sizeHint() const {
    constexpr int width = 500;
    return {width, heightForWidth(width)};
}

QSize MethodButton::minimumSizeHint() const {
    return {0, iconSize().height() + 2 * buttonMargin};
}

int MethodButton::heightForWidth(int width) const {
    const QRect room = textRect(width, 10'000);
    const int height = fontMetrics().boundingRect(room, buttonTextFlags, text()).height();
    return std::max(height, iconSize().height()) + 2 * buttonMargin;
}

// As the style would, but with lines.
void MethodButton::paintEvent(QPaintEvent*) {
    QStylePainter painter(this);
    QStyleOptionButton option;
    initStyleOption(&option);
    painter.drawControl(QStyle::CE_PushButtonBevel, option);
    // On the other side in languages that are written from right to left.
    const auto place = [this](const QRect& part) {
        return QStyle::visualRect(layoutDirection(), rect(), part);
    };
    icon().paint(&painter, place({buttonMargin, 0, iconSize().width(), height()}));
    painter.drawItemText(place(textRect(width(), height())), buttonTextFlags, palette(),
                         isEnabled(), text(), QPalette::ButtonText);
}

QRect MethodButton::textRect(int width, int height) const {
    const int left = iconSize().width() + 2 * buttonMargin;
    return {left, 0, width - left - buttonMargin, height};
}

AccessKeyPage::AccessKeyPage()
    : m_edit(new QLineEdit), m_error(makeText(QString::fromStdString(TR("Please enter a value")))) {
    auto* label = makeText(QString::fromStdString(TR("Session Key")));
    label->setBuddy(m_edit);
    m_edit->setAccessibleName(label->text());
    m_error->setStyleSheet("color: rgb(192, 28, 40)");
    m_error->hide();
    setFocusProxy(m_edit);

    auto* layout = makeLayout<QVBoxLayout>(this, {}, 7);
    layout->addWidget(label);
    layout->addWidget(m_edit);
    layout->addWidget(m_error);
    layout->addStretch();
}

bool AccessKeyPage::validate() {
    const bool isMissing = key().empty();
    m_error->setVisible(isMissing);
    m_edit->setAccessibleDescription(isMissing ? m_error->text() : QString());
    if (isMissing)
        takeFocusTo(*m_edit);
    return !isMissing;
}
