#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "agent/common/settings.h"

namespace harlen {

// Notices when the machine comes to another network, or to another user.
class Surroundings {
public:
    // The settings have to outlive it.
    explicit Surroundings(HarlenClientSettings& settings);

    // Whether there is a network, and it wasn't there when one of these was called last.
    bool isNetworkNew();
    void noteNetwork();
    // For a passive agent. It may ask at any time, and hears of changes every five minutes. That it
    // doesn't know the user yet counts as one, unless it has started afresh.
    bool haveChanged(bool hasStartedAfresh);

private:
    bool hasNetworkChanged();
    bool hasUserChanged();

    HarlenClientSettings& m_settings;
    std::string m_network;  // empty: there was none
    std::optional<std::string> m_user;
    int64_t m_nextCheck;  // monotonic seconds
};

}  // namespace harlen
