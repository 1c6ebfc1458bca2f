#include "agent/endpoint/stats.h"

#include <algorithm>

#include "accounts/ad_info.h"
#include "agent/endpoint/kept_id.h"
#include "log/log.h"
#include "nls/text.h"
#include "socket/local_network.h"
#include "text/utf.h"
#include "wire/deployment.h"

using wire::HarlenClient;

namespace ADInfo = misc::win32::ADInfo;

namespace {

using Selection = dato::mo::AttributeSet<HarlenClient>;

// Writes attributes of a record and notes which.
class Collection {
public:
    Collection(HarlenClient& client, const Selection& wanted)
        : m_client(client), m_wanted(wanted), m_isRefresh(client.computerName.isSet()) {}

    template <class... Attributes>
    bool wantsAnyOf() const {
        return (m_wanted.test(Attributes::ordinal) || ...);
    }

    template <class Attribute>
    void set(typename Attribute::Value value) {
        Attribute::of(m_client).setAndMark(m_written, std::move(value));
    }

    template <class Attribute, class Read>
    void take(Read read) {
        if (wantsAnyOf<Attribute>())
            set<Attribute>(read());
    }

    // For what is out of date soon: unless it is wanted it is emptied.
    template <class Attribute, class Read>
    void takeOrReset(Read read) {
        if (wantsAnyOf<Attribute>())
            set<Attribute>(read());
        else if (!m_isRefresh || *Attribute::of(m_client) != typename Attribute::Value())
            set<Attribute>({});
    }

    const Selection& written() const { return m_written; }

private:
    HarlenClient& m_client;
    const Selection& m_wanted;
    const bool m_isRefresh;
    Selection m_written;
};

template <class Attribute>
constexpr size_t limit = size_t(Attribute::meta.maxSize);

// Within the limit of the attribute, and never cut inside a character.
template <class Attribute>
std::string shortened(const char* what, std::string text) {
    if (text.size() <= limit<Attribute>)
        return text;
    constexpr std::string_view ellipsis = "...";
    std::string result =
        std::string(firstBytes(text, limit<Attribute> - ellipsis.size())).append(ellipsis);
    LOG(HARLEN_CLIENT, WARNING) << "truncating " << what << " since it exceeds predefined limits ["
                                << text << "] -> [" << result << "]";
    return result;
}

CGuid getDomainUniqueId() {
    TRACE(HARLEN_CLIENT, DBG1, "getDomainUniqueId");
    try {
        return CGuid::fromString(ADInfo::DomainUniqueId());
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "Exception: domainUniqueId is not a valid GUID. "
                                  << error.what();
        return {};
    }
}

void takeMembership(Collection& collection) {
    if (!collection.wantsAnyOf<HarlenClient::i_domain, HarlenClient::i_workgroup,
                               HarlenClient::i_domainUniqueId, HarlenClient::i_distinguishedName,
                               HarlenClient::i_domainDistinguishedName>())
        return;
    const std::string domain = getDomainInfo();
    const bool isJoined = !domain.empty();
    collection.set<HarlenClient::i_domain>(domain);
    collection.set<HarlenClient::i_workgroup>(isJoined ? "" : getDomainName());
    collection.set<HarlenClient::i_domainUniqueId>(isJoined ? getDomainUniqueId() : CGuid());
    collection.set<HarlenClient::i_distinguishedName>(isJoined ? ADInfo::ComputerDistinguishedName()
                                                               : "");
    collection.set<HarlenClient::i_domainDistinguishedName>(
        isJoined ? ADInfo::DomainDistinguishedName() : "");
}

std::string readOrCreateUniqueId() {
    TRACE(HARLEN_CLIENT, DBG1, "readOrCreateUniqueId");
    const auto make = [] {
        const std::string id = CGuid::generate().toStringSwapped();
        LOG(HARLEN_CLIENT, INFO) << "Set endpoint unique id: " << id;
        return id;
    };
    return KeptId{"unique id", readRegistryDiscoveryId, make, writeRegistryDiscoveryId}.get();
}

// That of the computer in the directory, or one of our own when the agent is there for all users.
CGuid getUniqueId() {
    TRACE(HARLEN_CLIENT, DBG1, "getUniqueId");
    std::string id = ADInfo::ComputerADUniqueId();
    if (id.empty() && isServiceInstall())
        id = readOrCreateUniqueId();
    try {
        return id.empty() ? CGuid() : CGuid::fromString(id);
    } catch (const std::runtime_error&) {  // which is logged
        return {};
    }
}

wire::NetworkInterfaces networkInterfaces() {
    auto list = net::getNetworkInterfaces().value_or(wire::NetworkInterfaces());
    list.resize(std::min(list.size(), limit<HarlenClient::i_networkInterfaces>));
    net::findGateways(list);
    return list;
}

std::string limitedThumbnail(const ThumbnailSource& source) {
    std::string picture = source ? source() : "";
    if (picture.size() > limit<HarlenClient::i_thumbnail>) {
        LOG(HARLEN_CLIENT, WARNING) << "truncating thumbnail since it exceeds predefined limits";
        picture.resize(limit<HarlenClient::i_thumbnail>);
    }
    return picture;
}

// For a reader in any language.
std::string readLoad(PerformanceSampler& sampler) {
    return EX_TR("%1$s%%", std::to_string(int(getCpuLoad(sampler) + 0.5)));
}

wire::TextMap disks() {
    wire::TextMap drives = getFixedDrives();
    constexpr size_t most = limit<HarlenClient::i_disk>;
    if (drives.size() > most) {
        LOG(HARLEN_CLIENT, WARNING) << "truncating disk entries [" << drives.size()
                                    << "] since it exceeds predefined limits [" << most << "]";
        drives.erase(std::next(drives.begin(), most), drives.end());
    }
    return drives;
}

}  // namespace

