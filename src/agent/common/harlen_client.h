#pragma once

#include <cstdint>
#include <string>

#include "dato/mo/attribute_set.h"
#include "runtime/signals.h"
#include "state/continuous_action.h"
#include "state/harlen_client_state.h"
#include "state/momentary_action.h"
#include "wire/harlen_client.h"

// The agent as the rest of the program sees it: what it is doing, and what it can be asked to do.
//
// The service has the agent itself; a process of the user has a mirror of it, and whoever shows or
// operates the agent needn't know which. Like its states and actions it belongs to one thread.
class HarlenClient {
public:
    using StatsSelection = dato::mo::AttributeSet<wire::HarlenClient>;

    // Running while the agent is enabled.
    class EnableAction : public ContinuousActionBase {
    public:
        EnableAction() : ContinuousActionBase("enableAction") {}
        virtual void start() = 0;
        void stop() override = 0;
    };

    class ConnectNowAction : public MomentaryActionBase {
    public:
        // How a check-in ended.
        enum class PassiveResult : int32_t {
            Succeeded = 0,
            NowActive = 1,  // there is no need to check in any more
            Failed = 2,
        };

        ConnectNowAction() : MomentaryActionBase("connectNowAction") {}
        // With `reportResult` a passive agent tells by eventPassiveResult how the check-in ended.
        virtual void start(bool reportResult) = 0;

        signals::signal<PassiveResult> eventPassiveResult;
    };

    class DetectProxyAction : public MomentaryActionBase {
    public:
        DetectProxyAction() : MomentaryActionBase("detectProxyAction") {}
        virtual void start() = 0;
    };

    class UninstallAction : public MomentaryActionBase {
    public:
        UninstallAction() : MomentaryActionBase("uninstallAction") {}
        // `force` starts it even when it isn't offered.
        virtual void start(bool force) = 0;
    };

    virtual ~HarlenClient() = default;

    // Once everybody who wants to hear of the agent has connected.
    virtual void ready() = 0;

    // Their names are "hc-" and that of the function, as in "hc-connectionType"; that of state()
    // is "hc-state".
    virtual const StateBase<HarlenClientState>& state() const = 0;
    virtual const StateBase<HarlenClientConnectionType>& connectionType() const = 0;
    virtual const StateBase<bool>& passiveAvailable() const = 0;
    virtual const StateBase<std::string>& description() const = 0;
    virtual const StateBase<bool>& vorlaNotificationEnabled() const = 0;
    virtual const StateBase<bool>& vorlaAuthorizationEnabled() const = 0;
    virtual const StateBase<bool>& vorlaScheduleEnabled() const = 0;

    virtual EnableAction& enableAction() = 0;
    virtual ConnectNowAction& connectNowAction() = 0;
    virtual DetectProxyAction& detectProxyAction() = 0;
    virtual UninstallAction& uninstallAction() = 0;

    // Some statistics can only be taken in the session of the user at the console. The agent says
    // which it wants now, and takes them in a record whose other attributes don't matter.
    signals::signal<StatsSelection> eventConsoleStatsRequested;
    virtual void submitConsoleStats(const wire::HarlenClient& record) = 0;
    // Sends the appliance once more what it asked for last.
    virtual void requestSendStats() = 0;
};
