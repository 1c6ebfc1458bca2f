#include "state/action_base.h"

#include "nls/text.h"
#include "runtime/scope_exit.h"
#include "text/strings.h"

template <class State>
ActionBase<State>::ActionBase(const std::string& name)
    : m_defaultAvailability({}, Availability::Enabled),
      m_busyAvailability({}, Availability::Enabled),
      m_availability(CombineOp::Min, Availability::Hidden) {
    ActionBase::setName(name);
    m_busyAvailability.setReason(Availability::Busy, Availability::Busy, TR("The action is busy."));
    m_availability.addChild(m_defaultAvailability);
    m_availability.addChild(m_busyAvailability);
    m_state.eventValueChanged.connect(&m_slots, [this] { appearanceChanged.emit(this); });
}

template <class State>
void ActionBase<State>::setName(const std::string& name) {
    m_name = name;
    m_state.setName(name + ":state");
    m_defaultAvailability.setName(name + ":defaultAvailability");
    m_busyAvailability.setName(name + ":busyAvailability");
    m_availability.setName(name + ":availability");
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
bool ActionBase<State>::setAttribute(State state, AppearanceAttribute attribute,
                                     const std::string& text, Announce announce) {
    const bool changed = find(state, attribute) != text;
    m_texts[{state, attribute}] = text;
    if (changed && announce == Announce::Yes)
        appearanceChanged.emit(this);
    return changed;
}

template <class State>
void ActionBase<State>::setAppearance(State state, const ActionAttributes& attributes) {
    bool changed = false;
    for (const auto& [attribute, text] : attributes.texts())
        changed |= setAttribute(state, attribute, text, Announce::No) &&
                   attribute != AppearanceAttribute::ConfirmationMessage;
    if (changed)
        appearanceChanged.emit(this);
}

template <class State>
void ActionBase<State>::setAppearanceForAllStates(const ActionAttributes& attributes) {
    setAppearance(AnyState, attributes);
}

template <class State>
void ActionBase<State>::setConfirmation(State state, const std::string& message, int flags) {
    const auto attributes = ActionAttributes().confirmation(message, flags);
    for (const auto& [attribute, text] : attributes.texts())
        setAttribute(state, attribute, text, Announce::No);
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

template class ActionBase<ContinuousActionState>;
template class ActionBase<MomentaryActionState>;
