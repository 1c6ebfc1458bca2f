#include "wire/vorla_item.h"

namespace wire {

VorlaItem::VorlaItem() = default;
VorlaItem::VorlaItem(const VorlaItem&) = default;
VorlaItem& VorlaItem::operator=(const VorlaItem&) = default;
VorlaItem::~VorlaItem() = default;

}  // namespace wire
