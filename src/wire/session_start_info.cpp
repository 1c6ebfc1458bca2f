#include "wire/session_start_info.h"

#include "text/strings.h"
#include "wire/disguised_fields.h"

namespace {

constexpr wire::DisguisedFormat format = {
    .headerSize = 3,
    .shortest = 4,
    .typeName = "SupportSessionStartInfo",
    .logName = "session start info",
};

// By the number of the type. Some have a longer name, which is read, too.
constexpr struct {
    std::string_view code;
    std::string_view name = code;
} startTypes[] = {
    {"callback_button_queue"},
    {"sk", "session_key"},
    {"rl", "rep_list"},
    {"is", "issue_submission"},
    {"harlen"},
    {"local_vorla"},
    {"remote_vorla"},
    {"shell_vorla"},
    {"network_tunnel"},
    {"remote_rdp"},
    {"local_rdp"},
    {"remote_vnc"},
    {"local_vnc"},
    {"vpro"},
    {"web_vorla"},
};

SupportSessionStartType startTypeOf(std::string_view text) {
    for (size_t i = 0; i < std::size(startTypes); ++i) {
        if (text == startTypes[i].code || text == startTypes[i].name)
            return SupportSessionStartType(i);
    }
    return SupportSessionStartType::RepList;
}

}  // namespace

std::string SupportSessionStartInfo::encode() const {
    wire::Fields fields = proxy.toMap();
    fields["k"] = key;
    fields["m"] = startTypes[size_t(startType)].code;
    fields["z"];
    if (paFlag)
        fields["pa"] = "1";
    if (cbFlag)
        fields["cb"] = "1";
    return "1" + std::to_string(headerNumber) + quietMode.toString() + wire::disguiseFields(fields);
}

std::optional<SupportSessionStartInfo> SupportSessionStartInfo::decode(std::string_view text) {
    auto fields = wire::readDisguisedFields(text, format);
    if (!fields)
        return std::nullopt;
    return SupportSessionStartInfo{
        .quietMode = QuietMode::fromString(std::string(text.substr(2, 1))),
        .headerNumber = stringToInt(text.substr(1, 1)),
        .key = (*fields)["k"],
        .startType = startTypeOf((*fields)["m"]),
        .paFlag = (*fields)["pa"] == "1",
        .cbFlag = (*fields)["cb"] == "1",
        .proxy = ManualProxyInfo::fromMap(*fields),
    };
}
