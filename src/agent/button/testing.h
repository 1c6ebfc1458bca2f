#pragma once

#include <nlohmann/json.hpp>
#include <optional>
#include <string>

#include "agent/button/service.h"
#include "agent/common/testing.h"
#include "agent/remote/callback_button_proxied.h"
#include "config/testing.h"
#include "dato/rp/testing.h"
#include "peers/appliance.h"
#include "platform/folders.h"

namespace harlen {

// A service with a callback button, its appliance, and a user.
//
// The appliance knows the button 4711. Its other answers are JSON from answer().
struct TestButton {
    TestButton() {
        setupAppDataDir(machine.path() + "data");
        agent.settings().setAuthKey("K3Y");
        transport.listen("agent", FilePerms::ownerOnly());
        user.emplace();
    }

    static std::string page(const std::string& name) { return "/harlen_client/4711/" + name; }
    static std::string answer(int status, const std::string& body,
                              const std::string& type = "application/json") {
        return nlohmann::json({{"answer", status}, {"body", body}, {"type", type}}).dump();
    }

    host::TestHost machine;
    TestSite site{{"WWWHOST", "www.example"}};
    peers::Appliance appliance{machine, site};
    TestAgent agent{machine};
    HarlenClientEvents events;
    SessionClient client{agent.settings(), agent.connectionFactory(), agent.eventContext()};
    dato::rp::Server server{agent.eventContext()};
    TransportServerIPC& transport = server.transport();
    NLSContext nls{agent.settings().db(), agent.connectionFactory()};
    std::optional<CallbackButtonService> service{std::in_place, agent, events, client, nls, server};
    std::optional<dato::rp::TestClient> user;
};

}  // namespace harlen
