/*
 * Carries out the untyped half of a remote call: packs name, arguments and object id into a
 * request, sends it and turns the answer into a text or an exception. BoundCall::invoke() holds
 * the mutex of the client's stake from the check that the client exists until the answer has come.
 * Calls through one client therefore run one at a time.
 */
#include "dato/rp/call.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

#include "dato/io/log_stream.h"
#include "runtime/thread.h"

namespace dato::rp {

using detail::InvokeBind;
using detail::InvokeBindResponse;

namespace {

// The return value holds the archived result on success and the service's explanation for some of
// the failures.
std::string resultOf(const InvokeBindResponse& response, const std::string& bindName) {
    using Result = InvokeBindResponse::Result;
    const std::string& text = *response.returnValue;
    switch (*response.result) {
        case Result::Success:
            return text;
        case Result::NoSuchObject:
            throw NoSuchObject("no such remote object");
        case Result::MissingObjectId:
            throw MissingObjectId("the object id was required but missing");
        case Result::NoSuchBind:
            throw NoSuchBind("no such remote binding found with name [" + bindName + "]");
        case Result::IncorrectArguments:
            throw IncorrectArguments("incorrect arguments given for [" + bindName + "] -- " + text);
        case Result::Denied:
            throw CallDenied("denied -- " + text);
        case Result::Exception:
            throw Exception("remote binding threw an exception -- " + text);
    }
    // The switch has no default, so a result that is none of its cases ends up here.
    throw std::runtime_error("internal error -- unhandled response code [" +
                             std::to_string(int(*response.result)));
}

std::string exchange(TransportClientIPC& transport, InvokeBind& request, const host::Wait& wait) {
    // Without a limit the longest time there is: the number is negative then.
    const int timeoutMs =
        int(std::min<uint64_t>(wait.limit.count(), std::numeric_limits<int>::max()));
    request.timeout_ms.set(timeoutMs);

    const auto answer = transport.sendMessage(request, wait);
    // No answer at all means that the time ran out, while an answer of another type is an error of
    // its own.
    if (!answer)
        throw CallTimeout("timed out waiting for synchronous response (" +
                          std::to_string(timeoutMs) + ")");
    const auto* response = dynamic_cast<const InvokeBindResponse*>(answer.get());
    if (!response)
        throw std::runtime_error(
            "internal error -- received response for binding invokation is of uncorrect type");
    return resultOf(*response, *request.bindName);
}

}  // namespace

// Keeps a share of the stake instead of the client, so this object may outlive the client and
// notice it in invoke().
BoundCall::BoundCall(Client& client, std::string bindName, host::Wait wait, std::string objectId,
                     bool isSecret)
    : m_stake(client.m_stake),
      m_bindName(std::move(bindName)),
      m_wait(wait),
      m_objectId(std::move(objectId)),
      m_isSecret(isSecret) {}

std::string BoundCall::invoke(std::string args, bool wantResponse) const {
    // Without a flag of the caller's, the stop flag of the current thread ends the wait. Lock and
    // answer share this one wait: exchange() gets only what the lock has left.
    const host::Waiting waiting(
        {m_wait.limit, m_wait.abort ? m_wait.abort : &AThread::current().stopFlag()});
    // Until the answer is there, so that the client stays as long.
    const auto lock = host::lockWithin(m_stake->mutex, waiting);
    if (!lock)
        throw CallTimeout("timed out waiting for exclusive access to Client");
    // Only reliable under the lock, which is why it isn't tested earlier.
    if (!m_stake->owner)
        throw std::runtime_error(
            "Call::operator() -- not initialized or Client has been destroyed");

    // Names the bind but not the arguments, which may be secret.
    DATO_LOG(Calls, Debug) << "dato::rp::Client -- invoking bind [" << m_bindName << "]";
    InvokeBind request;
    request.bindName.set(m_bindName);
    request.args.set(std::move(args));
    request.wantResponse.set(wantResponse);
    request.isSecret = m_isSecret;
    if (!m_objectId.empty())
        request.objectId.set(m_objectId);
    TransportClientIPC& transport = m_stake->owner->m_transport;
    if (wantResponse)
        return exchange(transport, request, waiting.rest());
    // Nothing comes back here, so failures in the service stay unknown to the caller.
    transport.postMessage(request);
    return {};
}

}  // namespace dato::rp
