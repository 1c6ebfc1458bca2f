#include <iostream>

#include "wire/classes.h"
#include "wire/harlen_client.h"
#include "wire/session_start_info.h"

// The other end of a text: tells what it reads.
int main(int, char** arguments) {
    const std::string kind = arguments[1], text = arguments[2];
    wire::registerClasses();
    if (kind == "record") {
        dato::ar::Unarchiver in(text);
        std::cout << dato::mo::describeObject(*dato::mo::readFromArchive<wire::VorlaItem>(in));
    } else {
        const auto info = SupportSessionStartInfo::decode(text).value();
        std::cout << info.quietMode.toInt() << info.headerNumber << " " << info.key << " "
                  << int(info.startType) << info.paFlag << info.cbFlag << " "
                  << info.proxy.toString();
    }
}
