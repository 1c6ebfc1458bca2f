#include "state/availability_state_composite.h"

#include <algorithm>
#include <array>
#include <span>
#include <utility>

AvailabilityStateComposite::AvailabilityStateComposite(CombineOp op, Availability defaultValue,
                                                       std::string name,
                                                       const CallDelegator* delegator)
    : StateBase(std::move(name), defaultValue), m_op(op), m_defaultValue(defaultValue) {
    const auto apply = [this](Availability value, const std::string& text) { change(value, text); };
    if (delegator)
        m_combined.connect(&m_slots, apply, *delegator);
    else
        m_combined.connect(&m_slots, apply);
}

void AvailabilityStateComposite::addChild(const StateBase<Availability>& child) {
    if (std::ranges::count(m_children, &child) == 0) {
        child.eventChanged.connect(&m_slots, [this] { update(); });
        child.eventDestroyed.connect(&m_slots, [this](const StateBase<Availability>* dying) {
            std::erase(m_children, dying);
            update();
        });
    }
    m_children.push_back(&child);
    update();
}

void AvailabilityStateComposite::addChild(std::unique_ptr<const StateBase<Availability>> child) {
    m_owned.push_back(std::move(child));
    addChild(*m_owned.back());
}

bool AvailabilityStateComposite::removeChild(const StateBase<Availability>& child) {
    const auto found = std::ranges::find(m_children, &child);
    if (found == m_children.end())
        return false;
    m_children.erase(found);
    if (std::ranges::count(m_children, &child) == 0) {
        child.eventChanged.disconnect(&m_slots);
        child.eventDestroyed.disconnect(&m_slots);
    }
    update();
    return true;
}

void AvailabilityStateComposite::update() {
    if (m_children.empty()) {
        m_combined.emit(m_defaultValue, {});
        return;
    }
    const bool lowestCounts = m_op == CombineOp::And || m_op == CombineOp::Min;
    const bool onlyHiddenDiffers = m_op == CombineOp::And || m_op == CombineOp::Or;
    const auto rank = [&](Availability value) {
        if (m_op == CombineOp::Sum)
            return 0;
        return onlyHiddenDiffers ? int(value != Availability::Hidden) : int(value);
    };
    const auto combined = [&](Availability a, Availability b) {
        if (m_op == CombineOp::Sum)
            return std::min(Availability(int(a) + int(b)), Availability::Enabled);
        return lowestCounts ? std::min(a, b) : std::max(a, b);
    };

    Availability value = m_children[0]->getValue();
    std::string text = m_children[0]->getValueText();
    for (const auto* child : std::span(m_children).subspan(1)) {
        const Availability other = child->getValue();
        const std::string otherText = child->getValueText();
        // An empty text in front keeps its place; readers of the list skip it.
        if (rank(other) == rank(value))
            text += otherText.empty() ? "" : ";" + otherText;
        else if ((rank(other) < rank(value)) == lowestCounts)
            text = otherText;
        value = combined(value, other);
    }
    m_combined.emit(value, text);
}

void AvailabilityStateComposite::log(const std::string& prefix, const std::string& suffix) const {
    static constexpr std::array opNames = {"and", "or", "min", "max", "sum"};
    LOG(TEST, DBG1) << prefix << "[state-composite] \"" << getName() << "\" {"
                    << opNames[size_t(m_op)] << " operation} = ("
                    << cppTypeName(typeid(Availability)) << ')' << loggedValue(getValue()) << ' '
                    << suffix;
    for (const auto* child : m_children) {
        const bool isOwned =
            std::ranges::any_of(m_owned, [&](const auto& owned) { return owned.get() == child; });
        child->log(prefix + "    ", isOwned ? "(owned)" : "");
    }
}
