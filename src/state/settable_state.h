#pragma once

#include <string>
#include <utility>

#include "state/state_base.h"

class ResettableState {
public:
    virtual ~ResettableState() = default;
    virtual void reset() = 0;
};

// For those who set a state without knowing of what kind it is.
template <class T>
class SettableStateBase : public StateBase<T>, public ResettableState {
public:
    virtual void set(const T& value) = 0;
    void reset() override { set(m_defaultValue); }

protected:
    SettableStateBase(std::string name, T defaultValue)
        : StateBase<T>(std::move(name), defaultValue), m_defaultValue(std::move(defaultValue)) {}

    const T m_defaultValue;
};
