#pragma once

#include <cstdint>
#include <optional>

#include "agent/common/settings.h"

namespace harlen {

// When the appliance last had this agent.
//
// The settings keep it by the wall clock. The process also knows it by the monotonic one, so a
// contact doesn't get old because the wall clock is set or the disk is full.
//
// That clock may be wrong from the start, and the network may be somebody's who keeps the agent
// from its appliance. So it takes a whole day in vain as well until the contact is lost, counted
// while the agent runs and over all its starts.
class LastContact {
public:
    explicit LastContact(HarlenClientSettings& settings) : m_settings(settings) {}

    void renew();             // it has it now
    void missForAMinute();    // in which the agent would have liked to have one
    void forgetTimeInVain();  // the appliance is there, though out of reach
    int64_t time() const;     // by the wall clock as it is set now; 0: never
    uint64_t allowedDays() const;
    bool isLost() const;  // the appliance may have forgotten the agent
    // To be called every minute. False: the disk can't take all that the settings know.
    bool store();

private:
    bool isTooOld() const;

    HarlenClientSettings& m_settings;
    std::optional<int64_t> m_time;  // monotonic; none in this process
};

}  // namespace harlen
