#pragma once

namespace wire {

// Makes the records known to archives that name their class. Call it once, when the program starts.
void registerClasses();

}  // namespace wire
