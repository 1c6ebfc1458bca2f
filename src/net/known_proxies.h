#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "config/config_db.h"
#include "security/credential.h"
#include "socket/proxy_server.h"

namespace net {

// Who has named a proxy, the last the best. What only the first two have named counts where nothing
// else leads to the destination, and carries nothing but what can't be forged on the way.
enum class Trust {
    None,       // any user has entered it, or any neighbour announced it
    Elsewhere,  // the script of a network in which this machine isn't any more
    Here,       // that of the present network
    Always,     // somebody who answers for this machine
};

// What is remembered of each proxy, whichever host lies behind it: its password, whether it has
// refused that one, and how it lets us log on.
//
// It lies in a settings store. What can't be stored is kept in memory. Any thread may call.
class KnownProxies {
public:
    // The store is for nothing else. For the level see security/storable_secure_buffer.h.
    KnownProxies(std::unique_ptr<AConfigDB> store, char protectionLevel)
        : m_store(std::move(store)), m_protectionLevel(protectionLevel) {}

    Trust trustIn(const ProxyServer& proxy);
    bool isTrusted(const ProxyServer& proxy) { return trustIn(proxy) >= Trust::Here; }
    // One more has named it: the script of that network, or somebody who answers for this machine.
    void trust(const ProxyServer& proxy, Trust trust, const std::string& network = {});
    // A connection keeps the trust that its proxy had when it came about, though a gateway may have
    // been replaced since.
    void hasConnected(const ProxyServer& proxy);
    bool isTrustedInUse(const ProxyServer& proxy);

    std::shared_ptr<ICredential> credential(const ProxyServer& proxy);
    // The same user and password again don't count as new. The last one before is kept until the
    // proxy has accepted either: they take turns.
    void setCredential(const ProxyServer& proxy, const std::shared_ptr<ICredential>& credential);

    enum class Outcome { Unknown, Refused, Accepted, AcceptedInClear };

    // The credential to log on with. After a refusal there is none for a while, as more attempts
    // would lock the user's account. Say what came of it with endLogon(): until then other threads
    // wait a moment, unless the password has just been accepted or their SocketWatch ends.
    std::shared_ptr<ICredential> beginLogon(const ProxyServer& proxy);
    void endLogon(const ProxyServer& proxy, const std::shared_ptr<ICredential>& credential,
                  Outcome outcome, int refusals = 1);
    // A trusted one that has lately asked for a password which nobody has given.
    std::optional<ProxyServer> withoutPassword();

    // Whether it may have the password as it is, when there is no other way. Not for three days
    // after the proxy has insisted on a logon that hides it, as somebody else may answer under its
    // name. In another network than its first one it may on the fourth day on which it wants to.
    bool mayLogOnInClear(const ProxyServer& proxy);
    void insistsOnHiding(const ProxyServer& proxy);

    // For a process that mustn't see the passwords: all else that it has to know of the proxies.
    // The other is new.
    void copyFactsTo(KnownProxies& other);
    // Takes a password from somebody who may be wrong: only where there is none, or a refused one,
    // and not the last one before again, or the two would be shown without a pause.
    void offerCredential(const ProxyServer& proxy, const std::shared_ptr<ICredential>& credential);
    // The same from somebody who may also be ahead of his time: it is kept until it is wanted.
    void reserveCredential(const ProxyServer& proxy,
                           const std::shared_ptr<ICredential>& credential);

private:
    struct Record {
        std::shared_ptr<ICredential> credential;
        std::shared_ptr<ICredential> other;    // that may be the right one
        std::shared_ptr<ICredential> reserve;  // for when the present one is refused
        int refusals = 0;                      // since one was last accepted
        int64_t refused = 0;
        int64_t askedInVain = 0;  // for a password that nobody has given
        int64_t hidden = 0;    // when it last let us log on without showing the password, or had to
        std::string hiddenIn;  // the network where it first did
        int daysWanted = 0;    // on which it has wanted to see it elsewhere since
        int64_t wanted = 0, uptime = 0;  // when the last one began, by both clocks
        std::string boot;                // the machine's start from which the second one counts
        bool isClear = false;            // the last logon that worked showed it
        std::string trustedIn;           // a network, or everywhere
        std::optional<bool> wasTrusted;  // when it last led to a host

        bool isRead = false;
        bool isStored = true;     // all credentials
        int64_t rightUntil = 0;   // monotonic seconds, for the credential
        bool isOtherNew = false;  // not refused yet
        bool isOnTrial = false;   // a thread is logging on with it
    };

    Record& at(const ProxyServer& proxy);
    int countDaysWanted(const ProxyServer& proxy);
    void write(const ProxyServer& proxy);
    void makeRoom();

    const std::unique_ptr<AConfigDB> m_store;
    const char m_protectionLevel;
    std::mutex m_mutex;
    std::condition_variable m_logonEnded;
    std::map<std::string, Record> m_records;  // by the name of their section
};

std::string passwordWanted(const ProxyServer& proxy);  // in words for administrators

// The password is UTF-8, and zeroed.
std::shared_ptr<ICredential> makeProxyCredential(std::string_view user, char* password,
                                                 size_t length);
// What a section of a store holds. None when a part is missing.
std::shared_ptr<ICredential> readProxyCredential(AConfigDB& store, const std::string& section,
                                                 char protectionLevel);
// False when it can't be stored, which is logged.
bool writeProxyCredential(AConfigDB& store, const std::string& section,
                          const std::shared_ptr<ICredential>& credential, char protectionLevel);

}  // namespace net
