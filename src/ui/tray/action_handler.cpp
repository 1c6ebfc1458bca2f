#include "ui/tray/action_handler.h"

#include <QAbstractButton>
#include <QApplication>
#include <concepts>

#include "log/log.h"
#include "nls/text.h"
#include "runtime/scope_exit.h"

template <class State>
ActionBaseHandler<State>::ActionBaseHandler(ActionBase<State>& action, QAction& entry, Start start)
    : m_action(action), m_start(std::move(start)) {
    action.eventFailure.connect(
        &m_slots, [this](ActionBase<State>*, const DetailedError& error) { showFailure(error); });
    action.state().eventValueChanged.connect(&m_slots, [this](State state) {
        if (state == State::Running)
            Q_EMIT running();
        else if (state == State())
            Q_EMIT stopped();
    });
    setAction(&entry);
}

template <class State>
void ActionBaseHandler<State>::setAction(QAction* entry) {
    if (m_entry)
        m_entry->disconnect(this);
    m_entry = entry;
    if (m_entry)
        connect(
            m_entry, &QAction::triggered, this,
            [this] { onClicked(m_menu ? m_menu->defaultId() : ""); }, Qt::QueuedConnection);
    setMenuEnabled(m_isMenuEnabled);
}

template <class State>
void ActionBaseHandler<State>::setStartOptions(ActionStartOptions* options) {
    m_menu = options ? std::make_unique<StartOptionsMenu>(*options) : nullptr;
    if (m_menu)
        connect(m_menu.get(), &QMenu::triggered, this,
                [this](QAction* option) { onClicked(StartOptionsMenu::idOf(*option)); });
    setMenuEnabled(m_isMenuEnabled);
}

template <class State>
void ActionBaseHandler<State>::setMenuEnabled(bool enabled) {
    m_isMenuEnabled = enabled;
    if (m_menu)
        m_menu->attachTo(enabled ? m_entry : nullptr);
}

template <class State>
void ActionBaseHandler<State>::onClicked(const std::string& option) {
    if (!m_entry || !m_entry->isEnabled())
        return;
    m_selectedOption = option;
    runLogged([this] { trigger(); });
}

template <class State>
void ActionBaseHandler<State>::confirmStart() {
    delete m_startBox;
    m_startBox = makeConfirmation();
    if (!m_startBox)
        return actuallyStart();
    connect(m_startBox, &QMessageBox::buttonClicked, this, [this](QAbstractButton* button) {
        if (isYes(*m_startBox, button))
            actuallyStart();
        else
            m_action.eventStartDeclined.emit();
    });
    m_boxes.open(m_startBox);
}

template <class State>
QMessageBox* ActionBaseHandler<State>::makeConfirmation() {
    const std::string question = m_action.confirmationMessage();
    if (question.empty())
        return nullptr;
    const bool isYesAndNo = m_action.confirmationFlags() & ActionAttributes::YesAndNo;
    return QMessageBoxFactory::question(
        QString::fromStdString(m_action.name() + "Confirmation"), parentOfBoxes(),
        {.title = QString::fromStdString(TR("Confirm - %s", m_action.text())),
         .text = QString::fromStdString(question),
         .buttons = isYesAndNo ? QMessageBox::Yes | QMessageBox::No
                               : QMessageBox::Ok | QMessageBox::Cancel});
}

template <class State>
bool ActionBaseHandler<State>::isYes(const QMessageBox& box, QAbstractButton* button) {
    const auto role = box.buttonRole(button);
    return role == QMessageBox::AcceptRole || role == QMessageBox::YesRole;
}

template <class State>
void ActionBaseHandler<State>::actuallyStart() {
    TRACE(REP, DBG1,
          (std::same_as<State, ContinuousActionState>
               ? "ActionBaseHandler<enum ContinuousActionState>::actuallyStart"
               : "ActionBaseHandler<enum MomentaryActionState>::actuallyStart"));
    LOG(REP, DBG1) << (m_start ? "auto started action [" : "emitting eventStart [")
                   << m_action.name() << "]";
    runLogged([this] { m_start ? m_start() : eventStart.emit(); });
}

template <class State>
void ActionBaseHandler<State>::runLogged(const std::function<void()>& call) {
    try {
        call();
    } catch (const std::exception& error) {
        LOG(REP, ERROR) << "Exception [" << error.what() << "], action: " << m_action.text();
    }
}

template <class State>
void ActionBaseHandler<State>::showFailure(const DetailedError& error) {
    QWidget* const dialog = QApplication::activeModalWidget();
    m_boxes.open(QMessageBoxFactory::critical(QString::fromStdString(m_action.name() + "Error"),
                                              dialog ? dialog : parentOfBoxes(),
                                              {.title = QString::fromStdString(TR("Error")),
                                               .text = QString::fromStdString(error.message),
                                               .details = QString::fromStdString(error.details)}));
}

template class ActionBaseHandler<ContinuousActionState>;
template class ActionBaseHandler<MomentaryActionState>;

ContinuousActionHandler::ContinuousActionHandler(ContinuousActionBase& action, QAction& entry,
                                                 Start start)
    : ActionBaseHandler(action, entry, std::move(start)), m_action(action) {
    const auto follow = [this](ContinuousActionState state) {
        setMenuEnabled(state == ContinuousActionState::Stopped);
    };
    follow(action.state().getValue());
    action.state().eventValueChanged.connect(&m_slots, follow);
}

void ContinuousActionHandler::trigger() {
    switch (m_action.state().getValue()) {
        case ContinuousActionState::Stopped:
            return confirmStart();
        case ContinuousActionState::Waiting:
            LOG(REP, ERROR) << "continuous action is in a waiting state and the action was "
                               "triggered";
            return;
        case ContinuousActionState::Running:
            return confirmStop();
    }
}

void ContinuousActionHandler::confirmStop() {
    QMessageBox* const box = makeConfirmation();
    if (!box)
        return stop();
    // Nobody can ask for it a second time meanwhile.
    const Availability before = m_action.getDefaultAvailability();
    m_action.setAvailability(Availability::Busy, "");
    connect(box, &QMessageBox::finished, this,
            [this, before] { m_action.setAvailability(before, ""); });
    connect(box, &QMessageBox::buttonClicked, this, [this, box](QAbstractButton* button) {
        if (isYes(*box, button))
            stop();
    });
    m_boxes.open(box);
}

void ContinuousActionHandler::stop() {
    QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    const ScopeExit restore{[] { QGuiApplication::restoreOverrideCursor(); }};
    runLogged([this] { m_action.stop(); });
}

void MomentaryActionHandler::trigger() {
    if (m_action.state().getValue() == MomentaryActionState::Idle)
        confirmStart();
    else
        LOG(REP, ERROR) << "momentary action is in a running state and the action was triggered";
}
