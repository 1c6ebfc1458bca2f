#include "state/action_base.h"

#include "nls/text.h"
#include "runtime/scope_exit.h"
#include "text/strings.h"

template <class State>
ActionBase<State>::ActionBase(const std::string& name)
    : m_name(name),
      m_state(name + ":state"),
      m_defaultAvailability(name + ":defaultAvailability", Availability::Enabled),
      m_busyAvailability(name + ":busyAvailability", Availability::Enabled),
      m_availability(CombineOp::Min, Availability::Hidden, name + ":availability") {
    m_busyAvailability.setReason(Availability::Busy, Availability::Busy, TR("The action is busy."));
    m_availability.addChild(m_defaultAvailability);
    m_availability.addChild(m_busyAvailability);
    m_state.eventValueChanged.connect(&m_slots, [this] { appearanceChanged.emit(this); });
}

template <class State>
void ActionBase<State>::setState(State state, const DetailedError& result) {
    m_state.set(state);
    if (!result.success)
        eventFailure.emit(this, result);
}

template <class State>
void ActionBase<State>::setAvailability(Availability value, const std::string& reason) {
    m_defaultAvailability.set(value);
    m_defaultAvailability.setText(reason);
}

template <class State>
void ActionBase<State>::setBusy(bool busy) {
    m_busyAvailability.set(busy ? Availability::Busy : Availability::Enabled);
}

template <class State>
std::string ActionBase<State>::confirmationMessage() {
    // Whoever refreshes the message may read the old one.
    if (!m_isRequestingConfirmation) {
        m_isRequestingConfirmation = true;
        const ScopeExit restore{[this] { m_isRequestingConfirmation = false; }};
        eventConfirmationRequested.emit(this);
    }
    return find(AppearanceAttribute::ConfirmationMessage);
}

template <class State>
int ActionBase<State>::confirmationFlags() const {
    return stringToInt(find(AppearanceAttribute::ConfirmationFlags));
}

template <class State>
void ActionBase<State>::setAppearance(State state, const ActionAttributes& attributes) {
    if (store(state, attributes))
        appearanceChanged.emit(this);
}

template <class State>
void ActionBase<State>::setAppearanceForAllStates(const ActionAttributes& attributes) {
    setAppearance(AnyState, attributes);
}

template <class State>
void ActionBase<State>::setConfirmation(State state, const std::string& message, int flags) {
    store(state, ActionAttributes().confirmation(message, flags));
}

template <class State>
std::string ActionBase<State>::find(AppearanceAttribute attribute) const {
    return find(m_state.getValue(), attribute);
}

template <class State>
std::string ActionBase<State>::find(State state, AppearanceAttribute attribute) const {
    for (const State key : {state, AnyState})
        if (const auto text = m_texts.find({key, attribute}); text != m_texts.end())
            return text->second;
    return {};
}

// True when something other than the confirmation message looks different now.
template <class State>
bool ActionBase<State>::store(State state, const ActionAttributes& attributes) {
    bool changed = false;
    for (const auto& [attribute, text] : attributes.texts()) {
        changed |=
            attribute != AppearanceAttribute::ConfirmationMessage && text != find(state, attribute);
        m_texts[{state, attribute}] = text;
    }
    return changed;
}

template class ActionBase<ContinuousActionState>;
template class ActionBase<MomentaryActionState>;
