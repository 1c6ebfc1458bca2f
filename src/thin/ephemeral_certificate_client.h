#pragma once

#include "thin/message_group.h"

// The appliance asks for a certificate that is made for this one purpose.
class ThinEphemeralCertificateClient : public ThinProtocolMessageGroupReceiver {
public:
    using ThinProtocolMessageGroupReceiver::ThinProtocolMessageGroupReceiver;

    // clang-format off
    ThinProtocolMessageBuilder<thinEphemeralCertificateGot,
        ThinString,   // id, as the request has it
        ThinString,   // PKCS #7 bytes, empty when there is none
        ThinString    // empty, or what went wrong
    > sendGot{*this};

    ThinProtocolMessageSignal<thinEphemeralCertificateGet,
        ThinString    // id
    > eventGet{*this};
    // clang-format on
};
