#include "ui/application.h"

#include <gtest/gtest.h>

#include <QFileOpenEvent>
#include <QTimer>
#include <clocale>
#include <stdexcept>

#include "log/config.h"
#include "nls/testing.h"
#include "nls/translator.h"
#include "runtime/event_queue.h"
#include "ui/testing.h"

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
