#pragma once

#include <sys/resource.h>

#include <exception>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "host/descriptor.h"

namespace host {

// The text of what a call throws; empty when it throws nothing. Other exceptions pass.
template <class Expected = std::exception, class Call>
std::string failureOf(const Call& call) {
    try {
        call();
    } catch (const Expected& error) {
        return error.what();
    }
    return {};
}

std::string contentOf(const std::string& file);  // empty when there is none

// What a test needs of this build, as "harlen-services", and of the sources, as "tools/vorla-sign".
std::string builtFile(const std::string& name);
std::string sourceFile(const std::string& name);

// A full disk, as far as this process can tell: no file of its takes more than so many bytes.
class FileSizeLimit {
public:
    explicit FileSizeLimit(rlim_t size);
    ~FileSizeLimit() { setrlimit(RLIMIT_FSIZE, &m_previous); }
    FileSizeLimit(const FileSizeLimit&) = delete;
    FileSizeLimit& operator=(const FileSizeLimit&) = delete;

private:
    rlimit m_previous;
};

// A folder on a server that doesn't answer: whoever looks into it waits until this is gone. Only
// root can have one, and not everywhere.
class HangingFolder {
public:
    explicit HangingFolder(std::string path);  // one that exists
    ~HangingFolder();
    HangingFolder(const HangingFolder&) = delete;
    HangingFolder& operator=(const HangingFolder&) = delete;

    bool isMounted() const { return m_isMounted; }

private:
    const std::string m_path;
    Descriptor m_server;
    bool m_isMounted;
};

// A machine of its own for one test: a fresh host root, named in the environment, so that this
// process and all that it starts see it. Its `system/` is empty, so files of the operating system
// that the test doesn't put there are missing. SIGPIPE is ignored from then on, as in our programs.
// Make it before any thread starts.
//
//     host::TestHost machine;
//     machine.set({{"uptime", 599}, {"fail", {{"process.start", 1260}}}});
//     machine.system("/etc/os-release", "PRETTY_NAME=\"Debian\"\n");
class TestHost {
public:
    TestHost();
    ~TestHost();
    TestHost(const TestHost&) = delete;
    TestHost& operator=(const TestHost&) = delete;

    const std::string& path() const { return m_path; }  // ends with "/"

    // Changes facts of machine.json and keeps the others; null takes one back.
    void set(const nlohmann::json& facts);
    void system(std::string_view path, std::string_view content);

private:
    std::string m_path;
    std::optional<std::string> m_previousRoot;
    nlohmann::json m_facts = nlohmann::json::object();
};

}  // namespace host
