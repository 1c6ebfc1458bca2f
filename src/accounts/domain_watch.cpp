#include "accounts/domain_watch.h"

#include <algorithm>

#include "host/accounts/directory.h"
#include "log/log.h"

using namespace std::chrono_literals;

namespace {

void keepLearning() {
    constexpr std::chrono::seconds anHour = 1h;
    host::ErrorCode lastError = host::Error::None;
    std::chrono::seconds pause = 5s;  // there may be no network yet
    do {
        const host::ErrorCode error = host::learnDirectory({30s, &AThread::current().stopFlag()});
        if (error && error != lastError)
            LOG(NETSCAN, WARNING) << "the domain doesn't tell of this machine -- "
                                  << host::errorText(error);
        lastError = error;
        pause = error ? std::min(pause * 2, anHour) : anHour;
    } while (interruptibleSleep(pause) && host::isDirectoryToLearn());
}

}  // namespace

DomainWatch::DomainWatch(ev::ContextInterface& context) : m_timer(context.createTimer()) {
    m_timer->setName("domain");
    m_timer->eventFired.connect(&m_slots, [this] { look(); });
    m_timer->restart(3'600'000);
    look();
}

void DomainWatch::look() {
    if (!m_thread.isRunning() && host::isDirectoryToLearn())
        m_thread.start("domain", keepLearning);
}
