#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>

#include "dato/ar/detailed_error.h"
#include "runtime/signals.h"
#include "state/action_attributes.h"
#include "state/availability_state_composite.h"
#include "state/state_simple.h"

enum class ContinuousActionState : int32_t { Stopped, Waiting, Running };
enum class MomentaryActionState : int32_t { Idle, Running };

// Something that the agent can be asked to do, with all that a menu needs to offer it: whether it
// runs, whether it is available and why not, its texts, and a question to ask first.
//
// What the action does is up to the derived classes, which also say how it starts. Like its
// states, an action belongs to one thread.
template <class State>
class ActionBase {
public:
    // Stands for every state that has no text of its own.
    static constexpr State AnyState = State(-1);

    explicit ActionBase(const std::string& name = {});
    virtual ~ActionBase() = default;

    const std::string& name() const { return m_name; }
    // Its states are named after it.
    virtual void setName(const std::string& name);

    const StateBase<State>& state() const { return m_state; }
    // A failure is reported after the change.
    void setState(State state, const DetailedError& result = {});

    // The lowest of what setAvailability() and setBusy() say and of what the owner adds here.
    AvailabilityStateComposite& availability() { return m_availability; }
    void setAvailability(Availability value, const std::string& reason);
    Availability getDefaultAvailability() const { return m_defaultAvailability.getValue(); }
    void setBusy(bool busy);

    // These are for the current state.
    std::string text() const { return find(AppearanceAttribute::Text); }
    std::string iconText() const { return find(AppearanceAttribute::IconText); }
    std::string toolTip() const { return find(AppearanceAttribute::ToolTip); }
    std::string confirmationMessage();
    int confirmationFlags() const;

    // True when the state has looked different until now, which a silent call doesn't announce.
    enum class Announce { No, Yes };
    bool setAttribute(State state, AppearanceAttribute attribute, const std::string& text,
                      Announce announce = Announce::Yes);
    void setAppearance(State state, const ActionAttributes& attributes);
    void setAppearanceForAllStates(const ActionAttributes& attributes);
    void setConfirmation(State state, const std::string& message, int flags);

    virtual void cancel() {}
    virtual bool isCancelable() { return false; }

    // The state or a text has changed. A new confirmation message alone doesn't count.
    signals::signal<ActionBase*> appearanceChanged;
    signals::signal<ActionBase*, DetailedError> eventFailure;
    signals::signal<ActionBase*, std::string> eventProgress;
    // The confirmation message is about to be read: the last chance to set it.
    signals::signal<ActionBase*> eventConfirmationRequested;
    // The user was asked for confirmation and said no.
    signals::signal<> eventStartDeclined;

private:
    std::string find(AppearanceAttribute attribute) const;
    std::string find(State state, AppearanceAttribute attribute) const;

    std::string m_name;
    std::map<std::pair<State, AppearanceAttribute>, std::string> m_texts;
    StateSimple<State> m_state;
    StateSimple<Availability> m_defaultAvailability;
    StateSimple<Availability> m_busyAvailability;
    AvailabilityStateComposite m_availability;  // after its children, whose end it needn't see
    bool m_isRequestingConfirmation = false;
    signals::has_slots m_slots;  // the last member: disconnected before the others die
};
