#pragma once

#include <cstdint>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "log/log.h"
#include "runtime/clocks.h"
#include "thin/wire_protocol.h"
#include "wire/quiet_mode.h"

// The kinds of fields that typed messages are declared with (thin/message_group.h). Each says which
// C++ type carries its value, how it stands in the payload and how the log shows it. Some only
// travel in one direction.

struct ThinString {
    using Value = std::string;  // any bytes

    static bool write(WireProtocolWriter& out, const Value& value) {
        return out.writeString(value);
    }
    static std::optional<Value> read(WireProtocolReader& in) {
        const auto text = in.readString();
        return text ? std::optional<Value>(*text) : std::nullopt;
    }
    static void show(tavlopp_ostream& line, std::string_view value) {
        line << (value.empty() ? "(empty)" : value.substr(0, 1024));
    }
};

// A key, a password, or a text with one in it.
struct ThinSensitiveString : ThinString {
    static void show(tavlopp_ostream& line, const Value& value) {
        line << (value.empty() ? "(empty)" : "******");
    }
};

struct ThinU32 {
    using Value = uint32_t;

    static bool write(WireProtocolWriter& out, Value value) {
        for (const int shift : {24, 16, 8, 0})
            out.writeU8(uint8_t(value >> shift));
        return true;
    }
    static void show(tavlopp_ostream& line, Value value) { line << "[u32] " << value; }
};

struct ThinBoolean {
    using Value = bool;

    static bool write(WireProtocolWriter& out, Value value) {
        out.writeU8(value);
        return true;
    }
    static std::optional<Value> read(WireProtocolReader& in) { return in.readBool(); }
    static void show(tavlopp_ostream& line, Value value) { line << "[bool] " << value; }
};

// The peer only gets the lower 32 bits.
struct ThinClocksSec {
    using Value = clocks::Seconds;

    static bool write(WireProtocolWriter& out, Value value) {
        out.writeVariableInt(uint32_t(int64_t(value)));
        return true;
    }
    static void show(tavlopp_ostream& line, Value value) { line << "[sec_t] " << int64_t(value); }
};

struct ThinQuietMode {
    using Value = QuietMode;

    static std::optional<Value> read(WireProtocolReader& in) {
        const auto mode = in.readU8();
        return mode ? std::optional(QuietMode::fromInt(*mode)) : std::nullopt;
    }
    static void show(tavlopp_ostream& line, Value value) { line << value.toInt(); }
};

// Writing throws when a text in it isn't UTF-8.
struct ThinJSON {
    using Value = nlohmann::json;

    static bool write(WireProtocolWriter& out, const Value& value) {
        return out.writeString(value.dump());
    }
    static void show(tavlopp_ostream& line, const Value& value) { line << value.dump(); }
};

// Came with a later version: always written, but an older peer's message may end before it. It has
// its default value then.
template <class Field>
struct ThinProtocolAdditionMarker : Field {
    static std::optional<typename Field::Value> read(WireProtocolReader& in) {
        return in.isAtEnd() ? typename Field::Value() : Field::read(in);
    }
};
