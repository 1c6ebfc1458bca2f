/*
 * Turns calls into questions to the supervisor, changes of the records, or both. Each question has
 * a connection of its own, made by ask, which also checks the code in the answer. Only runService
 * keeps that connection, to hear controls on it. Creating and changing a service touch just its
 * record, while deleting marks the record first and tells the supervisor afterwards.
 */
#include "host/service/service.h"

#include <atomic>
#include <thread>
#include <utility>

#include "host/crash.h"
#include "host/service/conversation.h"
#include "host/service/record.h"

namespace host {

using nlohmann::json;
using std::chrono::milliseconds;

namespace {

// Holds the conversation too, so that the connection lasts as long as the caller keeps the answer.
struct Answer {
    Conversation supervisor;  // which goes on for a service
    json content;
};

// The supervisor needs half a minute to give a service up.
constexpr Wait answerTime{std::chrono::seconds(60)};

Result<Answer> ask(const json& question, const Wait& wait = answerTime) {
    auto pipe = Pipe::connect(supervisorPipe);
    // No pipe to connect to means that no supervisor listens.
    if (!pipe)
        return Failure{pipe.code() == Error::NotFound ? ErrorCode(Error::NoSupervisor)
                                                      : pipe.code()};
    Conversation supervisor(*std::move(pipe));
    if (const ErrorCode error = supervisor.say(question))
        return Failure{error};
    auto content = supervisor.hear(wait);
    if (content.code() == Error::TimedOut)
        return Failure{Error::ServiceSilent};
    if (!content)
        return Failure{content.code()};
    // An answer without a code counts as BadData, not as success.
    if (const ErrorCode error = content->value("code", ErrorCode(Error::BadData)))
        return Failure{error};
    return Answer{std::move(supervisor), *std::move(content)};
}

ErrorCode order(const json& question) {
    return ask(question).code();
}

}  // namespace

ErrorCode runService(std::function<void(const std::vector<std::string>&)> body,
                     const std::function<void(const ServiceControl&)>& handler) {
    auto start = ask({{"ask", "serve"}});
    // Whatever goes wrong here, even a missing supervisor, is told as NotAService.
    if (!start)
        return Error::NotAService;
    Conversation& supervisor = start->supervisor;

    std::atomic<bool> hasEnded = false;
    std::thread service([&, arguments = start->content.at("arguments")] {
        prepareThreadForCrash();
        body(arguments);
        // Set before the conversation ends, because that end releases the loop below. The other
        // way round, the handler could get a Stop after the body has returned.
        hasEnded = true;
        supervisor.end();
    });
    // One control at a time: the next is heard only when the handler has returned and "handled"
    // has been sent, on a separate connection. So a handler that blocks holds up all later
    // controls.
    while (const auto control = supervisor.hear({})) {
        handler(control->get<ServiceControl>());
        order({{"ask", "handled"}});
    }
    // The conversation broke off while the body still runs. The handler has to make the body
    // return now, or join waits forever.
    if (!hasEnded)
        handler({ServiceControl::Stop});
    service.join();
    return Error::None;
}

ErrorCode reportStatus(const ServiceStatus& status) {
    return order({{"ask", "report"}, {"status", status}});
}

ErrorCode createService(std::string_view name, const ServiceSettings& settings) {
    if (const auto forced = forcedFailure("service.create"))
        return *forced;
    return changeRecord(name, [&](auto& record) -> ErrorCode {
        // A deleted service keeps its name until its record is removed, and the caller learns
        // which of the two is in the way.
        if (record)
            return record->isDeleted ? Error::ServiceMarkedForDeletion : Error::ServiceExists;
        record = ServiceRecord{settings};
        return Error::None;
    });
}

ErrorCode changeService(std::string_view name,
                        const std::function<void(ServiceSettings&)>& change) {
    if (const auto forced = forcedFailure("service.change"))
        return *forced;
    return changeRecord(name, [&](auto& record) -> ErrorCode {
        if (!record)
            return Error::ServiceUnknown;
        if (record->isDeleted)
            return Error::ServiceMarkedForDeletion;
        // Runs while the folder is locked, so it should be brief: others give up after ten
        // seconds.
        change(record->settings);
        return Error::None;
    });
}

ErrorCode deleteService(std::string_view name) {
    if (const auto forced = forcedFailure("service.delete"))
        return *forced;
    const ErrorCode error = changeRecord(name, [](auto& record) -> ErrorCode {
        if (!record)
            return Error::ServiceUnknown;
        // Sets the mark and looks at what it was. A second deletion finds true and fails, so
        // nothing is stored again.
        return std::exchange(record->isDeleted, true) ? Error::ServiceMarkedForDeletion
                                                      : Error::None;
    });
    if (error)
        return error;
    // Without a supervisor nobody else would remove the record, so it goes here. Other failures of
    // this order aren't passed on, as the service is marked by then.
    if (order({{"ask", "forget"}, {"service", name}}) == Error::NoSupervisor)
        return forgetIfDeleted(name);
    return Error::None;
}

bool isServiceInstalled(std::string_view name) {
    const auto record = readRecord(name);
    return record && !record->isDeleted;
}

ErrorCode startService(std::string_view name, const std::vector<std::string>& arguments) {
    if (const auto forced = forcedFailure("service.start"))
        return *forced;
    return order({{"ask", "start"}, {"service", name}, {"arguments", arguments}});
}

ErrorCode controlService(std::string_view name, uint32_t code) {
    if (const auto forced = forcedFailure("service.control"))
        return *forced;
    return order({{"ask", "control"}, {"service", name}, {"control", ServiceControl{code}}});
}

Result<ServiceStatus> queryService(std::string_view name) {
    // A limit of 0 asks for the state as it is now.
    return waitForStop(name, {milliseconds(0)});
}

Result<ServiceStatus> waitForStop(std::string_view name, const Wait& wait) {
    if (const auto forced = forcedFailure("service.query"))
        return Failure{*forced};
    // The supervisor does the waiting, so its answer gets 60 seconds on top: a limit of 30 s is
    // waited for 90 s here. A negative limit means no limit and has to stay negative; -1 ms plus a
    // minute would become a limit of 59,999 ms.
    const bool isLimited = wait.limit >= milliseconds(0);
    const auto answer = ask({{"ask", "status"}, {"service", name}, {"wait", wait.limit.count()}},
                            {isLimited ? wait.limit + answerTime.limit : wait.limit, wait.abort});
    if (!answer)
        return Failure{answer.code()};
    return answer->content.at("status").get<ServiceStatus>();
}

}  // namespace host
