#pragma once

#include <string>
#include <vector>

#include "state/state_base.h"

// What the observers of a state hear, as they hear it: "3" for a new value, "2->3 'old'->'new'"
// for a change.
template <class T>
class Heard : public std::vector<std::string> {
public:
    explicit Heard(const StateBase<T>& state) {
        state.eventValueChanged.connect(&m_slots, [this](T value) { push_back(shown(value)); });
        state.eventChanged.connect(&m_slots, [this](const typename StateBase<T>::Change& change) {
            push_back(shown(change.oldValue) + "->" + shown(change.newValue) + " '" +
                      change.oldText + "'->'" + change.newText + "'");
        });
    }

private:
    static std::string shown(const T& value) { return std::to_string(int(value)); }

    signals::has_slots m_slots;
};
