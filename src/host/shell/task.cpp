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
    auto properties = m_properties;  // those that weren't set are empty
    const auto all = sessions();
    if (!all)
        return asResult(all.code());
    const auto session = std::ranges::find_if(*all, [&](const Session& candidate) {
        return candidate.user && userId(candidate.user->uid) == properties["UserId"];
    });
    if (session == all->end())
        return asResult(Error::NobodyLoggedOn);

    auto command = splitCommandLine(properties["Arguments"]);
    command.insert(command.begin(), properties["Path"]);
    const auto started =
        startDetached(command, {.session = &*session, .inheritEnvironment = false, .check = {}});
    return started ? Error::None : asResult(started.code());
}

}  // namespace host
