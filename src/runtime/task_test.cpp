#include "runtime/task.h"

#include <gtest/gtest.h>

#include <array>

namespace {

// Small captures lie inside the task, large ones don't: both have to behave alike.
template <size_t size>
void holdsItsCapturesUntilItDies() {
    const auto owned = std::make_shared<int>(0);
    std::array<char, size> ballast{};
    ballast.back() = 1;

    Task task([owned, ballast, movable = std::make_unique<int>(1)]() mutable {
        *owned += ballast.back() + *movable;
    });
    EXPECT_EQ(owned.use_count(), 2);
    Task other(std::move(task));
    EXPECT_FALSE(task);
    other();
    other();
    EXPECT_EQ(*owned, 4);

    other = [] {};
    EXPECT_EQ(owned.use_count(), 1);
}

TEST(Task, HoldsItsCapturesUntilItDies) {
    holdsItsCapturesUntilItDies<1>();
    holdsItsCapturesUntilItDies<200>();
}

}  // namespace
