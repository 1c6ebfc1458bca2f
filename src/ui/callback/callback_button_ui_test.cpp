#include "ui/callback/callback_button_ui.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QMessageBox>
#include <QPointer>
#include <QScreen>
#include <QTextDocument>
#include <QTimer>
#include <chrono>
#include <functional>
#include <future>
#include <optional>

#include "agent/remote/callback_button_proxied_server.h"
#include "dato/rp/testing.h"
#include "host/testing.h"
#include "nls/testing.h"
#include "nls/translator.h"
#include "platform/singleton_app.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

using harlen::CallbackButton;
using testing::ElementsAre;
using testing::StartsWith;
using namespace std::chrono_literals;

namespace {

struct Button : CallbackButton {
    std::function<Behavior()> behave = [] { return Behavior(); };
    std::string languagePack;

    Behavior behavior(const std::string&, const std::string&) override { return behave(); }
    SubmitResult submitDirect(const std::string&, const std::string&) override { return {}; }
    SubmitResult submitAccessKey(const std::string&, const std::string&,
                                 const std::string&) override {
        return {};
    }
    SubmitResult submitFrontendSurvey(const std::string&, const std::string&,
                                      const std::string&) override {
        return {};
    }
    std::pair<std::string, std::string> fetchRDF(const std::string&) override {
        if (languagePack.empty())
            throw std::runtime_error("no language pack");
        return {"de-de", languagePack};
    }
};

// Reads each box once. It has to begin with the application, which the function under test makes
// itself.
std::vector<std::string> boxes;
std::function<void(QMessageBox&)> answer;

void startUser() {
    auto* timer = new QTimer(QCoreApplication::instance());
    QObject::connect(timer, &QTimer::timeout, [last = QPointer<QMessageBox>()]() mutable {
        auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        if (box && box != last) {
            last = box;
            QTextDocument text;
            text.setHtml(box->text());
            boxes.push_back(text.toPlainText().toStdString());
            answer(*box);
        }
    });
    timer->start(5);
#ifdef __SANITIZE_ADDRESS__
    __lsan_ignore_object(QGuiApplication::primaryScreen());  // which Qt forgets
#endif
}
Q_COREAPP_STARTUP_FUNCTION(startUser)

struct CallbackButtonProcess : testing::Test {
    CallbackButtonProcess() {
        boxes.clear();
        answer = [](QMessageBox& box) { box.done(0); };
        m_button.languagePack = m_packs.write(
            nls::testing::pack({{"Loading...", "Moment..."}}, {{"CALLBACK_BUTTON", "Helfer"}}));
    }
    ~CallbackButtonProcess() override { currentTranslator().resetIndex(); }

    void startService() {
        m_service.emplace();
        m_server.emplace(m_button, m_service->server);
        m_service->transport.listen("agent", FilePerms::ownerOnly());
    }
    static int run() { return runCallbackButtonUI("agent", "4711", {}); }

    struct Service {
        TestContext context;
        dato::rp::Server server{context};
        TransportServerIPC& transport = server.transport();
    };

    nls::testing::PackFolder m_packs;  // and a host of its own
    Button m_button;
    std::optional<Service> m_service;
    std::optional<harlen::CallbackButtonProxiedServer> m_server;
};

TEST_F(CallbackButtonProcess, lastsAsLongAsItsWindowHoweverSlowTheServiceIs) {
    startService();
    std::string title;
    std::promise<void> ended;
    m_button.behave = [&] {
        QMetaObject::invokeMethod(qApp, [&title] {
            QWidget* window = QApplication::topLevelWidgets().constFirst();
            title = window->windowTitle().toStdString();
            window->close();
        });
        ended.get_future().wait();
        return CallbackButton::Behavior();
    };
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(run(), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 10s);
    ended.set_value();
    EXPECT_EQ(title, "Helfer - Loading...");
    EXPECT_THAT(boxes, ElementsAre());
}

TEST_F(CallbackButtonProcess, endsWithTheServiceEvenWhileItAsksTheUser) {
    startService();
    m_button.behave = [] {
        CallbackButton::Behavior behavior;
        behavior.directQueueName.set("IT");
        return behavior;
    };
    answer = [this](QMessageBox&) {
        m_server.reset();
        m_service.reset();
    };
    EXPECT_EQ(run(), 0);
    EXPECT_THAT(boxes, ElementsAre("Do you wish to start a support session?"));
}

TEST_F(CallbackButtonProcess, tellsTheUserWhatKeepsItFromStarting) {
    EXPECT_EQ(run(), 0);
    EXPECT_THAT(boxes, ElementsAre(StartsWith("Unable to communicate with local service")));
}

TEST_F(CallbackButtonProcess, worksWithoutALanguagePack) {
    startService();
    const std::string whole = nls::testing::pack({{"Loading...", "Moment..."}});
    for (const std::string& pack : {std::string(), m_packs.write(whole.substr(0, 40))}) {
        m_button.languagePack = pack;
        EXPECT_EQ(run(), 0);
        EXPECT_THAT(boxes, ElementsAre(StartsWith("There are no available start methods")));
        boxes.clear();
    }
}

TEST_F(CallbackButtonProcess, leavesTheFieldToAnother) {
    ASingletonApp other("callback-button-15000797759877472742", false);
    ASSERT_TRUE(other.tryLock(0s, false));
    EXPECT_EQ(run(), 2);
}

}  // namespace
