/*
 * Trades environment values with the peer and turns the messages meant for a client into signals.
 * Outgoing values gather by scope in m_pending until a call with `end` packs them into one
 * message. Incoming ones go to m_environment, with which outgoing ones are compared so that the
 * peer isn't told what it has said itself. m_environmentMutex guards both maps and is released
 * before anything is sent or emitted. A request that neither this class nor its base handles is
 * refused.
 */
#include "thin/protocol_client.h"

#include "log/log.h"

namespace {

constexpr uint32_t notHandled = 40;

using Values = std::map<ThinEnvironment, std::string>;

const std::string* find(const Values& values, ThinEnvironment id) {
    const auto value = values.find(id);
    return value == values.end() ? nullptr : &value->second;
}

// Masks by the ending of the name: ENV_CALLBACK_KEY with the value SECRET shows as [******], while
// an empty one still shows as empty.
void logChange(const char* what, ThinEnvironment id, const std::string& value) {
    if (!tavlo::isEnabled(tavlo::Category::THIN, tavlo::Level::DBG2))
        return;
    const std::string_view name = thinEnvironmentName(id);
    LOG(THIN, DBG2) << what << name << " change to ["
                    << (name.ends_with("KEY") && !value.empty() ? "******" : value) << "]";
}

// None when it can't be written or read as a whole.
std::optional<std::string> packEnvironment(const Values& values, const std::string& scope) {
    WireProtocolWriter payload;
    payload.writeVariableInt(uint32_t(values.size()));
    for (const auto& [id, value] : values) {
        logChange("Sending environment value ", id, value);
        payload.writeVariableInt(id);
        if (!payload.writeString(value))
            return std::nullopt;
    }
    return payload.writeString(scope) ? std::optional(payload.takeBytes()) : std::nullopt;
}

// Takes the reader by reference, as the scope follows the values and the caller reads on from
// there.
std::optional<Values> readValues(WireProtocolReader& payload) {
    const auto count = payload.readVariableInt();
    if (!count)
        return std::nullopt;
    Values values;
    // The count is only the peer's claim, so no room is reserved for it, and the first missing
    // entry ends the loop.
    for (uint32_t i = 0; i < *count; ++i) {
        const auto id = payload.readVariableInt();
        const auto value = id ? payload.readString() : std::nullopt;
        if (!value)
            return std::nullopt;
        values[ThinEnvironment(*id)] = *value;
    }
    return values;
}

}  // namespace

void ThinProtocolClient::sendEnvironmentValue(ThinEnvironment id, const std::string& value,
                                              bool end, const std::string& scope) {
    std::optional<std::string> payload;
    {
        const std::lock_guard lock(m_environmentMutex);
        Values& pending = m_pending[scope];
        const std::string* known = find(m_environment[scope], id);
        if (known && *known == value)
            pending.erase(id);  // an earlier change that has been taken back
        else
            pending[id] = value;
        // Until the start the values just stay noted. sendEnvironmentEnd comes here with
        // ENV_RESERVED and an empty value, which is noted like any other and goes out with the
        // rest.
        if (!end || !isStarted() || pending.empty())
            return;
        payload = packEnvironment(pending, scope);
        // If packing fails, the values stay noted for the next `end`.
        if (payload)
            pending.clear();
    }
    if (payload)
        sendMessage(thinControlSetEnvironment, std::move(*payload));
    else
        LOG(THIN, ERROR) << "Failed to send environment change message";
}

bool ThinProtocolClient::processMessage(const ThinProtocolMessage& message) {
    const WireProtocolReader payload(message.payload);
    // These count as handled even when their payload can't be read, so a damaged one gets no
    // refusal.
    switch (message.type) {
        case thinControlSetEnvironment:
            onSetEnvironment(payload);
            return true;
        case thinClipboardGetContents:
            onClipboardGet(payload);
            return true;
        case thinClipboardSetContents:
            onClipboardSet(payload);
            return true;
        case thinServerResourceResponse:
            onResourceResponse(payload);
            return true;
    }
    const bool handled = ThinProtocol::processMessage(message);
    if (!handled && message.flags != 0) {
        LOG(NONE, ERROR) << "Unhandled Protocol Message: " << message.type << "["
                         << message.typeName() << "]";
        // An answer to an answer would get one, too, and so on for ever.
        if (message.type != thinResponse)
            sendResponse(message.flags, notHandled);
    }
    return handled;
}

void ThinProtocolClient::onSetEnvironment(WireProtocolReader payload) {
    // Values and scope are read completely before anything is stored, so a message that is cut off
    // changes nothing.
    const auto values = readValues(payload);
    if (!values)
        return;
    const auto scope = payload.isAtEnd() ? std::string_view() : payload.readString();
    if (!scope)
        return;
    const std::string scopeName(*scope);

    std::vector<ThinEnvironment> changed;
    {
        const std::lock_guard lock(m_environmentMutex);
        Values& known = m_environment[scopeName];
        if (values->empty())
            known.clear();
        for (const auto& [id, value] : *values) {
            const std::string* previous = find(known, id);
            if (previous && *previous == value)
                continue;
            logChange("Received Environment value ", id, value);
            known[id] = value;
            changed.push_back(id);
        }
    }
    // Emitted without the lock, which isn't recursive: a slot may call sendEnvironmentValue. An
    // empty message is reported even if the scope held nothing.
    if (values->empty() || !changed.empty())
        environmentChanged.emit(changed, scopeName);
}

void ThinProtocolClient::onClipboardGet(WireProtocolReader payload) {
    if (const auto format = payload.readString())
        clipboardGetRequested.emit(std::string(*format));
}

void ThinProtocolClient::onClipboardSet(WireProtocolReader payload) {
    const auto first = payload.readString();
    const auto second = first ? payload.readString() : std::nullopt;
    if (second)
        clipboardSetRequested.emit(std::string(*first), std::string(*second));
}

void ThinProtocolClient::onResourceResponse(WireProtocolReader payload) {
    // Each read needs the one before it, so the signal goes out with all four parts or not at all.
    // For example, 07 82 2C 05 01 64 is atom 7, code 2 * 128 + 44 = 300, true, and one byte of
    // data.
    const auto name = readAtomString(payload);
    const auto code = name ? payload.readVariableInt() : std::nullopt;
    const auto flag = code ? payload.readBool() : std::nullopt;
    const auto data = flag ? payload.readString() : std::nullopt;
    if (data)
        resourceResponseReceived.emit(*name, *code, *flag, std::string(*data));
}
