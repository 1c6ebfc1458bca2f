#include "ui/proxy_gui_qt.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QThread>
#include <QTimer>
#include <QVBoxLayout>
#include <atomic>
#include <future>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "host/secure_memory.h"
#include "log/log.h"
#include "nls/text.h"
#include "runtime/event_queue.h"
#include "runtime/scope_exit.h"
#include "runtime/thread.h"
#include "security/username_password_credential.h"
#include "ui/application.h"

namespace {

using Answer = std::shared_ptr<ICredential>;

// Whether the present application was made only for a question.
std::atomic<bool> isOwnApplication = false;

QString translated(const char* text) {
    return QString::fromStdString(TR(text));
}

class ProxyGUIQTInternal : public QDialog {
public:
    ProxyGUIQTInternal(const std::string& proxy, const host::Wait& wait) : m_waiting(wait) {
        setObjectName("ProxyGUIQTInternal");
        setWindowTitle(translated("#PRODUCT - Proxy Authentication"));
        setWindowFlag(Qt::WindowContextHelpButtonHint, false);
        setWindowFlag(Qt::WindowStaysOnTopHint);

        auto* description = new QLabel(
            translated("#PRODUCT needs your credentials to attempt a connection through your "
                       "proxy server."));
        description->setObjectName("descriptionLabel");
        description->setWordWrap(true);
        description->setMinimumWidth(440);
        m_username->setObjectName("usernameEdit");
        m_password->setObjectName("passwordEdit");
        m_password->setEchoMode(QLineEdit::Password);
        auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);

        auto* layout = new QVBoxLayout(this);
        layout->addWidget(description);
        // The network may have chosen the name.
        auto* proxyName = new QLabel(QString::fromStdString(proxy));
        proxyName->setObjectName("proxyLabel");
        proxyName->setTextFormat(Qt::PlainText);
        auto* form = new QFormLayout;
        form->addRow(translated("Proxy:"), proxyName);
        form->addRow(translated("Username:"), m_username);
        form->addRow(translated("Password:"), m_password);
        m_username->setAccessibleDescription(translated("Proxy:") + " " + proxyName->text());
        layout->addLayout(form);
        layout->addWidget(buttons);

        m_timer.setSingleShot(true);
        connect(&m_timer, &QTimer::timeout, this, [this] { endWhenTimeIsUp(); });
        m_timer.start(0);
    }
    // The field is gone soon, but not what it leaves in memory.
    ~ProxyGUIQTInternal() override { wipe(m_password->text()); }

    std::shared_ptr<ICredential> credential() const {
        std::u16string password = m_password->text().toStdU16String();
        return std::make_shared<UsernamePasswordCredential>(
            m_username->text().toStdU16String(),
            SecureBuffer::fromBytes(password.data(), (password.size() + 1) * sizeof(char16_t)));
    }

private:
    // Zeroes the characters for all who share them.
    static void wipe(const QString& text) {
        if (!text.isEmpty())
            host::wipe(const_cast<QChar*>(text.constData()), size_t(text.size()) * sizeof(QChar));
    }

    void endWhenTimeIsUp() {
        const host::ErrorCode over = m_waiting.over();
        if (!over) {
            m_timer.start(int(m_waiting.slice().count()) + 1);
            return;
        }
        if (over == host::Error::TimedOut)
            LOG(SOCK, NOTICE) << "Qt proxy GUI timeout";
        reject();
    }

    const host::Waiting m_waiting;
    QLineEdit* const m_username = new QLineEdit;
    QLineEdit* const m_password = new QLineEdit;
    QTimer m_timer;
};

Answer askWithApplication(const std::function<Answer()>& ask) {
    isOwnApplication = true;
    const ScopeExit restore{[] { isOwnApplication = false; }};
    try {
        const HarlApplication application;
        return ask();
    } catch (const std::runtime_error& error) {
        LOG(SOCK, WARNING) << "can't ask for proxy credentials -- " << error.what();
        return nullptr;
    }
}

}  // namespace

std::shared_ptr<ICredential> ProxyGUIQT::getCredentials(const std::string& proxy,
                                                        const host::Wait& wait) {
    const auto* const application = QCoreApplication::instance();
    if (!application || isOwnApplication)
        return askWithoutApplication(proxy, wait);
    if (application->thread() == QThread::currentThread())
        return ask(*m_dialogs, proxy, wait);
    return askOnApplicationThread(proxy, wait);
}

void ProxyGUIQT::cancel() {
    for (QDialog* dialog : Dialogs(*m_dialogs))
        dialog->reject();
}

std::shared_ptr<ICredential> ProxyGUIQT::ask(Dialogs& dialogs, const std::string& proxy,
                                             const host::Wait& wait) {
    ProxyGUIQTInternal dialog(proxy, wait);
    dialogs.push_back(&dialog);
    const bool isAnswered = dialog.exec() == QDialog::Accepted;
    std::erase(dialogs, &dialog);
    return isAnswered ? dialog.credential() : nullptr;
}

std::shared_ptr<ICredential> ProxyGUIQT::askOnApplicationThread(const std::string& proxy,
                                                                const host::Wait& wait) {
    const host::Waiting waiting(wait);
    const auto isCancelled = std::make_shared<host::AbortFlag>(false);
    std::promise<Answer> promise;
    std::future<Answer> answer = promise.get_future();
    HarlApplication::queue().enqueue(
        [promise = std::move(promise), isCancelled, dialogs = m_dialogs, proxy, waiting]() mutable {
            const host::Wait rest{waiting.rest().limit, isCancelled.get()};
            promise.set_value(host::Waiting(rest).over() ? nullptr : ask(*dialogs, proxy, rest));
        });
    const host::ErrorCode over = host::waitUntil(
        waiting, [&](auto slice) { return answer.wait_for(slice) == std::future_status::ready; });
    *isCancelled = over == host::Error::Cancelled;
    try {
        return over ? nullptr : answer.get();
    } catch (const std::future_error&) {  // the application has ended first
        return nullptr;
    }
}

// Returns when the application has gone, as the process may end next.
std::shared_ptr<ICredential> ProxyGUIQT::askWithoutApplication(const std::string& proxy,
                                                               const host::Wait& wait) {
    // Qt stands only one thread for all applications of a process.
    struct OwnThread {
        OwnThread() {
            thread.start("proxy prompt", [this] { queue.exec(); });
        }
        std::timed_mutex turn;
        ev::RunnableQueue queue;
        CThread thread;
    };
    static auto& own = *new OwnThread;

    const host::Waiting waiting(wait);
    const auto turn = host::lockWithin(own.turn, waiting);
    if (!turn)
        return nullptr;
    std::promise<Answer> answer;
    own.queue.enqueue([&] {
        answer.set_value(
            askWithApplication([&] { return ask(*m_dialogs, proxy, waiting.rest()); }));
    });
    return answer.get_future().get();
}
