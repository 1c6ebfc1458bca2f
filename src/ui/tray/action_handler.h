#pragma once

#include <QAction>
#include <QObject>
#include <QPointer>
#include <functional>
#include <memory>
#include <string>

#include "state/continuous_action.h"
#include "state/momentary_action.h"
#include "ui/message_box.h"
#include "ui/tray/action_reflector.h"
#include "ui/tray/start_options_menu.h"

// The part of a handler that doesn't depend on the kind of its action.
class ActionHandler : public QObject {
    Q_OBJECT

Q_SIGNALS:
    void running();
    void stopped();
};

// Has an action do what the user asks for by its menu entry, after the question that the action may
// want to be asked first, and shows the action's failures.
//
// A click is dealt with later, when the menu has closed, and only if the entry is still enabled.
template <class State>
class ActionBaseHandler : public ActionHandler {
public:
    using Start = std::function<void()>;

    // Null: none. All of it goes over to another entry.
    void setAction(QAction* entry);

    // Offers the user several ways to start the action, in a submenu of the entry. They have to
    // outlive it; null takes them away.
    void setStartOptions(ActionStartOptions* options);
    void setMenuEnabled(bool enabled);
    // The way that the user has chosen, for whoever starts the action.
    const std::string& selectedOption() const { return m_selectedOption; }

    // The action is to be started. Only from a handler that has no function for that.
    signals::signal<> eventStart;

protected:
    ActionBaseHandler(ActionBase<State>& action, QAction& entry, Start start);

    virtual void trigger() = 0;
    void confirmStart();

    // The question for the present state, not yet shown; null when there is none to ask.
    QMessageBox* makeConfirmation();
    static bool isYes(const QMessageBox& box, QAbstractButton* button);
    // Logs what the call throws, as when the service has gone.
    void runLogged(const std::function<void()>& call);

    QMessageBoxFactory::OpenBoxes m_boxes;

private:
    void onClicked(const std::string& option);
    void actuallyStart();
    void showFailure(const DetailedError& error);
    QWidget* parentOfBoxes() const { return m_entry ? m_entry->parentWidget() : nullptr; }

    ActionBase<State>& m_action;
    QPointer<QAction> m_entry;
    const Start m_start;
    QPointer<QMessageBox> m_startBox;
    std::unique_ptr<StartOptionsMenu> m_menu;  // none without options
    bool m_isMenuEnabled = true;
    std::string m_selectedOption;
    signals::has_slots m_slots;
};

class ContinuousActionHandler : public ActionBaseHandler<ContinuousActionState> {
public:
    ContinuousActionHandler(ContinuousActionBase& action, QAction& entry, Start start = {});

private:
    void trigger() override;
    void confirmStop();
    void stop();

    ContinuousActionBase& m_action;
    signals::has_slots m_slots;
};

class MomentaryActionHandler : public ActionBaseHandler<MomentaryActionState> {
public:
    MomentaryActionHandler(MomentaryActionBase& action, QAction& entry, Start start = {})
        : ActionBaseHandler(action, entry, std::move(start)), m_action(action) {}

private:
    void trigger() override;

    MomentaryActionBase& m_action;
};

// An action's menu entry with all that makes it work.
template <class State, class Handler>
struct ActionHelper {
    template <class Action>
    ActionHelper(Action& action, typename Handler::Start start)
        : reflector(&action, &entry), handler(action, entry, std::move(start)) {}

    QAction entry;
    ActionToQActionReflector<State> reflector;
    Handler handler;
};
using ContinuousActionHelper = ActionHelper<ContinuousActionState, ContinuousActionHandler>;
using MomentaryActionHelper = ActionHelper<MomentaryActionState, MomentaryActionHandler>;
