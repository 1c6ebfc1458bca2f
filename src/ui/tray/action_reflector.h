#pragma once

#include <QAction>
#include <QMovie>
#include <QPointer>
#include <set>

#include "state/action_base.h"
#include "ui/tray/badged_icon.h"

// How an action looks beyond what it says itself.
template <class State>
struct ActionLook {
    // A continuous action is checked while it runs, and one that waits or works has a badge.
    ActionLook();

    bool withEllipsis = false;  // as it asks for more before it starts
    bool withReasons = false;   // the tool tip also says why it isn't available
    bool neverEnabled = false;  // it is only to be seen
    bool hidden = false;        // whatever the action says
    std::set<State> checkedIn;
    StateIcons<State> icons;
    QPointer<QMovie> busyMovie;  // in place of the icon while the action is busy
};

// Keeps a menu entry in step with an action: its texts, whether it is shown, enabled and checked,
// and its icon.
//
// The entry's properties "qel_availability" and "qel_state" hold the numbers of both, for style
// sheets.
template <class State>
class ActionToQActionReflector : public QObject {
public:
    ActionToQActionReflector(ActionBase<State>* action, QAction* entry,
                             const ActionLook<State>& look = {});

    // Null: the entry holds the place of an action that is still to come.
    void setAction(ActionBase<State>* action);
    void setQAction(QAction* entry);
    void setLook(const ActionLook<State>& look);

private:
    void applyToAction();
    QString toolTip(Availability availability) const;
    Availability shownAvailability() const;

    ActionBase<State>* m_action = nullptr;
    QPointer<QAction> m_entry;
    ActionLook<State> m_look;
    signals::has_slots m_slots;
};
