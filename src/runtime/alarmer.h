#pragma once

#include "runtime/context.h"

// The context of a thread that has nothing else to do, for alarms that have to go off while others
// hang:
//
//     m_alarm = alarmer().createTimer();
//     m_alarm->setSingleShot(true);
//     m_alarm->eventFired.connect(&m_slots, [this] { giveUp(); });
//     m_alarm->restart(30'000);
//
// What takes long there holds up all other alarms. The first call starts the thread, which lives as
// long as the process.
ev::ContextInterface& alarmer();
