#pragma once

#include <string>

#include "state/action_base.h"
#include "state/state_adapter.h"

// An action that, once started, runs until it is stopped. It stops by itself when it is no longer
// available.
class ContinuousActionBase : public ActionBase<ContinuousActionState> {
public:
    explicit ContinuousActionBase(const std::string& name = {});

    void setName(const std::string& name) override;

    const StateBase<bool>& isRunning() const { return m_isRunning; }

    // Asks whoever does the work to end it and to call finish_p() then.
    virtual void stop() { eventStopRequested.emit(this); }
    void setStopWhenUnavailable(bool on);

    // For whoever does the work.
    void markRunning();
    void finish_p(const DetailedError& result);

    signals::signal<ContinuousActionBase*> eventStopRequested;

private:
    void stopIfUnavailable();

    StateAdapter<ContinuousActionState, bool> m_isRunning;
    bool m_stopWhenUnavailable = true;
    signals::has_slots m_slots;  // the last member: disconnected before the others die
};
