#pragma once

#include "runtime/signals.h"
#include "runtime/timer.h"

namespace laspio {

class Connection;

// A timer on the thread of a connection's event loop. When it fires, the connection is also
// stepped, after the timer's slots have run.
class SELTimer : public ev::Timer {
public:
    explicit SELTimer(Connection& connection);

private:
    signals::has_slots m_slots;
};

}  // namespace laspio
