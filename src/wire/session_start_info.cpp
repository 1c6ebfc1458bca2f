#include "wire/session_start_info.h"

#include <algorithm>
#include <iterator>

#include "text/strings.h"
#include "wire/disguised_fields.h"

namespace {

constexpr wire::DisguisedFormat format = {
    .headerSize = 3,
    .shortest = 4,
    .typeName = "SupportSessionStartInfo",
    .logName = "session start info",
};

constexpr std::string_view startTypes[] = {
    "callback_button_queue",
    "session_key",
    "rep_list",
    "issue_submission",
    "harlen",
    "local_vorla",
    "remote_vorla",
    "shell_vorla",
    "network_tunnel",
    "remote_rdp",
    "local_rdp",
    "remote_vnc",
    "local_vnc",
    "vpro",
    "web_vorla",
};

constexpr struct Abbreviation {
    std::string_view code, name;
} abbreviations[] = {
    {"sk", "session_key"},
    {"rl", "rep_list"},
    {"is", "issue_submission"},
};

SupportSessionStartType startTypeOf(const std::string& code) {
    const auto* type = std::ranges::find(startTypes, expandSupportSessionStartTypeName(code));
    return type == std::end(startTypes) ? SupportSessionStartType::RepList
                                        : SupportSessionStartType(type - startTypes);
}

}  // namespace

std::optional<std::string> supportSessionStartTypeName(SupportSessionStartType type) {
    if (size_t(type) >= std::size(startTypes))
        return std::nullopt;
    return std::string(startTypes[size_t(type)]);
}

std::string abbreviateSupportSessionStartTypeName(const std::string& name) {
    const auto* found = std::ranges::find(abbreviations, name, &Abbreviation::name);
    return found == std::end(abbreviations) ? name : std::string(found->code);
}

std::string expandSupportSessionStartTypeName(const std::string& code) {
    const auto* found = std::ranges::find(abbreviations, code, &Abbreviation::code);
    return found == std::end(abbreviations) ? code : std::string(found->name);
}

std::string SupportSessionStartInfo::encode() const {
    wire::Fields fields = proxy.toMap();
    fields["k"] = key;
    fields["m"] =
        abbreviateSupportSessionStartTypeName(supportSessionStartTypeName(startType).value());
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
