#pragma once

#include <memory>

#include "security/credential.h"

// Asks somebody for the user and password that a proxy demands.
class ProxyGUI {
public:
    virtual ~ProxyGUI() = default;

    // Blocks until there is an answer. Nothing when the user doesn't want to, or doesn't answer in
    // time.
    virtual std::shared_ptr<ICredential> getCredentials(int timeoutSeconds) = 0;
};
