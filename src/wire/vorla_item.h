#pragma once

#include <map>
#include <string>

#include "dato/mo/record.h"
#include "runtime/clocks.h"
#include "wire/vorla_group_id.h"

enum class VorlaItemType : int32_t { Endpoint = 1 };  // the others are the appliance's business
enum class VorlaItemEndpointAgreementPolicy : int32_t {};

namespace wire {

using TextMap = std::map<std::string, std::string>;

// What the appliance keeps about each thing that it manages.
class VorlaItem : public dato::mo::Record<VorlaItem, 1150> {
public:
    VorlaItem();
    VorlaItem(const VorlaItem&);
    VorlaItem& operator=(const VorlaItem&);
    ~VorlaItem() override;

    // The id 11 is gone.
    //
    // clang-format off
    //             name                             id  ordinal
    DATO_ATTRIBUTE(id,                               1,  0, std::string);
    DATO_ATTRIBUTE(type,                             2,  1, VorlaItemType, .required = true);
    DATO_ATTRIBUTE(name,                             3,  2, std::string, .maxSize = 128);
    DATO_ATTRIBUTE(vorlaGroupId,                     4,  3, VorlaGroupId);
    DATO_ATTRIBUTE(computerName,                     5,  4, std::string, .maxSize = 128);
    DATO_ATTRIBUTE(tag,                              6,  5, std::string, .maxSize = 64);
    DATO_ATTRIBUTE(publicSiteAddress,                7,  6, std::string, .maxSize = 128);
    DATO_ATTRIBUTE(comments,                         8,  7, std::string, .maxSize = 1024);
    DATO_ATTRIBUTE(createdTimestamp,                 9,  8, clocks::Seconds);
    DATO_ATTRIBUTE(createdBy,                       10,  9, int);
    DATO_ATTRIBUTE(isSessionStarted,                12, 10, bool);
    DATO_ATTRIBUTE(sessionMembers,                  13, 11, TextMap);
    DATO_ATTRIBUTE(attendedSupportAccessPolicyId,   14, 12, int);
    DATO_ATTRIBUTE(unattendedSupportAccessPolicyId, 15, 13, int);
    DATO_ATTRIBUTE(vorlaPolicyId,                   16, 14, int);
    DATO_ATTRIBUTE(endpointAgreementPolicy,         17, 15, VorlaItemEndpointAgreementPolicy);
    DATO_ATTRIBUTE(lastAccessedTimestamp,           18, 16, clocks::Seconds);
    DATO_ATTRIBUTE(yvmExternalId,                   19, 17, std::string);
    DATO_ATTRIBUTE(lastSearchHash,                  20, 18, uint64_t);
    DATO_ATTRIBUTE(lastCredentialUsed,              21, 19, std::string);
    // clang-format on
};

}  // namespace wire
