/*
 * Collects lines in a few queues and writes them to the outlets merged by time. push() appends a
 * record to the queue of its thread; then either the writer's thread or a caller of flush() swaps
 * all queues out at once, merges them and passes each line to the outlets it concerns. Both do so
 * under m_outputMutex, which also guards the outlets, the mutes and the format. While a thread
 * holds it through Output, a flag of that thread makes push() and flush() return at once, which
 * prevents endless logging and a deadlock.
 */
#include "log/writer.h"

#include <pthread.h>
#include <unistd.h>

#include <cstdlib>
#include <utility>

#include "host/clock.h"
#include "host/thread.h"
#include "host/user.h"
#include "log/config.h"
#include "log/share.h"

namespace tavlo {

namespace detail {
// Derived from the outlets and the mutes: whoever changes either has to call updateEnabled()
// afterwards, or these go stale.
std::array<std::array<std::atomic<bool>, levelCount>, categoryCount> enabled;
}

namespace {

constexpr size_t queueLimit = 8 << 20;  // bytes
constexpr size_t longestText = 65536;   // the rest is cut off

// Plain data, as a thread may log until its very end.
struct ThisThread {
    uint32_t id;
    uint32_t queue;
    uint8_t nameSize;
    char name[64];
    std::chrono::microseconds previousLine;
    bool isWriting;
    Share* share;  // null: it logs on its own account
};
thread_local constinit ThisThread thisThread{};

// 0 for the first line of a thread and when the clock was set back.
uint32_t millisecondsBetween(std::chrono::microseconds previous, std::chrono::microseconds now) {
    return previous.count() == 0 || now < previous ? 0 : uint32_t((now - previous).count() / 1000);
}

}  // namespace

void nameThread(std::string_view name) {
    thisThread.nameSize = uint8_t(name.copy(thisThread.name, sizeof thisThread.name));
}

// Remembers the share that was in force, so that nested scopes restore it in turn.
Sharing::Sharing(Share& share) : m_outer(std::exchange(thisThread.share, &share)) {}
Sharing::~Sharing() {
    thisThread.share = m_outer;
}

// The flag is set only once the mutex is held, and cleared before m_lock releases it, as members
// are destroyed after the destructor's body.
Writer::Output::Output(Writer& writer) : m_lock(writer.m_outputMutex) {
    thisThread.isWriting = true;
}
Writer::Output::~Output() {
    thisThread.isWriting = false;
}

// Never destroyed, so that the destructors of other static objects may log.
Writer& Writer::instance() {
    static Writer& writer = *new Writer;
    return writer;
}

Writer::Writer() {
    // Started in the body, when all members that run() uses have been initialised.
    m_thread = std::thread([this] { run(); });
    std::atexit([] { instance().stopThread(); });
    // A fork has only the thread that made it. What is queued is its parent's to write.
    pthread_atfork([] { instance().lockAll(); }, [] { instance().unlockAll(); },
                   [] {
                       // The child holds the locks that lockAll() took before the fork, so queues
                       // and outlets are in a consistent state here. They are unlocked last, when
                       // nothing of the parent's is left in them. With m_hasThread false, each
                       // later push() flushes for itself, and the zero id makes this thread ask
                       // for its new one.
                       Writer& writer = instance();
                       for (Queue& queue : writer.m_queues)
                           queue.records.clear();
                       writer.m_queued = 0;
                       writer.m_hasThread = false;
                       for (const Outlet& outlet : writer.m_outlets)
                           outlet.sink->leaveToParent();
                       writer.m_format.setProcessId(getpid());
                       thisThread.id = 0;
                       writer.unlockAll();
                   });
}

// Follows the order in which the mutexes are declared, as push() and writeQueued() do; another
// order could deadlock with them.
void Writer::lockAll() {
    m_outputMutex.lock();
    for (Queue& queue : m_queues)
        queue.mutex.lock();
    m_mutex.lock();
}

void Writer::unlockAll() {
    m_mutex.unlock();
    for (Queue& queue : m_queues)
        queue.mutex.unlock();
    m_outputMutex.unlock();
}

void Writer::stopThread() {
    // The exchange lets only one caller join, and none in a fork, where the thread doesn't exist.
    // From here on push() flushes by itself; the last flush() writes what came in while the thread
    // was ending.
    if (!m_hasThread.exchange(false))
        return;
    wake();
    m_thread.join();
    flush();
}

void Writer::push(Category category, Level level, std::string_view text, Audience audience) {
    ThisThread& thread = thisThread;
    if (thread.isWriting)
        return;
    // Owns the text that the share returns; it has to live until the text has been copied into the
    // queue.
    std::string shared;
    // A fatal error is neither charged to the share nor held back by it.
    if (thread.share && level != Level::FATAL_ERROR) {
        text = shared = thread.share->take(text);
        if (text.empty())
            return;
    }
    if (thread.id == 0) {
        static std::atomic<uint32_t> threads = 0;
        thread.id = host::threadId();
        // Threads are spread over the queues in turn: the first gets queue 0, the ninth queue 0
        // again.
        thread.queue = threads++ % queueCount;
    }
    {
        Queue& queue = m_queues[thread.queue];
        const std::lock_guard lock(queue.mutex);
        text = text.substr(0, longestText);
        const size_t size = sizeof(Record) + thread.nameSize + text.size();
        // Reserves the place atomically across all queues, so exactly one line finds itself below
        // the limit at its start and above it at its end. That one becomes the notice. Those after
        // it are dropped, until writeQueued() sets m_queued back to 0.
        const size_t place = m_queued.fetch_add(size);
        if (place > queueLimit)
            return;
        if (place + size > queueLimit) {
            // One line for this and all that follow, so it concerns everybody.
            text = "messages were dropped";
            category = Category::NONE;
            level = Level::WARNING;
            audience = Audience::Everyone;
        }
        if (queue.records.empty())
            queue.records = takeSpare();
        // Taken while the queue is locked; if it were read earlier, two threads could append to
        // the same queue in the wrong order of time.
        const auto now = host::wallTime();
        const Record record{now,
                            millisecondsBetween(std::exchange(thread.previousLine, now), now),
                            thread.id,
                            uint32_t(text.size()),
                            thread.nameSize,
                            category,
                            level,
                            audience};
        queue.records.append(reinterpret_cast<const char*>(&record), sizeof record);
        queue.records.append(thread.name, thread.nameSize);
        queue.records.append(text);
    }
    // A fatal error goes out before push() returns, as the process may not live much longer.
    if (!m_hasThread || level == Level::FATAL_ERROR)
        flush();
    else if (m_isAsleep)
        wake();
}

void Writer::flush() {
    if (thisThread.isWriting)
        return;
    // The sinks are waited for after the mutex is free, so a slow one doesn't keep others from
    // writing. The shared pointers keep them alive even if change() replaces the outlets
    // meanwhile.
    std::vector<std::shared_ptr<Sink>> sinks;
    {
        const Output output(*this);
        writeQueued();
        for (const Outlet& outlet : m_outlets)
            sinks.push_back(outlet.sink);
    }
    const host::Waiting waiting({std::chrono::seconds(2)});
    for (const auto& sink : sinks)
        sink->wait(waiting);
}

void Writer::ignoreThisThread() {
    thisThread.isWriting = true;
}

void Writer::run() {
    host::actForProcess();
    nameThread("tvlt");
    host::nameThread("tvlt");
    // Comes round at least about every ten seconds, even when nothing is logged, so the
    // configuration is still checked.
    while (m_hasThread) {
        waitForLines();
        {
            const Output output(*this);
            writeQueued();
        }
        tavloCheckConfigReload();
        // Lets lines gather, so that not each of them has to wake this thread.
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

void Writer::waitForLines() {
    std::unique_lock lock(m_mutex);
    // Either this sees a new line or who logs it sees this.
    m_isAsleep = true;
    // push() raises m_queued before it reads m_isAsleep, here it is the other way round, so one of
    // the two notices the other. A spurious wakeup does no harm: the caller just finds nothing to
    // write.
    if (m_queued == 0 && m_hasThread &&
        m_wake.wait_for(lock, std::chrono::seconds(10)) == std::cv_status::timeout)
        m_spare.clear();  // a quiet moment gives back the memory of a busy one
    m_isAsleep = false;
}

std::string Writer::takeSpare() {
    const std::lock_guard lock(m_mutex);
    if (m_spare.empty())
        return {};
    std::string spare = std::move(m_spare.back());
    m_spare.pop_back();
    return spare;
}

void Writer::wake() {
    // Without the mutex the notification could fall between the check in waitForLines() and its
    // wait, and be lost. Clearing the flag spares later lines another wakeup.
    const std::lock_guard lock(m_mutex);
    m_isAsleep = false;
    m_wake.notify_one();
}

void Writer::writeQueued() {
    // All queues are held together, so that the batch is one cut through time and no push() can
    // add to m_queued between the swap and the reset.
    for (Queue& queue : m_queues)
        queue.mutex.lock();
    std::array<std::string, queueCount> batch;
    for (size_t i = 0; i < queueCount; ++i)
        std::swap(batch[i], m_queues[i].records);
    m_queued = 0;
    for (Queue& queue : m_queues)
        queue.mutex.unlock();

    // Each queue is in the order of time; together they shall be, too.
    std::array<std::string_view, queueCount> rest;
    std::ranges::copy(batch, rest.begin());
    // Reads only the first bytes of a record, so time has to stay the first member of Record. An
    // empty queue yields the maximum and is chosen only when all are empty, which ends the loop.
    const auto timeOfNext = [](std::string_view records) {
        auto time = std::chrono::microseconds::max();
        records.copy(reinterpret_cast<char*>(&time), sizeof time);
        return time;
    };
    while (true) {
        std::string_view& next = *std::ranges::min_element(rest, {}, timeOfNext);
        if (next.empty())
            break;
        Record record;
        // Copied out, as a record may start at any byte after the text before it and needn't be
        // aligned.
        next.copy(reinterpret_cast<char*>(&record), sizeof record);
        next.remove_prefix(sizeof record);
        const std::string_view threadName = next.substr(0, record.threadNameSize);
        const std::string_view text = next.substr(threadName.size(), record.textSize);
        next.remove_prefix(threadName.size() + text.size());
        write({record.category, record.level, record.time,
               std::chrono::milliseconds(record.sincePrevious), record.threadId, threadName, text},
              record.audience);
    }
    for (const Outlet& outlet : m_outlets)
        outlet.sink->flush();

    const std::lock_guard lock(m_mutex);
    for (std::string& records : batch)
        if (!records.empty()) {
            // Clearing keeps the capacity, which takeSpare() hands to a queue that has none.
            records.clear();
            m_spare.push_back(std::move(records));
        }
}

void Writer::write(const Line& line, Audience audience) {
    const auto concerns = [&](const Outlet& outlet) {
        switch (audience) {
            case Audience::Takers:
                return outlet.takes(line.category, line.level);
            case Audience::Announcements:
                return outlet.announcements;
            case Audience::Everyone:
                break;
        }
        return true;
    };
    for (const Outlet& outlet : m_outlets) {
        if (!concerns(outlet))
            continue;
        m_text.clear();
        m_format.append(m_text, line, outlet.style);
        outlet.sink->write(line.level, m_text);
    }
}

void Writer::updateEnabled() {
    for (size_t category = 0; category < categoryCount; ++category) {
        const auto isTaken = [&](Level level) {
            return std::ranges::any_of(m_outlets, [&](const Outlet& outlet) {
                return outlet.takes(Category(category), level);
            });
        };
        // Mutes have no effect while some outlet takes DBG1 of the category. With outlets at INFO,
        // one mute turns off all its levels, errors included; with one at DBG2, everything stays
        // as it was.
        const bool isMuted = m_mutes[category] > 0 && !isTaken(Level::DBG1);
        for (size_t level = 0; level < levelCount; ++level)
            detail::enabled[category][level] = !isMuted && isTaken(Level(level));
    }
}

void Writer::mute(const std::vector<Category>& categories, int change) {
    // Lines that are already queued still go out, as write() doesn't look at the mutes.
    const Output output(*this);
    for (const Category category : categories)
        m_mutes[size_t(category)] += change;
    updateEnabled();
}

unsigned Writer::countCall(std::string_view function) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_calls.find(function);
    // The string is built only for a function's first call, which returns 1; later lookups compare
    // the view directly.
    return found != m_calls.end() ? ++found->second : m_calls[std::string(function)] = 1;
}

}  // namespace tavlo
