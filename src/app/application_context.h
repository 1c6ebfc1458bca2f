#pragma once

#include "agent/languages/nls_context.h"
#include "config/config_db.h"
#include "net/fennor_connection_factory.h"

namespace dharl {

// What the parts of the agent share in the service.
struct ApplicationContext {
    // Empties the cache when another build of the agent has filled it. Throws std::runtime_error
    // when the site settings name no company: then the agent isn't installed as it should be.
    ApplicationContext(AConfigDB& db, CFennorConnectionFactory& factory);

    AConfigDB& settings;
    CFennorConnectionFactory& connectionFactory;
    NLSContext nls;
};

}  // namespace dharl
