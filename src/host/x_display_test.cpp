#include "host/x_display.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "host/test_display.h"
#include "host/testing.h"

using host::cookie;
using host::Error;

namespace {

host::Session showing(host::TestHost& machine, const std::string& display,
                      const std::string& cookies = {}) {
    machine.set(
        {{"sessions",
          {{{"id", 2}, {"environment", {{"DISPLAY", display}, {"XAUTHORITY", cookies}}}}}}});
    return {2, "", host::userOf(geteuid())};
}

TEST(XDisplay, isOfThisMachine) {
    host::TestHost machine;
    const host::TestDisplay display;
    const std::string path = machine.path() + "cookies", name = host::TestDisplay::name();
    const std::string old = cookie("pc7", "old"), current = cookie("pc8", "new");
    std::ofstream(path) << old << current << current.substr(0, 9);  // somebody is writing it
    const auto found = host::displayOf(showing(machine, name + ".0", path));
    ASSERT_TRUE(found) << found.code();
    EXPECT_EQ(found->name, name + ".0");
    const std::string any = "\xFF\xFF";
    EXPECT_EQ(found->cookies, old + current + any + current.substr(2) + any + old.substr(2))
        << "the machine may have another name by now";
    EXPECT_TRUE(host::displayOf(showing(machine, name))) << "some need no cookies";
    EXPECT_TRUE(host::displayOf(showing(machine, ":0" + name.substr(1))))
        << "this is where programs connect to";
    for (const std::string& other :
         {std::string(), std::string(":"), "elsewhere" + name, name + ":", ":x" + name.substr(1),
          name + "9", ":." + name.substr(1)})
        EXPECT_EQ(host::displayOf(showing(machine, other)).code(), Error::NotFound) << other;
}

TEST(XDisplay, isOfHisOwnServerAndHisCookies) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can show something in another's place";
    host::TestHost machine;
    const host::TestDisplay display(2);
    const std::string path = machine.path() + "cookies";
    std::ofstream(path) << cookie("pc7", "secret");
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    host::Session session = showing(machine, host::TestDisplay::name(), path);
    session.user = host::userOf(1);
    EXPECT_EQ(host::displayOf(session).code(), Error::NotAllowed);
    session.user = host::userOf(2);
    const auto found = host::displayOf(session);
    ASSERT_TRUE(found) << found.code();
    EXPECT_EQ(found->cookies, "") << "they are root's";
}

}  // namespace
