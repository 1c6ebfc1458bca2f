#pragma once

#include "thin/message_group.h"

// What the agent and the appliance tell each other about the agent itself.
class ThinHarlenClient : public ThinProtocolMessageGroupReceiver {
public:
    using ThinProtocolMessageGroupReceiver::ThinProtocolMessageGroupReceiver;

    // clang-format off
    ThinProtocolMessageBuilder<thinHarlenAuthenticate,
        ThinSensitiveString,                      // authentication key
        ThinString,                               // computer name
        ThinString,                               // local address
        ThinProtocolAdditionMarker<ThinString>,   // version of the agent
        ThinSensitiveString,                      // update token
        ThinString,                               // deploy-time information
        ThinProtocolAdditionMarker<ThinString>,   // platform name
        ThinProtocolAdditionMarker<ThinJSON>      // scoped system id
    > sendAuthenticate{*this};

    ThinProtocolMessageBuilder<thinHarlenStatsUpdate,
        ThinSensitiveString                       // archived attributes, maybe a proxy's password
    > sendStatsUpdate{*this};

    ThinProtocolMessageBuilder<thinHarlenUnharl,
        ThinString                                // empty
    > sendUnharl{*this};

    ThinProtocolMessageSignal<thinHarlenAuthenticateSuccess,
        ThinSensitiveString,                              // authentication key from now on
        ThinProtocolAdditionMarker<ThinSensitiveString>   // update token
    > eventAuthenticateSuccess{*this};

    ThinProtocolMessageSignal<thinHarlenAuthenticateFailure,
        ThinString                                // reason
    > eventAuthenticateFailure{*this};

    ThinProtocolMessageSignal<thinHarlenUnharl,
        ThinString                                // reason
    > eventUnharl{*this};

    ThinProtocolMessageSignal<thinHarlenStartSession,
        ThinSensitiveString,                              // session key
        ThinQuietMode,
        ThinProtocolAdditionMarker<ThinSensitiveString>   // start information
    > eventStartSession{*this};

    ThinProtocolMessageSignal<thinHarlenRequestStatsUpdate
    > eventRequestStatsUpdate{*this};

    ThinProtocolMessageSignal<thinHarlenConfigUpdate,
        ThinString                                // archived configuration
    > eventConfigUpdate{*this};

    ThinProtocolMessageSignal<thinHarlenBroadcastWakeup,
        ThinString,                               // hardware addresses, separated by ";"
        ThinSensitiveString                       // password of the magic packets
    > eventBroadcastWakeup{*this};

    ThinProtocolMessageSignal<thinHarlenDeliverEndpointJob,
        ThinSensitiveString                       // JSON text, with a script
    > eventDeliverEndpointJob{*this};
    // clang-format on
};
