// Against a real domain controller, on a machine that has Samba's: the packages samba-ad-dc,
// samba-ad-provision and libsasl2-modules-gssapi-mit. They start services, so only a container
// should have them.

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mount.h>

#include <filesystem>

#include "host/accounts/accounts.h"
#include "host/accounts/directory.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/test_network.h"
#include "host/testing.h"
#include "text/json.h"

using namespace std::chrono_literals;
using host::Error;
using host::NameForm;

namespace {

constexpr auto realm = "CORP.EXAMPLE";
constexpr auto alice = "CN=alice,CN=Users,DC=corp,DC=example";
constexpr host::Wait wait{20s};

class Domain : public testing::Test {
protected:
    void SetUp() override {
        if (!std::filesystem::exists("/usr/sbin/samba"))
            GTEST_SKIP() << "needs a domain controller";
        if (!m_network || unshare(CLONE_NEWNS) != 0)
            GTEST_SKIP() << host::TestNetwork::reason;
        m_network.ip("address add 10.77.0.5/24 dev eth0");
        mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr);
        m_machine.system("/etc/krb5.conf", "[libdefaults]\n");
        // What it doesn't know, such as the name of an address, the controller asks itself for
        // ever.
        m_machine.system("/etc/resolv.conf", "nameserver 10.77.0.1\n");
        const std::string names = m_machine.path() + "system/etc/resolv.conf";
        ASSERT_EQ(mount(names.c_str(), "/etc/resolv.conf", nullptr, MS_BIND, nullptr), 0);
        setenv("KRB5_CONFIG", (m_machine.path() + "system/etc/krb5.conf").c_str(), 1);
        m_network.atNeighbour([this] {
            m_network.ip("address add 10.77.0.1/24 dev eth0");
            startController();
        });
        host::waitUntil({{30s}}, [](auto) {
            std::this_thread::sleep_for(100ms);
            return host::learnDirectory({3s}) == Error::None;
        });
        ASSERT_TRUE(host::directoryFact(host::DirectoryFact::Domain))
            << host::errorText(host::learnDirectory({3s}));
    }
    ~Domain() override {
        if (m_controller) {
            host::kill(m_controller);
            EXPECT_TRUE(host::waitFor(m_controller, {}));
        }
    }

    void tool(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), "samba-tool");
        arguments.push_back("--configfile=" + m_folder + "/etc/smb.conf");
        const auto done = host::run(arguments);
        ASSERT_TRUE(done && done->exitCode == 0) << arguments[1] << " " << arguments[2];
    }
    void startController() {
        const auto made = host::run(
            {"samba-tool", "domain", "provision", "--realm", realm, "--domain=CORP",
             "--adminpass=Adm1n!secret", "--server-role=dc", "--dns-backend=SAMBA_INTERNAL",
             "--host-name=dc1", "--host-ip=10.77.0.1", "--targetdir=" + m_folder, "--quiet"});
        ASSERT_TRUE(made && made->exitCode == 0);
        tool({"user", "create", "alice", "0ld!secret"});
        tool({"user", "rename", "alice", "--display-name=Alice Ames"});
        tool({"computer", "create", "PC7"});
        tool({"user", "setpassword", "PC7$", "--newpassword=M4chine!secret"});
        tool({"group", "addmembers", "Domain Admins", "PC7$"});
        tool({"spn", "add", "ldap/dc1.corp.example", "DC1$"});
        tool({"sites", "create", "Berlin"});
        tool({"sites", "subnet", "create", "10.77.0.0/28", "Berlin"});
        tool({"domain", "passwordsettings", "set", "--account-lockout-threshold=2"});
        tool({"domain", "exportkeytab", m_machine.path() + "system/etc/krb5.keytab",
              "--principal=PC7$"});
        m_controller = *host::start({"samba", "-i", "-M", "single", "--debug-stdout", "-d0",
                                     "--configfile=" + m_folder + "/etc/smb.conf",
                                     "--option=server services=ldap, kdc, dns, cldap",
                                     "--option=pid directory=" + m_folder,
                                     "--option=ncalrpc dir=" + m_folder + "/rpc"});
    }

    static auto open(const host::Logon& logon) {
        return host::openDomainUser("dc1.corp.example", NameForm::DistinguishedName, alice, &logon,
                                    wait);
    }

    host::TestHost m_machine;
    host::TestNetwork m_network;
    const std::string m_folder = m_machine.path() + "dc";
    pid_t m_controller = 0;
};

