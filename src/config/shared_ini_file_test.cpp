/*
 * Tests that several processes can share one INI file without losing or tearing values. The
 * fixture gives a test a fresh file, and forked children write to it or read it while the parent
 * judges them by their exit status. Writers store key0, key1 and so on in order, with values that
 * follow from the number, so a reader can tell from the count of keys alone what the newest must
 * hold.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <thread>
#include <vector>

#include "config/ini_file_config_db.h"
#include "host/testing.h"

using namespace std::chrono_literals;

namespace {

// The members are initialized in the order of their declaration, so TMPDIR is set before TestHost
// is made, and the path exists before the database gets it.
class SharedIniFile : public testing::Test {
protected:
    // In memory: a disk takes milliseconds for each of the thousands of writings.
    const int m_inMemory = setenv("TMPDIR", "/dev/shm", 1);
    const host::TestHost m_host;
    const std::string m_path = m_host.path() + "settings.ini";
    CINIFileConfigDB m_db{m_path};
};

// Runs `work` in a forked child and returns its process id to the parent at once. The child leaves
// through _exit, so it doesn't run the destructors of the fixture it inherited, nor go on with the
// parent's tests.
pid_t inProcess(const std::function<bool()>& work) {
    const pid_t child = fork();
    if (child == 0)
        _exit(work() ? 0 : 1);
    return child;
}

// Returns the raw status: 0 only for a child that exited with 0. It starts as -1, so a failed
// waitpid doesn't look like success.
int statusOf(pid_t child) {
    int status = -1;
    waitpid(child, &status, 0);
    return status;
}

// The length varies with the number, so that values of different sizes lie side by side: 8 gives
// "8" and eight dots, 9 gives "9" alone, 11 gives "11..".
std::string valueOf(int i) {
    return std::to_string(i) + std::string(i % 9, '.');
}

}  // namespace

TEST_F(SharedIniFile, fourProcessesWriteWhileOneReads) {
    constexpr int writers = 4;
    constexpr int values = 1000;

    std::vector<pid_t> processes;
    for (int writer = 0; writer < writers; ++writer) {
        processes.push_back(inProcess([&] {
            CINIFileConfigDB own(m_path, "writer" + std::to_string(writer));
            for (int i = 0; i < values; ++i) {
                if (!own.setValue("key" + std::to_string(i), valueOf(i)))
                    return false;
            }
            return true;
        }));
    }
    // Whatever has been there once is there in every later reading.
    const pid_t reader = inProcess([&] {
        // The highest count of keys read so far for each writer. It may only grow, and the reader
        // is done when the lowest has reached 1000.
        size_t seen[writers] = {};
        while (std::ranges::min(seen) < values) {
            for (int writer = 0; writer < writers; ++writer) {
                const std::string section = "writer" + std::to_string(writer);
                const size_t count = m_db.listKeys(section).size();
                // Keys are written in order, so 42 keys mean that key41 is the newest and must
                // already have its whole value.
                const int last = int(count) - 1;
                if (count < seen[writer] ||
                    (count > 0 &&
                     m_db.getValue("key" + std::to_string(last), "", section) != valueOf(last)))
                    return false;
                seen[writer] = count;
            }
            std::this_thread::sleep_for(1ms);
        }
        return true;
    });
    for (const pid_t process : processes)
        EXPECT_EQ(statusOf(process), 0);
    // Has to come before the wait for the reader, which would otherwise block the test for good.
    if (HasFailure())
        kill(reader, SIGKILL);  // it waits for values that won't come
    EXPECT_EQ(statusOf(reader), 0);

    for (int writer = 0; writer < writers; ++writer) {
        for (int i = 0; i < values; ++i)
            ASSERT_EQ(
                m_db.getValue("key" + std::to_string(i), "", "writer" + std::to_string(writer)),
                valueOf(i));
    }
}

TEST_F(SharedIniFile, aKilledWriterLosesAtMostItsLastValue) {
    for (int round = 0; round < 20; ++round) {
        const std::string section = "round" + std::to_string(round);
        // The writer sends the number of a value through this pipe once setValue has returned, so
        // the parent knows what was stored for certain.
        int stored[2];
        ASSERT_EQ(pipe(stored), 0);
        const pid_t writer = inProcess([&] {
            for (int i = 0;; ++i) {
                if (!m_db.setValue("key" + std::to_string(i), valueOf(i), section) ||
                    write(stored[1], &i, sizeof i) != sizeof i)
                    return false;
            }
        });
        // With the parent's copy of the writing end open, the loop that empties the pipe would
        // never see its end.
        close(stored[1]);
        int last = 0;
        // Waits until the first value is stored, so that the kill doesn't come before there is
        // anything to lose.
        ASSERT_EQ(read(stored[0], &last, sizeof last), ssize_t(sizeof last));
        // From 0 to 9.5 ms, so that the rounds interrupt the writer at different points.
        std::this_thread::sleep_for(round * 500us);
        kill(writer, SIGKILL);
        EXPECT_TRUE(WIFSIGNALED(statusOf(writer)));
        // Leaves in `last` the highest number that was reported before the writer died.
        while (read(stored[0], &last, sizeof last) > 0)
            continue;
        close(stored[0]);

        const int count = int(m_db.listKeys(section).size());
        // When 41 was the last number reported, key0 to key41 are there, 42 keys. A 43rd is
        // possible if the kill came between setValue and the report.
        EXPECT_GE(count, last + 1);
        EXPECT_LE(count, last + 2);
        for (int i = 0; i < count; ++i)
            EXPECT_EQ(m_db.getValue("key" + std::to_string(i), "", section), valueOf(i));
        EXPECT_TRUE(m_db.setValue("done", "1", section)) << "the dead process holds no lock";
    }
    EXPECT_EQ(m_db.listSections().size(), 20u);
}
