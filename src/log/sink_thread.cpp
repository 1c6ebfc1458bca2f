/*
 * Queues lines for a detached thread, which takes them in batches and hands them to the wrapped
 * sink while the mutex is free, so that a slow sink doesn't hold up write(). The object and the
 * thread share ownership of the state, so the thread can outlive the object and finish what is
 * left.
 */
#include "log/sink_thread.h"

#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "host/thread.h"
#include "host/user.h"
#include "log/writer.h"

namespace tavlo {

struct SinkThread::Shared {
    void run();

    std::unique_ptr<Sink> sink;  // only for the thread

    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::pair<Level, std::string>> lines;
    size_t size = 0;       // of the lines, in bytes
    bool isIdle = true;    // all lines have been written
    bool isStuck = false;  // somebody has waited in vain, and nothing has been written since
    bool isClosed = false;
};

SinkThread::SinkThread(std::unique_ptr<Sink> sink) : m_shared(std::make_shared<Shared>()) {
    m_shared->sink = std::move(sink);
    // The copy of the pointer keeps the state alive for the thread after the destructor has run.
    std::thread([shared = m_shared] { shared->run(); }).detach();
}

SinkThread::~SinkThread() {
    if (!m_shared)
        return;
    const std::lock_guard lock(m_shared->mutex);
    m_shared->isClosed = true;
    m_shared->changed.notify_all();
}

void SinkThread::write(Level level, std::string_view line) {
    constexpr size_t most = 1 << 20;
    if (!m_shared)
        return;
    const std::lock_guard lock(m_shared->mutex);
    if (m_shared->size > most)
        return;
    // Counts the element as well as its text, so that many short lines reach the limit too. The
    // line that crosses it is replaced by the notice; later ones are dropped until the thread
    // takes the batch and resets size.
    m_shared->size += sizeof m_shared->lines[0] + line.size();
    m_shared->lines.emplace_back(level, m_shared->size > most ? "messages were dropped" : line);
    m_shared->isIdle = false;
    m_shared->changed.notify_all();
}

void SinkThread::wait(const host::Waiting& waiting) {
    if (!m_shared)
        return;
    std::unique_lock lock(m_shared->mutex);
    if (!m_shared->isStuck)
        m_shared->isStuck =
            host::waitFor(m_shared->changed, lock, waiting, [this] { return m_shared->isIdle; });
}

void SinkThread::Shared::run() {
    host::actForProcess();
    host::nameThread("tvlt-outlet");
    // What the sink itself logs would otherwise come back here as a new line.
    Writer::ignoreThisThread();
    std::unique_lock lock(mutex);
    while (true) {
        changed.wait(lock, [this] { return !lines.empty() || isClosed; });
        // Lines are looked at before isClosed, so a closed sink still writes the rest before the
        // thread ends.
        if (lines.empty())
            return;
        const auto batch = std::exchange(lines, {});
        size = 0;
        lock.unlock();
        for (const auto& [level, line] : batch)
            sink->write(level, line);
        sink->flush();
        lock.lock();
        isStuck = false;
        // More lines may have arrived while the mutex was free.
        isIdle = lines.empty();
        changed.notify_all();
    }
}

}  // namespace tavlo
