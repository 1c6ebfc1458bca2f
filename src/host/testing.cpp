#include "host/testing.h"

#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "host/files.h"

namespace host {

namespace {

constexpr auto variable = "HARLEN_HOST_ROOT";

void write(const std::string& path, std::string_view content) {
    if (const ErrorCode error = replaceFile(path, content, AccessRule::localUsers()))
        throw std::runtime_error("can't write " + path + ": " + errorText(error));
}

}  // namespace

std::string contentOf(const std::string& file) {
    const auto content = readFile(file);
    return content ? *content : std::string();
}

TestHost::TestHost() {
    std::string path = std::filesystem::temp_directory_path() / "harlen-XXXXXX";
    if (!mkdtemp(path.data()))
        throw std::runtime_error("can't make " + path);
    m_path = path + "/";
    chmod(m_path.c_str(), 0755);
    std::filesystem::create_directory(m_path + "system");

    if (const char* previous = getenv(variable))
        m_previousRoot = previous;
    setenv(variable, m_path.c_str(), 1);
}

TestHost::~TestHost() {
    if (m_previousRoot)
        setenv(variable, m_previousRoot->c_str(), 1);
    else
        unsetenv(variable);
    std::error_code ignored;
    std::filesystem::remove_all(m_path, ignored);
}

void TestHost::set(const nlohmann::json& facts) {
    m_facts.merge_patch(facts);
    write(m_path + "machine.json", m_facts.dump());
}

void TestHost::system(std::string_view path, std::string_view content) {
    const std::string file = m_path + "system" + std::string(path);
    std::filesystem::create_directories(std::filesystem::path(file).parent_path());
    write(file, content);
}

}  // namespace host
