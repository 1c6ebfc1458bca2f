#pragma once

#include <nlohmann/json.hpp>
#include <string>
#include <string_view>

#include "host/accounts/directory.h"

// Two ways to the objects of the domain, for directory.cpp. An object is as directory.json has it,
// a key is the name of one of its texts.
namespace host {

class Domain {
public:
    virtual ~Domain() = default;

    // NotInDirectory: there is none of that name, or more than one.
    virtual Result<nlohmann::json> find(std::string_view key, std::string_view name,
                                        const Wait& wait) = 0;
    virtual ErrorCode setPassword(const std::string& distinguishedName,
                                  std::u16string_view password, const Wait& wait) = 0;
    virtual ErrorCode unlock(const std::string& distinguishedName, const Wait& wait) = 0;
};

// The objects that directory.json has, for a machine without a domain.
class PretendedDomain : public Domain {
public:
    Result<nlohmann::json> find(std::string_view key, std::string_view name,
                                const Wait& wait) override;
    ErrorCode setPassword(const std::string& distinguishedName, std::u16string_view password,
                          const Wait& wait) override;
    ErrorCode unlock(const std::string& distinguishedName, const Wait& wait) override;
};

// The domain that this machine has joined, asked with the key that it has got there.
class JoinedDomain : public Domain {
public:
    static bool exists();

    // Without a server any of the domain's answers.
    explicit JoinedDomain(std::string_view server = {}, const Logon& logon = {});
    ~JoinedDomain() override;

    // What directory.json is to tell of the domain and this machine. ObjectNotFound: no key is the
    // machine's. AccountUnknown: the server that was asked doesn't know the machine.
    Result<nlohmann::json> facts(const Wait& wait);

    Result<nlohmann::json> find(std::string_view key, std::string_view name,
                                const Wait& wait) override;
    ErrorCode setPassword(const std::string& distinguishedName, std::u16string_view password,
                          const Wait& wait) override;
    ErrorCode unlock(const std::string& distinguishedName, const Wait& wait) override;

private:
    Result<nlohmann::json> ask(nlohmann::json question, const Wait& wait,
                               std::u16string_view newPassword = {});

    const std::string m_server, m_user;  // without a user: as this machine
    std::u16string m_password;
};

std::string directoryPath();
// DirectoryUnreachable: there is none, or a damaged one. The domain tells it again.
Result<nlohmann::json> readDirectory();

}  // namespace host
