#include "ui/callback/cb_main_window.h"

#include <QImageReader>
#include <QKeyEvent>
#include <QLabel>
#include <QMessageBox>
#include <QPushButton>
#include <QScreen>
#include <QStackedWidget>
#include <QVBoxLayout>
#include <chrono>
#include <stdexcept>
#include <utility>

#include "log/log.h"
#include "nls/text.h"
#include "text/escaped_text.h"
#include "ui/application.h"
#include "ui/callback/pages.h"
#include "ui/forms/form_maker_qt.h"
#include "ui/forms/screen_reader.h"
#include "ui/message_box.h"

using namespace std::chrono_literals;

namespace {

constexpr auto requestTimeout = 30s;
constexpr int millisecondsToClose = 3000;  // the session client appears meanwhile
constexpr size_t longestAnswer = 8192;     // in a form
constexpr QSize windowSize(640, 500);
constexpr QSize pictureSize(64, 64);

template <class... Args>
QString translated(const char* text, const Args&... args) {
    return QString::fromStdString(TR(text, args...));
}

QFrame* makeLine(QFrame::Shape shape) {
    auto* line = new QFrame;
    line->setFrameShape(shape);
    line->setFrameShadow(QFrame::Sunken);
    return line;
}

// As large as it fits into the size, whatever the file holds, and fine on screens of any scale.
void showPicture(const std::string& path, const QSize& size, QLabel& label) {
    if (path.empty())
        return;
    QImageReader reader(QString::fromStdString(path));
    reader.setScaledSize(reader.size().scaled(size * 4, Qt::KeepAspectRatio));
    const QImage picture = reader.read();
    label.setPixmap(QPixmap::fromImage(picture));
    label.setScaledContents(true);
    label.setFixedSize(picture.size().scaled(size, Qt::KeepAspectRatio));
}

}  // namespace

CBMainWindow::CBMainWindow(ev::ContextInterface& context,
                           std::shared_ptr<harlen::CallbackButton> button, Options options,
                           SessionLauncher launchSession)
    : QDialog(nullptr, Qt::Window),
      m_context(context),
      m_button(std::move(button)),
      m_options(std::move(options)),
      m_launchSession(std::move(launchSession)),
      m_title(makeText({})),
      m_picture(new QLabel),
      m_line(makeLine(QFrame::VLine)),
      m_pages(new QStackedWidget),
      m_cancel(new QPushButton(translated("Cance&l"))),
      m_back(new QPushButton(translated("< &Back"))),
      m_next(new QPushButton(translated("&Next >"))),
      m_loading(makeWaitingPage(translated("Loading..."))),
      m_submitting(makeWaitingPage(translated("Requesting Session..."))) {
    TRACE(NONE, DBG1, "CBMainWindow::CBMainWindow");
    setWindowTitle(translated("#CALLBACK_BUTTON - Loading..."));
    m_title->setStyleSheet("font-weight: bold");
    m_title->setContentsMargins(22, 9, 22, 0);
    m_title->hide();
    m_next->setDefault(true);

    auto* middle = makeLayout<QHBoxLayout>(nullptr, {22, 11, 11, 11}, 14);
    middle->addWidget(m_picture, 0, Qt::AlignTop);
    middle->addWidget(m_line);
    middle->addWidget(m_pages, 1);
    auto* buttons = makeLayout<QHBoxLayout>(nullptr, {11, 11, 11, 11}, 14);
    buttons->addWidget(m_cancel);
    buttons->addStretch();
    buttons->addWidget(m_back);
    buttons->addWidget(m_next);
    auto* all = makeLayout<QVBoxLayout>(this, {0, 11, 0, 0}, 0);
    all->addWidget(m_title);
    all->addLayout(middle, 1);
    all->addWidget(makeLine(QFrame::HLine));
    all->addLayout(buttons);

    connect(m_cancel, &QPushButton::clicked, this, &CBMainWindow::close);
    connect(m_back, &QPushButton::clicked, this, [this] { showPage(m_methods); });
    connect(m_next, &QPushButton::clicked, this, &CBMainWindow::goOn);

    const QRect area = screen()->availableGeometry();
    QRect place(QPoint(), windowSize.boundedTo(area.size() * 0.9));  // the frame needs room, too
    place.moveCenter(area.center());
    setGeometry(place);
    m_pages->addWidget(m_loading);
    m_pages->addWidget(m_submitting);
    showPage(m_loading);
    fetchBehavior();
}

