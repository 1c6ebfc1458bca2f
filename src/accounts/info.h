#pragma once

#include <memory>
#include <string>

namespace net {

// Whether somebody means this machine by its name or by one of its IPv4 addresses.
bool isLocalMachineName(const std::string& name);

}  // namespace net

namespace netscan {

struct ComputerInfo {
    explicit ComputerInfo(std::string machineName);

    std::string name;
    bool isRemote;
};

// What a discovery finds. The kind tells which of the derived records it is.
struct InfoBase {
    enum class Kind { LocalUser = 3 };

    explicit InfoBase(Kind which) : kind(which) {}
    virtual ~InfoBase() = default;

    Kind kind;
    std::string name;
    std::shared_ptr<const ComputerInfo> computer;
};

}  // namespace netscan
