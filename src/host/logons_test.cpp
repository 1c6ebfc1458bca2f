#include "host/logons.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "host/test_logons.h"

using testing::ElementsAre;
using testing::FieldsAre;

TEST(Logons, areThoseOfTwoMonthsTheLastOneFirst) {
    host::TestHost machine;
    EXPECT_TRUE(host::lastLogons().empty());
    const std::string logons = machine.path() + "system/var/log/wtmp";
    std::vector<std::string> crowd(2500, "script");
    crowd.front() = "alice";
    crowd[1700] = "bob";
    useLogons(machine, crowd);
    std::filesystem::rename(logons, logons + ".1");
    const std::string longName(40, 'x');
    useLogons(machine, {longName, "carol", "bob", "carol"});
    std::ofstream(logons, std::ios::app) << "damaged";

    EXPECT_THAT(host::lastLogons(), ElementsAre(FieldsAre("carol", 4), FieldsAre("bob", 3),
                                                FieldsAre(host::recordedName(longName), 1),
                                                FieldsAre("script", 2500), FieldsAre("alice", 1)));
    EXPECT_THAT(host::lastLogons(1), ElementsAre(FieldsAre("carol", 4)));
}
