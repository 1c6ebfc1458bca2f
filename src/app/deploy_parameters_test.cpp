#include "app/deploy_parameters.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "config/ini_file_config_db.h"
#include "config/mirror_config_db.h"
#include "config/testing.h"
#include "host/testing.h"
#include "net/fennor_connection_factory.h"
#include "platform/folders.h"
#include "security/secure_text.h"
#include "security/username_password_credential.h"
#include "wire/disguised_fields.h"

namespace {

using Info = wire::HarlenClientDeployTimeInfo;

class DeployParameters : public testing::Test {
protected:
    void transfer(const std::map<std::string, std::string>& parameters) {
        for (const auto& [name, value] : parameters)
            m_installation.setValue(name, value, "deploy-params");
        dharl::transferDeployTimeInfo(m_settings, m_factory);
        EXPECT_THAT(m_installation.listSections(),
                    testing::Not(testing::Contains("deploy-params")));
    }

    const host::TestHost m_machine;
    TestSite m_site{{"PRODUCT", "tolvane"}};
    CINIFileConfigDB m_own{m_machine.path() + "settings.ini"};
    CINIFileConfigDB m_installation{m_machine.path() + "installation.ini"};
    CMirrorConfigDB m_store{m_own, m_installation};
    harlen::HarlenClientSettings m_settings{m_store};
    CFennorConnectionFactory m_factory{m_store, nullptr, 's'};
};

TEST_F(DeployParameters, fileTheEndpoint) {
    transfer({{"vc_name", "Lab"},
              {"vc_ephemeral", "1"},
              {"vc_max_offline_minutes", "10"},
              {"vc_session_policy", "other"},
              {"vc_session_policy_not_present", "away"},
              {"vc_callback_button_profile", "help"}});
    Info expected;
    expected.name.set("Lab");
    expected.maxOfflineSecs.set(600);
    expected.unattendedSupportAccessPolicyCodeName.set("away");
    expected.callbackButtonProfileCodeName.set("help");
    EXPECT_EQ(m_settings.deployTimeInfo(), expected);

    // Nothing new leaves it alone.
    transfer({});
    transfer({{"vc_unknown", "1"}, {"vc_ephemeral", "true"}});
    EXPECT_EQ(m_settings.deployTimeInfo(), expected);

    m_site.set("PRODUCT", "zask");
    transfer({{"vc_session_policy", "all"},
              {"vc_session_policy_not_present", "away"},
              {"vc_callback_button_profile", "help"},
              {"vc_max_offline_minutes", "99999999999"}});
    expected = {};
    expected.unattendedSupportAccessPolicyCodeName.set("all");
    expected.maxOfflineSecs.set(std::numeric_limits<int>::max());
    EXPECT_EQ(m_settings.deployTimeInfo(), expected);
}

const std::string keyInfo =
    "1" + wire::disguiseFields({{"k", "KEY"}, {"md", "30"}, {"pl", "proxy:3128"}});

TEST_F(DeployParameters, bringTheKeyOnlyOnce) {
    transfer({{"key_info", keyInfo}});
    EXPECT_EQ(m_settings.authKey(), "KEY");
    EXPECT_EQ(m_settings.maxOfflineDays(), 30u);
    EXPECT_EQ(m_factory.manualProxyConfiguration()->proxy.hostPort.ToString(), "proxy:3128");

    m_settings.setAuthKey("newer");
    transfer({});
    transfer({{"key_info", "damaged"}, {"vc_tag", "T"}});
    EXPECT_EQ(m_settings.authKey(), "newer");
    EXPECT_EQ(*m_settings.deployTimeInfo().tag, "T");
}

TEST_F(DeployParameters, areKeptUntilTheDiskTakesThem) {
    const std::string folder = m_machine.path() + "later";
    const auto keyAfterStart = [&] {
        CINIFileConfigDB own(folder + "/settings.ini");
        CMirrorConfigDB store(own, m_installation);
        harlen::HarlenClientSettings settings(store);
        dharl::transferDeployTimeInfo(settings, m_factory);
        const std::string key = settings.authKey();
        std::filesystem::create_directory(folder);
        settings.setAuthKey("newer");
        return key;
    };
    m_installation.setValue("key_info", keyInfo, "deploy-params");
    EXPECT_EQ(keyAfterStart(), "KEY");
    EXPECT_EQ(keyAfterStart(), "newer");
    EXPECT_EQ(m_installation.getValue("key_info", {}, "deploy-params"), "");
}

TEST_F(DeployParameters, keepAProxyUntilItsPasswordCanBeEncrypted) {
    const std::string withPassword =
        "1" +
        wire::disguiseFields({{"k", "KEY"}, {"pl", "proxy:3128"}, {"pu", "ann"}, {"pw", "secret"}});
    const std::string key = m_machine.path() + "machine.key";
    std::filesystem::create_directory(key);
    m_installation.setValue("key_info", withPassword, "deploy-params");
    dharl::transferDeployTimeInfo(m_settings, m_factory);
    EXPECT_EQ(m_settings.authKey(), "KEY");
    m_settings.setAuthKey("newer");

    std::filesystem::remove(key);
    transfer({});
    EXPECT_EQ(m_settings.authKey(), "newer");
    EXPECT_EQ(m_factory.manualProxyConfiguration()->password, "secret");
}

// Its installer may be made with the same file as that of the first version.
TEST_F(DeployParameters, bringTheAgentOfAnUpgradeOnlyThePasswordOfItsProxy) {
    const auto infoWith = [](const std::string& password) {
        return "1" + wire::disguiseFields(
                         {{"k", "KEY"}, {"pl", "proxy:3128"}, {"pu", "ann"}, {"pw", password}});
    };
    transfer({{"key_info", infoWith("old")}});
    m_settings.setAuthKey("newer");
    m_factory.migrateDeployTimeProxyCredentials(
        {net::ProxyServer::FromString("other:3128"), "bob", "his"});

    setupAppDataDir(m_machine.path() + "data");
    const CPath left = CDir(CEnvironment::GetAppDataDir() / "secure") / "upgrade.ini";
    CINIFileConfigDB(left).setValue("key_info", infoWith("new"), "deploy-params");
    transfer({});
    EXPECT_FALSE(left.exists());
    EXPECT_EQ(m_settings.authKey(), "newer");
    EXPECT_EQ(m_factory.manualProxyConfiguration()->password, "his");

    const auto store = m_store.openSection("Proxy");
    const auto known = ProxyConfigDB::knownProxiesOf(*store, 's');
    const auto proxy = net::ProxyServer::FromString("proxy:3128");
    const auto passwordAfter = [&](net::KnownProxies::Outcome outcome) {
        known->endLogon(proxy, known->beginLogon(proxy), outcome);
        const auto credential = toUsernamePasswordCredential(known->credential(proxy));
        return std::string(secureWideToUtf8(credential->getPassword()).data());
    };
    EXPECT_EQ(passwordAfter(net::KnownProxies::Outcome::Accepted), "old");
    EXPECT_EQ(passwordAfter(net::KnownProxies::Outcome::Refused), "new");
}

}  // namespace
