#include "agent/archive/harlen_client_deploy_time_info_archiver.h"

namespace harlen {
namespace {

using Record = wire::HarlenClientDeployTimeInfo;

constexpr StableAttribute attributes[] = {
    stable<Record::i_comments>("comments"),
    stable<Record::i_publicSiteAddress>("publicSite"),
    stable<Record::i_vorlaGroupTypeAndCodeName>("vorlaGroup"),
    stable<Record::i_name>("name"),
    stable<Record::i_tag>("tag"),
    stable<Record::i_attendedSupportAccessPolicyCodeName>("attended_sap"),
    stable<Record::i_unattendedSupportAccessPolicyCodeName>("unattended_sap"),
    stable<Record::i_vorlaPolicyCodeName>("vorlaPolicy"),
    stable<Record::i_maxOfflineSecs>("maxOfflineSecs"),
    stable<Record::i_callbackButtonProfileCodeName>("callbackButtonProfile"),
    stable<Record::i_callbackButtonDirectQueueTypeAndCodeName>("callbackButtonDirectQueue"),
};

}  // namespace

HarlenClientDeployTimeInfoStableArchiver::HarlenClientDeployTimeInfoStableArchiver()
    : StableArchiver(attributes) {}

}  // namespace harlen
