/*
 * Captures the log, then checks that the heading comes first and that the calling test appears
 * among the frames.
 */
#include "runtime/stack_trace.h"

#include <gtest/gtest.h>

#include "log/config.h"

TEST(StackTrace, namesTheCallers) {
    const tavlo::Capture log(tavlo::Category::NONE, tavlo::Level::ERROR);
    logStackTrace("dir\\file", 825);
    EXPECT_TRUE(log.texts().at(0).ends_with("stack trace from: dir\\file:825"));
    EXPECT_TRUE(log.contains("StackTrace_namesTheCallers_Test::TestBody()"));
}
