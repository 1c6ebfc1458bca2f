#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "host/machine.h"

// What the appliance shows of this computer.

std::string getComputerName();
std::string getComputerNameEx();  // with its DNS domain

// The computer belongs to a domain or to a workgroup; the other name is empty.
std::string getDomainInfo();
std::string getDomainName();  // the workgroup, or else the domain

int64_t getUptimeSeconds();

// Mount point of each local disk, with the percentage that is used.
std::map<std::string, std::string> getFixedDrives();

// Holds what getCpuLoad() saw last.
using PerformanceSampler = host::CpuTimes;

// Percent since the sampler's last use; the first use gives 0.
double getCpuLoad(PerformanceSampler& sampler);
