#pragma once

#include <QAction>
#include <QIcon>

#include "state/action_base.h"

// How an action looks beyond what it says itself.
struct ActionLook {
    bool withEllipsis = false;  // as it asks for more before it starts
    QIcon icon = {};
};

// Keeps a menu entry in step with an action: its texts, whether it is shown, enabled and checked,
// and its icon, which has a badge while the action waits or runs and can't be asked for more.
//
// The entry's properties "qel_availability" and "qel_state" hold the numbers of both, for style
// sheets.
template <class State>
class ActionToQActionReflector {
public:
    ActionToQActionReflector(ActionBase<State>& action, QAction& entry,
                             const ActionLook& look = {});

private:
    void applyToAction();

    ActionBase<State>& m_action;
    QAction& m_entry;
    const ActionLook m_look;
    const QIcon m_waitingIcon;
    signals::has_slots m_slots;
};
