#include "ui/callback/callback_button_ui.h"

#include <memory>

#include "agent/remote/callback_button_proxied.h"
#include "log/config.h"
#include "nls/text.h"
#include "platform/command_line_args.h"
#include "platform/environment.h"
#include "platform/singleton_app.h"
#include "text/strings.h"
#include "ui/application.h"
#include "ui/message_box.h"
#include "ui/queue_qt.h"

using namespace std::chrono_literals;

namespace {

// The hash tells the installations of a machine apart.
std::string instanceName(const std::string& endpoint) {
    return "callback-button-" + std::to_string(hashText(endpoint));
}

void showFailure(const std::string& text, const std::exception& error) {
    QMessageBoxFactory::showCritical(
        "", nullptr,
        {.title = QString::fromStdString(TR("#CALLBACK_BUTTON - Failure")),
         .text = QString::fromStdString(text),
         .details = error.what(),
         .position = QMessageBoxFactory::CenterOnScreen});
}

bool connect(TransportClientIPC& transport, const std::string& endpoint) {
    try {
        transport.connect(endpoint);
        LOG(NONE, INFO) << "connected to service";
        return true;
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception while connecting to local service process -- "
                                  << error.what();
        showFailure(TR("Unable to communicate with local service while handling #CALLBACK_BUTTON"),
                    error);
        return false;
    }
}

// The name of the locale whose language pack could be had. Without one the wizard speaks English.
std::string loadLanguagePack(harlen::CallbackButton& button) try {
    const auto [locale, path] =
        button.fetchRDF(CEnvironment::GetUILanguage(CEnvironment::UserLanguage));
    HarlApplication::speak(locale, path);
    return locale;
} catch (const std::exception& error) {
    LOG(HARLEN_CLIENT, ERROR) << "can't use the language pack -- " << error.what();
    return "en-us";
}

void runWizard(const std::string& endpoint, const std::string& callbackButtonId,
               const CBMainWindow::SessionLauncher& launchSession) {
    TRACE(HARLEN_CLIENT, DBG1, "CallbackButtonUI::run_p");
    ev::QueueQt queue;
    ev::Context context(queue);
    TransportClientIPC transport(context);
    signals::has_slots slots;
    transport.eventDisconnected.connect(&slots, [] { QCoreApplication::exit(0); });
    if (!connect(transport, endpoint))
        return;

    dato::rp::Client client(transport);
    const auto button = std::make_shared<harlen::CallbackButtonProxied>(client);
    CBMainWindow window(context, button,
                        {.callbackButtonId = callbackButtonId,
                         .localeCode = loadLanguagePack(*button),
                         .confirmStart = CCmdLineArgs::current().find("--no-confirm-start", 1) < 0},
                        launchSession);
    window.show();
    window.raise();
    window.activateWindow();
    QApplication::setQuitOnLastWindowClosed(true);
    QApplication::exec();
}

int runOnlyInstance(const std::string& endpoint, const std::string& callbackButtonId,
                    const CBMainWindow::SessionLauncher& launchSession) {
    ASingletonApp instance(instanceName(endpoint), false);
    if (!instance.tryLock(3s, false)) {
        LOG(HARLEN_CLIENT, INFO) << "another process running the callback button UI is running "
                                    "already -- returning 2";
        return 2;
    }
    runWizard(endpoint, callbackButtonId, launchSession);
    return 0;
}

void logFailure(const std::exception& error) {
    LOG(HARLEN_CLIENT, ERROR) << "exception while running callback button UI -- " << error.what();
}

}  // namespace

int runCallbackButtonUI(const std::string& endpoint, const std::string& callbackButtonId,
                        const CBMainWindow::SessionLauncher& launchSession) try {
    tavloSetProcessTag("cbui");
    HarlApplication application;
    try {
        return runOnlyInstance(endpoint, callbackButtonId, launchSession);
    } catch (const std::exception& error) {
        logFailure(error);
        showFailure(TR("Unexpected failure handling #CALLBACK_BUTTON"), error);
        return 1;
    }
} catch (const std::exception& error) {  // there is no screen
    logFailure(error);
    return 1;
}
