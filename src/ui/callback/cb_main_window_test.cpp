#include "ui/callback/cb_main_window.h"

#include <gmock/gmock.h>

#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTextDocument>
#include <QTextEdit>
#include <QTimer>
#include <functional>
#include <mutex>
#include <random>

#include "forms/testing.h"
#include "host/clock.h"
#include "log/config.h"
#include "nls/text.h"
#include "runtime/thread.h"
#include "ui/queue_qt.h"
#include "ui/testing.h"

using harlen::CallbackButton;
using testing::ElementsAre;
using namespace std::chrono_literals;

namespace {

// What the service would answer.
struct Service : CallbackButton {
    std::function<Behavior()> behave;
    std::function<SubmitResult()> submit = [] { return SubmitResult(); };

    Behavior behavior(const std::string&, const std::string&) override { return behave(); }
    SubmitResult submitDirect(const std::string& id, const std::string& locale) override {
        return note("direct " + id + " " + locale);
    }
    SubmitResult submitAccessKey(const std::string& id, const std::string& locale,
                                 const std::string& key) override {
        return note("key " + id + " " + locale + " " + key);
    }
    SubmitResult submitFrontendSurvey(const std::string& id, const std::string& locale,
                                      const std::string& values) override {
        return note("survey " + id + " " + locale + " " + values);
    }
    std::pair<std::string, std::string> fetchRDF(const std::string&) override { return {}; }

    std::vector<std::string> requests() {
        const std::lock_guard lock(mutex);
        return notes;
    }

private:
    SubmitResult note(std::string request) {
        {
            const std::lock_guard lock(mutex);
            notes.push_back(std::move(request));
        }
        return submit();
    }

    std::mutex mutex;
    std::vector<std::string> notes;
};

struct Wizard : testing::Test {
    Wizard() {
        // A user who reads each box and answers it.
        QObject::connect(&m_user, &QTimer::timeout, [this] {
            if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
                QTextDocument text;
                text.setHtml(box->text());
                m_boxes.push_back(text.toPlainText().toStdString());
                if (auto* details = box->findChild<QTextEdit*>())
                    m_boxes.back() += "|" + details->toPlainText().toStdString();
                auto* button = box->button(m_answer);
                (button ? button : box->buttons().constFirst())->click();
            }
        });
        m_user.start(5);
    }

    static void wait(const std::function<bool()>& until) {
        while (!until())
            QApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }

    // Opens the wizard and waits until it has loaded.
    void open(const CallbackButton::Behavior& behavior, bool confirmStart = true) {
        m_service->behave = [behavior] { return behavior; };
        openLoading(confirmStart);
        wait([this] { return !m_window->isVisible() || !sees("Loading..."); });
    }
    void openLoading(bool confirmStart = true) {
        m_window = std::make_unique<CBMainWindow>(
            m_context, m_service, CBMainWindow::Options{"4711", "en-us", confirmStart},
            [this](const std::string& path, const std::string& info) {
                m_started = path + " " + info;
                return path != "/unsigned";
            });
        m_window->show();
        m_window->activateWindow();
    }

    template <class Widget>
    Widget* find(const QString& text = {}) const {
        for (auto* widget : m_window->findChildren<Widget*>()) {
            if (!widget->isVisible())
                continue;
            if constexpr (requires { widget->text(); })
                if (!widget->text().remove('&').contains(text))
                    continue;
            return widget;
        }
        return nullptr;
    }
    bool sees(const char* text) const { return find<QLabel>(text); }
    void click(const char* text) const { find<QPushButton>(text)->click(); }

    static void press(int key, const QString& text = {}) {
        for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            QKeyEvent event(type, key, Qt::NoModifier, text);
            QApplication::sendEvent(QApplication::focusWidget(), &event);
        }
    }

    TestApplication m_application;
    ev::QueueQt m_queue;
    ev::Context m_context{m_queue};
    const std::shared_ptr<Service> m_service = std::make_shared<Service>();
    std::string m_started;

    QTimer m_user;
    QMessageBox::StandardButton m_answer = QMessageBox::Ok;
    std::vector<std::string> m_boxes;

    std::unique_ptr<CBMainWindow> m_window;
};

