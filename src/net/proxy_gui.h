#pragma once

#include <memory>

#include "host/wait.h"
#include "security/credential.h"

// Asks somebody for the user and password that a proxy demands.
class ProxyGUI {
public:
    virtual ~ProxyGUI() = default;

    // Blocks until there is an answer. Nothing when the user doesn't want to, and when the wait is
    // over.
    virtual std::shared_ptr<ICredential> getCredentials(const host::Wait& wait) = 0;
};
