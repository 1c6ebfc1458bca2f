// The modes that are still to be built. Whoever builds one takes it out here.

#include <stdexcept>

#include "app/modes.h"
#include "runtime/event_queue.h"

namespace dharl {

namespace {

[[noreturn]] void fail(const char* option) {
    throw std::runtime_error(std::string(option) + " isn't part of this build");
}

// Else it would be started again and again.
const ev::ExitException missingAgent(20, "the agent isn't part of this build");

}  // namespace

void indicateFarewell(const std::string&) {
    fail("--farewell");
}
void launchSessionFromURL(const std::string&, const std::string&) {
    fail("--launch-session");
}
int runUI(const std::string&) {
    fail("--ui");
}
int runCallbackButton(const std::string&, const std::string&) {
    fail("--callback-button");
}
int runAsService(const std::string&, const std::function<int()>&) {
    fail("--service");
}
int runService(const std::string&, AConfigDB&, AConfigDB&) {
    throw missingAgent;
}
int runAll(const std::string&, AConfigDB&, AConfigDB&) {
    throw missingAgent;
}

}  // namespace dharl