CallbackButton::Behavior everything() {
    CallbackButton::Behavior behavior;
    behavior.directQueueName.set("R&D");
    behavior.allowAccessKey.set(true);
    behavior.frontendSurveyFormDesc.set(describeForm({{{"nm", "a"}, {"dt", "1"}, {"mntl", "1"}}}));
    behavior.title.set("Help <now>");
    behavior.shortTitle.set("IT");
    return behavior;
}

TEST_F(Wizard, startsASessionByTheKeyboardAlone) {
    m_service->submit = [] {
        CallbackButton::SubmitResult result;
        result.wqcInstallerPath.set("/client");
        result.supportSessionStartInfo.set("110x7731");
        return result;
    };
    const tavlo::Capture log(tavlo::Category::HARLEN_CLIENT);
    open(everything());
    EXPECT_THAT(m_window->windowTitle().toStdString(), testing::EndsWith("- IT"));
    EXPECT_TRUE(sees("Help <now>"));

    press(Qt::Key_Tab);
    press(Qt::Key_Return);
    EXPECT_TRUE(sees("Session Key"));
    press(Qt::Key_Return);
    EXPECT_TRUE(sees("Please enter a value"));
    EXPECT_THAT(m_service->requests(), ElementsAre());

    press(Qt::Key_1, "123456");
    press(Qt::Key_Return);
    EXPECT_TRUE(sees("Requesting Session..."));
    wait([this] { return !m_started.empty(); });
    EXPECT_EQ(m_started, "/client 110x7731");
    EXPECT_THAT(m_service->requests(), ElementsAre("key 4711 en-us 123456"));
    EXPECT_FALSE(log.contains("110x7731"));

    EXPECT_TRUE(m_window->isVisible()) << "until the session is there";
    host::shiftClocks(3s, 3s);
    wait([this] { return !m_window->isVisible(); });
}

TEST_F(Wizard, cutsNoTextOnASmallScreen) {
    auto behavior = everything();
    behavior.directQueueName.set("for all that has a screen, a keyboard or a plug, on each day");
    open(behavior);
    m_window->resize(400, 300);
    wait([this] { return m_window->height() == 300 && find<QPushButton>("Describe"); });
    for (const char* text : {"Connect", "Enter", "Describe"}) {
        const auto* button = find<QPushButton>(text);
        EXPECT_GE(button->height(), button->heightForWidth(button->width())) << text;
    }
}

TEST_F(Wizard, sendsTheFormOnceItIsComplete) {
    open(everything());
    click("Describe Your Issue");
    click("Next");
    EXPECT_TRUE(sees("Please enter a value."));
    find<QLineEdit>()->setText("b;c");
    click("Next");
    wait([this] { return !m_service->requests().empty(); });
    EXPECT_THAT(m_service->requests(), ElementsAre("survey 4711 en-us a=b\\;c"));
}

TEST_F(Wizard, keepsAFormThatSomebodyIsFillingIn) {
    open(everything());
    click("Describe Your Issue");
    find<QLineEdit>()->setText("half of it");
    for (const int key : {Qt::Key_Return, Qt::Key_Enter, Qt::Key_Escape})
        press(key);
    EXPECT_TRUE(m_window->isVisible());
    EXPECT_EQ(m_window->focusWidget(), find<QLineEdit>());

    click("Cancel");
    EXPECT_FALSE(m_window->isVisible());
    EXPECT_THAT(m_service->requests(), ElementsAre());
}

TEST_F(Wizard, asksBeforeItTakesTheOnlyWay) {
    CallbackButton::Behavior behavior;
    behavior.directQueueName.set("IT");
    m_answer = QMessageBox::No;
    open(behavior);
    wait([this] { return !m_window->isVisible(); });
    EXPECT_THAT(m_boxes, ElementsAre("Do you wish to start a support session?"));
    EXPECT_THAT(m_service->requests(), ElementsAre());

    m_answer = QMessageBox::Yes;
    open(behavior);
    wait([this] { return m_service->requests().size() == 1; });
    open(behavior, false);
    wait([this] { return m_service->requests().size() == 2; });
    EXPECT_EQ(m_boxes.size(), 2u);
}

