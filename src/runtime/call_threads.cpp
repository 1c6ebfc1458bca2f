#include "runtime/call_threads.h"

#include <list>
#include <mutex>
#include <stdexcept>

#include "log/log.h"
#include "runtime/thread.h"

class CallThreads::Threads : public CallDelegator::Handle {
public:
    explicit Threads(std::string name) : m_name(std::move(name)) {}

    bool isSameThread() const override { return false; }

    bool defer(Task call) override {
        const std::lock_guard lock(m_mutex);
        if (m_isEnding)
            return false;
        m_threads.remove_if([](const CThread& thread) { return !thread.isRunning(); });
        try {
            m_threads.emplace_back().start(m_name, std::move(call));
            return true;
        } catch (const std::runtime_error& error) {
            LOG(DATO, ERROR) << "no thread for a call -- " << error.what();
            return false;
        }
    }

    void end() {
        std::list<CThread> threads;
        {
            const std::lock_guard lock(m_mutex);
            m_isEnding = true;
            threads.swap(m_threads);
        }
        for (CThread& thread : threads)
            thread.requestStop();
    }

private:
    const std::string m_name;
    std::mutex m_mutex;
    bool m_isEnding = false;
    std::list<CThread> m_threads;
};

CallThreads::CallThreads(std::string name)
    : m_threads(std::make_shared<Threads>(std::move(name))) {}

CallThreads::~CallThreads() {
    m_threads->end();
}

std::shared_ptr<CallDelegator::Handle> CallThreads::handle() const {
    return m_threads;
}
