#pragma once

#include <stdexcept>

// Why a remote call or a subscription has failed. The transport throws errors of its own when there
// is no connection, all of them std::runtime_error.
namespace dato::rp {

class CallFailure : public std::runtime_error {
    using std::runtime_error::runtime_error;
};
class CallTimeout : public CallFailure {
    using CallFailure::CallFailure;
};
class NoSuchObject : public CallFailure {
    using CallFailure::CallFailure;
};
class MissingObjectId : public CallFailure {
    using CallFailure::CallFailure;
};
class NoSuchBind : public CallFailure {
    using CallFailure::CallFailure;
};
class IncorrectArguments : public CallFailure {
    using CallFailure::CallFailure;
};
class CallDenied : public CallFailure {
    using CallFailure::CallFailure;
};

// The call has reached its handler, which threw. So it is no CallFailure.
class Exception : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

class SubscribeFailure : public std::runtime_error {
    using std::runtime_error::runtime_error;
};
class NoSuchPublish : public SubscribeFailure {
    using SubscribeFailure::SubscribeFailure;
};
class SubscribeDenied : public SubscribeFailure {
    using SubscribeFailure::SubscribeFailure;
};
class SubscribeTimeout : public SubscribeFailure {
    using SubscribeFailure::SubscribeFailure;
};

}  // namespace dato::rp
