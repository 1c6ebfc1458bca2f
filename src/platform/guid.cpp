#include "platform/guid.h"

#include <algorithm>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/string_generator.hpp>
#include <cstring>
#include <stdexcept>

#include "log/log.h"
#include "text/hex.h"

namespace {

CGuid fromBoost(const boost::uuids::uuid& uuid) {
    CGuid::Bytes bytes;
    std::ranges::copy(uuid, bytes.begin());
    return CGuid(bytes);
}

}  // namespace

CGuid CGuid::generate() {
    return fromBoost(boost::uuids::random_generator()());
}

CGuid CGuid::fromBytes(const void* bytes, size_t size, bool isSwapped) {
    if (!bytes)
        throw std::runtime_error("guid data was NULL");
    CGuid guid;
    if (size != guid.m_bytes.size())
        throw std::runtime_error("invalid guid data length");
    std::memcpy(guid.m_bytes.data(), bytes, size);
    return isSwapped ? guid.swapped() : guid;
}

CGuid CGuid::fromString(std::string_view text) {
    try {
        return fromBoost(boost::uuids::string_generator()(text.begin(), text.end()));
    } catch (const std::runtime_error& error) {
        LOG(UTIL, ERROR) << "Invalid guid - " << text;
        throw std::runtime_error(std::string(error.what()) + " -- " + std::string(text));
    }
}

std::string CGuid::toString() const {
    std::string text = toDigits();
    for (size_t dash : {8, 13, 18, 23})
        text.insert(dash, 1, '-');
    return text;
}

std::string CGuid::toDigits() const {
    return toHex({reinterpret_cast<const char*>(m_bytes.data()), m_bytes.size()});
}

std::string CGuid::toStringSwapped() const {
    return swapped().toString();
}

CGuid CGuid::swapped() const {
    Bytes bytes = m_bytes;
    std::reverse(bytes.begin(), bytes.begin() + 4);
    std::reverse(bytes.begin() + 4, bytes.begin() + 6);
    std::reverse(bytes.begin() + 6, bytes.begin() + 8);
    return CGuid(bytes);
}
