#pragma once

#include <cstdint>
#include <optional>

#include "agent/common/settings.h"

namespace harlen {

// When the appliance last had this agent.
//
// The settings keep it by the wall clock. The process also knows it by the monotonic one, so a
// contact doesn't get old because the wall clock is set or the disk is full.
class LastContact {
public:
    explicit LastContact(HarlenClientSettings& settings) : m_settings(settings) {}

    void renew();          // it has it now
    int64_t time() const;  // by the wall clock as it is set now; 0: never
    uint64_t allowedDays() const;
    bool isTooOld() const;  // the appliance may have forgotten the agent
    void store();           // to be called every minute

private:
    HarlenClientSettings& m_settings;
    std::optional<int64_t> m_time;  // monotonic; none in this process
};

}  // namespace harlen
