#include "agent/jobs/launch.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <set>
#include <stdexcept>
#include <utility>

#include "host/files.h"
#include "host/process.h"
#include "log/log.h"
#include "platform/environment.h"
#include "platform/file.h"
#include "platform/folders.h"
#include "platform/shexec.h"
#include "runtime/clocks.h"
#include "text/json.h"
#include "text/strings.h"

using nlohmann::json;

namespace harlen {
namespace {

constexpr auto runnerName = "job_runner.exe";

// The directory in which a job runs. It belongs to one job at a time and goes with this object.
class WorkDirectory {
public:
    // Throws while the job runs, also when an earlier agent has started it, and touches nothing.
    explicit WorkDirectory(const CDir& path) : m_path(path.getFullPath()) {
        const std::lock_guard lock(inUse().mutex);
        if (hasRunner() || !inUse().paths.insert(m_path.path()).second)
            throw std::runtime_error(
                "pidfile for endpoint job already exists -- could be duplicate run -- 0 -- " +
                m_path.path());
    }
    ~WorkDirectory() {
        if (!m_isKept)
            m_path.removeTree();
        const std::lock_guard lock(inUse().mutex);
        inUse().paths.erase(m_path.path());
    }
    WorkDirectory(const WorkDirectory&) = delete;
    WorkDirectory& operator=(const WorkDirectory&) = delete;

    // Without what a run that was cut short has left there.
    void makeAnew() const {
        if (m_path.exists())
            m_path.removeTree();
        create(m_path, "work", "O:SYG:SYD:PAI(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICI;GXGR;;;BU)");
    }
    void keep() { m_isKept = true; }

    const std::string& path() const { return m_path.path(); }
    CPath pidFile() const { return m_path / "pidfile.pid"; }
    CPath configuration() const { return m_path / "config.json"; }
    CPath log() const { return m_path / "job_runner.log"; }

    static void create(const CDir& folder, const std::string& what, const char* rule) {
        if (const int error = folder.create(FilePerms(rule)))
            throw std::runtime_error("couldn't create " + what + " folder for endpoint job -- " +
                                     std::to_string(error) + " -- " + folder.path());
    }

private:
    // The file may also be what a runner has left that was killed, and its number a user's process
    // by now. An upgrade moves the program of one that runs.
    bool hasRunner() const {
        const auto number = host::readFile(pidFile().path());
        const pid_t process = wholeNumber<pid_t>(number ? *number : "").value_or(0);
        const auto program = host::programOf(process);
        return program && CPath(*program).getFileName() == runnerName &&
               host::ownerOf(process) == geteuid();
    }

    struct InUse {
        std::mutex mutex;
        std::set<std::string> paths;
    };
    static InUse& inUse() {
        static InUse& instance = *new InUse;
        return instance;
    }

    const CDir m_path;
    bool m_isKept = false;
};

// "7-42". In the path the quotes of texts are gone.
std::string nameOf(json& job) {
    json::object_t& members = job.get_ref<json::object_t&>();  // throws when it is no object
    std::string name = members["type"].dump() + "-" + members["id"].dump();
    std::ranges::replace_if(
        name, [](char byte) { return byte == ':' || byte == '/' || byte == '\\'; }, '_');
    return name;
}

bool isOutput(const CPath& file) {
    const auto status = std::filesystem::symlink_status(file.path());
    return is_regular_file(status) &&
           (status.permissions() & outputMark) != std::filesystem::perms();
}

void cleanupOldOutputFiles(const CDir& folder, int days) {
    TRACE(NONE, DBG1, "cleanupOldOutputFiles");
    const int64_t oldest = clocks::wallSeconds() - int64_t(days) * clocks::aDay;
    for (const CPath& file : CPath::listEntries(folder)) {
        try {
            if (isOutput(file) && file.getModificationTime() < oldest)
                CFile::remove(file);
        } catch (const std::exception& error) {
            LOG(NONE, NOTICE) << "ignoring exception while attempting to clean up job output file "
                                 "-- "
                              << error.what();
        }
    }
}

// Takes what the runner has logged over into the agent's log.
void copyRunnerLog(const CPath& path) {
    CFile log;
    if (!log.open(path, "rb")) {
        LOG(NONE, ERROR) << "failed to open job_runner output file to dump to tavlo";
        return;
    }
    LOG(NONE, DBG1) << "job_runner output follows...";
    std::array<char, 4096> line;
    for (int count = 0; count < 1'000'000 && log.gets(line.data(), int(line.size())); ++count)
        LOG(NONE, DBG1) << line.data();
}

// Returns its process, or 0.
int startRunner(const WorkDirectory& work, const json& configuration) {
    const std::string path = work.configuration().path();
    if (host::replaceFile(path, configuration.dump(), FilePerms::ownerOnly().rule()))
        throw std::runtime_error("failed to write job runner config to " + path);
    return std::max(
        0, shexec_background_argv({(CEnvironment::GetExeDir() / runnerName).path(), path}));
}

}  // namespace

void runJob(std::string text, const CDir& workBase, const CDir& output,
            const std::string& httpProxyUrl) {
    TRACE(NONE, DBG1, "launchEndpointJob");
    json job = parseJsonOrThrow(std::exchange(text, {}));
    const std::string name = nameOf(job);
    WorkDirectory work(workBase / name);
    work.makeAnew();
    if (!output.exists())
        WorkDirectory::create(output, "output", "O:SYG:SYD:PAI(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)");
    cleanupOldOutputFiles(output, 90);

    const int runner = startRunner(
        work, {
                  {"http-proxy-url", httpProxyUrl},
                  {"job", std::move(job)},
                  {"pid-file", work.pidFile().path()},
                  {"runner-output-file", work.log().path()},
                  {"script-output-file", (CDir(output.getFullPath()) / (name + ".log")).path()},
                  {"work-dir", work.path()},
              });
    if (!runner)
        return;
    const auto exitCode = shexec_bg_wait(runner, -1);
    if (!exitCode) {
        LOG(NONE, ERROR) << "failed while waiting on job_runner process";
        work.keep();
        return;
    }
    LOG(NONE, INFO) << "job_runner process exited with " << *exitCode << " -- " << name;
    copyRunnerLog(work.log());
}

}  // namespace harlen
