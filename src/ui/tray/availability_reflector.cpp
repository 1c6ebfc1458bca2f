#include "ui/tray/availability_reflector.h"

#include <QToolButton>
#include <algorithm>

#include "log/log.h"

using enum Availability;

AvailabilityStateToQtReflector::AvailabilityStateToQtReflector(const StateBase<Availability>& state,
                                                               Flags flags)
    : m_flags(flags) {
    follow(state.getValue());
    state.eventValueChanged.connect(&m_slots, [this](Availability now) { follow(now); });
}

void AvailabilityStateToQtReflector::add(QObject* object) {
    m_objects.emplace_back(object);
    applyTo(*object);
}

void AvailabilityStateToQtReflector::follow(Availability availability) {
    m_highest = std::max(m_highest, availability);
    m_shown = m_flags & KeepMaximum ? m_highest : availability;
    if (m_flags & HiddenOrEnabled)
        m_shown = m_shown == Hidden ? Hidden : Enabled;
    else if (m_flags & MostlyHiddenOrEnabled)
        m_shown = m_shown == Enabled ? Enabled : Hidden;

    std::erase(m_objects, nullptr);
    for (const auto& object : m_objects)
        applyTo(*object);
}

void AvailabilityStateToQtReflector::applyTo(QObject& object) const {
    if (auto* action = qobject_cast<QAction*>(&object))
        applyToAction(*action, m_shown);
    else if (auto* menu = qobject_cast<QMenu*>(&object))
        applyToMenu(*menu, m_shown);
    else if (auto* widget = qobject_cast<QWidget*>(&object))
        applyToWidget(*widget, m_shown);
    else
        LOG(REP, ERROR) << "unhandled object type given [" << object.metaObject()->className()
                        << "]";
}

void AvailabilityStateToQtReflector::applyToAction(QAction& action, Availability availability) {
    action.setVisible(availability != Hidden);
    action.setEnabled(availability == Enabled);
    // Tool bars hide theirs by themselves, other places don't.
    for (QWidget* each : action.associatedWidgets())
        if (auto* button = qobject_cast<QToolButton*>(each);
            button && button->defaultAction() == &action)
            button->setVisible(action.isVisible());
}

void AvailabilityStateToQtReflector::applyToMenu(QMenu& menu, Availability availability) {
    menu.menuAction()->setVisible(availability != Hidden);
    menu.setEnabled(availability == Enabled);
}

void AvailabilityStateToQtReflector::applyToWidget(QWidget& widget, Availability availability) {
    widget.setVisible(availability != Hidden);
    widget.setEnabled(availability == Enabled);
}
