// The modes that are still to be built. Whoever builds one takes it out here.

#include <iostream>
#include <string>

#include "app/modes.h"

namespace dharl {

namespace {

int fail(const char* option) {
    std::cerr << option << " isn't part of this build" << std::endl;
    return 20;
}

}  // namespace

int runUI(const std::string&) {
    return fail("--ui");
}
int runCallbackButton(const std::string&, const std::string&) {
    return fail("--callback-button");
}

}  // namespace dharl
