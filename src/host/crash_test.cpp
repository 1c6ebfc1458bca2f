#include "host/crash.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>
#include <thread>

#include "host/process.h"
#include "host/testing.h"
#include "host/user.h"

namespace fs = std::filesystem;

namespace {

void writeNowhere() {
    int* volatile nowhere = reinterpret_cast<int*>(8);  // a sanitizer stops before 0
    *nowhere = 1;
}

// Hidden from the compiler, which would warn.
int (*volatile deeper)(int);

int useUpStack(int depth) {
    volatile char room[4096] = {};
    room[depth % 4096] = 1;
    return deeper(depth + 1) + room[0];
}

class Crash : public testing::Test {
protected:
    Crash() {
        // Keeps what it was told, and the dump, as the real one removes it.
        std::ofstream(uploader()) << "#!/bin/sh\n"
                                     "echo \"$0 $#\" > "
                                  << path("told") << "\nmv \"$1\" " << path("dump") << "\n";
        fs::permissions(uploader(), fs::perms::owner_all);
    }

    std::string path(const std::string& name) const { return m_machine.path() + name; }
    std::string uploader() const { return path("uploader"); }
    std::string read(const std::string& name) const { return host::contentOf(path(name)); }

    // How a process ends that handles crashes and does this.
    int statusAfter(bool isEnabled, const std::function<void()>& body) const {
        const pid_t child = fork();
        if (child == 0) {
            static std::atomic<bool> enabled;
            enabled = isEnabled;
            host::handleCrashes(m_machine.path(), uploader(), enabled);
            body();
            _exit(0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        return status;
    }

    host::TestHost m_machine;
};

TEST_F(Crash, leavesADumpAndTellsTheUploader) {
    const struct {
        int signal;
        std::function<void()> body;
    } cases[] = {
        {SIGSEGV, writeNowhere},
        {SIGSEGV,
         [] {
             std::thread([] {
                 host::prepareThreadForCrash();
                 deeper = useUpStack;
                 useUpStack(0);
             }).join();
         }},
        {SIGABRT, std::abort},
        {SIGSEGV,
         [] {
             const host::ActingAs acting(host::User{1000, 1000, "anna", "/", ""});
             writeNowhere();
         }},
    };
    for (const auto& [signal, body] : cases) {
        const int status = statusAfter(true, body);
        ASSERT_TRUE(WIFEXITED(status));
        EXPECT_EQ(WEXITSTATUS(status), 128 + signal);
        // A script gets its own path in place of the first argument.
        EXPECT_EQ(read("told"), uploader() + " 1\n");
        const std::string dump = read("dump");
        std::ostringstream first;
        first << "signal 0x" << std::hex << signal << " at ";
        EXPECT_TRUE(dump.starts_with(first.str())) << dump.substr(0, 100);
        EXPECT_NE(dump.find("/host-crash-test"), dump.npos);
        EXPECT_GT(dump.size() - dump.find("\nstack, bytes from 0x"), 1000u);
        EXPECT_EQ(dump.find("PATH=/"), dump.npos) << "the environment";
        struct stat file;
        ASSERT_EQ(stat(path("dump").c_str(), &file), 0);
        EXPECT_EQ(file.st_mode & 0777, 0600u);
        fs::remove(path("told"));
        fs::remove(path("dump"));
    }
}

TEST_F(Crash, tellsWhereTheProgramWas) {
    statusAfter(true, writeNowhere);
    const auto named =
        host::run({host::sourceFile("tools/name-functions"), path("dump"), host::builtFile("")});
    ASSERT_TRUE(named);
    // A register may hold the function's own address.
    EXPECT_THAT(named->text, testing::ContainsRegex("::writeNowhere\\(\\) \\+0x[1-9a-f]"));
}

TEST_F(Crash, takesItsCourseWhileDisabled) {
    const int status = statusAfter(false, std::abort);
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_FALSE(fs::exists(path("told")));
}

}  // namespace
