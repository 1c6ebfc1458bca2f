#include "state/continuous_action.h"

#include "log/log.h"

ContinuousActionBase::ContinuousActionBase(const std::string& name)
    : ActionBase(name),
      m_isRunning(&state(), false, BooleanStateAdapterExpression{ContinuousActionState::Running},
                  name + ":isRunning") {
    availability().eventValueChanged.connect(&m_slots, [this] { stopIfUnavailable(); });
}

void ContinuousActionBase::setName(const std::string& name) {
    ActionBase::setName(name);
    m_isRunning.setName(name + ":isRunning");
}

void ContinuousActionBase::setStopWhenUnavailable(bool on) {
    m_stopWhenUnavailable = on;
    stopIfUnavailable();
}

void ContinuousActionBase::stopIfUnavailable() {
    const bool isAvailable = availability().getValue() >= Availability::Busy;
    if (m_stopWhenUnavailable && !isAvailable &&
        state().getValue() != ContinuousActionState::Stopped)
        stop();
}

void ContinuousActionBase::markRunning() {
    if (state().getValue() == ContinuousActionState::Running)
        return;
    setState(ContinuousActionState::Running);
    setBusy(false);
}

void ContinuousActionBase::finish_p(const DetailedError& result) {
    if (state().getValue() == ContinuousActionState::Stopped)
        return;
    if (!result.success)
        LOG(CORE, ERROR) << "continuous action failed [" << name() << "] -- " << result.toString();
    setState(ContinuousActionState::Stopped, result);
    setBusy(false);
}
