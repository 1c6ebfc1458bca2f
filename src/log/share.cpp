/*
 * Charges texts to a budget that starts anew with the first text after its span has ended.
 */
#include "log/share.h"

#include <utility>

#include "host/clock.h"

namespace tavlo {

std::string Share::take(std::string_view text) {
    constexpr size_t most = 256 << 10, longestLine = 2000, sizeOfPrefix = 100;
    constexpr std::chrono::minutes span(10);
    text = text.substr(0, longestLine);

    const std::lock_guard lock(m_mutex);
    const auto now = host::monotonicTime();
    if (now >= m_end) {
        m_end = now + span;
        m_used = 0;
    }
    // The prefix counts too, so even empty texts use up the share. Lines of 2000 bytes cost 2100
    // each: 124 pass, the 125th crosses 262144 and becomes the notice, later ones give an empty
    // string.
    const size_t before = std::exchange(m_used, m_used + text.size() + sizeOfPrefix);
    if (m_used <= most)
        return std::string(text);
    if (before > most)
        return {};
    return "user " + m_owner + " has filled his share of the log for the next " +
           std::to_string(std::chrono::ceil<std::chrono::minutes>(m_end - now).count()) +
           " minutes";
}

}  // namespace tavlo
