#pragma once

// Sockets report Winsock numbers, 10061 for a refused connection. A raw errno must not get out: 101
// is an unreachable network there and "cancelled" among the results of a connection attempt.
namespace host {

int socketError(int errnoNumber);

// Call the first one right after a failed call. It keeps the error for the calling thread, so that
// closing the socket doesn't disturb it.
int keepSocketError();
int lastSocketError();

}  // namespace host
