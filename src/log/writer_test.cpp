/*
 * Runs the log writer against real files, a FIFO, a pipe, forks and a process's end, and checks
 * which lines arrive. Most tests follow one path: a TestLog is configured, LOG() hands lines to
 * the writer, and log.lines() reads back what reached the file. The configuration has to come
 * before the first line.
 */
#include "log/writer.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <future>

#include "log/testing.h"

using tavlo::TestLog;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

// A test's lines must not overrun the queue, which loses what is too much.
constexpr int linesBetweenFlushes = 8000;

// Returns the number of the process, which has ended.
pid_t logInFork() {
    // The child has a copy of the calling thread alone, so its line can't rely on threads that the
    // parent had started.
    const pid_t child = fork();
    if (child == 0) {
        LOG(TEST, INFO) << "child";
        // Skips destructors and exit handlers, so the child neither goes on with the tests nor
        // writes out buffers copied from the parent.
        _exit(0);
    }
    waitpid(child, nullptr, 0);
    return child;
}

TEST(Writer, losesAndTearsNoLineOfManyThreads) {
    constexpr int threadCount = 8;
    constexpr int lineCount = 100'000;
    const TestLog log;
    // 800,000 lines of 60 characters or more make about 50 million, so at 10,000,000 a file there
    // are several rotations.
    log.configure(
        "[tavlo/a]\noutput=agent.log\ncategory.TEST=Info\nannouncements=0\n"
        "rotate_size=10000000\nrotate_count=20\n");

    std::vector<std::thread> threads;
    for (int t = 0; t < threadCount; ++t)
        threads.emplace_back([t] {
            // Longer than the 15 characters that Linux keeps of a thread's name, so a shortened
            // one is noticed.
            tavlo::nameThread("writer-with-a-long-name-" + std::to_string(t));
            for (int i = 0; i < lineCount; ++i) {
                LOG(TEST, INFO) << "thread " << t << " line " << i << " end";
                if (i % linesBetweenFlushes == 0)
                    tavlo::flush();
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    tavlo::flush();

    // From the oldest file to the newest each thread's lines are complete and in order.
    int files = 0;
    while (std::ifstream(log.path("agent.log." + std::to_string(files + 1))))
        ++files;
    EXPECT_GE(files, 5);
    std::vector<int> next(threadCount);
    for (int file = files; file >= 0; --file) {
        const auto lines = log.lines(file ? "agent.log." + std::to_string(file) : "agent.log");
        for (const std::string& line : lines) {
            // end stays 0 unless the whole pattern matches, as %n is reached last; sscanf counts
            // neither %n nor the skipped %*8x, hence 3.
            int nameNumber, thread, number, end = 0;
            const size_t name = line.find("writer-with-a-long-name-");
            ASSERT_NE(name, line.npos) << line;
            ASSERT_EQ(sscanf(line.c_str() + name,
                             "writer-with-a-long-name-%d(%*8x) TEST:INFO> thread %d line %d end%n",
                             &nameNumber, &thread, &number, &end),
                      3)
                << line;
            ASSERT_EQ(name + size_t(end), line.size()) << line;
            ASSERT_EQ(thread, nameNumber);
            // A lost line makes the number too big, a doubled one too small.
            ASSERT_EQ(number, next.at(size_t(thread))++) << line;
        }
    }
    // Finds lines lost at a thread's end, which leave no gap in the numbers.
    EXPECT_THAT(next, testing::Each(lineCount));
}

TEST(Writer, saysOnceThatItsQueueWasFull) {
    const TestLog log;
    log.configure(
        "[tavlo/a]\noutput=agent.log\ncategory.TEST=Info\nannouncements=0\ninclude_prefix=0\n");
    // The 1000 lines are 50 million characters, and join() lets writing resume after the last of
    // them is logged.
    tavlo::Writer::instance().change([](auto&, auto&) {  // nothing is written meanwhile
        std::thread([] {
            for (int i = 0; i < 1000; ++i)
                LOG(TEST, INFO) << std::string(50'000, 'x');
        }).join();
    });
    tavlo::flush();
    LOG(TEST, INFO) << "last";

    const auto lines = log.lines();
    // Two of the lines are the notice and "last", so 149 to 197 long ones were kept.
    ASSERT_GT(lines.size(), 150);
    EXPECT_LT(lines.size(), 200);
    EXPECT_EQ(lines[lines.size() - 3].size(), 50'000);
    EXPECT_EQ(lines[lines.size() - 2], "messages were dropped");
    EXPECT_EQ(lines.back(), "last");
}

TEST(Writer, letsNobodyWaitForAnOutletThatHangs) {
    std::promise<void> released, dropped;
    std::vector<std::string> lines;
    tavlo::registerOutlet("slow:", [&](std::string_view) {
        // get_future() may be called once for a promise, so this outlet can be opened once.
        return [&, end = released.get_future().share()](std::string_view line) {
            end.wait();
            lines.emplace_back(line);
            if (line == "messages were dropped")
                dropped.set_value();
        };
    });
    const TestLog log;
    log.configure(
        "[tavlo/a]\noutput=slow:\ncategory.TEST=Info\nannouncements=0\ninclude_prefix=0\n"
        "[tavlo/b]\noutput=agent.log\ncategory.TEST=Info\nannouncements=0\ninclude_prefix=0\n");

    LOG(TEST, FATAL_ERROR) << "first";
    logInFork();
    for (int i = 0; i < 100; ++i)
        LOG(TEST, INFO) << std::string(50'000, 'x');
    // "first", "child" and the 100 long lines: the hanging outlet has cost the file nothing.
    EXPECT_EQ(log.lines().size(), 102);

    released.set_value();
    dropped.get_future().wait();
    EXPECT_EQ(lines.front(), "first");
    EXPECT_LT(lines.size(), 30);
}

TEST(Writer, ignoresWhatAnOutletLogs) {
    tavlo::registerOutlet("chatty:", [&](std::string_view) {
        return [&](std::string_view) {
            // If this line came back to the outlet, each line sent would cause the next, without
            // end.
            LOG(TEST, FATAL_ERROR) << "sending a line";
            throw std::runtime_error("not sent");
        };
    });
    const TestLog log;
    log.configure(
        "[tavlo/a]\noutput=chatty:\ncategory.TEST=Info\n"
        "[tavlo/b]\noutput=agent.log\ncategory.TEST=Info\nannouncements=0\ninclude_prefix=0\n");

    LOG(TEST, INFO) << "hello";
    EXPECT_THAT(log.lines(), ElementsAre("hello"));
}

TEST(Writer, losesAndDoublesNothingInAFork) {
    const TestLog log;
    log.configure(
        "[tavlo/a]\noutput=agent.log\ncategory.TEST=Info\nannouncements=0\ninclude_program=0\n");

    LOG(TEST, INFO) << "before";
    // There is no flush ahead of the fork, so "before" may be queued in both processes, and yet
    // just one may write it.
    const pid_t child = logInFork();
    LOG(TEST, INFO) << "after";

    const auto lines = log.lines();
    const auto by = [](pid_t process, const char* text) {
        return AllOf(HasSubstr(" " + std::to_string(process) + " "), testing::EndsWith(text));
    };
    EXPECT_THAT(lines, testing::UnorderedElementsAre(by(getpid(), "> before"), by(child, "> child"),
                                                     by(getpid(), "> after")));
}

TEST(Writer, keepsLinesUntilTheirFileCanBeWritten) {
    const TestLog log;
    log.configure(
        "[tavlo/a]\noutput=agent/a.log\ncategory.TEST=Info\nannouncements=0\ninclude_prefix=0\n");
    LOG(TEST, INFO) << "early";
    tavlo::flush();
    // The FIFO is made aside and its directory renamed, so that the writer can't create a regular
    // file there first.
    std::filesystem::create_directory(log.path("new"));
    mkfifo(log.path("new/a.log").c_str(), 0666);  // that nobody reads
    std::filesystem::rename(log.path("new"), log.path("agent"));
    // Opening a FIFO without a reader for writing blocks or fails; flush() has to return all the
    // same.
    LOG(TEST, INFO) << "still early";
    tavlo::flush();
    std::filesystem::remove(log.path("agent/a.log"));
    LOG(TEST, INFO) << "late";
    EXPECT_THAT(log.lines("agent/a.log"), ElementsAre("early", "still early", "late"));
}

TEST(WriterDeathTest, writesEverythingBeforeTheProcessEnds) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    struct LogsAtTheVeryEnd {
        ~LogsAtTheVeryEnd() { LOG(TEST, INFO) << "static object"; }
    };
    const auto configure = [] {
        tavloSetBuiltinConfig("[tavlo/a]\noutput=stderr\ncategory.TEST=Info\ninclude_prefix=0\n");
        tavloReadConfig("");
    };
    // The static object is made before configure(), and statics are destroyed in reverse order, so
    // its line comes after the destructors of what was made later.
    EXPECT_EXIT(
        {
            static const LogsAtTheVeryEnd object;
            configure();
            LOG(TEST, INFO) << "last words";
            exit(0);
        },
        testing::ExitedWithCode(0), "last words\nstatic object");
    // _exit() runs no destructors, so the fatal line must be out when LOG() returns.
    EXPECT_EXIT(
        {
            configure();
            LOG(TEST, FATAL_ERROR) << "crashing";
            _exit(0);
        },
        testing::ExitedWithCode(0), "crashing");
}

TEST(WriterDeathTest, endsTheProcessThoughNobodyReadsItsOutput) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // 100,000 characters don't fit in a pipe, which holds 65,536 bytes by default on Linux, so
    // writing gets stuck. If exit() waited for it, alarm() would kill the process and there would
    // be no exit code 0.
    EXPECT_EXIT(
        {
            fflush(stdout);  // what the test itself has said
            int unread[2];
            if (pipe(unread) != 0 || dup2(unread[1], STDOUT_FILENO) < 0)
                _exit(1);
            tavloSetBuiltinConfig("[tavlo/a]\noutput=stdout\ncategory.TEST=Info\n");
            tavloReadConfig("");
            for (int i = 0; i < 100; ++i)
                LOG(TEST, INFO) << std::string(1000, 'x');
            alarm(20);
            exit(0);
        },
        testing::ExitedWithCode(0), "");
}
