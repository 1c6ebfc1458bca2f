#include "platform/impersonator.h"

#include <algorithm>
#include <mutex>
#include <thread>
#include <utility>

#include "log/log.h"

namespace {

thread_local const host::Session* actingFor = nullptr;

}  // namespace

Impersonator::Impersonator() {
    if (actingFor || !host::isElevated())
        return;
    auto session = GetToken();
    if (!session) {
        LOG(UTIL, INFO) << "nobody to impersonate -- " << host::errorText(session.code());
        return;
    }
    m_session = *std::move(session);
    m_acting.emplace(*m_session->user);
    actingFor = &*m_session;
}

Impersonator::~Impersonator() {
    release();
}

void Impersonator::release() {
    if (!m_session)
        return;
    actingFor = nullptr;
    m_acting.reset();
    m_session.reset();
}

host::Result<host::Session> Impersonator::GetToken() {
    return host::consoleUser();
}

bool Impersonator::DetectToken(const host::Wait& wait) {
    constexpr std::chrono::milliseconds betweenLooks(100);
    std::optional<uid_t> user;
    host::waitUntil(wait, [&](auto slice) {
        if (const auto session = GetToken()) {
            user = session->user->uid;
            return true;
        }
        std::this_thread::sleep_for(std::min(slice, betweenLooks));
        return false;
    });

    static std::mutex mutex;
    static std::optional<uid_t> last;
    std::unique_lock lock(mutex);
    const bool isAnother = std::exchange(last, user) != user;
    lock.unlock();
    if (isAnother)
        eventTokenChanged().emit();
    return user.has_value();
}

signals::signal<>& Impersonator::eventTokenChanged() {
    static auto& event = *new signals::signal<>;
    return event;
}

const host::Session* Impersonator::current() {
    return actingFor;
}

bool Impersonator::isProcessUser() {
    const auto session = GetToken();
    return session && session->user->uid == host::processUser().uid;
}
