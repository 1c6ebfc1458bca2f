#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <csignal>
#include <cstdio>
#include <fstream>
#include <nlohmann/json.hpp>
#include <thread>

#include "config/site_settings.h"
#include "host/test_certificates.h"
#include "laspio/connection.h"
#include "laspio/socket_event_loop.h"
#include "peers/server.h"
#include "socket/tls_socket.h"
#include "text/escaped_text.h"
#include "thin/harlen_client.h"
#include "thin/testing.h"

namespace {

// The program in tests/appliance.
class Appliance {
public:
    explicit Appliance(const host::TestHost& machine) {
        const std::string commands = machine.path() + "commands";
        mkfifo(commands.c_str(), 0600);
        const std::string program = std::string(getenv("VORLA_SOURCE")) + "/tests/appliance";
        m_events = popen(("exec python3 " + program + " --json <" + commands).c_str(), "re");
        m_commands.open(commands);
    }
    ~Appliance() {
        m_commands.close();  // it ends
        pclose(m_events);
    }

    void tell(const nlohmann::json& command) { m_commands << command << std::endl; }

    // The next event of that name. It has no complaints until then.
    nlohmann::json wait(const std::string& name) {
        std::string line;
        while (true) {
            const int character = fgetc(m_events);
            if (character == EOF)
                throw std::runtime_error("the appliance ended before " + name);
            if (character != '\n') {
                line += char(character);
                continue;
            }
            const auto event = nlohmann::json::parse(std::exchange(line, {}));
            EXPECT_NE(event["event"], "complaint") << event;
            EXPECT_NE(event["event"], "error") << event;
            if (event["event"] == name)
                return event;
        }
    }

private:
    std::ofstream m_commands;
    FILE* m_events;
};

TEST(ThinSession, isUnderstoodByTheAppliance) {
    signal(SIGPIPE, SIG_IGN);
    const host::TestHost machine;
    Appliance appliance(machine);
    const auto listening = appliance.wait("listening");
    setSiteSetting("CACERT",
                   escapedVectorToText({host::TestCertificates::run(
                       {"openssl", "x509", "-in", listening["authority"], "-outform", "DER"})}));

    auto socket = std::make_unique<CTCPSSLClientSocket>();
    ASSERT_TRUE(socket->connect("localhost", listening["port"]));
    EXPECT_TRUE(socket->isVerified());
    peers::send(*socket,
                "GET /ns HTTP/1.1\r\nConnection: upgrade\r\nhost: localhost\r\n"
                "Upgrade: tolvane support desk harlen client full thin\r\n\r\n");
    EXPECT_THAT(peers::readHead(*socket), testing::StartsWith("HTTP/1.1 101 "));

    ThinProtocolClient session;
    ThinHarlenClient harlen(session);
    signals::has_slots slots;
    const auto logIn = [&harlen](const std::string& computer) {
        harlen.sendAuthenticate("KEY", computer, "10.0.0.1", "1;2;3;", "TOKEN", "", "winNT-64",
                                {{"id", 7}});
    };
    harlen.eventUnharl.connect(&slots, logIn);

    laspio::SocketEventLoop loop;
    auto connection = std::make_unique<laspio::Connection>(
        std::make_unique<laspio::TCPStream>(std::move(socket)));
    connection->addProtocolHandler(std::make_unique<TestHandler>(session));
    session.setCompressionEnabled(true);
    session.start();
    logIn(std::string(150, 'x'));
    loop.addConnection(std::move(connection));
    std::thread thread([&] { loop.run(); });

    EXPECT_EQ(appliance.wait("thinControlSetEnvironment")["compressed"], false);
    // Each login refers to what the one before it has said. The appliance asks for the next by a
    // text for which it packs its own messages, too.
    for (const char letter : {'x', 'y', 'z'}) {
        const std::string computer(150, letter);
        if (letter != 'x')
            appliance.tell({{"send", "thinHarlenUnharl"}, {"reason", computer}});
        const auto login = appliance.wait("thinHarlenAuthenticate");
        EXPECT_EQ(login["compressed"], true);
        EXPECT_EQ(login["computerName"], computer);
        EXPECT_EQ(login["version"], "1;2;3;");
        EXPECT_EQ(login["systemId"], nlohmann::json({{"id", 7}}));
    }
    loop.stop();
    thread.join();
    clearSiteSettings();
}

}  // namespace
