/*
 * Starts a TLS server on this machine that sends a large body to each client, and downloads it in
 * turns with this program's HTTP classes and with OpenSSL alone. One pair of readers drops the
 * bytes, the other keeps the whole body in memory. The response states no length, so the end of
 * the connection ends the body, and a download that comes up short is reported as an error.
 */
#include <benchmark/benchmark.h>
#include <fcntl.h>

#include <ctime>
#include <vector>

#include "host/openssl.h"
#include "peers/server.h"
#include "socket/http_request.h"

// A large download over TLS, read as an HTTP response, beside the bare calls of OpenSSL on the same
// server. Counted is how long the reading thread works: what else the machine does, the server
// included, would hide the difference.

namespace {

constexpr size_t bodySize = 60 << 20;
constexpr host::Wait wait{std::chrono::minutes(1)};

// The clock of the calling thread stands still while this thread waits for data. A reader must
// therefore do its work in the thread that calls it: what it gave to another wouldn't be counted.
double secondsOfWork() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

size_t downloadWithOurs(uint16_t port) {
    CTCPSSLClientSocket socket;
    socket.connect("localhost", port);
    CHTTPResponse response =
        CHTTPRequest("localhost", CHTTPRequest::Get11, "/").beginResponse(socket, wait);
    // As large as the piece in `readWithOpenssl`, so that both ask for the same amount per call.
    std::vector<char> piece(16384);
    size_t size = 0;
    while (const int count = response.read(piece.data(), int(piece.size())))
        size += size_t(count);
    return size;
}

// Gives the bytes to `take`, piece by piece.
template <class Take>
void readWithOpenssl(uint16_t port, Take take) {
    CTCPSocket socket;
    socket.connect("localhost", port);
    // Without this, SSL_read could return -1 just because no data is there yet, and the loop below
    // would take that for the end.
    fcntl(int(socket.getHandle()), F_SETFL, 0);  // blocking
    const host::openssl::Owned<SSL_CTX, SSL_CTX_free> context(SSL_CTX_new(TLS_client_method()));
    // Freed before its context and before the socket closes, as locals go in reverse order.
    // SSL_set_fd leaves the handle to the socket.
    const host::openssl::Owned<SSL, SSL_free> connection(SSL_new(context.get()));
    SSL_set_fd(connection.get(), int(socket.getHandle()));
    SSL_connect(connection.get());
    SSL_write(connection.get(), "GET / HTTP/1.1\r\n\r\n", 18);
    std::vector<char> piece(16384);
    int count;
    // Zero or less is the end or an error. Which of them it was shows in the size that `compare`
    // checks.
    while ((count = SSL_read(connection.get(), piece.data(), int(piece.size()))) > 0)
        take(piece.data(), size_t(count));
}

size_t downloadWithOpenssl(uint16_t port) {
    size_t size = 0;
    // Counts the head of the response too, 19 bytes here, which is why `compare` asks for at least
    // the size of the body and not for exactly that.
    readWithOpenssl(port, [&](const char*, size_t count) { size += count; });
    return size;
}

size_t keepWithOurs(uint16_t port) {
    CTCPSSLClientSocket socket;
    socket.connect("localhost", port);
    return CHTTPRequest("localhost", CHTTPRequest::Get11, "/")
        .exchange(socket, wait)
        .getBody()
        .size();
}

size_t keepWithOpenssl(uint16_t port) {
    std::string text;
    readWithOpenssl(port, [&](const char* piece, size_t count) { text.append(piece, count); });
    return text.size();
}

using Read = size_t (*)(uint16_t port);

void compare(benchmark::State& state, Read readOurs, Read readOpenssl) {
    const host::TestHost machine;
    const host::TestCertificates certificates(machine);
    certificates.make("server", "/CN=Server");
    const std::string body(bodySize, 'x');
    // Runs for each connection, so twice per iteration. It refers to the certificates and the
    // body, which are declared before the server and so outlive it.
    peers::Server server([&](CTCPSocket& client) {
        const auto secure = peers::startTLS(client, peers::identity(certificates, "server"));
        peers::readHead(*secure);
        peers::send(*secure, "HTTP/1.1 200 OK\r\n\r\n");
        peers::send(*secure, body);
    });
    const auto timed = [&](Read read, double& seconds) {
        // Connecting and the TLS handshake are included on both sides.
        const double start = secondsOfWork();
        if (read(server.port()) < bodySize)
            state.SkipWithError("the body isn't complete");
        seconds += secondsOfWork() - start;
    };
    double ours = 0, openssl = 0;
    for (auto _ : state) {
        timed(readOurs, ours);
        timed(readOpenssl, openssl);
    }
    // Above one, ours needs less processor time than the bare calls.
    state.counters["speed/SSL_read"] = openssl / ours;
}
BENCHMARK_CAPTURE(compare, download, downloadWithOurs, downloadWithOpenssl)
    ->Unit(benchmark::kMillisecond)
    ->MinTime(3);
BENCHMARK_CAPTURE(compare, bodyInMemory, keepWithOurs, keepWithOpenssl)
    ->Unit(benchmark::kMillisecond)
    ->MinTime(3);

}  // namespace
