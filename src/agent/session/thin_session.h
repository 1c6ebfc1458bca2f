#pragma once

#include "thin/account_client.h"
#include "thin/ephemeral_certificate_client.h"
#include "thin/harlen_client.h"
#include "thin/protocol_client.h"
#include "thin/versioning_client.h"

namespace harlen {

// The agent's end of its session with the appliance: all that the two of them can say.
class ThinHarlenClientSession : public ThinProtocolClient {
public:
    ThinHarlenClientSession() { setCompressionEnabled(true); }

    ThinHarlenClient harlen{*this};
    ThinVersioningClient versioning{*this};
    ThinAccountClient accounts{*this};
    ThinEphemeralCertificateClient certificates{*this};
};

}  // namespace harlen
