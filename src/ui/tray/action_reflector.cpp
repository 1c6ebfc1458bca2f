#include "ui/tray/action_reflector.h"

#include <concepts>

#include "ui/application.h"
#include "ui/tray/badged_icon.h"

namespace {

bool isWaiting(ContinuousActionState state) {
    return state == ContinuousActionState::Waiting;
}
bool isWaiting(MomentaryActionState state) {
    return state == MomentaryActionState::Running;
}

bool isChecked(ContinuousActionState state) {
    return state == ContinuousActionState::Running;
}
bool isChecked(MomentaryActionState) {
    return false;
}

// A menu makes the letter behind a single "&" a key.
QString forMenu(const std::string& text, bool withEllipsis) {
    return QString::fromStdString(withEllipsis && !text.empty() ? text + "…" : text)
        .replace('&', "&&");
}

}  // namespace

template <class State>
ActionToQActionReflector<State>::ActionToQActionReflector(ActionBase<State>& action, QAction& entry,
                                                          const ActionLook& look)
    : m_action(action),
      m_entry(entry),
      m_look(look),
      m_waitingIcon(composeBadgedIcon(
          look.icon, HarlApplication::graphics().icon(GraphicsProvider::Icon::WaitingBadge))) {
    m_entry.setCheckable(std::same_as<State, ContinuousActionState>);
    // Qt has toggled the mark, whatever comes of the click.
    QObject::connect(&m_entry, &QAction::triggered, &m_entry, [this] { applyToAction(); });
    m_action.availability().eventChanged.connect(&m_slots, [this] { applyToAction(); });
    m_action.appearanceChanged.connect(&m_slots, [this] { applyToAction(); });
    applyToAction();
}

template <class State>
void ActionToQActionReflector<State>::applyToAction() {
    const Availability availability = m_action.availability().getValue();
    const State state = m_action.state().getValue();

    m_entry.setText(forMenu(m_action.text(), m_look.withEllipsis));
    m_entry.setIconText(forMenu(m_action.iconText(), m_look.withEllipsis));
    const std::string toolTip = m_action.toolTip();
    m_entry.setToolTip(
        QString::fromStdString(toolTip.empty() ? m_action.text() : toolTip).toHtmlEscaped());

    m_entry.setChecked(isChecked(state));
    m_entry.setVisible(availability != Availability::Hidden);
    m_entry.setEnabled(availability == Availability::Enabled);
    m_entry.setIcon(isWaiting(state) ? m_waitingIcon : m_look.icon);

    m_entry.setProperty("qel_availability", QString::number(int(availability)));
    m_entry.setProperty("qel_state", QString::number(int(state)));
}

template class ActionToQActionReflector<ContinuousActionState>;
template class ActionToQActionReflector<MomentaryActionState>;
