#include "host/shell/task.h"

#include <algorithm>

#include "host/process.h"
#include "host/session.h"
#include "text/command_line.h"

namespace host {

ErrorCode Task::set(const std::string& property, const std::string& value) {
    if (const auto forced = forcedFailure("task.put_" + property))
        return *forced;
    m_properties[property] = value;
    return Error::None;
}

ErrorCode Task::start() const {
    const auto property = [this](const char* name) {
        const auto found = m_properties.find(name);
        return found == m_properties.end() ? std::string() : found->second;
    };
    const auto all = sessions();
    if (!all)
        return asResult(all.code());
    const auto session = std::ranges::find_if(*all, [&](const Session& candidate) {
        return candidate.user && userId(candidate.user->uid) == property("UserId");
    });
    if (session == all->end())
        return asResult(Error::NobodyLoggedOn);

    auto command = splitCommandLine(property("Arguments"));
    command.insert(command.begin(), property("Path"));
    const auto started =
        startDetached(command, {.session = &*session, .inheritEnvironment = false, .check = {}});
    return started ? Error::None : asResult(started.code());
}

}  // namespace host
