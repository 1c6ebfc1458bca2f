#include <gmock/gmock.h>

#include <random>

#include "dato/ar/archive_text.h"
#include "host/process.h"
#include "host/testing.h"
#include "wire/classes.h"
#include "wire/harlen_client_deploy_time_info.h"
#include "wire/spawn_session_details.h"
#include "wire/testing.h"

using dato::ar::archiveToString;
using dato::ar::unarchiveFromString;
using dato::mo::Comparison;
using dato::mo::MetaClass;
using testing::HasSubstr;
using testing::Not;

namespace wire {
namespace {

// Equality of records leaves much aside: which attributes are set, all of a node but its id.
template <class T>
void expectReadsBack(const T& record) {
    EXPECT_EQ(archiveToString(unarchiveFromString<T>(archiveToString(record))),
              archiveToString(record));
}

template <class T>
void expectSurvivesDamage(const T& record) {
    const std::string text = archiveToString(record);
    for (size_t size = 0; size < text.size(); ++size)
        EXPECT_THROW(unarchiveFromString<T>(text.substr(0, size)), dato::ar::UnarchiveError)
            << size;

    std::mt19937 random(1);
    const std::string alphabet = "|\\=;\t[](,)0123456789:.aL";
    for (int round = 0; round < 3'000; ++round) {
        std::string damaged = text;
        for (int i = 0; i < 3; ++i)
            damaged[random() % text.size()] = alphabet[random() % alphabet.size()];
        try {
            unarchiveFromString<T>(damaged);
        } catch (const dato::ar::UnarchiveError&) {
        }
    }
}

TEST(Records, crossFromProcessToProcess) {
    HarlenClient client;
    client.fqdn.set("host");
    const std::string text = archiveToString(client);
    EXPECT_EQ(text, "|Lwire::HarlenClient|1151|fqdn=host|\twire::VorlaItem|1150|type=1|\t");

    const std::string peer = host::builtFile("peer");
    const auto output = host::run({peer, "record", text});
    ASSERT_TRUE(output);
    EXPECT_EQ(output->exitCode, 0);
    EXPECT_EQ(output->text, dato::mo::describeObject(client));
    EXPECT_THAT(output->text, HasSubstr("|fqdn=host|"));
}

TEST(Records, readBackFromArchives) {
    expectReadsBack(exampleClient());
    expectReadsBack(exampleConfig());
    EXPECT_EQ(
        *unarchiveFromString<HarlenClient>(archiveToString(exampleClient())).networkInterfaces,
        *exampleClient().networkInterfaces);
    // An archive has no other form for a missing number.
    EXPECT_EQ(unarchiveFromString<HarlenInstallId>(archiveToString(HarlenInstallId())),
              HarlenInstallId{0});
}

TEST(Records, surviveDamagedArchives) {
    expectSurvivesDamage(exampleClient());
    expectSurvivesDamage(exampleConfig());
}

TEST(Records, nameTheirAttributesInSets) {
    dato::mo::AttributeSet<HarlenClient> set;
    set.set(HarlenClient::i_computerName::ordinal);
    set.set(HarlenClient::i_fqdn::ordinal);
    set.set(HarlenClient::i_thumbnail::ordinal);
    EXPECT_EQ(archiveToString(set), "|LAASB1151|[2|(1150|,[1|5|])(1151|,[2|14|16|])]");
    EXPECT_EQ(unarchiveFromString<dato::mo::AttributeSet<HarlenClient>>(archiveToString(set)), set);
}

TEST(Records, haveDefaults) {
    const HarlenClient client;
    dato::mo::AttributeSet<HarlenClient> set;
    dato::mo::markSetAttributes(client, set);
    EXPECT_EQ(set.toString(), "AttributeSet<wire::HarlenClient> [type]");
    EXPECT_EQ(*client.currentConnectionType, HarlenClientConnectionType::Active);
    EXPECT_EQ(*HarlenClientConfig().connectionType, HarlenClientConnectionType(0));
    EXPECT_TRUE(*client.supportsPassiveConnections);
    EXPECT_EQ(*client.installId, HarlenInstallId());

    EXPECT_EQ(validate(client), "");
    EXPECT_EQ(validate(VorlaItem()), "type is not valid:\n\tNo value was given.");
    EXPECT_EQ(validate(HarlenClientDeployTimeInfo()), "");
}

// Programs of other versions know the attributes by their ids, and so some that are gone.
TEST(Records, giveNoIdAnotherMeaning) {
    const struct {
        const dato::mo::MetaClassBase& metaClass;
        std::vector<unsigned> gone;
    } cases[] = {
        {MetaClass<VorlaItem>::instance(), {11}},
        {MetaClass<HarlenClient>::instance(), {13, 101, 102}},
        {MetaClass<HarlenClientConfig>::instance(), {12, 15}},
        {MetaClass<SpawnHarlenClientSupportSessionDetails>::instance(), {4}},
    };
    for (const auto& test : cases) {
        for (unsigned id : test.gone)
            EXPECT_FALSE(test.metaClass.findAttributeById(id)) << test.metaClass.name() << id;
    }
}

TEST(Records, compareNodesByTheirId) {
    HarlenClientConfig a, b;
    a.clusterNodes.set({exampleNode()});
    b.clusterNodes.set(
        {RClusterNodeInfo{.nodeID = exampleNode().nodeID, .canonicalHostname = "x"}});
    EXPECT_FALSE(a.clusterNodes.compare(Comparison::Differs, b.clusterNodes));
    a.clusterNodes.value().emplace_back();
    EXPECT_TRUE(a.clusterNodes.compare(Comparison::Greater, b.clusterNodes));
    a.clusterPreferredNode.value();
    b.clusterPreferredNode.set(exampleNode());
    EXPECT_TRUE(a.clusterPreferredNode.compare(Comparison::Less, b.clusterPreferredNode));
}

TEST(Records, compareListsOfInterfacesByTheirLength) {
    HarlenClient a, b;
    a.networkInterfaces.value().emplace_back().name = "lo";
    b.networkInterfaces.value().emplace_back().name = "eth0";
    EXPECT_TRUE(a.networkInterfaces.compare(Comparison::Differs, b.networkInterfaces));
    EXPECT_TRUE(a.networkInterfaces.compare(Comparison::GreaterOrEqual, b.networkInterfaces));
    EXPECT_TRUE(a.networkInterfaces.compare(Comparison::LessOrEqual, b.networkInterfaces));
    b.networkInterfaces.value().emplace_back();
    EXPECT_TRUE(a.networkInterfaces.compare(Comparison::Less, b.networkInterfaces));
}

TEST(Records, keepTheirSecrets) {
    EXPECT_THAT(describeObject(exampleClient()), Not(HasSubstr("Pa=s")));
    SpawnHarlenClientSupportSessionDetails details;
    details.supportSessionKey.set("one");
    details.supportSessionStartInfo.set("two");
    EXPECT_EQ(describeObject(details),
              "wire::SpawnHarlenClientSupportSessionDetails:harlenInstallId=^0|"
              "supportSessionKey=****|quietUi=^0|supportSessionStartInfo=****|");
}

}  // namespace
}  // namespace wire
