/*
 * Works out who is at the other end of a pipe. Without the peer's process there is no identity and
 * it throws; a missing program or user just leaves its field without a real value.
 */
#include "ipc/peer_identity.h"

#include "host/process.h"
#include "log/log.h"
#include "platform/guid.h"

namespace ipc {

namespace {

host::Result<std::string> programOf(pid_t process) {
    if (const auto forced = host::forcedFailure("pipe.program"))
        return host::Failure{*forced};
    return host::programOf(process);
}

}  // namespace

PeerIdentity computePeerIdentity(const host::Pipe& pipe) {
    const auto peer = pipe.peer();
    if (!peer)
        throw PeerIdentityError("PeerIdentity failed to get pid -- " +
                                host::errorText(peer.code()));

    PeerIdentity identity{peer->process, peer->userId, {}, peer->accountableUser};
    // A failure here is logged and leaves bin empty; the process and user already found still
    // count.
    if (const auto program = programOf(peer->process))
        identity.bin = *program;
    else
        LOG(UTIL, DBG1) << "failed to map pid to binary path -- PeerIdentity::bin (1) failed to "
                           "get path for pid "
                        << peer->process << " -- " << host::errorText(program.code());

    if (const auto forced = host::forcedFailure("pipe.user")) {
        LOG(UTIL, ERROR) << "could not open process to get identity.uid -- " << *forced;
        // Replaces the uid taken from the pipe. A default CGuid is written as zeros, so this can't
        // equal a real user's id.
        identity.uid = "unknown-" + CGuid().toString();
    }
    return identity;
}

}  // namespace ipc
