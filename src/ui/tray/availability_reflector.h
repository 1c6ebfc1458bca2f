#pragma once

#include <QAction>
#include <QMenu>
#include <QPointer>
#include <vector>

#include "state/availability.h"
#include "state/state_base.h"

// Hides, shows and enables menu entries, menus and widgets as an availability says:
//
//     AvailabilityStateToQtReflector reflector(action.availability());
//     reflector.add(&menu);
class AvailabilityStateToQtReflector {
public:
    enum Flag {
        HiddenOrEnabled = 1,        // what is shown is enabled
        MostlyHiddenOrEnabled = 2,  // what isn't enabled is hidden
        KeepMaximum = 4,            // never less than there was
    };
    Q_DECLARE_FLAGS(Flags, Flag)

    explicit AvailabilityStateToQtReflector(const StateBase<Availability>& state, Flags flags = {});

    void add(QObject* object);

    static void applyToAction(QAction& action, Availability availability);
    static void applyToMenu(QMenu& menu, Availability availability);
    static void applyToWidget(QWidget& widget, Availability availability);

private:
    void follow(Availability availability);
    void applyTo(QObject& object) const;

    const Flags m_flags;
    Availability m_highest = Availability::Hidden;
    Availability m_shown = Availability::Hidden;
    std::vector<QPointer<QObject>> m_objects;
    signals::has_slots m_slots;  // last
};

Q_DECLARE_OPERATORS_FOR_FLAGS(AvailabilityStateToQtReflector::Flags)
