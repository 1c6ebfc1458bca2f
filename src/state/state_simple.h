#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "state/settable_state.h"

// A state that its owner sets.
//
// Its text is the one given with the value; without one it is the reason that setReason() gave to
// a range of values.
template <class T>
class StateSimple : public SettableStateBase<T> {
public:
    explicit StateSimple(std::string name = {}, T defaultValue = {})
        : SettableStateBase<T>(std::move(name), std::move(defaultValue)) {}

    // The text given before stays.
    void set(const T& value) override { set(value, m_text); }
    void set(T value, std::string text) {
        m_text = std::move(text);
        const Reason* reason = m_text.empty() ? find(value) : nullptr;
        std::string shown = reason ? reason->text : m_text;
        this->change(std::move(value), std::move(shown));
    }
    void setText(std::string text) { set(this->getValue(), std::move(text)); }
    void reset() override { set(this->m_defaultValue, {}); }

    // For the values from `min` to `max`. One that overlaps an earlier one is ignored.
    void setReason(const T& min, const T& max, std::string text) {
        Reason reason{min, max, std::move(text)};
        if (const std::string flaw = flawOf(reason); !flaw.empty()) {
            LOG(NONE, WARNING) << "ignoring setReason because " << flaw << " [" << this->getName()
                               << ']';
            return;
        }
        m_reasons.push_back(std::move(reason));
        set(this->getValue());
    }

protected:
    const char* kind() const override { return "simple   "; }

private:
    struct Reason {
        bool covers(const T& value) const { return min <= value && value <= max; }

        T min;
        T max;
        std::string text;
    };

    const Reason* find(const T& value) const {
        const auto reason =
            std::ranges::find_if(m_reasons, [&](auto& other) { return other.covers(value); });
        return reason == m_reasons.end() ? nullptr : &*reason;
    }

    std::string flawOf(const Reason& reason) const {
        const std::string min = std::to_string(int(reason.min));
        const std::string max = std::to_string(int(reason.max));
        if (reason.max < reason.min)
            return "[" + min + "] > [" + max + "] ";
        if (find(reason.min))
            return "min [" + min + "] already exists in some range";
        if (find(reason.max))
            return "max [" + max + "] already exists in some range";
        if (std::ranges::any_of(m_reasons, [&](auto& other) { return reason.covers(other.min); }))
            return "the range [" + min + ", " + max + "] stratles another range";
        return {};
    }

    std::string m_text;
    std::vector<Reason> m_reasons;
};
