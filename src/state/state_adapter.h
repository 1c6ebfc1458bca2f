#pragma once

#include <algorithm>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "state/state_base.h"

// The value of another state seen as something else, with the text of that state.
//
//     StateAdapter<HarlenClientState, bool> isOnline(
//         &client.state(), false, BooleanStateAdapterExpression{HarlenClientState::Connected});
//
// Without another state, or when that has died, the adapter has its default value and stays there.
template <class From, class To>
class StateAdapter : public StateBase<To> {
public:
    using Mapping = std::function<To(const From&)>;

    StateAdapter(const StateBase<From>* source, To defaultValue, Mapping mapping,
                 std::string name = {})
        : StateBase<To>(std::move(name), source ? mapping(source->getValue()) : defaultValue,
                        source ? source->getValueText() : ""),
          m_source(source),
          m_defaultValue(std::move(defaultValue)),
          m_mapping(std::move(mapping)) {
        if (!source)
            return;
        // Reads the source anew: another observer may have set it again since the emission began.
        source->eventChanged.connect(&m_slots, [this] {
            this->change(m_mapping(m_source->getValue()), m_source->getValueText());
        });
        source->eventDestroyed.connect(&m_slots, [this] {
            m_source = nullptr;
            this->change(m_defaultValue, {});
        });
    }
    // Keeps the source.
    StateAdapter(std::unique_ptr<const StateBase<From>> source, To defaultValue, Mapping mapping,
                 std::string name = {})
        : StateAdapter(source.get(), std::move(defaultValue), std::move(mapping), std::move(name)) {
        m_owned = std::move(source);
    }

    bool isKnown() const override { return m_source && m_source->isKnown(); }

    std::string getName() const override {
        return StateBase<To>::getName() + " (adapted from " +
               (m_source ? m_source->getName() : "<null>") + ")";
    }

    void log(const std::string& prefix, const std::string& suffix) const override {
        LOG(TEST, DBG1) << prefix << "[state-adapter  ] \"" << getName() << "\" (("
                        << cppTypeName(typeid(From)) << ')'
                        << loggedValue(m_source ? m_source->getValue() : From())
                        << (m_source ? "" : "<null source>") << ") -> (" << cppTypeName(typeid(To))
                        << ')' << loggedValue(this->getValue()) << ' ' << suffix;
        if (m_source)
            m_source->log(prefix + "    ", m_owned ? "(owned)" : "");
    }

private:
    std::unique_ptr<const StateBase<From>> m_owned;
    const StateBase<From>* m_source;
    const To m_defaultValue;
    const Mapping m_mapping;
    signals::has_slots m_slots;  // the last member: disconnected before the others die
};

// The mapping that is true for some values.
template <class T>
class BooleanStateAdapterExpression {
public:
    BooleanStateAdapterExpression(std::initializer_list<T> values) : m_values(values) {}

    bool operator()(const T& value) const {
        return std::ranges::find(m_values, value) != m_values.end();
    }

private:
    std::vector<T> m_values;
};
