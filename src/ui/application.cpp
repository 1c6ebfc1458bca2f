#include "ui/application.h"

#include <QAccessible>
#include <QBackingStore>
#include <QFileOpenEvent>
#include <QLineEdit>
#include <QLocale>
#include <QScopedValueRollback>
#include <QScreen>
#include <QTimer>
#include <QTranslator>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <clocale>
#include <memory>
#include <stdexcept>
#include <tuple>

#include "host/desktop/screen.h"
#include "log/log.h"
#include "nls/text.h"
#include "nls/translator.h"
#include "platform/command_line_args.h"
#include "runtime/thread.h"

namespace {

// Makes the texts of Qt and of its forms those of the language pack.
class CQTTranslator : public QTranslator {
public:
    using QTranslator::QTranslator;

    QString translate(const char*, const char* text, const char*, int) const override {
        // By this Qt asks how to lay out windows. Not all packs know that.
        if (std::string_view(text) == "QT_LAYOUT_DIRECTION")
            return directionOf(currentTranslator().localeCode());
        return QString::fromStdString(TR(text));
    }
    bool isEmpty() const override { return false; }

private:
    static QString directionOf(const std::string& locale) {
        const bool turns =
            QLocale(QString::fromStdString(locale)).textDirection() == Qt::RightToLeft;
        return turns ? "RTL" : "LTR";
    }
};

// Qt ends the process when it finds no screen, and can't be stopped while it waits for a busy one.
void requireScreen() {
    if (qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        return;
    auto [missing, error] = host::screen().probe();
    while (error == host::Error::TimedOut && interruptibleSleep(std::chrono::milliseconds(250)))
        std::tie(missing, error) = host::screen().probe();
    if (missing == 1)
        throw std::runtime_error("there is no screen to show windows on");
}

// Qt 5 rounds the scale to a whole number unless it is told otherwise. Below 125 % it may: where a
// desktop names no scale, windows would follow the few per cent that the X server has measured.
void chooseScale() {
    constexpr int dpiAt125Percent = 120;
    if (std::ranges::any_of(host::screen().displays(), [](const host::Display& display) {
            return display.dpi >= dpiAt125Percent;
        }))
        QGuiApplication::setHighDpiScaleFactorRoundingPolicy(
            Qt::HighDpiScaleFactorRoundingPolicy::PassThrough);
    // Plasma forbids Qt to look for the scale, as it names those of the screens, but on Wayland it
    // names none.
    if (qEnvironmentVariableIsSet("WAYLAND_DISPLAY") &&
        !qEnvironmentVariableIsSet("QT_SCREEN_SCALE_FACTORS"))
        qunsetenv("QT_AUTO_SCREEN_SCALE_FACTOR");
    QCoreApplication::setAttribute(Qt::AA_EnableHighDpiScaling);
    QCoreApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);
}

// After a change of scale Qt 5 goes on with windows and pictures of the old one. Of the icon in the
// panel it takes care itself; that would turn black.
void renewWindows() {
    for (QWidget* each : QApplication::topLevelWidgets()) {
        if (!each->windowHandle() || each->inherits("QSystemTrayIconSys"))
            continue;
        each->windowHandle()->resize(each->size());
        if (QBackingStore* const picture = each->backingStore())
            picture->resize({1, 1});
        each->update();
    }
}

QString dots(const QString& text) {
    return QString(text.size(), u'•');
}

QAccessible::UpdateHandler nextHandler = nullptr;  // without one Qt tells the screen readers
const QObject* gettingFocus = nullptr;

void mendEvent(QAccessibleEvent* event);

void tellScreenReaders(QAccessibleEvent&& event) {
    if (nextHandler)
        return nextHandler(&event);
    QAccessible::installUpdateHandler(nullptr);
    QAccessible::updateAccessibility(&event);
    QAccessible::installUpdateHandler(mendEvent);
}

// Qt 5 tells screen readers each letter that is typed, also where the window shows dots. And it
// tells them that the cursor has moved in a field before it tells of the focus: they take that for
// typing, and don't say what the field asks for.
void mendEvent(QAccessibleEvent* event) {
    auto* const field = qobject_cast<QLineEdit*>(event->object());
    if (field && field == gettingFocus)
        return;
    const bool isSecret = field && field->echoMode() != QLineEdit::Normal;
    switch (isSecret ? event->type() : QAccessible::InvalidEvent) {
        case QAccessible::TextInserted: {
            const auto* typed = static_cast<QAccessibleTextInsertEvent*>(event);
            return tellScreenReaders(QAccessibleTextInsertEvent(field, typed->changePosition(),
                                                                dots(typed->textInserted())));
        }
        case QAccessible::TextRemoved: {
            const auto* deleted = static_cast<QAccessibleTextRemoveEvent*>(event);
            return tellScreenReaders(QAccessibleTextRemoveEvent(field, deleted->changePosition(),
                                                                dots(deleted->textRemoved())));
        }
        case QAccessible::TextUpdated: {
            const auto* changed = static_cast<QAccessibleTextUpdateEvent*>(event);
            return tellScreenReaders(QAccessibleTextUpdateEvent(field, changed->changePosition(),
                                                                dots(changed->textRemoved()),
                                                                dots(changed->textInserted())));
        }
        default:
            tellScreenReaders(std::move(*event));
    }
}

}  // namespace

