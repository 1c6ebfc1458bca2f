#include "accounts/domain_watch.h"

#include "host/accounts/directory.h"
#include "log/log.h"

using namespace std::chrono_literals;

namespace {

// Right after the machine's start there may be no network yet.
void learn() {
    const AThread& thread = AThread::current();
    for (auto pause = 5s; !thread.isStopRequested(); pause *= 2) {
        const host::ErrorCode error = host::learnDirectory({30s, &thread.stopFlag()});
        if (!error)
            return;
        LOG(NETSCAN, WARNING) << "the domain doesn't tell of this machine -- "
                              << host::errorText(error);
        if (pause > 10min || !interruptibleSleep(pause))
            return;
    }
}

}  // namespace

DomainWatch::DomainWatch(ev::ContextInterface& context) : m_timer(context.createTimer()) {
    m_timer->setName("domain");
    m_timer->eventFired.connect(&m_slots, [this] { look(); });
    m_timer->restart(3'600'000);
    look();
}

void DomainWatch::look() {
    if (m_worker.isIdle() && host::isDirectoryToLearn())
        m_worker.perform(learn);
}
