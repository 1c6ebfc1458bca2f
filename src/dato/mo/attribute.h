#pragma once

#include <any>
#include <cstdint>
#include <limits>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "dato/ar/values.h"
#include "dato/mo/attribute_set.h"

namespace dato::mo {

class AttributeBase;

// What all objects of a class share about one attribute: a row in the table of the class.
struct MetaAttribute {
    std::string_view name;
    unsigned id;       // within the class that declares it, the same in all programs
    unsigned ordinal;  // counts through the bases too

    int64_t initial = 0;  // default of a number or enumeration; other types begin empty
    bool required = false;
    // Bytes of a text, items of a list. A longer text can still be read, a longer list can't.
    int64_t maxSize = std::numeric_limits<int64_t>::max();
    int64_t minimum = std::numeric_limits<int64_t>::min();
    // Says what else is wrong with a value that is set; nothing when nothing is.
    std::string (*check)(const AttributeBase& attribute) = nullptr;
    // Stays out of log lines and error texts, and so do remote calls with such an object.
    bool isSecret = false;
};

enum class Comparison { Equal = 1, Differs, Greater, GreaterOrEqual, Less, LessOrEqual };
enum class Match { Contains = 1, BeginsWith, EndsWith };

// By what values of a type are ordered, if not by themselves.
template <class T>
inline constexpr auto orderOf = [](const T& value) -> const T& { return value; };

// One attribute of one object, whatever its type.
class AttributeBase {
public:
    const MetaAttribute& meta() const { return m_meta; }
    bool isSet() const { return m_isSet; }

    virtual void clear() = 0;
    void applyDefault() { m_isSet = true; }

    // Throws std::bad_cast when the source is of another type.
    virtual void assign(const AttributeBase& source) = 0;
    void copyFrom(const AttributeBase& source, bool useDefault);

    // Unset attributes take part with their default. Never true for two types, nor for an order
    // that the type doesn't have.
    virtual bool compare(Comparison how, const AttributeBase& operand) const = 0;
    // Never true for anything but texts.
    bool matchText(Match how, std::string_view operand) const;

    // The value, or else the default, for whoever doesn't know its type. To give one back that
    // holds nothing clears the attribute; one of another type throws std::bad_any_cast.
    virtual std::any toAny() const = 0;
    virtual void fromAny(const std::any& value) = 0;

    // What is wrong with the value, a line for the attribute and one for each fault; empty when
    // nothing is. An attribute that isn't set can only be missing.
    std::string validate() const;

    virtual void writeTo(ar::Archiver& out) const = 0;
    virtual void readFrom(ar::Unarchiver& in) = 0;

protected:
    explicit AttributeBase(const MetaAttribute& meta) : m_meta(meta) {}
    AttributeBase(const AttributeBase&) = default;
    ~AttributeBase() = default;

    // What the limits are for: the size of a text or list, the value of a number.
    virtual int64_t measure() const = 0;

    const MetaAttribute& m_meta;
    bool m_isSet = false;
};

namespace detail {

template <class T>
bool compare(Comparison how, const T& a, const T& b) {
    if (how == Comparison::Equal)
        return a == b;
    if (how == Comparison::Differs)
        return !(a == b);
    if constexpr (requires { orderOf<T>(a) < orderOf<T>(b); }) {
        const bool isLess = orderOf<T>(a) < orderOf<T>(b),
                   isGreater = orderOf<T>(b) < orderOf<T>(a);
        switch (how) {
            case Comparison::Greater:
                return isGreater;
            case Comparison::GreaterOrEqual:
                return !isLess;
            case Comparison::Less:
                return isLess;
            case Comparison::LessOrEqual:
                return !isGreater;
            default:
                break;
        }
    }
    return false;
}

}  // namespace detail

// A value that an object may have or not. Reading one that isn't set gives its default.
//
//     client.fqdn.set("host");
//     client.disk.value()["/"] = "40";
//     if (*client.installMode == HarlenClientInstallMode::Service) ...
template <class T>
class Attribute final : public AttributeBase {
public:
    explicit Attribute(const MetaAttribute& meta) : AttributeBase(meta), m_value(defaultValue()) {}
    Attribute(const Attribute&) = default;
    Attribute& operator=(const Attribute& source) {
        if (source.m_isSet)
            set(source.m_value);
        else
            clear();
        return *this;
    }

    const T& operator*() const { return m_value; }
    const T* operator->() const { return &m_value; }

    // For changes: the attribute is set from now on.
    T& value() {
        m_isSet = true;
        return m_value;
    }
    void set(T newValue) { value() = std::move(newValue); }
    // Also notes in `written` that this attribute has been set.
    void setAndMark(AttributeSetBase& written, T newValue) {
        set(std::move(newValue));
        written.set(m_meta.ordinal);
    }

    void clear() override {
        m_value = defaultValue();
        m_isSet = false;
    }
    void assign(const AttributeBase& source) override {
        *this = dynamic_cast<const Attribute&>(source);
    }
    bool compare(Comparison how, const AttributeBase& operand) const override {
        auto* other = dynamic_cast<const Attribute*>(&operand);
        return other && detail::compare(how, m_value, other->m_value);
    }
    std::any toAny() const override { return m_value; }
    void fromAny(const std::any& newValue) override {
        if (newValue.has_value())
            set(std::any_cast<const T&>(newValue));
        else
            clear();
    }
    void writeTo(ar::Archiver& out) const override { out << m_value; }
    void readFrom(ar::Unarchiver& in) override {
        in.limitItems(uint64_t(m_meta.maxSize));
        in >> value();
        in.limitItems(in.anyNumber);
    }

private:
    T defaultValue() const {
        if constexpr (std::is_scalar_v<T>)
            return T(m_meta.initial);
        else
            return T();
    }

    int64_t measure() const override {
        if constexpr (requires { m_value.size(); })
            return int64_t(m_value.size());
        else if constexpr (std::is_integral_v<T>)
            return int64_t(m_value);
        else
            return 0;
    }

    T m_value;  // the default while the attribute isn't set
};

}  // namespace dato::mo
