#pragma once

#include <sys/types.h>

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "host/service/conversation.h"
#include "host/service/service.h"

namespace host {

// Runs the registered services and answers who asks about them. For harlen-services only.
//
// Every running service has a thread that sleeps until its process ends, and every question has
// one, as it may have to wait for a service. They end with the process, so an object never does.
class Supervisor {
public:
    void startAll();
    // Asks all to stop, and ends those that take too long.
    void stopAll();

    void answer(Pipe client);  // a question, on a thread of its own
    void consoleConnected(uint32_t session);

private:
    struct Service {
        std::string name;
        ServiceSettings settings{.restartDelays = {std::chrono::seconds(5)}};  // as last read
        pid_t process = 0;                                                     // 0: none
        ServiceStatus status;
        std::vector<std::string> arguments;
        bool isWatched = false;  // has its thread
        bool awaitsRestart = false;
        bool isToldToStop = false;

        // Once the process has said that it is a service.
        AbortFlag hasAnswered = false;
        std::shared_ptr<Conversation> controls;
        unsigned told = 0, handled = 0;

        size_t failures = 0;
        std::chrono::microseconds lastFailure{};
    };
    using Client = std::shared_ptr<Conversation>;
    using Json = nlohmann::json;
    using Lock = std::unique_lock<std::mutex>;

    // What can be asked. They throw a Failure, or return what the answer has besides success;
    // null: it has been given.
    Json start(const Json& question, const Client&);
    Json control(const Json& question, const Client&);
    Json status(const Json& question, const Client&);
    Json forget(const Json& question, const Client&);
    Json serve(const Json&, const Client& service);
    Json report(const Json& question, const Client& service);
    Json handled(const Json&, const Client& service);
    Json replyTo(const Json& question, const Client& client);

    // With the lock held.
    static ErrorCode readSettings(Service& service);
    Service& serviceOf(const Json& question);
    Service& serviceOf(const Client& client);
    ErrorCode launch(Service& service, const std::vector<std::string>& arguments = {});
    ErrorCode tell(Service& service, const ServiceControl& control);
    void watch(Service& service);

    // On the service's thread.
    void keepRunning(Service& service);
    bool isToRestart(Service& service);
    bool waitForFailure(Service& service, Lock& lock);
    bool waitForRestart(Service& service, Lock& lock);

    std::mutex m_mutex;
    std::condition_variable m_changed;  // any of these
    std::map<std::string, Service> m_services;
    bool m_isEnding = false;
};

}  // namespace host
