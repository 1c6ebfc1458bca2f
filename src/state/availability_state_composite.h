#pragma once

#include <memory>
#include <string>
#include <vector>

#include "state/availability.h"
#include "state/state_base.h"

enum class CombineOp {
    And,  // like Min and Max, but all values except Hidden count as the same
    Or,
    Min,
    Max,
    Sum,  // at most Enabled
};

// Several availabilities made one. Its text is that of the value that decides; where several
// share it, their texts are joined by ";".
class AvailabilityStateComposite : public StateBase<Availability> {
public:
    // `defaultValue` holds while there are no children. With a delegator the value changes on its
    // thread, for observers there, while the children stay on theirs; only the latter may log it.
    AvailabilityStateComposite(CombineOp op, Availability defaultValue, std::string name = {},
                               const CallDelegator* delegator = nullptr);

    // A child that dies is removed.
    void addChild(const StateBase<Availability>& child);
    // Keeps the child for as long as the composite lives.
    void addChild(std::unique_ptr<const StateBase<Availability>> child);
    // A child that was added twice stays once. False when there is no such child.
    bool removeChild(const StateBase<Availability>& child);

    void log(const std::string& prefix, const std::string& suffix) const override;

private:
    void update();

    const CombineOp m_op;
    const Availability m_defaultValue;
    signals::signal<Availability, std::string> m_combined;
    std::vector<std::unique_ptr<const StateBase<Availability>>> m_owned;
    std::vector<const StateBase<Availability>*> m_children;
    signals::has_slots m_slots;  // the last member: disconnected before the others die
};
