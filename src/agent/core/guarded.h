#pragma once

#include <exception>
#include <utility>

#include "log/log.h"

namespace harlen {

// For what the service's queue runs because of a message, a timer or a file: an exception that left
// it would end the service, so it is logged instead.
//
//     m_timer->eventFired.connect(&m_slots, guarded([this] { housekeeping(); }));
template <class Function>
auto guarded(Function function) {
    return [function = std::move(function)](const auto&... arguments) mutable {
        try {
            function(arguments...);
        } catch (const std::exception& error) {
            LOG(HARLEN_CLIENT, ERROR) << "exception in the service's queue -- " << error.what();
        }
    };
}

}  // namespace harlen
