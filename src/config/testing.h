#pragma once

#include <initializer_list>
#include <map>
#include <string>
#include <vector>

// The site for which the agent of a test is deployed. Its settings hold in this process for as long
// as the object lives; a program of the agent that the test starts finds them in a signed file:
//
//     TestSite site{{"COMPANY", "acme"}, {"IPV6", "1"}};
//     site.trust({certificates.der("root")});
//     site.install(folderOfTheProgram);
class TestSite {
public:
    using Settings = std::map<std::string, std::string>;

    TestSite(std::initializer_list<Settings::value_type> settings = {});
    ~TestSite();
    TestSite(const TestSite&) = delete;
    TestSite& operator=(const TestSite&) = delete;

    void set(const std::string& name, const std::string& value);
    // The certificates (DER) of those who may vouch for the appliance. None: nobody.
    void trust(const std::vector<std::string>& authorities);

    // Writes "server.lic" into the folder and returns its path. Only for a build that has made its
    // site key itself.
    std::string install(const std::string& folder) const;

private:
    Settings m_settings;
};
