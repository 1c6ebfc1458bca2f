#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <optional>
#include <thread>

#include "host/clock.h"
#include "host/registry.h"
#include "host/test_logons.h"
#include "host/user.h"
#include "log/config.h"
#include "net/proxy_config.h"

using host::Hive;
using host::RegistryKey;
using namespace std::chrono_literals;

namespace {

using Values = std::vector<std::pair<std::string, std::string>>;

const std::string settings = R"(\Microsoft\Windows\CurrentVersion\Internet Settings)";

void enter(uid_t uid, const std::string& software, const Values& values) {
    const host::ActingAs user(host::userOf(uid));
    auto key = RegistryKey::open(Hive::CurrentUser, software + settings, host::Open::Create);
    for (const auto& [name, text] : values)
        key->setValue(name, {1, text});
}

std::vector<std::string> read() {
    std::vector<std::string> found;
    for (const net::ProxyConfig& config : net::proxiesOfAllUsers())
        found.push_back(config.pacUrl.empty() ? config.proxies.single.ToURI() : config.pacUrl);
    return found;
}

TEST(ProxiesOfAllUsers, areReadFromEachHive) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to read other users' settings";
    host::TestHost machine;
    host::useLogons(machine, {"daemon", "bin", "root"});
    using Found = std::vector<std::string>;
    EXPECT_EQ(read(), Found());

    const uid_t daemon = 1, bin = 2;
    enter(0, "Software", {{"AutoConfigURL", "http://root/"}});
    enter(daemon, "Software",
          {{"AutoConfigURL", "http://ada:secret@PAC/"}, {"ProxyServer", "off:1"}});
    enter(daemon, "Software\\Policies", {{"ProxyEnable", "1"}, {"ProxyServer", "policy:1"}});
    enter(bin, "Software",
          {{"AutoConfigURL", "http://ada:secret@pac/"},
           {"ProxyEnable", "1"},
           {"ProxyServer", "http://ada:secret@own:2"}});
    const tavlo::Capture log(tavlo::Category::SOCK_PROXY);
    EXPECT_EQ(read(), (Found{"http://ada:secret@pac/", "own:2", "policy:1"}));
    EXPECT_TRUE(log.contains("HTTP Proxy -- ****@own:2"));
    EXPECT_FALSE(log.contains("secret"));
    // Who hasn't been here isn't looked for.
    host::useLogons(machine, {"daemon"});
    EXPECT_EQ(read(), (Found{"http://ada:secret@PAC/", "policy:1"}));
    // Nor does a user get read what he can't read himself.
    const std::string folder = machine.path() + "user/1", elsewhere = machine.path() + "secret";
    std::filesystem::rename(folder, elsewhere);
    ASSERT_EQ(chown(elsewhere.c_str(), 0, 0), 0);
    std::filesystem::create_directory_symlink(elsewhere, folder);
    EXPECT_EQ(read(), Found());
    // Nothing stays loaded.
    EXPECT_EQ(RegistryKey::open(Hive::Users, "", host::Open::Read)->keyNames(),
              std::vector{host::userId(0)});
}

TEST(ProxiesOfAllUsers, areReadWithoutThoseWhoseHomeHangs) {
    host::TestHost machine;
    host::useLogons(machine, {"daemon", "bin"});
    const uid_t daemon = 1, bin = 2;
    std::optional<host::HangingFolder> home;
    if (geteuid() == 0) {
        enter(daemon, "Software", {{"AutoConfigURL", "http://pac/"}});
        enter(bin, "Software", {});
        home.emplace(machine.path() + "user/" + std::to_string(bin));
    }
    if (!home || !home->isMounted())
        GTEST_SKIP() << "needs the right to mount";
    const tavlo::Capture log(tavlo::Category::SOCK_PROXY);
    std::jthread clock([&](const std::stop_token& stop) {
        while (!log.contains("querying profile SID: " + host::userId(bin)))
            std::this_thread::sleep_for(5ms);
        for (; !stop.stop_requested(); std::this_thread::sleep_for(5ms))
            host::shiftClocks(0s, 1s);
    });
    const std::vector<std::string> found = {"http://pac/"};
    EXPECT_EQ(read(), found);
    EXPECT_EQ(read(), found);  // nobody asks there once more
    clock = {};
    home.reset();
    EXPECT_EQ(read(), found);
}

}  // namespace
