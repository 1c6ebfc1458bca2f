#pragma once

#include "thin/message_group.h"

// The appliance tells the agent to upgrade itself.
class ThinVersioningClient : public ThinProtocolMessageGroupReceiver {
public:
    using ThinProtocolMessageGroupReceiver::ThinProtocolMessageGroupReceiver;

    // clang-format off
    ThinProtocolMessageSignal<thinVersioningBeginUpgrade,
        ThinString,                               // what the upgrade connection asks for
        ThinProtocolAdditionMarker<ThinBoolean>   // forget about earlier upgrades first
    > eventBeginUpgrade{*this};
    // clang-format on
};
