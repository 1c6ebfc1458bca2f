#include "dato/io/message.h"

#include <atomic>

namespace dato::io {

int Message::nextNumber() {
    static std::atomic<int> last = 0;
    return ++last;
}

std::string toText(const Message& message) {
    std::string text;
    ar::Archiver out(text);
    out << message;
    return text;
}

std::unique_ptr<Message> fromText(const std::string& text) try {
    ar::Unarchiver in(text);
    return mo::readFromArchive<Message>(in);
} catch (const std::exception&) {
    return nullptr;  // its text may quote what the log mustn't show
}

std::string forLog(const std::string& text, bool isSecret) {
    return isSecret ? "withheld, " + std::to_string(text.size()) + " bytes" : text;
}

}  // namespace dato::io
