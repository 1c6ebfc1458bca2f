// The modes that are still to be built. Whoever builds one takes it out here.

#include <stdexcept>

#include "app/modes.h"
#include "runtime/event_queue.h"

namespace dharl {

namespace {

[[noreturn]] void fail(const char* option) {
    throw std::runtime_error(std::string(option) + " isn't part of this build");
}

}  // namespace

int runUI(const std::string&) {
    fail("--ui");
}
int runCallbackButton(const std::string&, const std::string&) {
    fail("--callback-button");
}
int runAll(const std::string&, AConfigDB&, AConfigDB&) {
    // Any other exception would start it again and again.
    throw ev::ExitException(20, "--full isn't part of this build");
}

}  // namespace dharl