detail::ApplicationArguments::ApplicationArguments() {
    requireScreen();
    for (const std::string& argument : CCmdLineArgs::current())
        texts.push_back(const_cast<char*>(argument.c_str()));
    // On Wayland GNOME knows neither name nor icon of Qt's windows, and boxes lie below others. By
    // a variable the programs that this one starts would go by X11, too.
    if (qgetenv("XDG_CURRENT_DESKTOP").contains("GNOME") &&
        !qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        texts.insert(texts.end(),
                     {const_cast<char*>("-platform"), const_cast<char*>("xcb;wayland")});
    count = int(texts.size());
    texts.push_back(nullptr);

    // Who logs on gets the program as the installation wants it, not as it was at the last logoff.
    qunsetenv("SESSION_MANAGER");
    // Qt looks at this, and at the rest below, when it starts.
    chooseScale();
    // Or the first window loads the driver of the graphics adapter, which takes 30 MB.
    QCoreApplication::setAttribute(Qt::AA_ForceRasterWidgets);
}

HarlApplication::HarlApplication() : QApplication(count, texts.data()) {
    const auto others = QAccessible::installUpdateHandler(mendEvent);
    if (others != mendEvent)
        nextHandler = others;

    // Qt has taken the user's locale, but numbers in files and messages have a point.
    std::setlocale(LC_NUMERIC, "C");

    setAttribute(Qt::AA_DontShowIconsInMenus, false);
    setQuitOnLastWindowClosed(false);
    installTranslator(new CQTTranslator(this));
    setApplicationName(QString::fromStdString(TR("#HARLEN_CLIENT")));
    setOrganizationName(QString::fromStdString(TR("#COMPANY")));
    setOrganizationDomain(QString::fromStdString(TR("#PRODUCT_URL_LABEL")));
    setWindowIcon(m_graphics.icon(GraphicsProvider::Icon::App));
    // On Wayland KDE takes the icon of windows from this entry.
    setDesktopFileName("harlen-screen");

    const auto follow = [this](QScreen* screen) {
        connect(screen, &QScreen::logicalDotsPerInchChanged, this, renewWindows);
    };
    std::ranges::for_each(screens(), follow);
    connect(this, &QGuiApplication::screenAdded, this, follow);
}

GraphicsProvider& HarlApplication::graphics() {
    return static_cast<HarlApplication*>(instance())->m_graphics;
}

ev::Queue& HarlApplication::queue() {
    return static_cast<HarlApplication*>(instance())->m_queue;
}

void HarlApplication::speak(const std::string& locale, const std::string& pack) {
    currentTranslator().LoadRDF(pack, locale, true, false);
    QEvent change(QEvent::LanguageChange);
    sendEvent(instance(), &change);
}

// Qt 5 gives the number of the object that came last to the next one, once it is gone. Screen
// readers take the one for the other, and don't say the text of a second message box.
void HarlApplication::keepLastNumber() {
    auto next = std::make_unique<QWidget>();
    QAccessible::queryAccessibleInterface(next.get());
    m_lastNumber = std::move(next);
}

bool HarlApplication::notify(QObject* receiver, QEvent* event) {
    // Others get events of other threads, too. ThreadSanitizer doesn't see Qt's locks between them.
    const auto* const widget = qobject_cast<QWidget*>(receiver);
    const QEvent::Type type = widget ? event->type() : QEvent::None;
    if (type == QEvent::Hide && widget->isWindow())
        keepLastNumber();
    // On Xorg GNOME before 46 misses what a window draws while its frame appears or gets another
    // title.
    if ((type == QEvent::Show || type == QEvent::WindowTitleChange) && widget->isWindow())
        QTimer::singleShot(500, widget, qOverload<>(&QWidget::update));
    const QScopedValueRollback focus(gettingFocus,
                                     type == QEvent::FocusIn ? receiver : gettingFocus);
    try {
        return QApplication::notify(receiver, event);
    } catch (const ev::ExitException& exit) {
        LOG(NONE, INFO) << "instructed to exit with code " << exit.code();
        QCoreApplication::exit(exit.code());
    } catch (const std::exception& error) {
        LOG(NONE, ERROR) << "exception was caught within GUI thread: " << error.what();
    }
    return false;
}

bool HarlApplication::event(QEvent* event) {
    if (event->type() != QEvent::FileOpen)
        return QApplication::event(event);
    const QUrl url = static_cast<QFileOpenEvent*>(event)->url();
    if (!url.isValid())
        return false;
    // The rest may be what starts a session, which is secret.
    const std::string loggable = url.scheme().toStdString() + ":...";
    LOG(HARLEN_CLIENT, INFO) << "URL open received:" << loggable;
    try {
        eventURLOpen.emit(url.toEncoded().toStdString());
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception handling URL open -- " << loggable << " -- "
                                  << error.what();
    }
    return true;
}
