#pragma once

#include <concepts>
#include <memory>
#include <string>
#include <string_view>

#include "agent/common/callback_button.h"
#include "agent/common/harlen_client.h"
#include "agent/remote/credential_archive.h"
#include "dato/ar/values.h"

// What the service offers to the other processes of the agent. Both sides take the names from here,
// and with them the types, so that they can't misunderstand each other:
//
//     inline constexpr Function<void(int)> feed{"feed"};                    // here
//     inline constexpr Event<std::string> hungry{"hungry"};
//
//     offer.function(names::feed, [&](int grams) { cat.feed(grams); });     // agent/remote/offer.h
//     offer.event(names::hungry, cat.eventHungry);
//
//     const dato::rp::Call<void(int)> m_feed = mirror.function(names::feed);  // .../mirror.h
//     mirror.event(names::hungry, eventHungry);
//
// Programs of other versions know the names and the types, too.
namespace harlen::remote {

struct Name {
    std::string_view name;
    std::string_view action = {};  // the action that it belongs to, if any

    std::string toString() const {
        return action.empty()
                   ? std::string(name)
                   : "ProxiedActionBaseServer:" + std::string(action) + ":" + std::string(name);
    }
};

template <class Signature>
struct Function : Name {};

// Something that happens.
template <class... Values>
struct Event : Name {};

// Something that changes: who comes later gets the last values.
template <class... Values>
struct Value : Event<Values...> {};

// A StateBase<T>.
template <class T>
struct State : Name {
    std::string stateName() const {
        return action.empty() ? std::string(name) : std::string(action) + ":" + std::string(name);
    }
    std::string toString() const { return "StateReflector:" + stateName() + ":changed"; }
};

template <std::derived_from<Name> Named, class ActionState>
Named of(const ActionBase<ActionState>& action, Named name) {
    name.action = action.name();
    return name;
}

namespace names {

inline constexpr State<HarlenClientState> state{"hc-state"};
inline constexpr State<HarlenClientConnectionType> connectionType{"hc-connectionType"};
inline constexpr State<bool> passiveAvailable{"hc-passiveAvailable"};
inline constexpr State<std::string> description{"hc-description"};
inline constexpr State<bool> vorlaNotificationEnabled{"hc-vorlaNotificationEnabled"};
inline constexpr State<bool> vorlaAuthorizationEnabled{"hc-vorlaAuthorizationEnabled"};
inline constexpr State<bool> vorlaScheduleEnabled{"hc-vorlaScheduleEnabled"};

inline constexpr Function<void()> requestSendStats{"requestSendStats"};
inline constexpr Event<HarlenClient::StatsSelection> consoleStatsRequested{
    "eventConsoleStatsRequested"};
inline constexpr Function<void(const wire::HarlenClient&)> submitConsoleStats{"submitConsoleStats"};
inline constexpr Event<> farewell{"eventFarewell-HarlenClientProxied"};

// Of each action; see of().
inline constexpr State<Availability> availability{"availability"};
// Text, icon text, tool tip, confirmation message and flags.
inline constexpr Value<std::string, std::string, std::string, std::string, int> appearance{
    "appearanceChanged"};
inline constexpr Function<std::string()> confirmationMessage{"confirmationMessage"};
inline constexpr Function<int()> confirmationFlags{"confirmationFlags"};
template <class ActionState>
inline constexpr Value<ActionState> actionState{"state"};
inline constexpr Event<DetailedError> failure{"eventFailure"};
inline constexpr Event<std::string> progress{"eventProgress"};
inline constexpr Function<void()> cancel{"cancel"};
inline constexpr Function<bool()> isCancelable{"isCancelable"};

// Of some.
inline constexpr Function<void()> start{"start"};
inline constexpr Function<void(bool)> startAndReport{"start"};
inline constexpr Function<void()> stop{"stop"};
inline constexpr Event<HarlenClient::ConnectNowAction::PassiveResult> passiveResult{
    "eventPassiveResult"};

// With the seconds that there are to answer, and the proxy.
inline constexpr Value<int, std::string> proxyCredentialsWanted{"getProxyCredentials"};
inline constexpr Function<void(const std::shared_ptr<ICredential>&)> giveProxyCredentials{
    "gotProxyCredentials"};

// The link holds start information.
inline constexpr Function<void(const dato::ar::Secret<std::string>&)> launchSession{
    "harl-launch-session-url"};
inline constexpr Function<void()> indicateFarewell{"harl-indicate-farewell"};

// The locale that the service speaks, and the path of its language pack: empty without one.
inline constexpr Function<std::pair<std::string, std::string>()> language{"harl-language"};
inline constexpr Event<> languageChanged{"harl-languageChanged"};

// For a CallbackButton. All but the last begin with its id and a locale.
using SubmitResult = CallbackButton::SubmitResult;
inline constexpr Function<CallbackButton::Behavior(std::string, std::string)> behavior{
    "cb-behavior"};
inline constexpr Function<SubmitResult(std::string, std::string)> submitDirect{"cb-submitDirect"};
inline constexpr Function<SubmitResult(std::string, std::string, std::string)> submitAccessKey{
    "cb-submitAccessKey"};
inline constexpr Function<SubmitResult(std::string, std::string, std::string)> submitFrontendSurvey{
    "cb-submitFrontendSurvey"};
inline constexpr Function<std::pair<std::string, std::string>(std::string)> fetchRDF{"cb-fetchRDF"};

}  // namespace names
}  // namespace harlen::remote
