#include "wire/deploy_info.h"

#include <limits>

#include "text/strings.h"
#include "wire/disguised_fields.h"

std::optional<HarlenClientDeployInfo> decodeDeployTimeInfo(std::string_view text) {
    auto fields = wire::readDisguisedFields(text, {.headerSize = 1,
                                                   .shortest = 3,
                                                   .typeName = "HarlenClientDeployInfo",
                                                   .logName = "session deploy info"});
    if (!fields)
        return std::nullopt;

    HarlenClientDeployInfo info;
    info.authKey = (*fields)["k"];
    info.proxy = ManualProxyInfo::fromMap(*fields);
    const int64_t days = stringToInt64((*fields)["md"]);
    if (days >= 1 && days <= std::numeric_limits<int>::max())
        info.maxOfflineDays = int(days);
    return info;
}
