#include "platform/command_line_args.h"

#include <algorithm>
#include <fstream>

#include "platform/folders.h"

const CCmdLineArgs& CCmdLineArgs::current() {
    static const CCmdLineArgs& arguments = *[] {
        auto& result = *new CCmdLineArgs;
        std::ifstream file("/proc/self/cmdline");
        for (std::string argument; std::getline(file, argument, '\0');)
            result.push_back(argument);
        if (result.empty())
            result.push_back(CEnvironment::GetExePath().path());
        return &result;
    }();
    return arguments;
}

int CCmdLineArgs::find(std::string_view argument, size_t start) const {
    const auto found = std::find(begin() + std::min(start, size()), end(), argument);
    return found == end() ? -1 : int(found - begin());
}
