#include "agent/session/wakeups.h"

#include "log/log.h"
#include "socket/wake_on_lan.h"

namespace harlen {

void Wakeups::wake(std::vector<net::Bytes> cards, const std::string& password) {
    constexpr size_t mostCards = 10'000;
    const size_t room = mostCards - m_waiting;
    if (cards.size() > room) {
        LOG(HARLEN_CLIENT, WARNING)
            << "Waking only " << room << " of " << cards.size() << " machines";
        cards.resize(room);
    }
    m_waiting += cards.size();
    m_worker.perform([this, cards = std::move(cards), password] {
        net::sendWakeupMessage(cards, password);
        m_waiting -= cards.size();
    });
}

}  // namespace harlen
