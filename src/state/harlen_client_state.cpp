#include "state/harlen_client_state.h"

#include <array>
#include <cstdint>

#include "text/strings.h"

using dato::ar::Archiver;
using dato::ar::Unarchiver;

namespace {

constexpr std::array names = {"Disconnected", "Connecting", "Connected", "Uninstalled"};

}  // namespace

std::string toString(HarlenClientState state) {
    return toLower(names.at(size_t(state)));
}

tavlopp_ostream& operator<<(tavlopp_ostream& line, HarlenClientState state) {
    return line << names.at(size_t(state));
}

Archiver& operator<<(Archiver& out, HarlenClientState state) {
    return out << std::to_string(int(state));
}

Unarchiver& operator>>(Unarchiver& in, HarlenClientState& state) {
    std::string text;
    in >> text;
    const auto number = stringToNumber<uint64_t>(text);
    if (number >= names.size())
        throw dato::ar::UnarchiveError(in, "no such state: " + text, &typeid(state));
    state = HarlenClientState(number);
    return in;
}
