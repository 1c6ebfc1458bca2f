#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "agent/common/settings.h"

namespace harlen {

// Why the agent isn't connected, in words for administrators. The settings have it while it lasts,
// and the log when it is new; later only once an hour.
class Trouble {
public:
    // The settings have to outlive it.
    explicit Trouble(HarlenClientSettings& settings) : m_settings(settings) { clear(); }

    void note(const std::string& host, const std::string& reason);
    void clear();
    // Whether the log has said lately why that host couldn't be reached.
    bool isTold(const std::string& host) const;

private:
    struct Known {
        std::string reason;
        int64_t told = 0;  // monotonic seconds
    };

    HarlenClientSettings& m_settings;
    std::map<std::string, Known> m_byHost;
};

}  // namespace harlen
