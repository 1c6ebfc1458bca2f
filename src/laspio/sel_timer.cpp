/*
 * Makes a timer on the loop's queue that also triggers its connection, which must already be on a
 * loop.
 */
#include "laspio/sel_timer.h"

#include "laspio/connection.h"
#include "laspio/socket_event_loop.h"

namespace laspio {

SELTimer::SELTimer(Connection& connection)
    : Timer(connection.eventLoop()->runnableContext().getQueue()) {
    eventFired.connect(&m_slots, [&connection] { connection.trigger(); });
}

}  // namespace laspio
