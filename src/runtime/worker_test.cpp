#include "runtime/worker.h"

#include <gtest/gtest.h>

#include <future>
#include <stdexcept>

namespace {

TEST(Worker, doesOneTaskAfterTheOtherAndTakesNoMoreThanItMay) {
    std::promise<void> begun, goOn;
    std::string done;  // only its thread writes
    Worker worker("worker");
    EXPECT_TRUE(worker.isIdle());
    EXPECT_TRUE(worker.perform([&] {
        begun.set_value();
        goOn.get_future().wait();
        done += "a";
        throw std::runtime_error("it has a bad day");
    }));
    begun.get_future().wait();
    std::promise<std::string> result;
    EXPECT_TRUE(worker.perform([&] { done += "b"; }));
    EXPECT_TRUE(worker.perform([&] { result.set_value(done); }));
    EXPECT_FALSE(worker.perform([] { ADD_FAILURE() << "there were three"; }, 3));
    goOn.set_value();
    EXPECT_EQ(result.get_future().get(), "ab");
}

}  // namespace
