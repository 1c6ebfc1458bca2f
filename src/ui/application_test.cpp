#include "ui/application.h"

#include <gmock/gmock.h>

#include <QAccessible>
#include <QFileOpenEvent>
#include <QLabel>
#include <QLineEdit>
#include <QTimer>
#include <clocale>
#include <optional>
#include <stdexcept>

#include "log/config.h"
#include "nls/testing.h"
#include "nls/translator.h"
#include "runtime/event_queue.h"
#include "ui/testing.h"

using testing::ElementsAre;

namespace {

TEST(HarlApplication, letsNoExceptionIntoQt) {
    TestApplication application;
    const tavlo::Capture log(tavlo::Category::NONE);
    QTimer::singleShot(0, &application, [] { throw std::runtime_error("broken"); });
    QTimer::singleShot(1, &application, [] { throw ev::ExitException(9, "enough"); });
    EXPECT_EQ(application.exec(), 9);
    EXPECT_TRUE(log.contains("exception was caught within GUI thread: broken"));
    EXPECT_TRUE(log.contains("instructed to exit with code 9"));
}

TEST(HarlApplication, speaksTheLanguageOfThePack) {
    const nls::testing::PackFolder folder;
    currentTranslator().LoadRDF(
        folder.write(nls::testing::pack({{"OK", "Einverstanden"}}, {{"COMPANY", "Kestrim"}})),
        "de-de", true, false);
    setenv("LC_ALL", "de_DE.UTF-8", true);
    TestApplication application;
    EXPECT_EQ(application.organizationName(), "Kestrim");
    EXPECT_EQ(QCoreApplication::translate("QPlatformTheme", "OK"), "Einverstanden");
    // Qt fills these in itself.
    EXPECT_EQ(QCoreApplication::translate("QFileDialog", "%1 of %2 (%n)"), "%1 of %2 (%n)");
    EXPECT_STREQ(std::setlocale(LC_NUMERIC, nullptr), "C");

    // Without a word of it in the pack.
    EXPECT_EQ(QGuiApplication::layoutDirection(), Qt::LeftToRight);
    HarlApplication::speak("he-il", folder.write(nls::testing::pack({{"OK", "OK"}})));
    EXPECT_EQ(QGuiApplication::layoutDirection(), Qt::RightToLeft);
    currentTranslator().resetIndex();
}

TEST(HarlApplication, takesLinks) {
    TestApplication application;
    const tavlo::Capture log(tavlo::Category::HARLEN_CLIENT);
    std::string opened;
    signals::has_slots slots;
    application.eventURLOpen.connect(&slots, [&](const std::string& url) {
        opened = url;
        throw std::runtime_error("can't");
    });
    QFileOpenEvent link(QUrl("vorla://start?info=s3cret"));
    EXPECT_TRUE(QCoreApplication::sendEvent(&application, &link));
    EXPECT_EQ(opened, "vorla://start?info=s3cret");
    EXPECT_TRUE(log.contains("exception handling URL open -- vorla:... -- can't"));
    EXPECT_FALSE(log.contains("s3cret"));

    QFileOpenEvent nothing{QUrl()};
    EXPECT_FALSE(QCoreApplication::sendEvent(&application, &nothing));
}

std::vector<std::string> heard;  // by a screen reader
void hear(QAccessibleEvent* event) {
    const auto* cursor = dynamic_cast<QAccessibleTextCursorEvent*>(event);
    const int position = cursor ? cursor->cursorPosition() : 0;
    QString text;
    if (const auto* typed = dynamic_cast<QAccessibleTextInsertEvent*>(event))
        text = "+" + typed->textInserted();
    if (const auto* deleted = dynamic_cast<QAccessibleTextRemoveEvent*>(event))
        text = "-" + deleted->textRemoved();
    if (const auto* changed = dynamic_cast<QAccessibleTextUpdateEvent*>(event))
        text = changed->textRemoved() + ">" + changed->textInserted();
    heard.push_back(std::to_string(position) + text.toStdString());
}

// Qt itself tells them nothing on the screen of the tests.
struct ScreenReader : testing::Test {
    ScreenReader() {
        QAccessible::installUpdateHandler(hear);
        m_application.emplace();
        mend = QAccessible::installUpdateHandler(nullptr);
        heard.clear();
    }

    std::optional<TestApplication> m_application;
    QAccessible::UpdateHandler mend;
};

TEST_F(ScreenReader, hearsDotsInPlaceOfAPassword) {
    const auto hearing = [this](QLineEdit::EchoMode mode) {
        heard.clear();
        QLineEdit field;
        field.setEchoMode(mode);
        QAccessibleTextInsertEvent typed(&field, 2, "pä");
        QAccessibleTextRemoveEvent deleted(&field, 1, "ä");
        QAccessibleTextUpdateEvent changed(&field, 0, "p", "s3cret");
        QAccessibleTextCursorEvent moved(&field, 4);
        for (QAccessibleEvent* event :
             std::initializer_list<QAccessibleEvent*>{&typed, &deleted, &changed, &moved})
            mend(event);
        return heard;
    };
    EXPECT_THAT(hearing(QLineEdit::Normal), ElementsAre("4+pä", "1-ä", "6p>s3cret", "4"));
    EXPECT_THAT(hearing(QLineEdit::Password), ElementsAre("4+••", "1-•", "6•>••••••", "4"));
}

TEST_F(ScreenReader, hearsOfTheFocusBeforeTheCursor) {
    struct Field : QLineEdit {
        void focusInEvent(QFocusEvent*) override { move(); }
        void move() {
            QAccessibleTextCursorEvent moved(this, 7);
            mend(&moved);
        }
        QAccessible::UpdateHandler mend;
    } field;
    field.mend = mend;
    QFocusEvent focus(QEvent::FocusIn, Qt::TabFocusReason);
    QCoreApplication::sendEvent(&field, &focus);
    EXPECT_THAT(heard, ElementsAre());
    field.move();
    EXPECT_THAT(heard, ElementsAre("7"));
}

TEST_F(ScreenReader, takesNoWindowForTheLastOne) {
    const auto showText = [] {
        QLabel window("text");
        window.show();
        const auto number = QAccessible::uniqueId(QAccessible::queryAccessibleInterface(&window));
        window.hide();
        return number;
    };
    EXPECT_NE(showText(), showText());
}

// Desktops may have missed the first time.
TEST(HarlApplication, hasWindowsDrawOnceMore) {
    TestApplication application;
    struct : QWidget {
        void paintEvent(QPaintEvent*) override {
            if (--awaited == 0)
                QCoreApplication::quit();
        }
        int awaited = 2;
    } window;
    QTimer::singleShot(10'000, &application, [] { QCoreApplication::exit(1); });
    window.show();
    ASSERT_EQ(application.exec(), 0);
    window.awaited = 1;
    window.setWindowTitle("Help");
    EXPECT_EQ(application.exec(), 0);
}

// That of the tests has 100 DPI, as X servers say that know the size of their monitor.
TEST(HarlApplication, takesNoScaleFromTheMonitor) {
    EXPECT_EQ(TestApplication().devicePixelRatio(), 1);
}

// As in a service's process.
TEST(HarlApplication, saysThatThereIsNoScreen) {
    const std::string platform = std::getenv("QT_QPA_PLATFORM");
    unsetenv("QT_QPA_PLATFORM");
    setenv("DISPLAY", ":65000", true);
    EXPECT_THROW(HarlApplication(), std::runtime_error);
    setenv("QT_QPA_PLATFORM", platform.c_str(), true);
}

}  // namespace
