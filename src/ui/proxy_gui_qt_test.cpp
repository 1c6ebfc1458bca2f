#include "ui/proxy_gui_qt.h"

#include <gtest/gtest.h>

#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QTimer>
#include <functional>
#include <future>

#include "log/config.h"
#include "security/username_password_credential.h"
#include "ui/testing.h"

using namespace std::chrono_literals;

namespace {

std::string shown(const std::shared_ptr<ICredential>& credential) {
    const auto entered = std::dynamic_pointer_cast<UsernamePasswordCredential>(credential);
    if (!entered)
        return "nothing";
    const SecureBuffer::ClearTextScope clear(entered->getPassword());
    return QString::fromStdU16String(entered->getUsername() + u":" +
                                     std::u16string(clear.wideText()))
               .toStdString() +
           " in " + std::to_string(clear.bytes().size());
}

// Operates the next dialog that is shown.
void whenAsked(const std::function<void(QDialog&)>& user) {
    QTimer::singleShot(0, qApp, [user] {
        if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget()))
            user(*dialog);
        else
            whenAsked(user);
    });
}

void enter(QDialog& dialog, const QString& name, const QString& password) {
    dialog.findChild<QLineEdit*>("usernameEdit")->setText(name);
    dialog.findChild<QLineEdit*>("passwordEdit")->setText(password);
    dialog.accept();
}

TEST(ProxyGUIQT, returnsWhatTheUserEnters) {
    TestApplication application;
    ProxyGUIQT prompt;
    whenAsked([](QDialog& dialog) {
        EXPECT_EQ(dialog.findChild<QLabel*>("proxyLabel")->text(), "proxy:3128");
        enter(dialog, "ada", "pä𝄞");
    });
    EXPECT_EQ(shown(prompt.getCredentials("proxy:3128", {})), "ada:pä𝄞 in 10");
    whenAsked([](QDialog& dialog) { enter(dialog, "", ""); });
    EXPECT_EQ(shown(prompt.getCredentials("proxy:3128", {})), ": in 2");
    whenAsked([](QDialog& dialog) { dialog.reject(); });
    EXPECT_EQ(shown(prompt.getCredentials("proxy:3128", {})), "nothing");

    whenAsked([&](QDialog&) { prompt.cancel(); });
    EXPECT_EQ(shown(prompt.getCredentials("proxy:3128", {})), "nothing");
    EXPECT_FALSE(prompt.isAsking());

    const tavlo::Capture log(tavlo::Category::SOCK);
    EXPECT_EQ(shown(prompt.getCredentials("proxy:3128", {30ms})), "nothing");
    EXPECT_TRUE(log.contains("Qt proxy GUI timeout"));
}

TEST(ProxyGUIQT, answersAnotherThread) {
    TestApplication application;
    ProxyGUIQT prompt;
    const auto answerTo = [&](const host::Wait& wait) {
        auto answer = std::async(std::launch::async, [&] {
            std::string result = shown(prompt.getCredentials("proxy:3128", wait));
            QMetaObject::invokeMethod(&application, &QCoreApplication::quit);
            return result;
        });
        application.exec();
        return answer.get();
    };
    whenAsked([](QDialog& dialog) { enter(dialog, "ada", "pw"); });
    EXPECT_EQ(answerTo({}), "ada:pw in 6");

    // The dialog goes when nobody waits for its answer any more.
    host::AbortFlag abort = false;
    whenAsked([&](QDialog&) { abort = true; });
    EXPECT_EQ(answerTo({1h, &abort}), "nothing");
    QTimer::singleShot(2s, &application, &QCoreApplication::quit);
    while (prompt.isAsking())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    EXPECT_FALSE(QApplication::activeModalWidget());
}

// As in the process that looks for proxies.
TEST(ProxyGUIQT, makesAnApplicationWhereThereIsNone) {
    ProxyGUIQT prompt;
    const auto ask = [&] { return shown(prompt.getCredentials("proxy:3128", {50ms})); };
    const tavlo::Capture log(tavlo::Category::SOCK);
    auto first = std::async(std::launch::async, ask);
    auto second = std::async(std::launch::async, ask);
    EXPECT_EQ(first.get() + second.get(), "nothingnothing");
    EXPECT_EQ(ask(), "nothing");
    EXPECT_TRUE(log.contains("Qt proxy GUI timeout"));
    EXPECT_FALSE(QCoreApplication::instance());
}

}  // namespace
