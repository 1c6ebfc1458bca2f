#pragma once

#include <optional>
#include <string>
#include <typeinfo>
#include <utility>

#include "dato/ar/type_name.h"
#include "log/log.h"
#include "runtime/signals.h"

// What a log line shows of a value: enumerations without words of their own are numbers there.
template <class T>
auto loggedValue(const T& value) {
    if constexpr (requires { std::declval<tavlopp_ostream&>() << value; })
        return value;
    else
        return int(value);
}

// A named value that others watch, with a text that explains it, such as the reason why an action
// isn't available.
//
//     client.state().eventValueChanged.connect(&m_slots, [](HarlenClientState now) { ... });
//
// A state belongs to one thread and calls its observers there, those of the value first; observers
// on other threads connect with a delegator. An observer may set the state again, but not destroy
// it. Where the value comes from is up to the derived classes.
template <class T>
class StateBase {
public:
    struct Change {
        const StateBase* state;
        bool valueChanged;
        T oldValue;
        T newValue;
        bool textChanged;
        std::string oldText;
        std::string newText;
    };

    virtual ~StateBase() {
        setLogging(false);
        eventDestroyed.emit(this);
    }

    T getValue() const { return m_value; }
    std::string getValueText() const { return m_text; }
    // False while the value only stands in for one that hasn't come yet, or never will.
    virtual bool isKnown() const { return true; }

    virtual std::string getName() const { return m_name; }
    void setName(std::string name) { m_name = std::move(name); }

    bool hasObservers() const {
        return eventChanged.connectionCount() + eventValueChanged.connectionCount() > 0;
    }

    // Writes the state, and what it is made of, to the log; setLogging() does so at every change.
    virtual void log(const std::string& prefix, const std::string& suffix) const {
        LOG(TEST, DBG1) << prefix << "[state-" << kind() << "] \"" << getName() << "\" = ("
                        << cppTypeName(typeid(T)) << ')' << loggedValue(m_value) << ' ' << suffix;
    }
    void setLogging(bool on) {
        if (!on)
            m_logger.reset();
        else if (!m_logger)
            eventValueChanged.connect(&m_logger.emplace(), [this] { log("->", ""); });
    }

    // Whoever may read a state may also watch it.
    mutable signals::signal<Change> eventChanged;  // the value, its text or both
    mutable signals::signal<T> eventValueChanged;
    // Of the state only what this class has is left by then.
    mutable signals::signal<const StateBase*> eventDestroyed;

protected:
    explicit StateBase(std::string name, T value = {}, std::string text = {})
        : m_name(std::move(name)), m_value(std::move(value)), m_text(std::move(text)) {}

    void change(T value, std::string text) {
        const Change record{this, value != m_value, m_value, value, text != m_text, m_text, text};
        m_value = std::move(value);
        m_text = std::move(text);
        if (record.valueChanged)
            eventValueChanged.emit(record.newValue);
        if (record.valueChanged || record.textChanged)
            eventChanged.emit(record);
    }

    // Nine characters for the log.
    virtual const char* kind() const { return "unknown  "; }

private:
    std::string m_name;
    T m_value;
    std::string m_text;
    std::optional<signals::has_slots> m_logger;
};
