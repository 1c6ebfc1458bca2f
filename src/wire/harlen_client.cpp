#include "wire/harlen_client.h"

namespace wire {

HarlenClient::HarlenClient() {
    type.set(VorlaItemType::Endpoint);
}
HarlenClient::HarlenClient(const HarlenClient&) = default;
HarlenClient& HarlenClient::operator=(const HarlenClient&) = default;
HarlenClient::~HarlenClient() = default;

}  // namespace wire
