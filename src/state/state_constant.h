#pragma once

#include <string>
#include <utility>

#include "state/settable_state.h"

// A state that never changes, to stand where another one would be watched.
template <class T>
class StateConstant : public StateBase<T>, public ResettableState {
public:
    StateConstant(T value, std::string name) : StateBase<T>(std::move(name), std::move(value)) {}

    void reset() override {}

protected:
    const char* kind() const override { return "constant "; }
};

inline const StateConstant<bool>& constantState(bool value) {
    static const auto& constFalse = *new StateConstant<bool>(false, "const false");
    static const auto& constTrue = *new StateConstant<bool>(true, "const true");
    return value ? constTrue : constFalse;
}
