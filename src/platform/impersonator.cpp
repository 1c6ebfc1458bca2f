#include "platform/impersonator.h"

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

const host::Session* Impersonator::current() {
    return actingFor;
}

bool Impersonator::isProcessUser() {
    const auto session = GetToken();
    return session && session->user->uid == host::processUser().uid;
}
