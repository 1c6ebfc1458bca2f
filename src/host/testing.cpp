/*
 * Gives a test surroundings of its own: a temporary folder serves as the host root, and an
 * environment variable passes it on to child processes. Facts and system files are written below
 * that folder, and a failed write throws, so that no test goes on without its input. Other helpers
 * find programs and sources through the environment, or bring about a full disk and a folder that
 * hangs until their object is gone.
 */
#include "host/testing.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>

#include "host/files.h"
#include "host/process.h"
#include "host/root.h"

namespace host {

namespace {

constexpr auto variable = "HARLEN_HOST_ROOT";

void write(const std::string& path, std::string_view content) {
    if (const ErrorCode error = replaceFile(path, content, AccessRule::localUsers()))
        throw std::runtime_error("can't write " + path + ": " + errorText(error));
}

std::string folderIn(const char* name) {
    const std::string folder = fromEnvironment(name);
    if (folder.empty())
        throw std::runtime_error(
            std::string(name) +
            " isn't set. ctest does that; by hand set VORLA_PROGRAMS=$PWD/build/dev/bin and "
            "VORLA_SOURCE=$PWD in the folder of the sources");
    return folder + "/";
}

}  // namespace

std::string contentOf(const std::string& file) {
    const auto content = readFile(file);
    return content ? *content : std::string();
}

std::string builtFile(const std::string& name) {
    return folderIn("VORLA_PROGRAMS") + name;
}

std::string sourceFile(const std::string& name) {
    return folderIn("VORLA_SOURCE") + name;
}

// A write past the limit would end the process with SIGXFSZ; ignored, it fails with EFBIG. Only
// the soft limit changes, as without privileges a lowered hard one couldn't be raised again.
FileSizeLimit::FileSizeLimit(rlim_t size) {
    signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &m_previous);
    const rlimit limit{size, m_previous.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
}

HangingFolder::HangingFolder(std::string path)
    : m_path(std::move(path)), m_server(open("/dev/fuse", O_RDWR | O_CLOEXEC)) {
    // The kernel reads rootmode as octal: 40000 marks a directory.
    const std::string options =
        "fd=" + std::to_string(m_server.get()) + ",rootmode=40000,user_id=0,group_id=0";
    m_isMounted = mount("none", m_path.c_str(), "fuse", 0, options.c_str()) == 0;
}

HangingFolder::~HangingFolder() {
    // Goes first: without a server the waiting calls fail instead of blocking on.
    m_server = Descriptor();
    if (m_isMounted)
        umount2(m_path.c_str(), MNT_DETACH);
}

TestHost::TestHost() {
    signal(SIGPIPE, SIG_IGN);
    std::string path = std::filesystem::temp_directory_path() / "harlen-XXXXXX";
    if (!mkdtemp(path.data()))
        throw std::runtime_error("can't make " + path);
    m_path = path + "/";
    // mkdtemp gives 0700, which would shut out processes of other users.
    chmod(m_path.c_str(), 0755);
    std::filesystem::create_directory(m_path + "system");

    // Copied before setenv, which may invalidate the pointer.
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
    // A merge patch: {"uptime": null} removes "uptime" and leaves the rest.
    m_facts.merge_patch(facts);
    write(m_path + "machine.json", m_facts.dump());
}

void TestHost::system(std::string_view path, std::string_view content) {
    // `path` must start with "/", as nothing else parts it from "system".
    const std::string file = m_path + "system" + std::string(path);
    std::filesystem::create_directories(std::filesystem::path(file).parent_path());
    write(file, content);
}

}  // namespace host
