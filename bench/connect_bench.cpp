#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdlib>

#include "config/ini_file_config_db.h"
#include "config/testing.h"
#include "net/connection_factory.h"
#include "peers/server.h"

// The way to an appliance that can be reached directly, up to its consent to another protocol,
// beside curl with the same request. Curl's time is its own account, without the start of the
// program.

namespace {

using Seconds = std::chrono::duration<double>;

void connect(benchmark::State& state) {
    const host::TestHost machine;
    const host::TestCertificates certificates(machine);
    certificates.make("server", "/CN=Server", {"subjectAltName=DNS:localhost"});
    TestSite site;
    site.trust({certificates.der("server")});
    peers::Server server([&](CTCPSocket& client) {
        const auto secure = peers::startTLS(client, peers::identity(certificates, "server"));
        peers::readHead(*secure);
        peers::send(*secure, "HTTP/1.1 101 Switching Protocols\r\n\r\n");
    });
    const std::string host = "localhost:" + std::to_string(server.port());

    CINIFileConfigDB store(machine.path() + "proxy.ini");
    CConnectionFactory factory(store, "Proxy", nullptr, 's');
    factory.setAllowAutoProxy(false);

    Seconds ours{}, curl{};
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        if (!factory.connectApp({host}, "thin", {}).socket)
            state.SkipWithError("no connection");
        ours += std::chrono::steady_clock::now() - start;

        const auto done =
            host::run({"curl", "--silent", "--http1.1", "--cacert", certificates.pem("server"),
                       "--header", "Connection: upgrade", "--header", "Upgrade: thin",
                       "--write-out", "%{time_starttransfer}", "https://" + host + "/ns"});
        curl += Seconds(std::atof(done->text.c_str()));
    }
    state.counters["time/curl"] = ours / curl;
}
BENCHMARK(connect)->Unit(benchmark::kMillisecond)->MinTime(3);

}  // namespace
