#pragma once

#include <map>
#include <string>
#include <string_view>

#include "host/error.h"

namespace host {

// A program that runs at once in the session of a user. Nobody watches it, and nothing stays.
//
// Of its properties only "UserId", "Path" and "Arguments", one text, take effect. Failures are
// asResult() codes, and a test can force that of a property as «task.put_» with its name.
class Task {
public:
    ErrorCode set(const std::string& property, const std::string& value);
    ErrorCode start() const;

private:
    std::map<std::string, std::string> m_properties;
};

}  // namespace host
