#pragma once

#include <cstdint>

#include "host/descriptor.h"

namespace host {

// Tells when another session comes before the machine's own screen. For harlen-services only.
class ConsoleWatch {
public:
    ConsoleWatch();

    // Sleeps until there is one and gives its id.
    uint32_t next();

private:
    void waitForNews();

    Descriptor m_news;
    uint32_t m_session;
};

}  // namespace host
