#pragma once

#include <systemd/sd-bus.h>

#include <memory>
#include <nlohmann/json.hpp>
#include <string>
#include <string_view>
#include <utility>

#include "host/error.h"

namespace host {

// Structures and dictionaries become arrays, and a variant what it holds.
nlohmann::json readValues(sd_bus_message* message);
// What a dictionary has for the name, or null.
nlohmann::json property(const nlohmann::json& dictionary, std::string_view name);
// Of an answer that is one text, such as the path of an object.
Result<std::string> textOf(const Result<nlohmann::json>& answer);

// The way to the services that the user's desktop offers to his programs. One thread at a time may
// use it, and a service that doesn't answer fails after five seconds.
class SessionBus {
public:
    struct Object {
        const char* service;
        const char* path;
        const char* interface;
    };

    SessionBus();

    sd_bus* get() const { return m_bus.get(); }
    // Hands the signals that have come to whoever waits for them. False: the bus is gone.
    bool takeSignals();
    // Sets this when the signal comes from now on, as soon as it is taken.
    void watch(const Object& object, const char* signal, bool& hasCome);

    // The answer's values in order. The arguments are those of sd_bus_call_method(). NotFound:
    // there is no such service; BadParameter: there is no such screen; NotAllowed: it refuses.
    //
    //     bus.call(display, "RecordMonitor", "sa{sv}", "HDMI-1", 0)
    template <class... Arguments>
    Result<nlohmann::json> call(const Object& object, const char* method, const char* types = "",
                                Arguments... arguments) {
        sd_bus_error error = SD_BUS_ERROR_NULL;
        sd_bus_message* answer = nullptr;
        if (m_bus)
            sd_bus_call_method(get(), object.service, object.path, object.interface, method, &error,
                               &answer, types, arguments...);
        return take(answer, error);
    }

private:
    static Result<nlohmann::json> take(sd_bus_message* answer, sd_bus_error& error);

    std::unique_ptr<sd_bus, decltype(&sd_bus_unref)> m_bus;
};

}  // namespace host
