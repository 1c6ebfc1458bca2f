#pragma once

#include <optional>
#include <tuple>

#include "log/log.h"
#include "runtime/signals.h"
#include "thin/fields.h"
#include "thin/protocol.h"

// Declaring the typed messages of a session:
//
//     class ThinPrinterClient : public ThinProtocolMessageGroupReceiver {
//     public:
//         using ThinProtocolMessageGroupReceiver::ThinProtocolMessageGroupReceiver;
//
//         ThinProtocolMessageBuilder<thinPrinterStatus, ThinString, ThinU32> sendStatus{*this};
//         ThinProtocolMessageSignal<thinPrinterJob, ThinString> eventJob{*this};
//     };
//
// That is all. Each row gives the type of the message and its fields in order (thin/fields.h). What
// the agent sends is a function, what it receives a signal:
//
//     ThinPrinterClient printer{session};
//     printer.sendStatus("ready", 3);
//     printer.eventJob.connect(&m_slots, [this](const std::string& job) { print(job); });

class ThinProtocolMessageGroupReceiver {
public:
    explicit ThinProtocolMessageGroupReceiver(ThinProtocol& protocol) : m_protocol(protocol) {}
    ThinProtocolMessageGroupReceiver(const ThinProtocolMessageGroupReceiver&) = delete;
    ThinProtocolMessageGroupReceiver& operator=(const ThinProtocolMessageGroupReceiver&) = delete;

    ThinProtocol& protocol() const { return m_protocol; }

private:
    ThinProtocol& m_protocol;
};

namespace thin::detail {

// "Packed message of type thinHarlenUnharl with 1 field:  |1| (empty)"
template <class... Fields>
void logFields(const char* what, ThinMessageType type, const typename Fields::Value&... values) {
    if (!tavlo::isEnabled(tavlo::Category::THIN, tavlo::Level::DBG1))
        return;
    constexpr size_t count = sizeof...(Fields);
    tavlopp_ostream line(tavlo::Category::THIN, tavlo::Level::DBG1);
    line << what << thinMessageTypeName(type) << " with " << count
         << (count == 0   ? " fields."
             : count == 1 ? " field: "
                          : " fields: ");
    int number = 0;
    ((line << " |" << ++number << "| ", Fields::show(line, values)), ...);
}

}  // namespace thin::detail

template <ThinMessageType type, class... Fields>
class ThinProtocolMessageBuilder {
public:
    explicit ThinProtocolMessageBuilder(const ThinProtocolMessageGroupReceiver& group)
        : m_protocol(group.protocol()) {}

    void operator()(const typename Fields::Value&... values) const { ask(0, values...); }

    // The same with a number, which isn't 0, for the peer to answer. Its thinResponse has that in
    // `flags` and arrives as ThinProtocol::messageReceived.
    void ask(uint32_t request, const typename Fields::Value&... values) const {
        WireProtocolWriter payload;
        if (!(Fields::write(payload, values) && ...)) {
            LOG(THIN, ERROR) << "Failed to write message of type " << uint32_t(type) << " ("
                             << sizeof...(Fields) << ")";
            return;
        }
        thin::detail::logFields<Fields...>("Packed message of type ", type, values...);
        m_protocol.sendMessage(type, payload.takeBytes(), request);
    }

private:
    ThinProtocol& m_protocol;
};

// Emitted for each message whose fields could be read. Bytes behind the last field don't matter.
// One whose fields can't be read counts as handled, too.
template <ThinMessageType type, class... Fields>
class ThinProtocolMessageSignal : public signals::signal<typename Fields::Value...> {
public:
    explicit ThinProtocolMessageSignal(const ThinProtocolMessageGroupReceiver& group) {
        group.protocol().messageReceived.connect(
            &m_slots, [this](const ThinProtocolMessage& message, bool* handled) {
                if (*handled || message.type != type)
                    return;
                *handled = true;
                receive(message);
            });
    }

private:
    void receive(const ThinProtocolMessage& message) {
        LOG(THIN, DBG3) << "About to read message of type " << message.typeName();
        WireProtocolReader payload(message.payload);
        std::tuple<std::optional<typename Fields::Value>...> fields;
        const auto read = [&payload](auto&... field) {
            return ((field = Fields::read(payload)) && ...);
        };
        if (!std::apply(read, fields)) {
            LOG(THIN, ERROR) << "Failed to read message of type " << message.typeName() << " ("
                             << sizeof...(Fields) << ")";
            return;
        }
        const auto deliver = [this](const auto&... field) {
            thin::detail::logFields<Fields...>("Unpacked message of type ", type, *field...);
            this->emit(*field...);
        };
        std::apply(deliver, fields);
    }

    signals::has_slots m_slots;  // last
};