TEST_F(Wizard, comesBackFromAFailure) {
    const auto failed = [] {
        CallbackButton::SubmitResult result;
        result.error.set({false, EX_TR("Please enter at least %d characters.", 5), "No such key"});
        return result;
    };
    const std::function<CallbackButton::SubmitResult()> failures[] = {
        failed, []() -> CallbackButton::SubmitResult { throw std::runtime_error("broken pipe"); },
        [] {
            CallbackButton::SubmitResult result;
            result.wqcInstallerPath.set("/unsigned");
            return result;
        },
        [] {  // until the wizard has lost patience
            host::shiftClocks(31s, 31s);
            interruptibleSleep(10min);
            return CallbackButton::SubmitResult();
        }};
    open(everything());
    click("Session Key");
    find<QLineEdit>()->setText("1");
    for (const auto& failure : failures) {
        m_service->submit = failure;
        click("Next");
        wait([this] { return sees("Session Key"); });
        EXPECT_EQ(m_window->focusWidget(), find<QLineEdit>());
    }
    EXPECT_THAT(m_boxes,
                ElementsAre("Please enter at least 5 characters.|No such key",
                            "There was an unexpected error requesting a session.\nPlease try "
                            "again.|broken pipe",
                            "There was an unexpected error requesting a session.\nPlease try "
                            "again.|the session client didn't start",
                            "Timed out while trying to request a session.\nPlease try again."));
}

TEST_F(Wizard, closesWhenThereIsNothingToOffer) {
    open({});
    wait([this] { return !m_window->isVisible(); });
    m_service->behave = []() -> CallbackButton::Behavior {
        throw DetailedErrorException("Unknown button", "404");
    };
    openLoading();
    wait([this] { return !m_window->isVisible(); });
    EXPECT_THAT(m_boxes, ElementsAre("There are no available start methods for this .",
                                     "Unknown button|404"));
}

TEST_F(Wizard, showsTheMessagesOfTheAppliance) {
    auto behavior = everything();
    behavior.messages.set({"[b]A[/b] <b>", std::string(4095, 'b') + "\xC3\xA4"});
    open(behavior);
    auto* text = find<QPlainTextEdit>();
    ASSERT_TRUE(text);
    EXPECT_EQ(text->toPlainText().toStdString(), "\n\nA <b>\n\n" + std::string(4095, 'b'));
    EXPECT_FALSE(find<QPushButton>("Next")->isEnabled());

    // As a screen reader does: first on the button, then in the text.
    const std::string said = "A <b>\n\n" + std::string(4095, 'b');
    EXPECT_EQ(m_window->focusWidget(), find<QPushButton>("Cancel"));
    EXPECT_EQ(m_window->focusWidget()->accessibleDescription().toStdString(), said);
    press(Qt::Key_Tab);
    EXPECT_EQ(m_window->focusWidget()->accessibleDescription().toStdString(), said);
    press(Qt::Key_Down);
    EXPECT_EQ(text->textCursor().blockNumber(), 1);

    behavior.messages.set(std::vector<std::string>(200, std::string(4096, 'c')));
    open(behavior);
    EXPECT_EQ(find<QPlainTextEdit>()->toPlainText().count("\n\n"), 64);
}

TEST_F(Wizard, canBeClosedWhileTheServiceIsSlow) {
    std::promise<void> closed, returned;
    m_service->behave = [&] {
        closed.get_future().wait();
        returned.set_value();
        return CallbackButton::Behavior();
    };
    openLoading();
    click("Cancel");
    EXPECT_FALSE(m_window->isVisible());
    m_window.reset();
    closed.set_value();
    returned.get_future().wait();
    QApplication::processEvents();
}

TEST_F(Wizard, survivesAnyBehavior) {
    std::mt19937 random(1);
    const std::string texts[] = {"",
                                 std::string(50'000, 'x'),
                                 "IT",
                                 "\xFF\xFE",
                                 "<b>&%1$s#COMPANY",
                                 "/dev/zero",
                                 "FORMDESC:2:f1:",
                                 "FORMDESC:2:f1:d=nm=a\\;dt=9;"};
    const auto text = [&] { return texts[random() % std::size(texts)]; };
    for (int round = 0; round < 50; ++round) {
        CallbackButton::Behavior behavior;
        if (random() % 4 == 0)
            behavior.messages.set({text(), text()});
        behavior.directQueueName.set(text());
        behavior.allowAccessKey.set(random() % 2);
        behavior.frontendSurveyFormDesc.set(text());
        behavior.title.set(text());
        behavior.shortTitle.set(text());
        behavior.profileImagePath.set(text());
        open(behavior);
        for (const char* button : {"Describe", "Next"}) {
            if (auto* found = find<QPushButton>(button))
                found->click();
        }
    }
}

}  // namespace
