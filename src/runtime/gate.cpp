/*
 * Sets the top bit of the visit count, which fails later visits, then sleeps until only the
 * calling thread's own visits are left.
 */
#include "runtime/gate.h"

void Gate::close() {
    uint32_t own = 0;
    for (const Visit* visit = Visit::innermost; visit; visit = visit->m_outer)
        own += &visit->m_gate == this;

    uint32_t visits = m_visits.fetch_or(closed, std::memory_order_acquire) | closed;
    // A count of 3 with 1 own visit sleeps until two visits on other threads have ended.
    while ((visits & ~closed) > own) {
        m_visits.wait(visits, std::memory_order_acquire);
        visits = m_visits.load(std::memory_order_acquire);
    }
}
