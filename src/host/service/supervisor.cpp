#include "host/service/supervisor.h"

#include <algorithm>
#include <cstring>
#include <iostream>
#include <thread>

#include "host/clock.h"
#include "host/process.h"
#include "host/service/record.h"

namespace host {

using nlohmann::json;
using std::chrono::milliseconds;

namespace {

constexpr Wait patience{std::chrono::seconds(30)};  // with a service that should do something

void note(const std::string& service, const std::string& news) {
    std::cerr << service + ": " + news + "\n";
}

void check(ErrorCode error) {
    if (error)
        throw Failure{error};
}

Result<pid_t> startProcess(const std::vector<std::string>& command) {
    try {
        return host::start(command);
    } catch (const std::runtime_error&) {  // damaged facts about the machine
        return Failure{Error::DamagedStore};
    }
}

bool isRunning(const ServiceStatus& status) {
    return status.state != ServiceState::Stopped;
}

// Only a signal tells of a crash, also one that the process has reported itself. One that ends with
// a code of its own wants a fresh start, as after an upgrade.
std::string describeEnd(uint32_t code, bool isToldToStop, bool isRestarted) {
    const std::string number = std::to_string(code);
    const char* const signal = code > 128 ? sigabbrev_np(int(code - 128)) : nullptr;
    if (!signal && !isToldToStop)
        return "has ended itself with " + number + (isRestarted ? " and is started again" : "");
    return std::string("has ended ") +
           (isToldToStop ? "while it stopped" : "without being stopped") + ", exit code " + number +
           (signal ? " (SIG" + std::string(signal) + ")" : "");
}

}  // namespace

void Supervisor::startAll() {
    const Lock lock(m_mutex);
    for (const std::string& name : recordedServices()) {
        forgetIfDeleted(name);  // it ended together with the last supervisor
        Service& service = m_services[name];
        service.name = name;
        if (readSettings(service) == Error::ServiceUnknown)
            continue;
        watch(service);
        launch(service);
    }
}

void Supervisor::stopAll() {
    Lock lock(m_mutex);
    m_isEnding = true;
    for (auto& [name, service] : m_services) {
        service.awaitsRestart = false;
        tell(service, {ServiceControl::Stop});
    }
    m_changed.notify_all();
    waitFor(m_changed, lock, patience, [this] {
        return std::ranges::none_of(m_services,
                                    [](const auto& entry) { return entry.second.isWatched; });
    });
    for (const auto& [name, service] : m_services) {
        if (service.process) {
            note(name, "doesn't stop and is ended");
            kill(service.process);
        }
    }
}

void Supervisor::consoleConnected(uint32_t session) {
    const Lock lock(m_mutex);
    for (auto& [name, service] : m_services) {
        if (service.status.accepts & Accepts::SessionChange)
            tell(service, {ServiceControl::SessionChange, ServiceControl::ConsoleConnect, session});
    }
}

void Supervisor::answer(Pipe pipe) {
    const auto client = std::make_shared<Conversation>(std::move(pipe));
    const auto question = client->hear(patience);
    if (!question)
        return;
    json reply;
    try {
        reply = replyTo(*question, client);
    } catch (const Failure& failure) {
        reply = {{"code", failure.code}};
    } catch (const std::exception& error) {
        note("a question", error.what());
        reply = {{"code", Error::BadData}};
    }
    if (!reply.is_null())
        client->say(reply);
}

json Supervisor::replyTo(const json& question, const Client& client) {
    using Handler = json (Supervisor::*)(const json&, const Client&);
    static const std::map<std::string, Handler> handlers = {
        {"start", &Supervisor::start},    {"control", &Supervisor::control},
        {"status", &Supervisor::status},  {"forget", &Supervisor::forget},
        {"serve", &Supervisor::serve},    {"report", &Supervisor::report},
        {"handled", &Supervisor::handled}};
    json reply = (this->*handlers.at(question.at("ask")))(question, client);
    if (!reply.is_null())
        reply["code"] = Error::None;
    return reply;
}

json Supervisor::start(const json& question, const Client&) {
    Lock lock(m_mutex);
    Service& service = serviceOf(question);
    if (!isServiceInstalled(service.name))
        throw Failure{Error::ServiceMarkedForDeletion};

    // One that has stopped may still be on its way out.
    if (waitFor(m_changed, lock, patience,
                [&] { return !service.process || isRunning(service.status); }))
        throw Failure{Error::ServiceSilent};
    if (service.process)
        throw Failure{Error::ServiceRunning};

    watch(service);
    check(launch(service, question.at("arguments")));
    m_changed.wait(lock, [&] { return service.hasAnswered || !service.process; });
    check(service.hasAnswered ? Error::None : Error::ServiceSilent);
    return json::object();
}

json Supervisor::control(const json& question, const Client&) {
    const auto control = question.at("control").get<ServiceControl>();
    Lock lock(m_mutex);
    Service& service = serviceOf(question);
    if (service.awaitsRestart && control.code == ServiceControl::Stop) {
        service.awaitsRestart = false;
        m_changed.notify_all();
        return json::object();
    }
    m_changed.wait(lock, [&] { return service.hasAnswered || !service.process; });
    check(tell(service, control));

    const pid_t process = service.process;
    const unsigned number = service.told;
    if (waitFor(m_changed, lock, patience,
                [&] { return service.handled >= number || service.process != process; }))
        throw Failure{Error::ServiceSilent};
    return json::object();
}

json Supervisor::status(const json& question, const Client&) {
    const Wait wait{milliseconds(question.at("wait").get<int64_t>())};
    Lock lock(m_mutex);
    const Service& service = serviceOf(question);
    waitFor(m_changed, lock, wait, [&] { return !isRunning(service.status); });
    return {{"status", service.status}};
}

json Supervisor::forget(const json& question, const Client&) {
    const Lock lock(m_mutex);
    Service& service = serviceOf(question);
    service.awaitsRestart = false;
    m_changed.notify_all();
    if (!service.process)
        check(forgetIfDeleted(service.name));
    return json::object();
}

json Supervisor::serve(const json&, const Client& client) {
    const Lock lock(m_mutex);
    Service& service = serviceOf(client);
    client->say({{"code", Error::None}, {"arguments", service.arguments}});
    service.controls = client;
    service.hasAnswered = true;
    if (m_isEnding)
        tell(service, {ServiceControl::Stop});
    m_changed.notify_all();
    return nullptr;
}

json Supervisor::report(const json& question, const Client& client) {
    const Lock lock(m_mutex);
    question.at("status").get_to(serviceOf(client).status);
    m_changed.notify_all();
    return json::object();
}

json Supervisor::handled(const json&, const Client& client) {
    const Lock lock(m_mutex);
    ++serviceOf(client).handled;
    m_changed.notify_all();
    return json::object();
}

// While the disk doesn't give them, the last ones hold. ServiceUnknown: it has none any more.
ErrorCode Supervisor::readSettings(Service& service) {
    const auto record = readRecord(service.name);
    if (record && record->isDeleted)
        return Error::ServiceUnknown;
    if (record)
        service.settings = record->settings;
    else if (record.code() == Error::ServiceUnknown || service.settings.command.empty())
        return record.code();
    return Error::None;
}

Supervisor::Service& Supervisor::serviceOf(const json& question) {
    const std::string name = question.at("service");
    check(readRecord(name).code());
    Service& service = m_services[name];
    service.name = name;
    return service;
}

// Nobody else can have the process that was started for a service.
Supervisor::Service& Supervisor::serviceOf(const Client& client) {
    const auto peer = client->peer();
    const auto found = std::ranges::find_if(m_services, [&](const auto& entry) {
        return peer && entry.second.process == peer->process;
    });
    if (found == m_services.end())
        throw Failure{Error::NotAService};
    return found->second;
}

ErrorCode Supervisor::launch(Service& service, const std::vector<std::string>& arguments) {
    if (m_isEnding)
        return Error::NoSupervisor;
    if (const ErrorCode error = readSettings(service))
        return error;
    const auto process = startProcess(service.settings.command);
    if (!process) {
        note(service.name, "can't start: " + errorText(process.code()));
        return process.code();
    }
    service.process = *process;
    service.status = {ServiceState::StartPending};
    service.arguments = {service.name};
    service.arguments.insert(service.arguments.end(), arguments.begin(), arguments.end());
    service.hasAnswered = false;
    service.told = service.handled = 0;
    service.awaitsRestart = service.isToldToStop = false;
    m_changed.notify_all();
    return Error::None;
}

ErrorCode Supervisor::tell(Service& service, const ServiceControl& control) {
    if (!service.controls || !isRunning(service.status))
        return Error::ServiceNotRunning;
    ++service.told;
    service.isToldToStop |=
        control.code == ServiceControl::Stop || control.code == ServiceControl::Shutdown;
    return service.controls->say(control);
}

void Supervisor::watch(Service& service) {
    if (!service.isWatched)
        std::thread([this, &service] { keepRunning(service); }).detach();
    service.isWatched = true;
}

void Supervisor::keepRunning(Service& service) {
    Lock lock(m_mutex);
    while (waitForFailure(service, lock) && waitForRestart(service, lock)) {
        if (!service.process)  // nobody else has started it meanwhile
            launch(service);
    }
    service.isWatched = false;
    forgetIfDeleted(service.name);
    m_changed.notify_all();
}

bool Supervisor::isToRestart(Service& service) {
    return !m_isEnding && readSettings(service) != Error::ServiceUnknown &&
           !service.settings.restartDelays.empty();
}

// False: it is to stay as it is.
bool Supervisor::waitForFailure(Service& service, Lock& lock) {
    const pid_t process = service.process;
    if (!process)
        return isToRestart(service);  // couldn't be started
    lock.unlock();
    auto exitCode = waitFor(process, {patience.limit, &service.hasAnswered});
    if (exitCode.code() == Error::TimedOut) {
        note(service.name, "doesn't answer and is ended");
        kill(process);
    }
    if (!exitCode)
        exitCode = waitFor(process, {});
    lock.lock();

    const bool hasFailed = isRunning(service.status) || service.status.exitCode != 0;
    if (isRunning(service.status))
        service.status = {.exitCode = exitCode ? *exitCode : exitCode.code()};
    const bool isRestarted = hasFailed && !service.isToldToStop && isToRestart(service);
    if (hasFailed)
        note(service.name, describeEnd(service.status.exitCode, service.isToldToStop, isRestarted));
    service.process = 0;
    service.controls.reset();
    m_changed.notify_all();
    return isRestarted;
}

// False: somebody doesn't want it any more.
bool Supervisor::waitForRestart(Service& service, Lock& lock) {
    const ServiceSettings& settings = service.settings;
    const auto now = monotonicTime();
    if (now - service.lastFailure >= settings.resetPeriod)
        service.failures = 0;
    service.lastFailure = now;
    const size_t last = settings.restartDelays.size() - 1;
    const milliseconds delay = settings.restartDelays[std::min(service.failures++, last)];

    service.awaitsRestart = true;
    const ErrorCode over =
        waitFor(m_changed, lock, Wait{delay}, [&] { return !service.awaitsRestart; });
    service.awaitsRestart = false;
    return over || service.process;
}

}  // namespace host
