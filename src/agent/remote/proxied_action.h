#pragma once

#include <memory>
#include <string>

#include "agent/remote/mirror.h"
#include "agent/remote/proxied_state.h"

namespace harlen::remote {

// Follows an action of the service, and does there what it is asked to do. `Action` is one of the
// action classes of HarlenClient.
//
// What it is asked blocks until the service answers, and throws what a dato::rp::Call throws.
template <class Action>
class ProxiedAction : public Action {
public:
    void cancel() override { m_cancel(); }
    bool isCancelable() override { return m_isCancelable(); }

protected:
    explicit ProxiedAction(dato::rp::Client& client) : m_mirror(client) {
        using ActionState = decltype(this->state().getValue());

        this->availability().addChild(std::make_unique<ProxiedState<Availability>>(
            client, of(*this, names::availability), Availability::Hidden));
        m_mirror.value(
            of(*this, names::appearance),
            [this](const std::string& text, const std::string& iconText, const std::string& toolTip,
                   const std::string& message, int flags) {
                this->setAppearanceForAllStates(
                    ActionAttributes().text(text).iconText(iconText).toolTip(toolTip).confirmation(
                        message, withoutEscaping(flags)));
            });
        this->eventConfirmationRequested.connect(&m_slots, [this] {
            const int flags = m_confirmationFlags();
            const std::string message = m_confirmationMessage();
            this->setConfirmation(this->state().getValue(), message, withoutEscaping(flags));
        });
        m_mirror.value(of(*this, names::actionState<ActionState>),
                       [this](ActionState state) { this->setState(state); });
        m_mirror.event(of(*this, names::failure), [this](const DetailedError& error) {
            this->eventFailure.emit(this, error);
        });
        m_mirror.event(of(*this, names::progress),
                       [this](const std::string& text) { this->eventProgress.emit(this, text); });
    }

    template <class Signature>
    dato::rp::Call<Signature> function(const Function<Signature>& name) const {
        return m_mirror.function(of(*this, name));
    }

    Mirror m_mirror;

private:
    // The service has done that already.
    static int withoutEscaping(int flags) { return flags & ~ActionAttributes::PlainText; }

    const dato::rp::Call<std::string()> m_confirmationMessage =
        function(names::confirmationMessage);
    const dato::rp::Call<int()> m_confirmationFlags = function(names::confirmationFlags);
    const dato::rp::Call<void()> m_cancel = function(names::cancel);
    const dato::rp::Call<bool()> m_isCancelable = function(names::isCancelable);
    signals::has_slots m_slots;
};

class ProxiedEnableAction : public ProxiedAction<HarlenClient::EnableAction> {
public:
    explicit ProxiedEnableAction(dato::rp::Client& client) : ProxiedAction(client) {
        // The service does so itself, and knows better when.
        setStopWhenUnavailable(false);
    }

    void start() override { m_start(); }
    void stop() override { m_stop(); }

private:
    const dato::rp::Call<void()> m_start = function(names::start);
    const dato::rp::Call<void()> m_stop = function(names::stop);
};

class ProxiedConnectNowAction : public ProxiedAction<HarlenClient::ConnectNowAction> {
public:
    explicit ProxiedConnectNowAction(dato::rp::Client& client) : ProxiedAction(client) {
        m_mirror.event(of(*this, names::passiveResult), eventPassiveResult);
    }

    void start(bool reportResult) override { m_start(reportResult); }

private:
    const dato::rp::Call<void(bool)> m_start = function(names::startAndReport);
};

class ProxiedDetectProxyAction : public ProxiedAction<HarlenClient::DetectProxyAction> {
public:
    explicit ProxiedDetectProxyAction(dato::rp::Client& client) : ProxiedAction(client) {}

    void start() override { m_start(); }

private:
    const dato::rp::Call<void()> m_start = function(names::start);
};

class ProxiedUninstallAction : public ProxiedAction<HarlenClient::UninstallAction> {
public:
    explicit ProxiedUninstallAction(dato::rp::Client& client) : ProxiedAction(client) {}

    // Nobody can force it from here.
    void start(bool) override { m_start(); }

private:
    const dato::rp::Call<void()> m_start = function(names::start);
};

}  // namespace harlen::remote
