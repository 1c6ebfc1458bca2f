#include "platform/computer.h"

std::string getComputerName() {
    return host::computerName();
}
std::string getComputerNameEx() {
    return host::dnsName();
}

std::string getDomainInfo() {
    return host::membership().domain;
}

std::string getDomainName() {
    const host::Membership membership = host::membership();
    return membership.domain.empty() ? membership.workgroup : membership.domain;
}

int64_t getUptimeSeconds() {
    return host::uptime().count();
}
std::map<std::string, std::string> getFixedDrives() {
    return host::fixedDrives();
}
double getCpuLoad(PerformanceSampler& sampler) {
    return host::cpuLoad(sampler);
}
