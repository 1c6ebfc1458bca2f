#include "dato/io/instance.h"

#include <cstdlib>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "dato/io/log_stream.h"

namespace dato::io {

namespace {

Actor actorOf(const std::string& name, int id) {
    Actor actor;
    actor.userId.set(id);
    actor.username.set(name);
    return actor;
}

struct Awaited {
    int request;
    const ev::Queue* server = nullptr;  // whose thread has to serve it, as far as known
};

struct Waits {
    Awaited* find(const Message& request) {
        for (auto& [thread, awaited] : byThread) {
            if (awaited.request == *request.msgSeq)
                return &awaited;
        }
        return nullptr;
    }
    const ev::Queue* serverOf(const ev::Queue* thread) const {
        const auto wait = byThread.find(thread);
        return wait == byThread.end() ? nullptr : wait->second.server;
    }

    std::mutex mutex;
    std::map<const ev::Queue*, Awaited> byThread;
    std::function<void()> onDeadlock = [] { std::abort(); };
};

Waits& waits() {
    static Waits& all = *new Waits;  // threads may outlive static objects
    return all;
}

}  // namespace

const PredefinedActors& predefinedActors() {
    static const auto& actors = *new PredefinedActors{
        actorOf("self", -1000), actorOf("null", -1001), actorOf("system", -1002)};
    return actors;
}

Actor& defaultActor() {
    static Actor& actor = *new Actor(predefinedActors().null);
    return actor;
}

Instance::Wait::Wait(const Instance& instance, const Message& request)
    : m_thread(instance.context.getQueue().isProcessingThread() ? &instance.context.getQueue()
                                                                : nullptr) {
    if (!m_thread)
        return;
    const std::lock_guard lock(waits().mutex);
    waits().byThread[m_thread] = {*request.msgSeq};
}

Instance::Wait::~Wait() {
    if (!m_thread)
        return;
    const std::lock_guard lock(waits().mutex);
    waits().byThread.erase(m_thread);
}

void Instance::checkDeadlock(const Message& request) const {
    const ev::Queue* const self = &context.getQueue();
    std::unique_lock lock(waits().mutex);
    Awaited* const awaited = waits().find(request);
    if (!awaited)
        return;
    awaited->server = self;

    const ev::Queue* thread = self;
    for (size_t i = 0; thread && i < waits().byThread.size(); ++i) {
        thread = waits().serverOf(thread);
        if (thread != self)
            continue;
        const auto handler = waits().onDeadlock;
        lock.unlock();
        DATO_LOG(Messages, Error) << "dato::io::Instance -- deadlock: " << i + 1
                                  << " threads wait for each other's answers";
        handler();
        return;
    }
}

void Instance::endService(const Message& request) {
    const std::lock_guard lock(waits().mutex);
    if (Awaited* const awaited = waits().find(request))
        awaited->server = nullptr;
}

void Instance::setDeadlockHandler(std::function<void()> handler) {
    const std::lock_guard lock(waits().mutex);
    waits().onDeadlock = std::move(handler);
}

}  // namespace dato::io
