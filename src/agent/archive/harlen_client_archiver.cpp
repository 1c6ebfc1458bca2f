#include "agent/archive/harlen_client_archiver.h"

namespace harlen {
namespace {

using Record = wire::HarlenClient;

constexpr StableAttribute attributes[] = {
    stable<Record::i_computerName>("cn"),
    stable<Record::i_fqdn>("hn"),
    stable<Record::i_thumbnail>("tn"),
    stable<Record::i_workgroup>("wg"),
    stable<Record::i_domain>("dm"),
    stable<Record::i_operatingSystem>("os"),
    stable<Record::i_operatingSystemType>("ost"),
    stable<Record::i_isHeadless>("ih"),
    stable<Record::i_consoleUser>("cu"),
    stable<Record::i_CPU>("cpu"),
    stable<Record::i_disk>("disk"),
    stable<Record::i_uptime>("up"),
    stable<Record::i_supportsPassiveConnections>("sp"),
    stable<Record::i_networkInterfaces>("ni"),
    stable<Record::i_installMode>("im"),
    stable<Record::i_unavailableReason>("ur"),
    stable<Record::i_uniqueId>("adui"),
    stable<Record::i_description>("desc"),
    stable<Record::i_isDomainController>("dc"),
    stable<Record::i_domainUniqueId>("duid"),
    stable<Record::i_distinguishedName>("dn"),
    stable<Record::i_domainDistinguishedName>("ddn"),
    stable<Record::i_manualProxyInfo>("mpi"),
};

}  // namespace

HarlenClientStableArchiver::HarlenClientStableArchiver() : StableArchiver(attributes) {}

}  // namespace harlen
