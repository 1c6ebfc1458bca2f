#include "agent/endpoint/smbios.h"

#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <optional>
#include <string_view>

#include "host/firmware.h"
#include "log/log.h"
#include "platform/guid.h"

using namespace std::string_view_literals;

namespace {

// The structures of a table, and the version by whose rules to read them.
struct Table {
    int version;  // 0x207 is 2.7
    std::string_view structures;
};

std::optional<Table> parseTable(std::string_view raw, int highestVersion) {
    constexpr size_t headSize = 8;
    if (raw.size() < headSize)
        return std::nullopt;
    const int version = std::min(uint8_t(raw[1]) << 8 | uint8_t(raw[2]), highestVersion);
    if (version != 0x300 && (version < 0x200 || version > 0x208))
        return std::nullopt;
    const auto* size = reinterpret_cast<const unsigned char*>(raw.data() + 4);
    return Table{version, raw.substr(headSize, boost::endian::load_little_u32(size))};
}

// Each structure begins with its type and the length of its fixed part, in which the numbers stand.
// Texts follow, up to two zeros.
std::optional<CGuid> findSystemUuid(const Table& table) {
    constexpr size_t headSize = 4, uuidAt = 8, uuidSize = 16;
    constexpr uint8_t systemInformation = 1, endOfTable = 127;

    for (std::string_view rest = table.structures; rest.size() >= headSize;) {
        const uint8_t type = uint8_t(rest[0]), length = uint8_t(rest[1]);
        if (type == endOfTable || length < headSize || length > rest.size())
            break;
        if (type == systemInformation && length >= uuidAt + uuidSize && table.version > 0x200) {
            CGuid::Bytes bytes;
            std::ranges::copy(rest.substr(uuidAt, uuidSize), bytes.begin());
            return CGuid(bytes);
        }
        const size_t end = rest.find("\0\0"sv, length);
        if (end == rest.npos)
            break;
        rest.remove_prefix(end + 2);
    }
    return std::nullopt;
}

// Some makers leave the field as it was, so that many machines have the same.
bool isUsed(const CGuid& uuid) {
    const auto isAll = [&](uint8_t value) {
        return std::ranges::all_of(uuid.bytes(), [=](uint8_t byte) { return byte == value; });
    };
    return !isAll(0) && !isAll(0xFF);
}

}  // namespace

std::string getSmbiosSystemUuid(int highestVersion) {
    const auto raw = host::smbiosTable();
    if (!raw) {
        LOG(UTIL, WARNING) << "failed to fetch DMI/SMBIOS data";
        return {};
    }
    const auto table = parseTable(*raw, highestVersion);
    if (!table) {
        LOG(UTIL, WARNING) << "failed to parse DMI/SMBIOS data";
        return {};
    }
    LOGF(UTIL, INFO, "DMI/SMBIOS version: 0x%x", unsigned(table->version));
    const auto uuid = findSystemUuid(*table);
    if (!uuid) {
        LOG(UTIL, WARNING) << "failed to find system info table";
        return {};
    }
    if (!isUsed(*uuid)) {
        LOG(UTIL, WARNING) << "the firmware has no system UUID";
        return {};
    }
    return uuid->toStringSwapped();
}
