/*
 * Writes the questions of multicast DNS and takes the answers apart. makeQuestion turns a service
 * name into a datagram, or gives nothing when the name doesn't fit the format. readResponse walks
 * through a received datagram with one Reader: header, questions, then the records of three
 * sections in their order. Each complete record goes on to readRecord, which puts it into the
 * caller's QueryResult and tells the log. A Reader that has missed something stays false and gives
 * zeros and empty texts, so its callers can read several fields and ask just once afterwards.
 */
#include "socket/mdns_message.h"

#include <algorithm>

#include "socket/address.h"
#include "text/strings.h"

namespace mdns {

namespace {

constexpr size_t longestLabel = 63;

// High byte first: 0x8001 becomes 0x80, 0x01.
void append16(std::string& message, int number) {
    message += {char(number >> 8), char(number)};
}

// Takes a datagram apart. Once something isn't there, it is false, and all that it gives from then
// on is empty.
class Reader {
public:
    // Keeps a view and no copy, so the datagram must outlive the Reader.
    explicit Reader(std::string_view message, size_t at = 0) : m_message(message), m_at(at) {}

    explicit operator bool() const { return m_isGood; }
    size_t position() const { return m_at; }

    std::string_view bytes(size_t count) {
        // The position is compared first, as a pointer may have led beyond the end and the
        // subtraction would then wrap around. Adding count to the position instead could overflow.
        m_isGood = m_isGood && m_at <= m_message.size() && count <= m_message.size() - m_at;
        if (!m_isGood)
            return {};
        m_at += count;
        return m_message.substr(m_at - count, count);
    }
    // The bytes 0x0c 0x38 give 12 * 256 + 56 = 3128. Without the cast a signed char from 0x80 on
    // would spread its sign over the higher bits. A miss gives 0.
    uint32_t number(size_t size) {
        uint32_t number = 0;
        for (const char byte : bytes(size))
            number = number << 8 | uint8_t(byte);
        return number;
    }
    uint16_t number16() { return uint16_t(number(2)); }

