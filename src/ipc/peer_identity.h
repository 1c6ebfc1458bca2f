#pragma once

#include <sys/types.h>

#include <stdexcept>
#include <string>

#include "host/pipe.h"
#include "platform/path.h"

namespace ipc {

// Who is at the other end of a local connection.
struct PeerIdentity {
    pid_t pid = 0;    // 0: nobody known
    std::string uid;  // as host::userId() writes it; "unknown-" and zeros when it can't be had
    CPath bin;        // the program that runs there; empty when it can't be had
    std::string accountableUser;  // whom to count it with, see host/user.h
};

// There is no identity at all.
class PeerIdentityError : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

PeerIdentity computePeerIdentity(const host::Pipe& pipe);

}  // namespace ipc
