#include "agent/endpoint/kept_id.h"

#include <map>
#include <mutex>

#include "host/named_lock.h"
#include "log/log.h"
#include "runtime/thread.h"

namespace {

struct Unstored {
    std::mutex mutex;
    std::map<std::string, std::pair<KeptId, std::string>> ids;  // by name
};

Unstored& unstored() {
    static Unstored& unstored = *new Unstored;
    return unstored;
}

}  // namespace

std::string KeptId::get() const {
    // Two processes that start together must not make two ids.
    host::NamedMutex processes("ks_scoped_system_id");
    const auto lock = processes.hold({std::chrono::minutes(1), &AThread::current().stopFlag()});
    Unstored& left = unstored();
    const std::lock_guard threads(left.mutex);

    std::string id = read();
    if (id.empty()) {
        const bool isNew = !left.ids.contains(name);
        if (isNew)
            left.ids.emplace(name, std::pair(*this, make()));
        id = left.ids.at(name).second;
        if (!store(id)) {
            if (isNew)
                LOG(UTIL, ERROR) << "can't store the " << name << " yet";
            return id;
        }
    }
    left.ids.erase(name);
    return id;
}

void KeptId::storeAll() {
    Unstored& left = unstored();
    std::unique_lock lock(left.mutex);
    const auto ids = left.ids;
    lock.unlock();
    for (const auto& [name, entry] : ids)
        entry.first.get();
}
