#pragma once

#include <functional>

#include "dato/rp/client.h"
#include "dato/rp/server.h"
#include "runtime/testing.h"

namespace dato::rp {

// A service for tests. Offer something, then run it.
struct TestServer {
    // Returns when a handler throws an ev::ExitException.
    void run(const std::function<void()>& ready) {
        transport.listen("agent", FilePerms::ownerOnly());
        ready();
        context.exec();
    }

    ev::RunnableContext context;
    Server server{context};
    TransportServerIPC& transport = server.transport();
};

// One of its clients.
struct TestClient {
    TestClient() { transport.connect("agent"); }

    TestContext context;
    TransportClientIPC transport{context};
    Client client{transport};
};

}  // namespace dato::rp
