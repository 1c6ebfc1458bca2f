#include "ui/tray/action_reflector.h"

#include <concepts>

#include "text/escaped_text.h"
#include "ui/application.h"
#include "ui/tray/availability_reflector.h"

namespace {

// A menu makes the letter behind a single "&" a key.
QString forMenu(const std::string& text, bool withEllipsis) {
    return QString::fromStdString(withEllipsis && !text.empty() ? text + "…" : text)
        .replace('&', "&&");
}

// Each reason once, on a line of its own.
std::string listReasons(std::string text) {
    std::erase_if(text, [](char c) { return c == '(' || c == ')'; });
    std::string lines;
    for (const std::string& reason : escapedTextToSet(text))
        if (!reason.empty())
            lines += "\n" + reason;
    return lines.empty() ? "" : "\n" + lines;
}

}  // namespace

template <class State>
ActionLook<State>::ActionLook() {
    const QIcon badge = HarlApplication::graphics().waitingBadge();
    if constexpr (std::same_as<State, ContinuousActionState>) {
        checkedIn = {State::Running};
        icons.badge(State::Waiting, badge);
    } else {
        icons.badge(State::Running, badge);
    }
}

template <class State>
ActionToQActionReflector<State>::ActionToQActionReflector(ActionBase<State>* action, QAction* entry,
                                                          const ActionLook<State>& look) {
    setLook(look);
    setQAction(entry);
    setAction(action);
}

template <class State>
void ActionToQActionReflector<State>::setAction(ActionBase<State>* action) {
    m_slots.disconnect_all();
    m_action = action;
    if (m_action) {
        m_action->availability().eventChanged.connect(&m_slots, [this] { applyToAction(); });
        m_action->appearanceChanged.connect(&m_slots, [this] { applyToAction(); });
    }
    applyToAction();
}

template <class State>
void ActionToQActionReflector<State>::setQAction(QAction* entry) {
    if (m_entry)
        m_entry->disconnect(this);
    m_entry = entry;
    // Qt has toggled the mark, whatever comes of the click.
    if (m_entry)
        connect(m_entry, &QAction::triggered, this, [this] { applyToAction(); });
    applyToAction();
}

template <class State>
void ActionToQActionReflector<State>::setLook(const ActionLook<State>& look) {
    if (m_look.busyMovie)
        m_look.busyMovie->disconnect(this);
    m_look = look;
    if (m_look.busyMovie)
        connect(m_look.busyMovie, &QMovie::frameChanged, this, [this] {
            if (m_action && m_action->availability().getValue() == Availability::Busy)
                applyToAction();
        });
    applyToAction();
}

template <class State>
void ActionToQActionReflector<State>::applyToAction() {
    if (!m_entry)
        return;
    if (!m_action) {
        m_entry->setText("_");
        m_entry->setIconText({});
        m_entry->setToolTip({});
        m_entry->setIcon({});
        m_entry->setChecked(false);
        AvailabilityStateToQtReflector::applyToAction(*m_entry, Availability::Disabled);
        return;
    }
    const State state = m_action->state().getValue();
    const Availability availability = shownAvailability();
    const bool isChecked = m_look.checkedIn.contains(state);

    m_entry->setText(forMenu(m_action->text(), m_look.withEllipsis));
    m_entry->setIconText(forMenu(m_action->iconText(), m_look.withEllipsis));
    m_entry->setToolTip(toolTip(m_action->availability().getValue()));
    m_entry->setCheckable(!m_look.checkedIn.empty());
    m_entry->setChecked(isChecked);
    AvailabilityStateToQtReflector::applyToAction(*m_entry, availability);
    const bool isMoving = m_look.busyMovie && availability == Availability::Busy;
    m_entry->setIcon(isMoving ? m_look.busyMovie->currentPixmap() : m_look.icons.at(state));

    m_entry->setProperty("qel_availability", QString::number(int(availability)));
    m_entry->setProperty("qel_state", QString::number(int(state)));
}

template <class State>
QString ActionToQActionReflector<State>::toolTip(Availability availability) const {
    std::string text = m_action->toolTip();
    if (text.empty())
        text = m_action->text();
    if (m_look.withReasons && availability != Availability::Enabled)
        text += listReasons(m_action->availability().getValueText());
    return QString::fromStdString(text).toHtmlEscaped();
}

template <class State>
Availability ActionToQActionReflector<State>::shownAvailability() const {
    const Availability availability = m_action->availability().getValue();
    if (m_look.hidden)
        return Availability::Hidden;
    return m_look.neverEnabled ? std::min(availability, Availability::Disabled) : availability;
}

template struct ActionLook<ContinuousActionState>;
template struct ActionLook<MomentaryActionState>;
template class ActionToQActionReflector<ContinuousActionState>;
template class ActionToQActionReflector<MomentaryActionState>;