Selection collectHarlenClientStats(HarlenClient& client, const Selection& wanted,
                                   PerformanceSampler& sampler, bool enabled, bool serviceInstall,
                                   CConnectionFactory* factory, const ThumbnailSource& thumbnail) {
    TRACE(HARLEN_CLIENT, DBG1, "collectHarlenClientStats");
    LOG(HARLEN_CLIENT, DBG3) << "Collecting stats: " << wanted.toString();
    Collection collection(client, wanted);

    collection.take<HarlenClient::i_computerName>(getComputerName);
    takeMembership(collection);
    collection.take<HarlenClient::i_uniqueId>(getUniqueId);
    collection.take<HarlenClient::i_description>(CEnvironment::GetServerComment);
    collection.take<HarlenClient::i_isDomainController>(CEnvironment::IsDomainController);
    collection.take<HarlenClient::i_operatingSystem>([] {
        return shortened<HarlenClient::i_operatingSystem>("operating system name",
                                                          CEnvironment::GetWindowsProductName());
    });
    collection.take<HarlenClient::i_operatingSystemType>(CEnvironment::GetOSType);
    collection.take<HarlenClient::i_isHeadless>([] { return false; });
    collection.take<HarlenClient::i_networkInterfaces>(networkInterfaces);
    collection.take<HarlenClient::i_supportsPassiveConnections>([] { return true; });
    collection.take<HarlenClient::i_installMode>([&] {
        return isRunningAsService() || serviceInstall ? HarlenClientInstallMode::Service
                                                      : HarlenClientInstallMode::User;
    });
    collection.take<HarlenClient::i_fqdn>(
        [] { return shortened<HarlenClient::i_fqdn>("fqdn", getComputerNameEx()); });
    collection.take<HarlenClient::i_unavailableReason>([&] {
        return enabled ? HarlenClientUnavailableReason::None
                       : HarlenClientUnavailableReason::Disabled;
    });
    collection.takeOrReset<HarlenClient::i_thumbnail>([&] { return limitedThumbnail(thumbnail); });
    collection.takeOrReset<HarlenClient::i_consoleUser>([] {
        return shortened<HarlenClient::i_consoleUser>("console user", CEnvironment::GetUserName());
    });
    collection.takeOrReset<HarlenClient::i_CPU>(
        [&] { return shortened<HarlenClient::i_CPU>("cpu", readLoad(sampler)); });
    collection.takeOrReset<HarlenClient::i_disk>(disks);
    collection.take<HarlenClient::i_uptime>(getUptimeSeconds);
    collection.take<HarlenClient::i_manualProxyInfo>([&] {
        const auto proxy = factory ? factory->manualProxyConfiguration() : std::nullopt;
        return proxy.value_or(ManualProxyInfo());
    });

    LOG(HARLEN_CLIENT, DBG3) << "Collected the following stats: "
                             << collection.written().toString();
    return collection.written();
}
