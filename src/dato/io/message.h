#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "dato/mo/record.h"

namespace dato::io {

class Sender;

// Who a message is from.
class Actor : public mo::Record<Actor, 50> {
public:
    DATO_ATTRIBUTE(userId, 1, 0, int);
    DATO_ATTRIBUTE(username, 2, 1, std::string);
    DATO_ATTRIBUTE(clientId, 3, 2, int);  // the server's number for the connection
    DATO_ATTRIBUTE(context, 4, 3, std::string);
    DATO_ATTRIBUTE(secret, 5, 4, std::string, .isSecret = true);
};

// What the agent's processes send each other is derived from this.
class Message : public mo::Record<Message, 59> {
public:
    // Gives it the next number of this process. A message that is read from an archive takes the
    // sender's instead.
    Message() { msgSeq.set(nextNumber()); }

    DATO_ATTRIBUTE(msgSeq, 1, 0, int, .initial = -1);
    DATO_ATTRIBUTE(actor, 2, 1, Actor);
    DATO_ATTRIBUTE(responseForMsgSeq, 3, 2, int, .initial = -1);  // only in answers

    // These don't travel.
    bool isSecret = false;  // its text stays out of the log
    // Only on the server.
    int64_t receivedAt = 0;  // clocks::monotonicMicroseconds()
    std::shared_ptr<Sender> sender;

private:
    static int nextNumber();
};

// Messages travel as text.
std::string toText(const Message& message);
// Null for anything but a message of a registered class.
std::unique_ptr<Message> fromText(const std::string& text);

// The text of a message as log lines show it.
std::string forLog(const std::string& text, bool isSecret);

}  // namespace dato::io
