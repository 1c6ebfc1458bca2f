/*
 * Keeps each registered service as a JSON text in one folder of the machine's root, and lists,
 * reads and changes these texts. Reading takes no lock of its own. Changes go through
 * changeRecord, which locks the whole folder, reads the record, lets the caller edit a copy and
 * then writes or removes the file. As it reads first, a bad name is refused before anything is
 * written.
 */
#include "host/service/record.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "host/files.h"
#include "host/root.h"
#include "text/json.h"

namespace host {

using nlohmann::json;
using std::chrono::milliseconds;
using std::chrono::seconds;

namespace {

constexpr std::string_view ending = ".json";

std::string folder() {
    return makeFolder(machineRoot() + "services/", 0755);
}

// A name becomes part of a path.
bool isName(std::string_view name) {
    // Without separators and leading dots a name can't lead out of the folder: "../agent" fails at
    // its first character.
    return !name.empty() && name.front() != '.' && name.find_first_of("/\\") == name.npos &&
           name.find('\0') == name.npos;
}

std::string pathOf(std::string_view name) {
    return folder().append(name).append(ending);
}

json toJson(const ServiceRecord& record) {
    const ServiceSettings& settings = record.settings;
    json delays = json::array();
    for (const milliseconds delay : settings.restartDelays)
        delays.push_back(delay.count());
    return {{"displayName", settings.displayName},         {"command", settings.command},
            {"description", settings.description},         {"restartDelays", delays},
            {"resetPeriod", settings.resetPeriod.count()}, {"deleted", record.isDeleted}};
}

// Only the command is required. A missing one, or a value of the wrong type, throws, which
// readRecord reports as DamagedStore. Without "restartDelays" the list stays empty.
ServiceRecord fromJson(const json& stored) {
    ServiceRecord record;
    ServiceSettings& settings = record.settings;
    stored.at("command").get_to(settings.command);
    settings.displayName = stored.value("displayName", "");
    settings.description = stored.value("description", "");
    // A negative delay counts as none: -5 becomes 0 ms.
    for (const int64_t delay : stored.value("restartDelays", std::vector<int64_t>()))
        settings.restartDelays.emplace_back(std::max<int64_t>(delay, 0));
    settings.resetPeriod = seconds(stored.value("resetPeriod", int64_t(0)));
    record.isDeleted = stored.value("deleted", false);
    return record;
}

}  // namespace

std::vector<std::string> recordedServices() {
    std::vector<std::string> names;
    for (const std::string& file : namesIn(folder())) {
        // The lock file lies in the same folder and is skipped, as it lacks the ending.
        if (file.ends_with(ending) && isName(file))
            names.push_back(file.substr(0, file.size() - ending.size()));
    }
    std::ranges::sort(names);
    return names;
}

Result<ServiceRecord> readRecord(std::string_view name) {
    if (!isName(name))
        return Failure{Error::BadName};
    const auto text = readFile(pathOf(name));
    // Only a missing file means an unknown service. Other failures keep their code, or
    // changeRecord would take an unreadable record for none and createService could write over it.
    if (!text)
        return Failure{text.code() == Error::NotFound ? ErrorCode(Error::ServiceUnknown)
                                                      : text.code()};
    try {
        return fromJson(parseJson(*text));
    } catch (const json::exception&) {
        return Failure{Error::DamagedStore};
    }
}

ErrorCode changeRecord(std::string_view name,
                       const std::function<ErrorCode(std::optional<ServiceRecord>&)>& change) {
    // Taken before the record is read, so that two changes can't start from the same state and one
    // undo the other.
    const auto lock = FileLock::take(folder() + ".lock", {seconds(10)});
    if (!lock)
        return lock.code();
    const auto stored = readRecord(name);
    if (!stored && stored.code() != Error::ServiceUnknown)
        return stored.code();

    auto record = stored ? std::optional(*stored) : std::nullopt;
    if (const ErrorCode error = change(record))
        return error;
    // An emptied record means removal. A file that is gone already counts as removed.
    if (!record)
        return unlink(pathOf(name).c_str()) == 0 || errno == ENOENT ? Error::None
                                                                    : fromErrno(errno);
    try {
        // The text is complete before the file is touched, so one that can't be encoded leaves the
        // old record in place.
        return replaceFile(pathOf(name), toJson(*record).dump(2), AccessRule::localUsers());
    } catch (const json::exception&) {  // a text that isn't UTF-8
        return Error::BadParameter;
    }
}

ErrorCode forgetIfDeleted(std::string_view name) {
    // This look spares most callers the lock. The mark is checked again under it, since the name
    // may have been registered anew in between.
    if (const auto record = readRecord(name); !record || !record->isDeleted)
        return Error::None;
    return changeRecord(name, [](auto& record) -> ErrorCode {
        if (record && record->isDeleted)
            record.reset();
        return Error::None;
    });
}

}  // namespace host