// Otherwise the style shows the focus only once somebody has pressed Tab.
void CBMainWindow::showEvent(QShowEvent* event) {
    QDialog::showEvent(event);
    setAttribute(Qt::WA_KeyboardFocusChange);
}

// A dialog would close at Escape, and at Enter send a form that is half filled in.
void CBMainWindow::keyPressEvent(QKeyEvent* event) {
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (isEnter && m_pages->currentWidget() == m_accessKey)
        QDialog::keyPressEvent(event);
}

// However the window closes.
void CBMainWindow::done(int result) {
    m_call.reset();
    QDialog::done(result);
}

void CBMainWindow::showPage(QWidget* page) {
    const bool canGoOn = page == m_accessKey || page == m_survey;
    m_back->setEnabled(canGoOn);
    m_cancel->setAutoDefault(canGoOn);  // or an Enter too many would close the wizard
    m_next->setEnabled(canGoOn);
    const bool hasPicture = page != m_loading && !m_picture->pixmap(Qt::ReturnByValue).isNull();
    m_picture->setVisible(hasPicture);
    m_line->setVisible(hasPicture);

    m_pages->setCurrentWidget(page);
    // Where people wait or read, this is all that a screen reader meets.
    m_cancel->setAccessibleDescription(page->accessibleDescription());
    if (page == m_survey)
        m_survey->focusFirstField();
    else
        takeFocusTo(*(page->focusProxy() ? page : m_cancel));
}

void CBMainWindow::goOn() {
    if (m_pages->currentWidget() == m_survey)
        submitSurvey();
    else
        submitAccessKey();
}

void CBMainWindow::fetchBehavior() {
    TRACE(HARLEN_CLIENT, DBG1, "CBMainWindow::init");
    m_call = std::make_unique<ev::Async<Behavior>>(
        m_context,
        [button = m_button, options = m_options] {
            return button->behavior(options.callbackButtonId, options.localeCode);
        },
        [this](std::future<Behavior> behavior) { onBehavior(std::move(behavior)); },
        requestTimeout);
}

void CBMainWindow::onBehavior(std::future<Behavior> behavior) {
    try {
        if (!behavior.valid())
            throw std::runtime_error("timed out fetching information");
        return useBehavior(behavior.get());
    } catch (const DetailedErrorException& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception fetching behavior -- " << error.what();
        showFailure(error.message, error.details);
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception fetching behavior -- " << error.what();
        showFailure(
            TR("There was an error gathering #CALLBACK_BUTTON information.\nPlease try again."),
            error.what());
    }
    close();
}

void CBMainWindow::useBehavior(const Behavior& behavior) {
    TRACE(HARLEN_CLIENT, DBG1, "CBMainWindow::initFinalize");
    setWindowTitle(translated("#CALLBACK_BUTTON - %1$s", *behavior.shortTitle));
    m_title->setText(QString::fromStdString(*behavior.title));
    m_title->setVisible(!behavior.title->empty());
    showPicture(*behavior.profileImagePath, pictureSize, *m_picture);

    if (behavior.messages->empty())
        return offerMethods(behavior);
    auto* messages = makeMessagesPage(*behavior.messages);
    m_pages->addWidget(messages);
    showPage(messages);
}

