#include "host/service/conversation.h"

#include <array>

#include "text/json.h"

namespace host {

using nlohmann::json;

ErrorCode Conversation::say(const json& message) {
    // Whatever texts arrive here must not end the supervisor.
    const std::string line = message.dump(-1, ' ', false, json::error_handler_t::replace) + "\n";
    return m_pipe.write(line, {std::chrono::seconds(0)});
}

Result<json> Conversation::hear(const Wait& wait) {
    constexpr size_t longestLine = 1 << 20;
    const Waiting waiting(wait);
    size_t end;
    while ((end = m_heard.find('\n')) == m_heard.npos) {
        std::array<char, 4096> buffer;
        const auto count = m_pipe.read(buffer, waiting.rest());
        if (!count)
            return Failure{count.code()};
        m_heard.append(buffer.data(), *count);
        if (m_heard.size() > longestLine)
            return Failure{Error::BadData};
    }
    auto message = parseJson(std::string_view(m_heard).substr(0, end));
    m_heard.erase(0, end + 1);
    return message.is_object() ? Result(std::move(message)) : Failure{Error::BadData};
}

}  // namespace host
