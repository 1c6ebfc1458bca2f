#include "accounts/ad_info.h"

#include <gtest/gtest.h>

#include "accounts/ad_system_info.h"
#include "host/files.h"
#include "host/testing.h"
#include "log/testing.h"

using namespace misc::win32;

namespace {

class DirectoryFacts : public testing::Test {
protected:
    void join(const nlohmann::json& directory) {
        host::replaceFile(m_machine.path() + "directory.json", directory.dump());
    }

    host::TestHost m_machine;
    const tavlo::Capture m_log{tavlo::Category::NONE};
};

TEST_F(DirectoryFacts, areEmptyInAWorkgroup) {
    EXPECT_EQ(ADInfo::ComputerADUniqueId() + ADInfo::ComputerDistinguishedName() +
                  ADInfo::DomainDistinguishedName() + ADInfo::DomainUniqueId(),
              "");
    EXPECT_FALSE(m_log.contains("exception"));
}

TEST_F(DirectoryFacts, comeFromTheDomain) {
    const std::string id = "00112233-4455-6677-8899-AABBCCDDEEFF";
    join({{"domain", "CORP"},
          {"dnsName", "corp.example"},
          {"computer", "CN=PC7,DC=corp"},
          {"objects",
           {{{"distinguishedName", "CN=PC7,DC=corp"}, {"guid", "{" + id + "}"}},
            {{"distinguishedName", "DC=corp"},
             {"account", "CORP"},
             {"canonical", "corp.example/"},
             {"guid", "{" + id + "}"}}}}});
    EXPECT_EQ(ADInfo::ComputerADUniqueId(), id);
    EXPECT_EQ(ADInfo::ComputerDistinguishedName(), "CN=PC7,DC=corp");
    EXPECT_EQ(ADInfo::DomainDistinguishedName(), "DC=corp");
    EXPECT_EQ(ADInfo::DomainUniqueId(), id);
}

TEST_F(DirectoryFacts, mayBeMissing) {
    join({{"domain", "CORP"}, {"dnsName", "corp.example"}, {"computer", "CN=PC7"}});
    EXPECT_EQ(ADInfo::ComputerADUniqueId(), "");
    EXPECT_TRUE(m_log.contains("misc::win32::ADInfo::ComputerADUniqueId exception caught: "));
    EXPECT_EQ(ADInfo::DomainUniqueId(), "");
}

TEST_F(DirectoryFacts, haveErrorsOfTheirOwn) {
    const ADSystemInfoHelper facts;
    EXPECT_EQ(host::failureOf([&] { facts.SiteName(); }),
              "IADsADSystemInfo::get_SiteName() failed:0x8007203a");
    join({{"domain", "CORP"},
          {"dnsName", "corp.example"},
          {"servers", {"dc1", "dc2"}},
          {"sites", {{"dc2", "Berlin"}}},
          {"trees", {"corp.example", "lab.example"}},
          {"isNative", true}});
    EXPECT_EQ(facts.DomainShortName() + " " + facts.DomainDNSName(), "CORP corp.example");
    EXPECT_EQ(facts.AnyDCName(), "dc1");
    EXPECT_EQ(facts.DCSiteName("dc2"), "Berlin");
    EXPECT_EQ(facts.Trees(), (std::vector<std::string>{"corp.example", "lab.example"}));
    EXPECT_TRUE(facts.IsNativeMode());
    EXPECT_EQ(host::failureOf([&] { facts.SiteName(); }),
              "IADsADSystemInfo::get_SiteName() failed:0x80072116");
    EXPECT_EQ(host::failureOf([&] { facts.DCSiteName("dc1"); }),
              "IADsADSystemInfo::GetDCSiteName() failed: 0x80072116");
}

TEST_F(DirectoryFacts, nameTheUserAsAPrincipal) {
    const struct {
        const char *principal, *canonical, *result;
    } cases[] = {
        {"alice@corp", "corp.example/Users/al", "alice@corp"},
        {"", "corp.example/Users/al", "al@corp.example"},
        {"", "corp.example/Users/Sales/al", "User in sub group:Sales/al"},
        {"", "corp.example/Staff/al", "User not in Users group:Staff/al"},
        {"", "", "TranslateName faied(2): 1332"},
    };
    for (const auto& [principal, canonical, result] : cases) {
        join({{"domain", "CORP"},
              {"user", "CN=al"},
              {"objects",
               {{{"distinguishedName", "CN=al"},
                 {"principal", principal},
                 {"canonical", canonical}}}}});
        std::string name;
        const std::string failure =
            host::failureOf([&] { name = ADSystemInfoHelper().UserPrincipalName(); });
        EXPECT_EQ(name + failure, result);
    }
}

}  // namespace
