#pragma once

#include <string>

#include "runtime/signals.h"

// The user interface of one session: an icon in the panel that shows how the agent is doing, and
// its menu. It finds the service when it comes and stays when it goes.
class UIRunner {
public:
    explicit UIRunner(std::string endpoint) : m_endpoint(std::move(endpoint)) {}

    // Runs until the service says farewell, which gives 0, or the thread is asked to stop. 31 when
    // there is another one in this session. Throws std::runtime_error when there is no screen.
    int run();

    bool useSingleInstanceLock = true;

    // The desktop hands over a link, while it runs.
    signals::signal<std::string> eventURLOpen;

private:
    std::string lockName() const;

    const std::string m_endpoint;
};
