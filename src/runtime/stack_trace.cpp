/*
 * Logs the place it is called for, then the current stack with one ERROR entry for each frame.
 */
#include "runtime/stack_trace.h"

#define BOOST_STACKTRACE_USE_BACKTRACE
#include <boost/stacktrace.hpp>

#include "log/log.h"

void logStackTrace(std::string_view sourceFile, int line) {
    LOG(NONE, ERROR) << "stack trace from: " << sourceFile << ":" << line;
    for (const boost::stacktrace::frame& frame : boost::stacktrace::stacktrace())
        LOG(NONE, ERROR) << boost::stacktrace::to_string(frame);
}
