#include "dato/mo/attribute.h"

namespace dato::mo {

void AttributeBase::copyFrom(const AttributeBase& source, bool useDefault) {
    assign(source);
    if (useDefault)
        applyDefault();
}

bool AttributeBase::matchText(Match how, std::string_view operand) const {
    const auto* const text = dynamic_cast<const Attribute<std::string>*>(this);
    if (!text)
        return false;
    switch (how) {
        case Match::Contains:
            return (*text)->find(operand) != std::string::npos;
        case Match::BeginsWith:
            return (*text)->starts_with(operand);
        case Match::EndsWith:
            return (*text)->ends_with(operand);
    }
    return false;
}

std::string AttributeBase::validate() const {
    std::string faults;
    if (m_meta.required && !m_isSet)
        faults += "\n\tNo value was given.";
    if (m_isSet && measure() > m_meta.maxSize)
        faults += "\n\tThe length cannot be longer than " + std::to_string(m_meta.maxSize) + ".";
    if (m_isSet && measure() < m_meta.minimum)
        faults += "\n\tThe value must be at least " + std::to_string(m_meta.minimum) + ".";
    if (m_isSet && m_meta.check) {
        if (const std::string fault = m_meta.check(*this); !fault.empty())
            faults += "\n\t" + fault;
    }
    return faults.empty() ? faults : std::string(m_meta.name) + " is not valid:" + faults;
}

}  // namespace dato::mo
