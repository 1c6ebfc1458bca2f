#include "wire/harlen_client_config.h"

namespace wire {

HarlenClientConfig::HarlenClientConfig() = default;
HarlenClientConfig::HarlenClientConfig(const HarlenClientConfig&) = default;
HarlenClientConfig& HarlenClientConfig::operator=(const HarlenClientConfig&) = default;
HarlenClientConfig::~HarlenClientConfig() = default;

}  // namespace wire
