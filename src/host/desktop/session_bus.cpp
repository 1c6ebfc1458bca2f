#include "host/desktop/session_bus.h"

#include <optional>

namespace host {

namespace {

using nlohmann::json;

// None: it can't be read, such as a file that hasn't come along, and neither can what follows.
std::optional<json> readValue(sd_bus_message* message, char type, const char* contents) {
    union {
        uint8_t byte;
        int boolean;
        int16_t i16;
        uint16_t u16;
        int32_t i32;
        uint32_t u32;
        int64_t i64;
        uint64_t u64;
        double number;
        const char* text;
    } value = {};
    if (contents) {
        if (sd_bus_message_enter_container(message, type, contents) < 0)
            return std::nullopt;
        json values = readValues(message);
        sd_bus_message_exit_container(message);
        return type == SD_BUS_TYPE_VARIANT && !values.empty() ? values.front() : values;
    }
    if (sd_bus_message_read_basic(message, type, &value) < 0)
        return std::nullopt;
    switch (type) {
        case SD_BUS_TYPE_BYTE:
            return value.byte;
        case SD_BUS_TYPE_BOOLEAN:
            return bool(value.boolean);
        case SD_BUS_TYPE_INT16:
            return value.i16;
        case SD_BUS_TYPE_UINT16:
            return value.u16;
        case SD_BUS_TYPE_INT32:
            return value.i32;
        case SD_BUS_TYPE_UINT32:
            return value.u32;
        case SD_BUS_TYPE_INT64:
            return value.i64;
        case SD_BUS_TYPE_UINT64:
            return value.u64;
        case SD_BUS_TYPE_DOUBLE:
            return value.number;
        case SD_BUS_TYPE_STRING:
        case SD_BUS_TYPE_OBJECT_PATH:
        case SD_BUS_TYPE_SIGNATURE:
            return value.text ? value.text : "";
        default:
            return nullptr;
    }
}

ErrorCode codeOf(const sd_bus_error& error) {
    if (!sd_bus_error_is_set(&error) || sd_bus_error_has_name(&error, SD_BUS_ERROR_SERVICE_UNKNOWN))
        return Error::NotFound;
    if (sd_bus_error_has_names(&error, SD_BUS_ERROR_TIMEOUT, SD_BUS_ERROR_NO_REPLY))
        return Error::TimedOut;
    if (sd_bus_error_has_name(&error, "org.kde.KWin.ScreenShot2.Error.InvalidScreen"))
        return Error::BadParameter;
    return Error::NotAllowed;
}

}  // namespace

json readValues(sd_bus_message* message) {
    json values = json::array();
    char type;
    const char* contents;
    while (sd_bus_message_peek_type(message, &type, &contents) > 0) {
        auto value = readValue(message, type, contents);
        if (!value)
            break;
        values.push_back(*std::move(value));
    }
    return values;
}

json property(const json& dictionary, std::string_view name) {
    for (const json& entry : dictionary) {
        if (entry.at(0) == name)
            return entry.at(1);
    }
    return nullptr;
}

Result<std::string> textOf(const Result<json>& answer) {
    if (!answer)
        return Failure{answer.code()};
    if (answer->empty() || !answer->front().is_string())
        return Failure{Error::BadData};
    return answer->front().get<std::string>();
}

SessionBus::SessionBus() : m_bus(nullptr, sd_bus_close_unref) {
    sd_bus* opened = nullptr;
    if (sd_bus_open_user(&opened) < 0)
        return;
    m_bus.reset(opened);
    sd_bus_set_method_call_timeout(opened, 5'000'000);
}

bool SessionBus::takeSignals() {
    int taken = m_bus ? 1 : -1;
    while (taken > 0)
        taken = sd_bus_process(get(), nullptr);
    return taken == 0;
}

void SessionBus::watch(const Object& object, const char* signal, bool& hasCome) {
    const auto note = [](sd_bus_message*, void* noted, sd_bus_error*) {
        *static_cast<bool*>(noted) = true;
        return 0;
    };
    if (m_bus)
        sd_bus_match_signal(get(), nullptr, nullptr, object.path, object.interface, signal, note,
                            &hasCome);
}

Result<json> SessionBus::take(sd_bus_message* answer, sd_bus_error& error) {
    const std::unique_ptr<sd_bus_message, decltype(&sd_bus_message_unref)> owner(
        answer, sd_bus_message_unref);
    const ErrorCode code = codeOf(error);
    sd_bus_error_free(&error);
    if (!answer)
        return Failure{code};
    json values = readValues(answer);
    if (sd_bus_message_at_end(answer, true) <= 0)
        return Failure{Error::BadData};
    return values;
}

}  // namespace host
