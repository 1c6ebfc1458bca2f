#include "accounts/ad_info.h"

#include <gtest/gtest.h>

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

}  // namespace
