#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "log/line.h"
#include "log/outlet.h"

namespace tavlo {

// Takes lines from all threads and writes them to the outlets on a thread of its own, "tvlt".
//
// Whoever calls flush() writes what is queued himself. A process that has no "tvlt", because it
// is a fork or about to exit, does so after every line. A fork writes only to files.
class Writer {
public:
    static Writer& instance();

    enum class Audience : uint8_t { Takers, Announcements, Everyone };

    // A line that an outlet logs while it writes is ignored: it would never end.
    void push(Category category, Level level, std::string_view text,
              Audience audience = Audience::Takers);
    void flush();

    // The calling thread works for an outlet: what it logs would never end.
    static void ignoreThisThread();

    // Calls change(outlets, format) between two lines: those logged before go by the old ones.
    template <class F>
    void change(F change) {
        const Output output(*this);
        writeQueued();
        change(m_outlets, m_format);
        updateEnabled();
    }

    // For each time that it is called with 1, until it has been called with -1.
    void mute(const std::vector<Category>& categories, int change);

    // How often that traced function has been entered, this time included.
    unsigned countCall(std::string_view function);

private:
    // Held by whoever writes to the outlets.
    class Output {
    public:
        explicit Output(Writer& writer);
        ~Output();

    private:
        std::lock_guard<std::mutex> m_lock;
    };

    struct Record {  // in a queue the thread's name and the text follow it
        std::chrono::microseconds time;
        uint32_t sincePrevious;  // milliseconds
        uint32_t threadId;
        uint32_t textSize;
        uint8_t threadNameSize;
        Category category;
        Level level;
        Audience audience;
    };
    // Threads share a few queues instead of one, so that they seldom wait for each other.
    struct alignas(64) Queue {
        std::mutex mutex;
        std::string records;
    };
    static constexpr size_t queueCount = 8;

    Writer();
    void run();
    void waitForLines();
    void wake();
    std::string takeSpare();
    void writeQueued();
    void write(const Line& line, Audience audience);
    void updateEnabled();
    void stopThread();
    void lockAll();
    void unlockAll();

    // Mutexes are locked in the order in which they stand here.
    std::mutex m_outputMutex;
    std::vector<Outlet> m_outlets;
    std::array<int, categoryCount> m_mutes{};
    LineFormat m_format;
    std::string m_text;

    std::array<Queue, queueCount> m_queues;
    alignas(64) std::atomic<size_t> m_queued = 0;  // bytes, also those that found no place
    alignas(64) std::atomic<bool> m_hasThread = true;
    std::atomic<bool> m_isAsleep = false;

    std::mutex m_mutex;
    std::condition_variable m_wake;
    std::vector<std::string> m_spare;  // memory for queues, empty
    std::map<std::string, unsigned, std::less<>> m_calls;

    std::thread m_thread;
};

}  // namespace tavlo
