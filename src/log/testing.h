#pragma once

#include <fstream>
#include <string>
#include <string_view>
#include <vector>

#include "host/testing.h"
#include "log/config.h"

namespace tavlo {

// A folder for one test with a log configuration in it.
class TestLog {
public:
    ~TestLog() { tavloInitialize(); }

    std::string path(std::string_view name) const { return m_host.path() + std::string(name); }

    void write(std::string_view name, std::string_view content) const {
        std::ofstream(path(name)) << content;
    }
    // Logs as the text says, where "output=agent.log" is a file of this folder.
    void configure(std::string text) const {
        for (size_t at = 0; (at = text.find("output=agent", at)) != text.npos; at += 7)
            text.insert(at + 7, m_host.path());
        write("tavlo.ini", text);
        tavloReadConfig(path("tavlo.ini"));
    }
    std::vector<std::string> lines(std::string_view name = "agent.log") const {
        flush();
        std::vector<std::string> lines;
        std::ifstream file(path(name));
        for (std::string line; std::getline(file, line);)
            lines.push_back(line);
        return lines;
    }

private:
    host::TestHost m_host;
};

}  // namespace tavlo
