#pragma once

#include "state/action_base.h"

// An action that does its work once each time it is started.
class MomentaryActionBase : public ActionBase<MomentaryActionState> {
public:
    using ActionBase::ActionBase;

    void markRunning() {
        if (state().getValue() == MomentaryActionState::Running)
            return;
        setState(MomentaryActionState::Running);
        setBusy(true);
    }
};