TEST_F(Domain, isAskedForItsAccounts) {
    // What it tells of this machine needs no question any more.
    EXPECT_EQ(host::directoryFact(host::DirectoryFact::Domain)->at(0), "CORP");
    const std::string pc7 = host::directoryFact(host::DirectoryFact::Computer)->at(0);
    EXPECT_EQ(pc7, "CN=PC7,CN=Computers,DC=corp,DC=example");
    EXPECT_EQ(host::directoryFact(host::DirectoryFact::Site)->at(0), "Berlin");
    EXPECT_EQ(*host::directoryFact(host::DirectoryFact::Servers),
              std::vector<std::string>{"dc1.corp.example"});
    EXPECT_EQ(*host::siteOfServer("dc1.corp.example"), "Default-First-Site-Name");
    EXPECT_EQ(host::translateName(pc7, NameForm::DistinguishedName, NameForm::Guid)->size(), 38u);
    EXPECT_EQ(*host::translateName("CORP", NameForm::Account, NameForm::DistinguishedName),
              "DC=corp,DC=example");

    const std::string guid =
        *host::translateName("CORP\\alice", NameForm::Account, NameForm::Guid, wait);
    const std::pair<std::string, NameForm> names[] = {
        {"alice@corp.example", NameForm::Principal},
        {"corp.example/Users/alice", NameForm::Canonical},
        {guid, NameForm::Guid},
        {"Alice Ames", NameForm::Display},
        {"alice", NameForm::Any}};
    for (const auto& [name, form] : names)
        EXPECT_EQ(*host::translateName(name, form, NameForm::DistinguishedName, wait), alice);
    EXPECT_EQ(host::translateName("CORP\\a*", NameForm::Account, NameForm::Guid, wait).code(),
              Error::NotInDirectory);

    // As the machine, and as its user.
    auto user = host::openDomainUser("CORP", NameForm::Guid, guid, nullptr, wait);
    ASSERT_TRUE(user);
    EXPECT_EQ(user->setPassword(u"short", wait), 1325) << "the domain's rules";
    EXPECT_EQ(user->setPassword(u"n\u00E9w!\nSecret", wait), Error::BadParameter);
    EXPECT_EQ(user->setPassword(u"n\u00E9w!Secret", wait), Error::None);
    EXPECT_TRUE(open({u"alice", u"n\u00E9w!Secret"}));
    user = open({u"", u"0f!nobody"});
    ASSERT_TRUE(user) << "as the machine";
    EXPECT_EQ(user->setPassword(u"n\u00E9wer!Secret", wait), Error::None);
    EXPECT_TRUE(open({u"alice", u"n\u00E9wer!Secret"}));
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(open({u"alice", u"Wr0ng!secret"}).code(), Error::NotAllowed);
    user = host::openDomainUser("corp.example", NameForm::DistinguishedName, alice, nullptr, wait);
    ASSERT_TRUE(user->flags & host::LockedOut);
    EXPECT_EQ(user->unlock(wait), Error::None);
    EXPECT_TRUE(open({u"alice", u"n\u00E9wer!Secret"}));

    // A server that is there and silent.
    ::kill(m_controller, SIGSTOP);
    EXPECT_EQ(host::learnDirectory({1s}), Error::TimedOut);
    EXPECT_EQ(host::directoryFact(host::DirectoryFact::Domain)->at(0), "CORP");

    ::kill(m_controller, SIGCONT);

    // Left by its administrator, who has deleted its account there.
    tool({"computer", "delete", "PC7"});
    for (const auto day : {0h, 24h}) {
        host::shiftClocks(day, day);
        EXPECT_TRUE(host::directoryFact(host::DirectoryFact::Domain));
        EXPECT_EQ(host::learnDirectory(wait), Error::None);
    }
    EXPECT_FALSE(host::directoryFact(host::DirectoryFact::Domain));

    // Still unknown there, as when it has just joined at another server.
    EXPECT_EQ(host::learnDirectory(wait), Error::AccountUnknown);
    // In no domain, with keys for other things.
    const std::string keys = m_machine.path() + "system/etc/krb5.keytab";
    std::filesystem::remove(keys);
    tool({"domain", "exportkeytab", keys, "--principal=alice"});
    EXPECT_EQ(host::learnDirectory(wait), Error::None);
}

}  // namespace
