#include "agent/common/settings.h"

#include <gtest/gtest.h>

#include "config/ini_file_config_db.h"
#include "dato/ar/unarchiver.h"
#include "host/testing.h"
#include "platform/base64.h"

namespace {

using harlen::HarlenClientSettings;

class Settings : public testing::Test {
protected:
    const host::TestHost m_machine;
    CINIFileConfigDB m_store{m_machine.path() + "settings.ini"};
    HarlenClientSettings m_settings{m_store};
};

TEST_F(Settings, haveDefaultsWhileNothingIsStored) {
    EXPECT_EQ(m_settings.state(), "disconnected");
    EXPECT_EQ(m_settings.connectionType(), HarlenClientConnectionType::Active);
    EXPECT_EQ(m_settings.maxOfflineDays(), 180u);
    EXPECT_EQ(m_settings.passiveUpdateInterval(), 86400);
    EXPECT_FALSE(m_settings.isService());
    EXPECT_TRUE(m_settings.clusterNodes().empty());
    EXPECT_FALSE(m_settings.clusterPreferredNode());
    EXPECT_EQ(m_settings.deployTimeInfo(), wire::HarlenClientDeployTimeInfo());
    EXPECT_THROW(m_settings.scopedSystemId(), std::runtime_error);
}

TEST_F(Settings, readWhatOthersMayHaveWritten) {
    m_store.setValue("restrict_vorla_uninstall", "2");
    m_store.setValue("vorla_schedule_enabled", "yes");
    m_store.setValue("max_offline_days", "30 days");
    m_store.setValue("passive_update_interval", "often");
    m_store.setValue("connection_type", "7");
    EXPECT_TRUE(m_settings.restrictVorlaUninstall());
    EXPECT_FALSE(m_settings.vorlaScheduleEnabled());
    EXPECT_EQ(m_settings.maxOfflineDays(), 30u);
    EXPECT_EQ(m_settings.passiveUpdateInterval(), 0);
    EXPECT_EQ(m_settings.connectionType(), HarlenClientConnectionType::Active);
}

TEST_F(Settings, keepNodesAsArchives) {
    const RClusterNodeInfo node{7, true, "node7.example", 443, false, -5};
    m_settings.setClusterNodes({node});
    m_settings.setClusterPreferredNode(node);
    EXPECT_EQ(m_settings.clusterNodes().at(0).toString(), node.toString());
    EXPECT_EQ(m_settings.clusterPreferredNode().value().toString(), node.toString());

    m_store.setValue("cluster_nodes", "6" + base64Encode(m_store.getValue("cluster_nodes")));
    EXPECT_EQ(m_settings.clusterNodes().size(), 1u);
    m_store.setValue("cluster_nodes", "damaged");
    EXPECT_THROW(m_settings.clusterNodes(), dato::ar::UnarchiveError);

    m_settings.setClusterPreferredNode({});
    EXPECT_NE(m_store.getValue("cluster_preferred_node"), "");
    EXPECT_FALSE(m_settings.clusterPreferredNode());
}

TEST_F(Settings, forgetDeployTimeInfo) {
    wire::HarlenClientDeployTimeInfo info;
    info.name.set("Lab 7");
    info.maxOfflineSecs.set(300);
    m_settings.setDeployTimeInfo(info);
    EXPECT_EQ(m_settings.deployTimeInfo(), info);
    m_settings.clearDeployTimeInfo();
    EXPECT_FALSE(m_settings.deployTimeInfo().name.isSet());
}

}  // namespace
