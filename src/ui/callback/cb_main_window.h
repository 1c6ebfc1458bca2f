#pragma once

#include <QDialog>
#include <functional>
#include <future>
#include <memory>
#include <string>

#include "agent/common/callback_button.h"
#include "runtime/async.h"

class AccessKeyPage;
class CFormMaker_Qt;
class QFrame;
class QLabel;
class QPushButton;
class QStackedWidget;

// The wizard with which a user asks the support team for a session.
//
// It shows what the appliance has to say, or the ways to a session that it offers: a queue of the
// team, a key that the user was told, or a form. What it asks of the callback button runs on
// threads that may outlive the window.
class CBMainWindow : public QDialog {
public:
    struct Options {
        std::string callbackButtonId;
        std::string localeCode;
        bool confirmStart = true;  // ask first when there is only the queue
    };
    // Starts the session client that lies at the path, with start information, which is secret.
    // False when it didn't start.
    using SessionLauncher =
        std::function<bool(const std::string& path, const std::string& startInfo)>;

    CBMainWindow(ev::ContextInterface& context, std::shared_ptr<harlen::CallbackButton> button,
                 Options options, SessionLauncher launchSession);

    void done(int result) override;

protected:
    void showEvent(QShowEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    using Behavior = harlen::CallbackButton::Behavior;
    using SubmitResult = harlen::CallbackButton::SubmitResult;

    void showPage(QWidget* page);
    void goOn();

    void fetchBehavior();
    void onBehavior(std::future<Behavior> behavior);
    void useBehavior(const Behavior& behavior);
    void offerMethods(const Behavior& behavior);
    bool confirmStart();

    void submitDirect();
    void submitAccessKey();
    void submitSurvey();
    void submit(std::function<SubmitResult()> request);
    bool startSession(std::future<SubmitResult> submitted);
    void showFailure(const std::string& text, const std::string& details = {});

    ev::ContextInterface& m_context;
    const std::shared_ptr<harlen::CallbackButton> m_button;
    const Options m_options;
    const SessionLauncher m_launchSession;

    QLabel* m_title;
    QLabel* m_picture;
    QFrame* m_line;
    QStackedWidget* m_pages;
    QPushButton* m_cancel;
    QPushButton* m_back;
    QPushButton* m_next;

    // The pages.
    QWidget* m_loading;
    QWidget* m_methods = nullptr;  // these once they are offered
    AccessKeyPage* m_accessKey = nullptr;
    CFormMaker_Qt* m_survey = nullptr;
    QWidget* m_submitting;

    std::unique_ptr<ev::AsyncInterface> m_call;
    std::unique_ptr<ev::Timer> m_closing;
    signals::has_slots m_slots;  // last
};
