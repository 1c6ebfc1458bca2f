#pragma once

#include "thin/message_group.h"

// The appliance's work on the machine's local accounts: to find them and to change their passwords.
class ThinAccountClient : public ThinProtocolMessageGroupReceiver {
public:
    using ThinProtocolMessageGroupReceiver::ThinProtocolMessageGroupReceiver;

    // clang-format off
    ThinProtocolMessageBuilder<thinAccountDiscoveryAccount,
        ThinString,      // id of the job
        ThinString,      // account name
        ThinString,      // SID as text
        ThinString,      // comment
        ThinBoolean,     // whether the account is enabled
        ThinClocksSec,   // last logon
        ThinClocksSec    // last change of the password, 0 when unknown
    > sendDiscoveryAccount{*this};

    ThinProtocolMessageBuilder<thinAccountDiscoveryResult,
        ThinString,      // id of the job
        ThinU32,         // number of accounts
        ThinString       // empty, or what went wrong
    > sendDiscoveryResult{*this};

    ThinProtocolMessageBuilder<thinAccountRotateResult,
        ThinString,      // id of the request
        ThinString,      // empty, or why all of it failed
        ThinString       // error texts by account id
    > sendRotateResult{*this};

    ThinProtocolMessageSignal<thinAccountDiscovery,
        ThinString       // id of the job
    > eventDiscovery{*this};

    ThinProtocolMessageSignal<thinAccountRotate,
        ThinString,      // id of the request
        ThinString       // encrypted credentials
    > eventRotate{*this};
    // clang-format on
};
