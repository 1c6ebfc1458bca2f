#pragma once

#include <memory>
#include <string>
#include <type_traits>

#include "dato/rp/client.h"

namespace dato::rp {

// The part of Call that doesn't depend on its types.
class BoundCall {
protected:
    BoundCall(Client& client, std::string bindName, host::Wait wait, std::string objectId,
              bool isSecret);

    // Takes and gives archives. Gives an empty text when it is to wait for no result.
    std::string invoke(std::string args, bool wantResponse) const;

private:
    std::shared_ptr<Stake<Client>> m_stake;
    std::string m_bindName;
    host::Wait m_wait;
    std::string m_objectId;
    bool m_isSecret;
};

template <class Signature>
class Call;

// A function of the service, to be called like one of this process.
//
//     const Call<std::string(std::string)> m_greet{client, "greet"};
//     show(m_greet("Ada"));
//
// Waits for the result, at most until the calling thread is asked to stop. Calls through one client
// take turns. Throws what rp/failures.h lists, the transport's errors, and std::runtime_error once
// the client is gone.
//
// Where the service has the function for each of many objects, `objectId` says which is meant.
//
// A call that takes or returns an ar::Secret, or an object with a secret attribute, stays out of
// the log. The service's bind has to have the same types.
template <class R, class... Parameters>
class Call<R(Parameters...)> : BoundCall {
public:
    Call(Client& client, std::string bindName, host::Wait wait = Client::defaultWait,
         std::string objectId = {})
        : BoundCall(client, std::move(bindName), wait, std::move(objectId),
                    detail::haveSecrets<R, Parameters...>) {}

    R operator()(const Parameters&... arguments) const {
        const std::string result = invoke(ar::archiveToString(arguments...), true);
        if constexpr (!std::is_void_v<R>)
            return ar::unarchiveFromString<R>(result);
    }

    // Only asks for it, and doesn't learn what comes of it.
    void post(const Parameters&... arguments) const {
        invoke(ar::archiveToString(arguments...), false);
    }
};

}  // namespace dato::rp
