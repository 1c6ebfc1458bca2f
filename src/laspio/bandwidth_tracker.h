#pragma once

#include <algorithm>
#include <cstdint>

namespace laspio {

// How much a connection may still send in the current second.
class BandwidthTracker {
public:
    void setAllowance(uint64_t bytesPerSecond) {  // 0: no limit
        m_allowance = bytesPerSecond;
        refill();
    }
    bool isEnabled() const { return m_allowance > 0; }
    uint64_t remaining() const { return m_remaining; }
    void consume(uint64_t count) { m_remaining -= std::min(count, m_remaining); }
    void refill() { m_remaining = m_allowance; }

private:
    uint64_t m_allowance = 0;
    uint64_t m_remaining = 0;
};

}  // namespace laspio
