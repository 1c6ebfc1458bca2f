#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "dato/io/message.h"
#include "dato/rp/arguments.h"
#include "dato/rp/stake.h"

namespace dato::rp {

class Server;

// Whether somebody may subscribe. The number is that of the subscription in his process.
using SubscribeAuthorizer =
    std::function<bool(const io::Actor& who, const std::string& name, uint32_t serialNum)>;

namespace detail {

// The part of Notify that doesn't depend on the types of its values.
class NotifyBase {
public:
    NotifyBase(const NotifyBase&) = delete;
    NotifyBase& operator=(const NotifyBase&) = delete;

    // From any thread, like the notification itself.
    bool noSubscribers() const;
    // Whoever subscribes from now on doesn't hear of what was.
    void forgetLast();

protected:
    NotifyBase() = default;
    ~NotifyBase() { unpublish(); }

    void notify(std::string args);

private:
    friend class rp::Server;

    struct Subscriber {
        io::Actor actor;
        std::string address;
    };

    void unpublish();

    // Given by the first publish(). Its mutex guards the rest.
    std::shared_ptr<Stake<Server>> m_stake;
    std::string m_name;                       // empty while it isn't published
    SubscribeAuthorizer m_authorizer;         // none: everybody may subscribe
    std::map<int, Subscriber> m_subscribers;  // by the number of their connection
    std::optional<std::string> m_last;
};

}  // namespace detail

// An event that other processes can subscribe to, once Server::publish() has given it a name.
//
//     Notify<bool, std::string> m_changed;
//     server.publish("available:changed", m_changed);
//     m_changed(true, "yes");
//
// It remembers its last values for subscribers that come later. Its destructor ends their
// subscriptions. Without a server it throws std::runtime_error.
template <class... Values>
class Notify : public detail::NotifyBase {
    static_assert(!detail::haveSecrets<Values...>, "subscribers write events into their logs");

public:
    void operator()(const Values&... values) { notify(ar::archiveToString(values...)); }
};

}  // namespace dato::rp
