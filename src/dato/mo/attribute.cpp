#include "dato/mo/attribute.h"

namespace dato::mo {

void AttributeBase::copyFrom(const AttributeBase& source, bool useDefault) {
    assign(source);
    if (useDefault)
        applyDefault();
}

std::string AttributeBase::validate() const {
    std::string faults;
    if (m_meta.required && !m_isSet)
        faults += "\n\tNo value was given.";
    if (m_isSet && measure() > m_meta.maxSize)
        faults += "\n\tThe length cannot be longer than " + std::to_string(m_meta.maxSize) + ".";
    if (m_isSet && measure() < m_meta.minimum)
        faults += "\n\tThe value must be at least " + std::to_string(m_meta.minimum) + ".";
    return faults.empty() ? faults : std::string(m_meta.name) + " is not valid:" + faults;
}

}  // namespace dato::mo
