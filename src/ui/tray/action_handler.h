#pragma once

#include <QAction>
#include <QObject>
#include <QPointer>
#include <functional>

#include "state/continuous_action.h"
#include "state/momentary_action.h"
#include "ui/message_box.h"
#include "ui/tray/action_reflector.h"

// Has an action do what the user asks for by its menu entry, after the question that the action may
// want to be asked first, and shows the action's failures.
//
// A click is dealt with later, when the menu has closed, and only if the entry is still enabled.
template <class State>
class ActionBaseHandler : public QObject {
public:
    using Start = std::function<void()>;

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
    void actuallyStart();
    void showFailure(const DetailedError& error);

    ActionBase<State>& m_action;
    QAction& m_entry;
    const Start m_start;
    QPointer<QMessageBox> m_startBox;
    signals::has_slots m_slots;
};

class ContinuousActionHandler : public ActionBaseHandler<ContinuousActionState> {
public:
    ContinuousActionHandler(ContinuousActionBase& action, QAction& entry, Start start)
        : ActionBaseHandler(action, entry, std::move(start)), m_action(action) {}

private:
    void trigger() override;
    void confirmStop();
    void stop();

    ContinuousActionBase& m_action;
};

class MomentaryActionHandler : public ActionBaseHandler<MomentaryActionState> {
public:
    MomentaryActionHandler(MomentaryActionBase& action, QAction& entry, Start start)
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
        : reflector(action, entry), handler(action, entry, std::move(start)) {}

    QAction entry;
    ActionToQActionReflector<State> reflector;
    Handler handler;
};
using ContinuousActionHelper = ActionHelper<ContinuousActionState, ContinuousActionHandler>;
using MomentaryActionHelper = ActionHelper<MomentaryActionState, MomentaryActionHandler>;