void CBMainWindow::offerMethods(const Behavior& behavior) {
    auto* list = new QWidget;
    m_methods = makeScrolling(list);
    m_pages->addWidget(m_methods);
    auto* layout = makeLayout<QVBoxLayout>(list, {}, 14);
    auto* question = makeText(translated("How do you want to start?"));
    layout->addWidget(question);

    std::vector<QAbstractButton*> methods;
    const auto offer = [&](GraphicsProvider::Icon icon, const QString& text, auto choose) {
        auto* button = new MethodButton(HarlApplication::graphics().icon(icon), text);
        connect(button, &QPushButton::clicked, this, choose);
        layout->addWidget(button);
        methods.push_back(button);
    };
    const bool hasQueue = !behavior.directQueueName->empty();
    if (hasQueue) {
        QString name = QString::fromStdString(*behavior.directQueueName);
        name.replace('&', "&&");
        offer(GraphicsProvider::Icon::Team,
              translated("&Connect with Support Team %1$s", name.toStdString()),
              [this] { submitDirect(); });
    }
    if (*behavior.allowAccessKey) {
        m_accessKey = new AccessKeyPage;
        m_pages->addWidget(m_accessKey);
        offer(GraphicsProvider::Icon::AccessKey, translated("&Enter a Session Key"),
              [this] { showPage(m_accessKey); });
    }
    if (!behavior.frontendSurveyFormDesc->empty()) {
        m_survey = new CFormMaker_Qt(*behavior.frontendSurveyFormDesc);
        m_survey->setMaxValueLength(longestAnswer);
        m_pages->addWidget(m_survey);
        offer(GraphicsProvider::Icon::Survey, translated("&Describe Your Issue"),
              [this] { showPage(m_survey); });
    }
    layout->addStretch();

    if (methods.empty()) {
        QMessageBoxFactory::showInformation(
            "", this,
            {translated("#CALLBACK_BUTTON"),
             translated("There are no available start methods for this #CALLBACK_BUTTON.")});
        close();
        return;
    }
    methods.front()->setAccessibleDescription(question->text());
    m_methods->setFocusProxy(methods.front());
    showPage(m_methods);
    if (methods.size() > 1)
        return;
    if (hasQueue && m_options.confirmStart && !confirmStart())
        close();
    else
        methods.front()->click();
}

bool CBMainWindow::confirmStart() {
    return QMessageBox::question(this, translated("#CALLBACK_BUTTON - Confirm"),
                                 translated("Do you wish to start a support session?")) ==
           QMessageBox::Yes;
}

void CBMainWindow::submitDirect() {
    submit([button = m_button, options = m_options] {
        return button->submitDirect(options.callbackButtonId, options.localeCode);
    });
}

void CBMainWindow::submitAccessKey() {
    if (!m_accessKey->validate())
        return;
    submit([button = m_button, options = m_options, key = m_accessKey->key()] {
        return button->submitAccessKey(options.callbackButtonId, options.localeCode, key);
    });
}

void CBMainWindow::submitSurvey() {
    if (!m_survey->validate())
        return;
    submit([button = m_button, options = m_options,
            answers = mapToEscapedText(m_survey->getValues())] {
        return button->submitFrontendSurvey(options.callbackButtonId, options.localeCode, answers);
    });
}

void CBMainWindow::submit(std::function<SubmitResult()> request) {
    QWidget* const page = m_pages->currentWidget();  // to come back to when it fails
    showPage(m_submitting);
    m_call = std::make_unique<ev::Async<SubmitResult>>(
        m_context, std::move(request),
        [this, page](std::future<SubmitResult> result) {
            if (!startSession(std::move(result)))
                showPage(page);
        },
        requestTimeout);
}

bool CBMainWindow::startSession(std::future<SubmitResult> submitted) {
    if (!submitted.valid()) {
        showFailure(TR("Timed out while trying to request a session.\nPlease try again."));
        return false;
    }
    try {
        const SubmitResult result = submitted.get();
        if (!result.error->success) {
            showFailure(unpack_ex_tr(result.error->message), unpack_ex_tr(result.error->details));
            return false;
        }
        if (!result.wqcInstallerPath->empty()) {
            LOG(HARLEN_CLIENT, INFO) << "launching WQC ourself";
            if (!m_launchSession(*result.wqcInstallerPath, *result.supportSessionStartInfo))
                throw std::runtime_error("the session client didn't start");
        }
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception requesting a session -- " << error.what();
        showFailure(TR("There was an unexpected error requesting a session.\nPlease try again."),
                    error.what());
        return false;
    }
    m_closing = m_context.createTimer();
    m_closing->setSingleShot(true);
    m_closing->eventFired.connect(&m_slots, [this] { close(); });
    m_closing->restart(millisecondsToClose);
    return true;
}

void CBMainWindow::showFailure(const std::string& text, const std::string& details) {
    QMessageBoxFactory::showCritical(
        "", this,
        {translated("#CALLBACK_BUTTON - Failure"), QString::fromStdString(text),
         QString::fromStdString(details)});
}