    // The labels with dots between them. Any of them may be followed by a pointer to others.
    std::string name() {
        constexpr int mostPointers = 16, mostLabels = 64;
        constexpr size_t longestName = 256;
        constexpr uint32_t pointer = 0xc0;
        std::string name;
        size_t end = 0;
        int pointers = 0, labels = 0;
        // A length of 0 ends the name. A miss reads as 0 too, which also ends the loop once a
        // limit below has made the reader false.
        while (const uint32_t length = number(1)) {
            if (length >= pointer) {
                const size_t target = (length - pointer) << 8 | number(1);
                // After the name, reading goes on behind the first pointer. Later pointers don't
                // change that, as they stand elsewhere in the datagram.
                end = end ? end : m_at;
                m_at = target;
                // Pointers may form a ring, for instance one at 12 that leads to 12. The
                // seventeenth makes the reader false.
                m_isGood = m_isGood && ++pointers <= mostPointers;
            } else {
                // Lengths from 64 to 191 are neither a label nor a pointer and are refused here.
                m_isGood = m_isGood && length <= longestLabel && ++labels <= mostLabels;
                name += name.empty() ? "" : ".";
                name += bytes(length);
            }
        }
        if (end)
            m_at = end;
        // A name that is too long is cut and still counts as good.
        return m_isGood ? name.substr(0, longestName) : std::string();
    }

private:
    std::string_view m_message;
    size_t m_at;
    bool m_isGood = true;
};

// The data is a view into the datagram. Its position is kept as well, because a name within the
// data can point to any place of the whole datagram.
struct Record {
    std::string name;
    uint16_t type, rclass;
    uint32_t ttl;
    std::string_view data;
    size_t dataPosition;
};

// Data of the wrong size gives the address that consists of zeros.
std::string addressText(std::string_view data, size_t size) {
    net::Bytes bytes(data.begin(), data.end());
    if (bytes.size() != size)
        bytes.assign(size, 0);
    return addressToString(net::SocketAddress(bytes, 0));
}

using Texts = std::vector<std::pair<std::string, std::string>>;

Texts readTexts(std::string_view data) {
    constexpr size_t mostTexts = 128;
    const auto isPrintable = [](char c) { return c >= ' ' && c <= '~'; };
    Texts texts;
    Reader reader(data);
    while (reader.position() < data.size() && texts.size() < mostTexts) {
        const std::string_view text = reader.bytes(reader.number(1));
        // Without a '=' the key is the whole text and the value is empty. The std::min below is
        // for this case, as substr throws when it starts beyond the end.
        const std::string_view key = text.substr(0, text.find('='));
        if (!key.empty() && std::ranges::all_of(key, isPrintable))
            texts.emplace_back(key, text.substr(std::min(key.size() + 1, text.size())));
        // A failed read doesn't move the position, so without this the loop would go on forever.
        if (!reader)
            break;
    }
    return texts;
}

std::string typeName(uint16_t type) {
    switch (type) {
        case A:
            return "A";
        case PTR:
            return "PTR";
        case TXT:
            return "TXT";
        case AAAA:
            return "AAAA";
        case SRV:
            return "SRV";
        case 255:
            return "ANY";
        default:
            return "type " + std::to_string(type);
    }
}

std::string details(const Record& record) {
    // Enough for the largest numbers, which make 57 characters.
    char text[80];
    snprintf(text, sizeof text, " rclass 0x%x ttl %u length %zu", record.rclass, record.ttl,
             record.data.size());
    return text;
}

// Takes over what the record says, and tells it in the log.
void readRecord(std::string_view datagram, const Record& record, const std::string& origin,
                QueryResult& result, const LogSink& log) {
    const std::string start = origin + " " + record.name + " " + typeName(record.type);
    switch (record.type) {
        case A:
            result.ipv4Address = addressText(record.data, 4);
            log(start + " " + result.ipv4Address);
            break;
        case AAAA:
            result.ipv6Address = addressText(record.data, 16);
            log(start + " " + result.ipv6Address);
            break;
        case PTR:
            result.name =
                record.data.size() < 2 ? "" : Reader(datagram, record.dataPosition).name();
            log(start + " " + result.name + details(record));
            break;
        case SRV: {
            constexpr size_t shortest = 8;
            // Cleared first, so that a record that is too short doesn't leave the values of an
            // earlier one.
            result.srv = {};
            if (record.data.size() >= shortest) {
                Reader reader(datagram, record.dataPosition);
                result.srv.priority = reader.number16();
                result.srv.weight = reader.number16();
                result.srv.port = reader.number16();
                result.srv.target = reader.name();
            }
            const auto& [priority, weight, port, target] = result.srv;
            log(start + " [SRV " + target + " priority " + std::to_string(priority) + " weight " +
                std::to_string(weight) + " port " + std::to_string(port) + "]");
            break;
        }
        case TXT:
            for (const auto& [key, value] : readTexts(record.data)) {
                log(start + (value.empty() ? " [TXT " + key + "]"
                                           : " [TXT kv: " + key + " = " + value + "]"));
                // Texts of several records add up, while for the other types the last record wins.
                result.txt.emplace_back(key, value);
            }
            break;
        default:
            log("[UNHANDLED] " + start + details(record));
    }
}

}  // namespace

// The name "_tcp.local" becomes 4 "_tcp" 5 "local" 0, between the header of 12 bytes and the type
// and class.
std::optional<std::string> makeQuestion(std::string_view serviceName, uint16_t recordType) {
    constexpr size_t longestQuestion = 2048;
    constexpr int answerToSender = 0x8001;  // in the class Internet
    std::string message;
    for (const int field : {0, 0, 1, 0, 0, 0})  // one question
        append16(message, field);
    // The final dot has to go, as an empty label is refused below.
    if (serviceName.ends_with('.'))
        serviceName.remove_suffix(1);
    for (const std::string& label : splitAny(serviceName, ".")) {
        if (label.empty() || label.size() > longestLabel)
            return std::nullopt;
        // At most 63, so the length can't be taken for a pointer.
        message += char(label.size()) + label;
    }
    message += '\0';
    append16(message, recordType);
    append16(message, answerToSender);
    if (message.size() > longestQuestion)
        return std::nullopt;
    return message;
}

int readResponse(std::string_view datagram, const std::string& sender, QueryResult& result,
                 const LogSink& log) {
    Reader reader(datagram);
    reader.bytes(4);  // id and flags
    const int questions = reader.number16();
    // Braces guarantee evaluation from left to right, which reading in sequence needs.
    const int counts[] = {reader.number16(), reader.number16(), reader.number16()};
    // Asking the reader spares up to 65535 empty rounds once the datagram has ended.
    for (int i = 0; i < questions && reader; ++i) {
        reader.name();
        reader.bytes(4);  // type and class
    }

    int records = 0;
    for (size_t section = 0; section < std::size(counts); ++section) {
        constexpr const char* names[] = {"answer", "authority", "additional"};
        for (int i = 0; i < counts[section]; ++i) {
            Record record;
            record.name = reader.name();
            const size_t nameEnd = reader.position();
            record.type = reader.number16();
            record.rclass = reader.number16();
            record.ttl = reader.number(4);
            const size_t length = reader.number16();
            record.dataPosition = reader.position();
            record.data = reader.bytes(length);
            // One question for all the reads above. Records before this one remain in the result
            // and in the count.
            if (!reader)
                return records;
            log("query_callback for " + record.name + " :: " + std::to_string(nameEnd) + ":" +
                std::to_string(record.dataPosition));
            readRecord(datagram, record, sender + " : " + names[section], result, log);
            ++records;
        }
    }
    return records;
}

}  // namespace mdns
