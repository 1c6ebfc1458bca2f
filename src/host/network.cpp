#include "host/network.h"

#include <arpa/inet.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/ether.h>
#include <resolv.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <map>
#include <memory>
#include <set>
#include <thread>

#include "host/descriptor.h"
#include "host/root.h"
#include "host/socket_error.h"
#include "text/strings.h"

namespace host {

namespace {

constexpr size_t ipv4Size = sizeof(in_addr), ipv6Size = sizeof(in6_addr);

// The texts of machine.json.

Bytes addressOf(const std::string& text) {
    Bytes address(text.find(':') == text.npos ? ipv4Size : ipv6Size);
    if (inet_pton(address.size() == ipv4Size ? AF_INET : AF_INET6, text.c_str(), address.data()) !=
        1)
        throwDamaged("machine.json", "no address: " + text);
    return address;
}

Bytes hardwareOf(const std::string& text) {
    ether_addr address;
    if (!ether_aton_r(text.c_str(), &address))
        throwDamaged("machine.json", "no hardware address: " + text);
    return Bytes(std::begin(address.ether_addr_octet), std::end(address.ether_addr_octet));
}

// The text behind the last of these characters is a number.
std::pair<std::string, uint16_t> splitNumber(const std::string& text, char separator) {
    const size_t end = text.rfind(separator);
    const auto number =
        end == text.npos ? std::nullopt : wholeNumber<uint16_t>(text.substr(end + 1));
    if (!number)
        throwDamaged("machine.json", "no number in " + text);
    return {text.substr(0, end), *number};
}

struct SetInterface : Interface {
    Bytes gatewayHardware;
};

void from_json(const nlohmann::json& json, SetInterface& interface) {
    interface.name = json.at("name");
    interface.internal = json.value("internal", false);
    if (json.contains("hardware"))
        interface.hardware = hardwareOf(json["hardware"]);
    for (const std::string text : json.value("addresses", nlohmann::json::array())) {
        const auto [address, prefixLength] = splitNumber(text, '/');
        interface.addresses.emplace_back(addressOf(address), prefixLength);
    }
    if (json.contains("gateway"))
        interface.gateways = {addressOf(json["gateway"])};
    if (json.contains("gatewayHardware"))
        interface.gatewayHardware = hardwareOf(json["gatewayHardware"]);
}

auto setInterfaces() {
    return fact<std::vector<SetInterface>>("interfaces");
}

// The kernel's attributes may hold others.
Bytes attributeIn(const uint8_t* attributes, size_t size, int type) {
    const auto* at = reinterpret_cast<const rtattr*>(attributes);
    for (; RTA_OK(at, size); at = RTA_NEXT(at, size)) {
        const auto* data = static_cast<const uint8_t*>(RTA_DATA(at));
        if (at->rta_type == type)
            return Bytes(data, data + RTA_PAYLOAD(at));
    }
    return {};
}

// One entry of the kernel's tables, such as a route.
template <class Header>
class Entry {
public:
    explicit Entry(const nlmsghdr& message) : m_message(message) {}

    const Header* operator->() const { return static_cast<const Header*>(NLMSG_DATA(&m_message)); }

    Bytes attribute(int type) const {
        const size_t head = NLMSG_SPACE(sizeof(Header));
        return attributeIn(reinterpret_cast<const uint8_t*>(&m_message) + head,
                           m_message.nlmsg_len - head, type);
    }
    int number(int type) const {
        const Bytes bytes = attribute(type);
        int number = 0;
        std::copy_n(bytes.begin(), std::min(bytes.size(), sizeof number),
                    reinterpret_cast<uint8_t*>(&number));
        return number;
    }

private:
    const nlmsghdr& m_message;
};

// Gives all entries of one table to `each`.
template <class Header, class Each>
ErrorCode readTable(uint16_t request, Each each) {
    const Descriptor kernel(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE));
    struct {
        nlmsghdr header;
        Header any;
    } question{};
    question.header.nlmsg_len = sizeof question;
    question.header.nlmsg_type = request;
    question.header.nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP;
    if (!kernel || send(kernel.get(), &question, sizeof question, 0) < 0)
        return fromErrno(errno);

