#include "peers/appliance.h"

#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/socket.h>

#include <algorithm>
#include <stdexcept>

#include "host/process.h"
#include "host/socket_wait.h"
#include "host/test_certificates.h"
#include "host/testing.h"

namespace peers {

namespace {

using namespace std::chrono_literals;

// Starts the program with one line to us for its input and output.
pid_t start(std::vector<std::string> command, host::Descriptor& line) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw std::runtime_error("no line to the appliance");
    line = host::Descriptor(ends[0]);
    const host::Descriptor its(ends[1]);

    std::vector<char*> arguments;
    for (std::string& argument : command)
        arguments.push_back(argument.data());
    arguments.push_back(nullptr);

    pid_t process;
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, its.get(), STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, its.get(), STDOUT_FILENO);
    const int error =
        posix_spawnp(&process, arguments[0], &files, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    if (error != 0)
        throw std::runtime_error("the appliance can't be started");
    return process;
}

}  // namespace

Appliance::Appliance(const host::TestHost& machine, TestSite& site)
    : m_process(start({"python3", host::sourceFile("tests/appliance"), "--json", "--certificates",
                       machine.path() + "appliance"},
                      m_line)) {
    const Event listening = wait("listening");
    m_port = listening["port"];
    site.set("HOSTS", host());
    site.trust({host::TestCertificates::run(
        {"openssl", "x509", "-in", listening["authority"], "-outform", "DER"})});
}

Appliance::~Appliance() {
    shutdown(m_line.get(), SHUT_WR);  // it ends
    const host::Waiting waiting({1min});
    while (!read(waiting).is_null())
        ;
    if (!host::waitFor(m_process, waiting.rest()))
        host::kill(m_process);
}

void Appliance::tell(const Actions& actions) {
    send({{"do", actions}});
}

void Appliance::on(const std::string& event, const Actions& actions) {
    send({{"on", event}, {"do", actions}});
}

void Appliance::once(const std::string& event, const Actions& actions) {
    send({{"once", event}, {"do", actions}});
}

Appliance::Event Appliance::wait(std::initializer_list<std::string> events) {
    const host::Waiting waiting({1min});
    while (true) {
        if (m_events.empty())
            m_events.push_back(read(waiting));
        const Event event = std::move(m_events.front());
        m_events.pop_front();
        if (event.is_null())
            throw std::runtime_error("the appliance tells of no " + *events.begin());
        if (std::ranges::count(events, event["event"].get<std::string>()) > 0)
            return event;
    }
}

void Appliance::send(const Event& command) {
    const std::string line = command.dump() + "\n";
    ::send(m_line.get(), line.data(), line.size(), MSG_NOSIGNAL);
    // What the test does next mustn't overtake it.
    const host::Waiting waiting({1min});
    while (true) {
        Event event = read(waiting);
        if (event.is_null())
            throw std::runtime_error("the appliance doesn't listen");
        if (event["event"] == "done")
            return;
        m_events.push_back(std::move(event));
    }
}

Appliance::Event Appliance::read(const host::Waiting& waiting) {
    size_t end;
    while ((end = m_received.find('\n')) == std::string::npos) {
        host::Watched watched{m_line.get(), true, false};
        char piece[4096];
        const ssize_t size = host::waitForSockets({&watched, 1}, waiting.rest()) > 0
                                 ? recv(m_line.get(), piece, sizeof piece, 0)
                                 : 0;
        if (size <= 0)
            return nullptr;
        m_received.append(piece, size_t(size));
    }
    Event event = Event::parse(m_received.substr(0, end));
    m_received.erase(0, end + 1);
    if (event["event"] == "complaint" || event["event"] == "error")
        ADD_FAILURE() << event;
    return event;
}

}  // namespace peers
