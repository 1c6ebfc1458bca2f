#pragma once

#include <sys/types.h>

#include <cstdint>
#include <deque>
#include <initializer_list>
#include <nlohmann/json.hpp>
#include <string>
#include <vector>

#include "config/testing.h"
#include "host/descriptor.h"
#include "host/testing.h"
#include "host/wait.h"

namespace peers {

// The appliance of a site: the program in tests/appliance, on a free port. The site's settings name
// it and who vouches for it.
//
// By itself it accepts every agent, configures it and asks for its statistics. A test changes that,
// and sees what the agent says:
//
//     const host::TestHost machine;
//     TestSite site;
//     peers::Appliance appliance(machine, site);
//     appliance.once("thinHarlenAuthenticate", {"send thinHarlenAuthenticateFailure reason=no"});
//     ...
//     EXPECT_EQ(appliance.wait("thinHarlenAuthenticate")["key"], "KEY");
//     appliance.tell({"cut"});
//
// `python3 tests/appliance --help` lists events, actions and messages. An agent that breaks the
// protocol and a mistake in an action make the test fail.
class Appliance {
public:
    using Actions = std::vector<std::string>;
    using Event = nlohmann::json;

    Appliance(const host::TestHost& machine, TestSite& site);
    ~Appliance();
    Appliance(const Appliance&) = delete;
    Appliance& operator=(const Appliance&) = delete;

    uint16_t port() const { return m_port; }
    std::string host() const { return "localhost:" + std::to_string(m_port); }

    // On the newest connection, now. All that the actions say leaves in one write.
    void tell(const Actions& actions);
    // Whenever the event happens, in place of what it does by itself.
    void on(const std::string& event, const Actions& actions);
    // Only the next time; a second call is for the time after that.
    void once(const std::string& event, const Actions& actions);

    // The next event of that name, or of one of these. Others before it are passed over. Throws
    // when none comes within a minute.
    Event wait(const std::string& event) { return wait({event}); }
    Event wait(std::initializer_list<std::string> events);

private:
    void send(const Event& command);
    Event read(const host::Waiting& waiting);  // null at the end

    host::Descriptor m_line;  // its input and output
    pid_t m_process = 0;
    std::string m_received;
    std::deque<Event> m_events;  // that nobody has waited for yet
    uint16_t m_port = 0;
};

}  // namespace peers