    alignas(nlmsghdr) std::array<char, 32768> answer;
    while (true) {
        const ssize_t size = recv(kernel.get(), answer.data(), answer.size(), 0);
        if (size < 0)
            return fromErrno(errno);
        size_t left = size_t(size);
        for (auto* message = reinterpret_cast<const nlmsghdr*>(answer.data());
             NLMSG_OK(message, left); message = NLMSG_NEXT(message, left)) {
            if (message->nlmsg_type == NLMSG_DONE)
                return Error::None;
            if (message->nlmsg_type == NLMSG_ERROR)
                return fromErrno(-static_cast<const nlmsgerr*>(NLMSG_DATA(message))->error);
            each(Entry<Header>(*message));
        }
    }
}

std::string kindOf(const Entry<ifinfomsg>& link) {  // empty for hardware
    const Bytes info = link.attribute(IFLA_LINKINFO);
    const Bytes kind = attributeIn(info.data(), info.size(), IFLA_INFO_KIND);
    return std::string(kind.begin(), std::ranges::find(kind, 0));
}

// One route may lead over several interfaces.
template <class Each>
void forEachHop(const Bytes& hops, Each each) {
    for (size_t at = 0; at + sizeof(rtnexthop) <= hops.size();) {
        const auto* hop = reinterpret_cast<const rtnexthop*>(hops.data() + at);
        each(hop->rtnh_ifindex,
             attributeIn(hops.data() + at + sizeof *hop, hop->rtnh_len - sizeof *hop, RTA_GATEWAY));
        at += RTNH_ALIGN(hop->rtnh_len);
    }
}

Result<Bytes> knownNeighbour(const Bytes& address, unsigned interface) {
    constexpr int isKnown = NUD_REACHABLE | NUD_STALE | NUD_DELAY | NUD_PROBE | NUD_PERMANENT;
    Bytes hardware;
    const ErrorCode error = readTable<ndmsg>(RTM_GETNEIGH, [&](const Entry<ndmsg>& neighbour) {
        if (unsigned(neighbour->ndm_ifindex) == interface && neighbour->ndm_state & isKnown &&
            neighbour.attribute(NDA_DST) == address)
            hardware = neighbour.attribute(NDA_LLADDR);
    });
    if (error)
        return Failure{error};
    return hardware;
}

// The system finds out the hardware address when it has something to send.
void sendNothingTo(const Bytes& address, unsigned interface) {
    constexpr uint16_t discardPort = 9;
    sockaddr_in6 ipv6{AF_INET6, htons(discardPort), 0, {}, interface};
    sockaddr_in ipv4{AF_INET, htons(discardPort), {}, {}};
    const bool isIPv4 = address.size() == ipv4Size;
    memcpy(isIPv4 ? static_cast<void*>(&ipv4.sin_addr) : &ipv6.sin6_addr, address.data(),
           address.size());
    const Descriptor sender(socket(isIPv4 ? AF_INET : AF_INET6, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    // Another one may lead there, too, as a cable beside Wi-Fi does.
    setsockopt(sender.get(), SOL_SOCKET, SO_BINDTOIFINDEX, &interface, sizeof interface);
    if (isIPv4)
        sendto(sender.get(), "", 0, 0, reinterpret_cast<sockaddr*>(&ipv4), sizeof ipv4);
    else
        sendto(sender.get(), "", 0, 0, reinterpret_cast<sockaddr*>(&ipv6), sizeof ipv6);
}

ErrorCode lookupError() {
    switch (h_errno) {
        case HOST_NOT_FOUND:
            return Error::DnsNameUnknown;
        case NO_DATA:
            return Error::DnsRecordsMissing;
        case TRY_AGAIN:
            return Error::TimedOut;
        default:
            return SocketError::LookupFailed;
    }
}

}  // namespace

Result<std::vector<Interface>> interfaces() {
    if (const auto set = setInterfaces())
        return std::vector<Interface>(set->begin(), set->end());

    std::map<int, Interface> found;
    std::set<int> outward;  // bridges with a port that isn't a container's or virtual machine's
    ErrorCode error = readTable<ifinfomsg>(RTM_GETLINK, [&](const Entry<ifinfomsg>& link) {
        Interface& interface = found[link->ifi_index];
        interface.name = reinterpret_cast<const char*>(link.attribute(IFLA_IFNAME).data());
        interface.up = link->ifi_flags & IFF_RUNNING;
        interface.loopback = link->ifi_flags & IFF_LOOPBACK;
        interface.hardware = link.attribute(IFLA_ADDRESS);
        const std::string kind = kindOf(link);
        interface.internal = kind == "bridge";
        if (kind != "veth" && kind != "tun" && kind != "dummy")
            outward.insert(link.number(IFLA_MASTER));
    });
    if (!error)
        error = readTable<ifaddrmsg>(RTM_GETADDR, [&](const Entry<ifaddrmsg>& entry) {
            // Where there are only two ends, the other attribute is that of the far one.
            Bytes address = entry.attribute(IFA_LOCAL);
            if (address.empty())
                address = entry.attribute(IFA_ADDRESS);
            found[int(entry->ifa_index)].addresses.emplace_back(address, entry->ifa_prefixlen);
        });
    const auto addWayOut = [&](int index, const Bytes& gateway) {
        const auto interface = found.find(index);
        if (interface == found.end())
            return;
        interface->second.internal = false;
        // Several routes may lead over it, and a neighbour can announce thousands.
        constexpr size_t most = 10;
        std::vector<Bytes>& gateways = interface->second.gateways;
        if (!gateway.empty() && gateways.size() < most &&
            std::ranges::find(gateways, gateway) == gateways.end())
            gateways.push_back(gateway);
    };
    if (!error)
        error = readTable<rtmsg>(RTM_GETROUTE, [&](const Entry<rtmsg>& route) {
            if (route->rtm_dst_len != 0)
                return;
            addWayOut(route.number(RTA_OIF), route.attribute(RTA_GATEWAY));
            forEachHop(route.attribute(RTA_MULTIPATH), addWayOut);
        });
    if (error)
        return Failure{error};

    std::vector<Interface> list;
    for (auto& [index, interface] : found) {
        interface.internal = interface.internal && !outward.contains(index);
        list.push_back(std::move(interface));
    }
    return list;
}

Result<Bytes> hardwareAddressOf(const Bytes& neighbour, std::string_view interface,
                                const Waiting& waiting) {
    if (const auto set = setInterfaces()) {
        for (const SetInterface& entry : *set) {
            if (entry.name == interface && entry.gateways == std::vector<Bytes>{neighbour} &&
                !entry.gatewayHardware.empty())
                return entry.gatewayHardware;
        }
        return Failure{Error::TimedOut};
    }

    const unsigned index = if_nametoindex(std::string(interface).c_str());
    Result<Bytes> known = knownNeighbour(neighbour, index);
    if (known && known->empty())
        sendNothingTo(neighbour, index);
    const ErrorCode over = waitUntil(waiting, [&](auto slice) {
        if (!known || !known->empty())
            return true;
        std::this_thread::sleep_for(std::min(slice, std::chrono::milliseconds(10)));
        known = knownNeighbour(neighbour, index);
        return false;
    });
    return over ? Failure{over} : known;
}

Result<std::vector<SrvRecord>> serviceRecords(std::string_view name) {
    struct __res_state resolver{};
    if (res_ninit(&resolver) != 0)
        return Failure{SocketError::LookupFailed};
    const std::unique_ptr<struct __res_state, decltype(&res_nclose)> owner(&resolver, res_nclose);
    if (const auto server = fact<std::string>("dnsServer")) {
        const auto [address, port] = splitNumber(*server, ':');
        resolver.nscount = 1;
        resolver.nsaddr_list[0] = {AF_INET, htons(port), {}, {}};
        memcpy(&resolver.nsaddr_list[0].sin_addr, addressOf(address).data(), ipv4Size);
    }

    std::vector<unsigned char> answer(NS_MAXMSG);
    const int size = res_nquery(&resolver, std::string(name).c_str(), ns_c_in, ns_t_srv,
                                answer.data(), int(answer.size()));
    ns_msg message;
    if (size < 0)
        return Failure{lookupError()};
    if (ns_initparse(answer.data(), size, &message) != 0)
        return Failure{SocketError::LookupFailed};

    std::vector<SrvRecord> records;
    for (int i = 0; i < ns_msg_count(message, ns_s_an); ++i) {
        constexpr int targetOffset = 6;
        ns_rr record;
        char target[NS_MAXDNAME];
        if (ns_parserr(&message, ns_s_an, i, &record) != 0 || ns_rr_type(record) != ns_t_srv ||
            ns_rr_rdlen(record) <= targetOffset)
            continue;
        const unsigned char* const data = ns_rr_rdata(record);
        if (dn_expand(ns_msg_base(message), ns_msg_end(message), data + targetOffset, target,
                      sizeof target) < 0)
            continue;
        records.push_back({uint16_t(ns_get16(data)), uint16_t(ns_get16(data + 2)),
                           uint16_t(ns_get16(data + 4)), target});
    }
    if (records.empty())
        return Failure{Error::DnsRecordsMissing};
    return records;
}

}  // namespace host
