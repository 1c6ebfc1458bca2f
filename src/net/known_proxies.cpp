/*
 * Remembers for each proxy its passwords, how they fared, whether the proxy hides passwords and
 * where it is trusted. Records live in m_records under m_mutex and are backed by a section of
 * m_store: at() reads a record when it is first needed and write() saves it, both with the mutex
 * held by their caller. A logon starts with beginLogon, which hands out a password or null, and
 * must finish with endLogon, which judges that password and may put another in its place. Methods
 * that take the mutex themselves are called before the caller locks it.
 */
#include "net/known_proxies.h"

#include <algorithm>
#include <cstdlib>

#include "host/machine.h"
#include "log/log.h"
#include "net/present_network.h"
#include "runtime/clocks.h"
#include "runtime/thread.h"
#include "security/secure_text.h"
#include "security/username_password_credential.h"
#include "socket/socket_watch.h"
#include "text/strings.h"
#include "text/utf.h"

using namespace std::chrono_literals;

namespace net {
namespace {

// Bounds both the records in memory, which at() thins out, and the sections in the store, where
// makeRoom deletes one.
constexpr size_t mostRecords = 50;
using clocks::aDay;

// Of a proxy's section. Earlier versions have taken each challenge for a sign that the proxy hides
// passwords, so what they have stored as "hidden" means nothing.
constexpr const char* hiddenKey = "hides";
constexpr const char* hiddenInKey = "hidesIn";
constexpr const char* daysWantedKey = "daysWanted";
constexpr const char* wantedKey = "wanted";
constexpr const char* uptimeKey = "uptime";
constexpr const char* bootKey = "boot";
constexpr const char* clearKey = "clear";
constexpr const char* trustedKey = "trustedIn";
constexpr const char* everywhere = "everywhere";

std::string sectionOfOther(const std::string& proxy) {
    return joinSections(proxy, "Other");
}

std::string sectionOfReserve(const std::string& proxy) {
    return joinSections(proxy, "Reserve");
}

// Two nulls are the same, and so are two objects with equal names and passwords. If either can't
// be turned into a name and password, only the identical object matches.
bool isSame(const std::shared_ptr<ICredential>& a, const std::shared_ptr<ICredential>& b) {
    const auto first = toUsernamePasswordCredential(a), second = toUsernamePasswordCredential(b);
    return a == b ||
           (first && second && first->getUsername() == second->getUsername() &&
            secureWideToUtf8(first->getPassword()) == secureWideToUtf8(second->getPassword()));
}

// Lower case lets different spellings of a proxy share one record. The text is also the key of
// m_records, which withoutPassword parses back into a proxy, so it has to remain a valid PAC
// string.
std::string sectionOf(const ProxyServer& proxy) {
    return toLower(proxy.ToPacString());
}

// In a proxy that has been named there.
Trust trustFrom(const std::string& place) {
    if (place.empty())
        return Trust::None;
    if (place == everywhere)
        return Trust::Always;
    // The answer depends on where the machine is now: the same stored place gives Here or
    // Elsewhere as the network changes, without any write.
    return isPresentNetwork(place) ? Trust::Here : Trust::Elsewhere;
}

}  // namespace

std::string passwordWanted(const ProxyServer& proxy) {
    return "the proxy " + proxy.ToURI() + " wants a password";
}

std::shared_ptr<ICredential> makeProxyCredential(std::string_view user, char* password,
                                                 size_t length) {
    SecureBuffer buffer = secureUtf8ToWide(password, length);
    buffer.protect();
    return std::make_shared<UsernamePasswordCredential>(toWide(user), std::move(buffer));
}

// Gives null unless both a name and a password are stored, so half an entry counts as none.
std::shared_ptr<ICredential> readProxyCredential(AConfigDB& store, const std::string& section,
                                                 char protectionLevel) {
    const security::SecureBuffer nothing(protectionLevel);
    const auto user = store.getSecureValue("ProxyUser", nothing, section).data();
    if (user.empty())
        return nullptr;
    // Sizes are passed along because the stored bytes have no NUL at their end;
    // writeProxyCredential leaves it out.
    const std::string_view name(user.data(), user.size());
    LOG(SOCK_PROXY, DBG1) << "Found proxy username: " << name;
    auto password = store.getSecureValue("ProxyPass", nothing, section).data();
    if (password.empty())
        return nullptr;
    return makeProxyCredential(name, password.data(), password.size());
}

// A null or invalid credential, or one with an empty password, deletes what was stored and counts
// as success. That is how write() clears a credential that has been dropped. Failures, exceptions
// included, come back as false.
bool writeProxyCredential(AConfigDB& store, const std::string& section,
                          const std::shared_ptr<ICredential>& given, char protectionLevel) try {
    const auto credential = toUsernamePasswordCredential(given);
    const auto password = credential && credential->isValid()
                              ? secureWideToUtf8(credential->getPassword())
                              : security::WipedVector<char>();
    if (password.size() <= 1) {  // the NUL
        store.deleteValue("ProxyUser", section);
        store.deleteValue("ProxyPass", section);
        return true;
    }
    const std::string user = toUtf8(credential->getUsername());
    const security::SecureBuffer name(user.data(), user.size(), protectionLevel);
    // The converted password counts its NUL: one of six ASCII letters has size 7, and 6 bytes are
    // stored.
    const security::SecureBuffer secret(password.data(), password.size() - 1, protectionLevel);
    return store.setSecureValue("ProxyUser", name, section) &&
           store.setSecureValue("ProxyPass", secret, section);
} catch (const std::exception& error) {
    LOG(SOCK_PROXY, ERROR) << "can't store a proxy's password in " << section << " -- "
                           << error.what();
    return false;
}

Trust KnownProxies::trustIn(const ProxyServer& proxy) {
    // A direct connection has no proxy to doubt, so no record is made for it.
    if (proxy.scheme == ProxyServer::Direct)
        return Trust::Always;
    const std::lock_guard lock(m_mutex);
    return trustFrom(at(proxy).trustedIn);
}

// Trust is only ever raised here: a place replaces the stored one only if it gives more trust at
// present than trustIn does. A proxy trusted everywhere thus stays so when it is named for a
// single network.
void KnownProxies::trust(const ProxyServer& proxy, Trust trust, const std::string& network) {
    const std::string place = trust == Trust::Always ? everywhere : network;
    if (trust < Trust::Here || trustFrom(place) <= trustIn(proxy))
        return;
    const std::lock_guard lock(m_mutex);
    at(proxy).trustedIn = place;
    write(proxy);
}

// Fixes the trust as it is at the time of connecting, so that isTrustedInUse keeps answering for
// that moment even if the network changes afterwards. It is held in memory only.
void KnownProxies::hasConnected(const ProxyServer& proxy) {
    const bool isTrusted = this->isTrusted(proxy);
    const std::lock_guard lock(m_mutex);
    at(proxy).wasTrusted = isTrusted;
}

bool KnownProxies::isTrustedInUse(const ProxyServer& proxy) {
    const bool isTrusted = this->isTrusted(proxy);
    const std::lock_guard lock(m_mutex);
    return at(proxy).wasTrusted.value_or(isTrusted);
}

std::shared_ptr<ICredential> KnownProxies::credential(const ProxyServer& proxy) {
    const std::lock_guard lock(m_mutex);
    return at(proxy).credential;
}

void KnownProxies::setCredential(const ProxyServer& proxy,
                                 const std::shared_ptr<ICredential>& credential) {
    const std::lock_guard lock(m_mutex);
    Record& record = at(proxy);
    // Setting the same password again must not clear its refusals, or the pause in beginLogon
    // would end early.
    if (isSame(record.credential, credential))
        return;
    if (record.credential) {
        record.other = record.credential;
        // The former password stays as a fallback. If it was never refused, it counts as new, and
        // endLogon lets it be tried without a pause once the present one fails.
        record.isOtherNew = record.refusals == 0;
    }
    record.credential = credential;
    if (isSame(record.reserve, credential))
        record.reserve.reset();
    // The new password starts with no refusals and no proof, so its first logon is a trial.
    record.refusals = 0;
    record.rightUntil = 0;
    record.isStored = false;
    record.isRead = true;  // or what is stored would come back
    write(proxy);
}

// Lets one thread at a time try a password that isn't proven, while others wait for the verdict.
// Null means that there is no password or that it is resting after a refusal. Whoever gets a
// password must call endLogon, or later callers wait in vain until their patience ends.
std::shared_ptr<ICredential> KnownProxies::beginLogon(const ProxyServer& proxy) {
    // A proxy refuses at once. When the password is right, the answer may take as long as the host
    // behind it.
    constexpr std::chrono::milliseconds patience = 5s;
    std::unique_lock lock(m_mutex);
    host::waitFor(m_logonEnded, lock, {{patience, &AThread::current().stopFlag()}},
                  [&] { return !at(proxy).isOnTrial || SocketWatch::over(); });
    // Looked up only after the wait: the mutex is free meanwhile, and another thread's at() may
    // drop records from the map.
    Record& record = at(proxy);
    // One refusal rests the password for 100 seconds, two or more for 1200. A time of 0 in
    // refused, as endLogon sets it, lifts the pause though refusals are counted.
    const int64_t pause = record.refusals > 1 ? 1200 : 100;
    if (record.refusals > 0 && clocks::isRecent(record.refused, pause)) {
        LOG(SOCK_PROXY, NOTICE) << "Proxy " << proxy.ToURI()
                                << " has refused its password, and isn't shown it for a while";
        return nullptr;
    }
    // A password accepted within the last minute needs no trial, so many connections can use it
    // side by side.
    record.isOnTrial = record.credential && clocks::monotonicSeconds() >= record.rightUntil;
    if (!record.credential)
        record.askedInVain = clocks::wallSeconds();
    return record.credential;
}

// Finds a trusted proxy for which beginLogon lately had no password to give. It looks only at
// records in memory, since askedInVain isn't stored.
std::optional<ProxyServer> KnownProxies::withoutPassword() {
    constexpr int64_t lately = 100;
    const std::lock_guard lock(m_mutex);
    for (const auto& [name, record] : m_records) {
        if (!record.credential && clocks::isRecent(record.askedInVain, lately) &&
            trustFrom(record.trustedIn) >= Trust::Here)
            return ProxyServer::FromPacString(name);
    }
    return {};
}

void KnownProxies::endLogon(const ProxyServer& proxy,
                            const std::shared_ptr<ICredential>& credential, Outcome outcome,
                            int refusals) {
    // Only a logon that succeeded without showing the password in clear proves that the proxy
    // hides it. This comes before the lock because insistsOnHiding takes the mutex itself.
    if (outcome == Outcome::Accepted)
        insistsOnHiding(proxy);
    const std::lock_guard lock(m_mutex);
    Record& record = at(proxy);
    // The trial ends whatever the outcome, even an unknown one, or the waiting threads would sit
    // out their whole patience.
    record.isOnTrial = false;
    m_logonEnded.notify_all();
    // The password may have been replaced during the logon, and a verdict on the old one says
    // nothing about the new.
    if (outcome == Outcome::Unknown || !isSame(record.credential, credential))
        return;
    constexpr int64_t aMinute = 60;  // by tomorrow its user may have another password
    record.rightUntil = outcome == Outcome::Refused ? 0 : clocks::monotonicSeconds() + aMinute;
    if (outcome == Outcome::Refused) {
        record.refusals += refusals;
        record.refused = clocks::wallSeconds();
        // Say A is refused and R is in reserve: R becomes the other, the swap makes it the
        // credential, and refused = 0 lets it be tried at once. If R is refused too, the swap
        // brings A back, but now nothing is new, refusals are at least 2, and the pause of 1200
        // seconds holds. Later refusals go on alternating between the two.
        if (record.reserve && !record.isOtherNew) {
            record.other = std::exchange(record.reserve, nullptr);
            record.isOtherNew = true;
        }
        if (record.other) {
            std::swap(record.credential, record.other);
            record.isStored = false;
        }
        if (std::exchange(record.isOtherNew, false))
            record.refused = 0;  // so that it is tried at once
        return write(proxy);
    }
    // The accepted password has won, so the fallback is dropped; isStored = false makes write()
    // delete it from the store as well.
    if (record.other) {
        record.other.reset();
        record.isOtherNew = record.isStored = false;
    }
    const bool isClear = outcome == Outcome::AcceptedInClear;
    // Most successes change nothing, and this spares the store a write for each of them.
    const bool isNews = record.refusals > 0 || record.isClear != isClear || !record.isStored;
    record.refusals = 0;
    record.isClear = isClear;
    if (isNews)
        write(proxy);
}

// Allowed at once if the proxy has accepted a password in clear or was never seen to hide one.
// Otherwise its hiding must be long past: three days where it was seen, or a fourth counted day of
// wanting elsewhere.
bool KnownProxies::mayLogOnInClear(const ProxyServer& proxy) {
    std::unique_lock lock(m_mutex);
    if (const Record& record = at(proxy); record.isClear || record.hidden == 0)
        return true;
    // The mutex is released so that a slow network query doesn't hold up other threads. The record
    // is then looked up anew, as it may have changed or left the map.
    lock.unlock();
    presentNetwork();  // may take a moment, and then the gateway is known below
    lock.lock();
    Record& record = at(proxy);
    const int64_t now = clocks::wallSeconds();
    // Some machines start in an old year, until the network sets their clock: nothing counts then.
    if (now < std::max(record.hidden, record.wanted) && clocks::monotonicSeconds() < 600)
        return false;
    // Whichever of the two times is wrong: the days begin anew.
    if (record.hidden > now) {
        record.hidden = now;
        write(proxy);
    }
    // Away from that network, the first call counts day 1 and each further day needs 23 hours, so
    // the fourth comes 69 hours after the first at the earliest.
    return isPresentNetwork(record.hiddenIn) ? !clocks::isRecent(record.hidden, 3 * aDay)
                                             : countDaysWanted(proxy) > 3;
}

// Another day begins 23 hours after the last. Whoever wants the password may set the wall clock, so
// that one only tells how long the machine was off.
int KnownProxies::countDaysWanted(const ProxyServer& proxy) {
    // Needs the mutex held. Here uptime and wanted mark the same moment, the start of the current
    // day, by the monotonic and by the wall clock.
    Record& record = at(proxy);
    const int64_t now = clocks::wallSeconds(), uptime = clocks::monotonicSeconds();
    const std::string boot(trim(host::bootId()));
    const bool wasOff = record.boot != boot;
    // The monotonic clock starts anew with a boot, so the day's start is moved onto the new scale
    // and may be negative. With a day begun 36000 seconds ago and an uptime of 600, it becomes
    // -35400, and the next day begins at an uptime of 47400. A wall clock that has gone back
    // counts as no time passed.
    if (wasOff)
        record.uptime = uptime - std::max<int64_t>(now - record.wanted, 0);
    if (record.daysWanted == 0 || uptime - record.uptime >= 23 * 3600) {
        ++record.daysWanted;
        record.uptime = uptime;
    }
    const int64_t wanted = now - (uptime - record.uptime);
    // Small drift between the clocks is ignored, or nearly each call would write to the store.
    if (wasOff || std::abs(wanted - record.wanted) > 60) {  // another day, or the clock was set
        record.wanted = wanted;
        record.boot = boot;
        write(proxy);
    }
    return record.daysWanted;
}

void KnownProxies::insistsOnHiding(const ProxyServer& proxy) {
    // Skips the network query and the write if hiding was noted within half a day and no day has
    // been counted since.
    const auto isKnown = [&] {
        const std::lock_guard lock(m_mutex);
        const Record& record = at(proxy);
        return !record.hiddenIn.empty() && record.daysWanted == 0 &&
               clocks::isRecent(record.hidden, aDay / 2);
    };
    if (isKnown())
        return;
    const std::string here = presentNetwork();  // may take a moment
    const std::lock_guard lock(m_mutex);
    Record& record = at(proxy);
    record.hidden = clocks::wallSeconds();
    // The first network where hiding was seen is kept. Later sightings elsewhere only renew the
    // time and reset the count of days.
    if (record.hiddenIn.empty())
        record.hiddenIn = here;
    record.wanted = record.daysWanted = 0;
    write(proxy);
}

// Copies facts about the proxies from store to store, but no passwords and no refusals. Records
// that the other object has already read keep their old values, so it should come before their
// first use.
void KnownProxies::copyFactsTo(KnownProxies& other) {
    for (const std::string& name : m_store->listSections()) {
        for (const char* const fact : {hiddenKey, hiddenInKey, daysWantedKey, wantedKey, uptimeKey,
                                       bootKey, clearKey, trustedKey})
            other.m_store->setValue(fact, m_store->getValue(fact, {}, name), name);
    }
}

// Unlike setCredential, never displaces a password that hasn't been refused, and turns down the
// one that is already the fallback. A null offer is ignored.
void KnownProxies::offerCredential(const ProxyServer& proxy,
                                   const std::shared_ptr<ICredential>& credential) {
    const auto isWanted = [&] {
        const std::lock_guard lock(m_mutex);
        const Record& record = at(proxy);
        return (!record.credential || record.refusals > 0) && !isSame(record.other, credential);
    };
    if (credential && isWanted())
        setCredential(proxy, credential);
}

// Keeps the password for the time when the present one fails, unless the offer has just made it
// the present one. Null removes an existing reserve if the proxy has a password.
void KnownProxies::reserveCredential(const ProxyServer& proxy,
                                     const std::shared_ptr<ICredential>& credential) {
    offerCredential(proxy, credential);
    const std::lock_guard lock(m_mutex);
    Record& record = at(proxy);
    if (isSame(record.credential, credential))
        return;
    record.reserve = credential;
    record.isStored = false;
    write(proxy);
}

// Needs the mutex held. The reference stays valid while it is held and no other proxy is looked
// up; records are dropped only when a name is missing from the map, so repeated calls for the same
// proxy do no harm.
KnownProxies::Record& KnownProxies::at(const ProxyServer& proxy) {
    const std::string name = sectionOf(proxy);
    // What is stored can be read again.
    if (m_records.size() > mostRecords && !m_records.contains(name))
        std::erase_if(m_records, [](const auto& known) {
            return known.second.isStored && !known.second.isOnTrial;
        });
    Record& record = m_records[name];
    if (record.isRead)
        return record;
    // If reading throws, isRead stays false and the next call reads everything again; the caller
    // meanwhile gets what was read so far.
    try {
        record.refusals = m_store->getInt("refusals", 0, name);
        record.refused = stringToInt64(m_store->getValue("refused", {}, name));
        record.hidden = stringToInt64(m_store->getValue(hiddenKey, {}, name));
        record.hiddenIn = m_store->getValue(hiddenInKey, {}, name);
        record.daysWanted = m_store->getInt(daysWantedKey, 0, name);
        record.wanted = stringToInt64(m_store->getValue(wantedKey, {}, name));
        record.uptime = stringToInt64(m_store->getValue(uptimeKey, {}, name));
        record.boot = m_store->getValue(bootKey, {}, name);
        record.isClear = m_store->getInt(clearKey, 0, name) != 0;
        // Earlier versions don't say where.
        const bool isTrusted = m_store->getInt("trusted", 0, name) != 0;
        // A proxy with only the old flag gets a place that is neither empty nor "everywhere", so
        // trustFrom leaves the answer to isPresentNetwork.
        record.trustedIn = m_store->getValue(trustedKey, isTrusted ? "unknown" : "", name);
        record.other = readProxyCredential(*m_store, sectionOfOther(name), m_protectionLevel);
        record.reserve = readProxyCredential(*m_store, sectionOfReserve(name), m_protectionLevel);
        record.credential = readProxyCredential(*m_store, name, m_protectionLevel);
        record.isRead = true;
    } catch (const std::exception& error) {
        LOG(SOCK_PROXY, ERROR) << "can't read what is known of " << name << " -- " << error.what();
    }
    return record;
}

// Needs the mutex held. Facts are saved at each call, passwords only while isStored is false. The
// state of trials, rightUntil and askedInVain stay in memory.
void KnownProxies::write(const ProxyServer& proxy) try {
    const std::string name = sectionOf(proxy);
    Record& record = at(proxy);
    if (m_store->listKeys(name).empty()) {
        makeRoom();
        // A section without keys may have been deleted since the password was stored, so the
        // password has to be written again.
        record.isStored = !record.credential;  // it may have made room for others
    }
    m_store->setInt("refusals", record.refusals, name);
    m_store->setValue("refused", std::to_string(record.refused), name);
    m_store->setValue(hiddenKey, std::to_string(record.hidden), name);
    m_store->setValue(hiddenInKey, record.hiddenIn, name);
    m_store->setValue(wantedKey, std::to_string(record.wanted), name);
    m_store->setValue(uptimeKey, std::to_string(record.uptime), name);
    m_store->setValue(bootKey, record.boot, name);
    m_store->setInt(daysWantedKey, record.daysWanted, name);
    m_store->setInt(clearKey, record.isClear, name);
    m_store->setValue(trustedKey, record.trustedIn, name);
    // The first failure stops the chain and leaves isStored false. The record then can't be
    // dropped from memory by at(), and the next write tries again.
    if (!record.isStored)
        record.isStored =
            writeProxyCredential(*m_store, name, record.credential, m_protectionLevel) &&
            writeProxyCredential(*m_store, sectionOfOther(name), record.other, m_protectionLevel) &&
            writeProxyCredential(*m_store, sectionOfReserve(name), record.reserve,
                                 m_protectionLevel);
} catch (const std::exception& error) {
    LOG(SOCK_PROXY, ERROR) << "can't store what is known of " << proxy.ToURI() << " -- "
                           << error.what();
}

// Forgets what is worth least. A password can't be found again.
void KnownProxies::makeRoom() {
    const std::vector<std::string> names = m_store->listSections();
    if (names.size() < mostRecords)
        return;
    // Pairs compare by password first, then by trust, and false is less than true: a section with
    // neither goes first, then one that is only trusted, then one with only a password. Among
    // equals the first listed goes, even if all have both.
    const auto worst = std::ranges::min_element(names, {}, [this](const std::string& name) {
        return std::pair(m_store->getStored("ProxyPass", name).has_value(),
                         !m_store->getValue(trustedKey, {}, name).empty());
    });
    m_store->deleteSection(*worst);
}

}  // namespace net
