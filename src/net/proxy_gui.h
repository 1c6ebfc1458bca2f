#pragma once

#include <memory>
#include <string>

#include "host/wait.h"
#include "security/credential.h"

// Asks somebody for the user and password that a proxy demands.
class ProxyGUI {
public:
    virtual ~ProxyGUI() = default;

    // Names the proxy, as "proxy:3128", since the answer is for that one alone. Blocks until there
    // is one. Nothing when the user doesn't want to, and when the wait is over.
    virtual std::shared_ptr<ICredential> getCredentials(const std::string& proxy,
                                                        const host::Wait& wait) = 0;
};
