#pragma once

#include <string>

#include "dato/mo/record.h"

namespace wire {

// How an administrator wants the endpoint to be filed, chosen when the agent was deployed. The
// appliance gets it with the first login.
class HarlenClientDeployTimeInfo : public dato::mo::Record<HarlenClientDeployTimeInfo, 1128> {
public:
    // clang-format off
    //             name                                      id  ordinal
    DATO_ATTRIBUTE(name,                                      1,  0, std::string, .maxSize = 128);
    DATO_ATTRIBUTE(tag,                                       2,  1, std::string, .maxSize = 64);
    DATO_ATTRIBUTE(comments,                                  3,  2, std::string, .maxSize = 1024);
    DATO_ATTRIBUTE(publicSiteAddress,                         4,  3, std::string, .maxSize = 128);
    DATO_ATTRIBUTE(vorlaGroupTypeAndCodeName,                 5,  4, std::string, .maxSize = 1024);
    DATO_ATTRIBUTE(attendedSupportAccessPolicyCodeName,       6,  5, std::string, .maxSize = 64);
    DATO_ATTRIBUTE(unattendedSupportAccessPolicyCodeName,     7,  6, std::string, .maxSize = 64);
    DATO_ATTRIBUTE(vorlaPolicyCodeName,                       8,  7, std::string, .maxSize = 64);
    DATO_ATTRIBUTE(maxOfflineSecs,                            9,  8, int, .minimum = 0);
    DATO_ATTRIBUTE(callbackButtonProfileCodeName,            10,  9, std::string, .maxSize = 64);
    DATO_ATTRIBUTE(callbackButtonDirectQueueTypeAndCodeName, 11, 10, std::string, .maxSize = 64);
    // clang-format on
};

}  // namespace wire
