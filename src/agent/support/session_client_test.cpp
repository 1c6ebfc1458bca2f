#include "agent/support/session_client.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "agent/common/testing.h"
#include "config/testing.h"
#include "crypto/hash.h"
#include "host/clock.h"
#include "host/files.h"
#include "host/process.h"
#include "log/testing.h"
#include "peers/appliance.h"
#include "platform/folders.h"
#include "text/hex.h"

namespace fs = std::filesystem;
using testing::HasSubstr;
using namespace std::chrono_literals;

namespace {

const std::string startInfo(30, 'i');
const std::string program = "#!/bin/sh\nexit 7\n";

std::string digestOf(const std::string& content) {
    return crypto::hash::engine()
        .digest(crypto::hash::Algorithm::SHA256, content.data(), content.size())
        .toHex();
}

std::string answer(const std::string& body) {
    return nlohmann::json({{"answer", 200}, {"body", body}}).dump();
}
std::string offer(const std::string& name, const std::string& hash,
                  const std::string& content = program) {
    return answer("0 Successful\n" + name + "\n" + hash + "\n" + content);
}

class SessionClient : public testing::Test {
protected:
    SessionClient() {
        setupAppDataDir(m_machine.path() + "data");
        m_appliance.on("/get_wqc", {offer("client.run", digestOf(program))});
        m_client.eventLaunchWQC.connect(&m_slots,
                                        [this](const std::string& path, const std::string& info) {
                                            EXPECT_EQ(info, startInfo);
                                            m_agent.note(path);
                                        });
    }
    ~SessionClient() override { host::shiftClocks(0s, 0s); }

    // What has been launched, or nothing.
    std::string spawn() {
        const size_t before = m_log.texts().size();
        m_client.spawnSession(startInfo);
        while (true) {
            if (const std::string path = m_agent.next({10ms}); !path.empty())
                return path;
            const auto texts = m_log.texts();
            if (texts.size() > before && texts.back().starts_with("exception while "))
                return {};
        }
    }
    std::string refusal() {
        try {
            return "got " + m_client.download_wqc();
        } catch (const std::exception& error) {
            return error.what();
        }
    }
    nlohmann::json nextRequest() { return m_appliance.wait("/get_wqc")["query"]; }
    std::string dataPath(const std::string& name) const {
        return m_machine.path() + "data/" + name;
    }

    host::TestHost m_machine;
    TestSite m_site{{"WWWHOST", "localhost"}};
    peers::Appliance m_appliance{m_machine, m_site};
    harlen::TestAgent m_agent{m_machine};
    harlen::SessionClient m_client{m_agent.settings(), m_agent.connectionFactory(),
                                   m_agent.eventContext()};
    const tavlo::Capture m_log{tavlo::Category::NONE};
    signals::has_slots m_slots;
};

TEST_F(SessionClient, isDownloadedOnceAndRunsFromACopy) {
    m_client.spawnSession(std::string(29, 'i'));
    EXPECT_TRUE(m_log.contains("ignoring invalid spawnSession request"));
    EXPECT_FALSE(fs::exists(dataPath(".cache")));

    const std::string hash = digestOf(program), name = hash + "-client.run";
    const std::string copy = dataPath("tmp/launch-" + name);
    EXPECT_EQ(spawn(), copy);
    const nlohmann::json first = {{"platform", "winNT-64"}, {"legacy_response", "1"}, {"hash", ""}};
    EXPECT_EQ(nextRequest(), first);
    EXPECT_EQ(host::run({copy})->exitCode, 7);
    EXPECT_EQ(fs::status(copy).permissions(), fs::perms(0755)) << "it runs as a user";

    m_appliance.on("/get_wqc", {"answer 500"});
    EXPECT_NE(spawn(), "") << "it was new a moment ago";

    m_appliance.on("/get_wqc", {"answer 304"});
    host::shiftClocks(0s, 301s);
    EXPECT_NE(spawn(), "");
    EXPECT_EQ(nextRequest()["hash"], hash);

    m_appliance.on("/get_wqc", {offer("client.run", digestOf(program))});
    std::fstream(dataPath(".cache/" + name)).put('x');
    EXPECT_NE(spawn(), "");
    EXPECT_EQ(nextRequest()["hash"], "");
    EXPECT_EQ(host::run({copy})->exitCode, 7);
}

TEST_F(SessionClient, neverRunsWhatTheApplianceHasNotVouchedFor) {
    const std::string hash = digestOf(program), mismatch = "downloaded wqc does not match its hash";
    const struct {
        std::string answer, expected;
    } cases[] = {
        {offer("client.run", hash, program + "x"), mismatch},
        {offer("client.run", hash, program.substr(1)), mismatch},
        {offer("client.run", "../../" + hash), mismatch},
        {offer("client.run", std::string(257, 'a')), "hash length returned"},
        {offer("client.run", ""), "no hash returned"},
        {offer("../client.run", hash), "rejecting baseFilename"},
        {offer("..\\client.run", hash), "rejecting baseFilename"},
        {offer("", hash), "no baseFilename returned"},
        {answer("1 Failed\nclient.run\n"), "0 Successful"},
        {"answer 304", "unhandled http status code: 304"},
        {"answer 500", "unhandled http status code: 500"},
    };
    for (const auto& [said, expected] : cases) {
        m_appliance.on("/get_wqc", {said});
        EXPECT_THAT(refusal(), HasSubstr(expected));
    }
    EXPECT_TRUE(fs::is_empty(dataPath(".cache")));
    EXPECT_EQ(m_agent.settings().cachedWqcPath() + m_agent.settings().cachedWqcHash(), "");

    m_site.set("HOSTS", "localhost:1");
    EXPECT_EQ(refusal(), "could not connect to download wqc");
}

TEST_F(SessionClient, isAskedForAgainForTwoMinutes) {
    m_appliance.once("/get_wqc", {"close"});
    EXPECT_NE(spawn(), "");
    EXPECT_TRUE(m_log.contains("downloading wqc installer again in 1 s"));

    m_appliance.on("/get_wqc", {"answer 500"});
    host::shiftClocks(0s, 301s);
    std::thread clock([this] {
        while (!m_log.contains("again in 2 s"))
            std::this_thread::sleep_for(10ms);
        host::shiftClocks(0s, 421s);
    });
    EXPECT_EQ(spawn(), "");
    clock.join();
    EXPECT_EQ(m_log.texts().back(),
              "exception while downloading wqc installer -- unhandled http status code: 500");
}

TEST_F(SessionClient, isStartedForOneLinkOfAUserAtATime) {
    ASSERT_NE(spawn(), "");
    nextRequest();
    const auto follow = [this](const char* user) {
        m_client.spawnSessionFromLink(startInfo, user, {});
    };
    const auto countStarts = [this] {
        int starts = 0;
        for (; !m_agent.next({2s}).empty(); ++starts) {
        }
        return starts;
    };
    for (int i = 0; i < 100; ++i)
        follow("alice");
    follow("bob");
    EXPECT_EQ(countStarts(), 2);

    m_appliance.on("/get_wqc", {});  // it says nothing
    host::shiftClocks(0s, 301s);
    follow("alice");
    nextRequest();
    host::shiftClocks(0s, 11s);
    follow("alice");
    follow("bob");
    m_appliance.on("/get_wqc", {"answer 304"});
    m_appliance.tell({"cut"});
    EXPECT_EQ(countStarts(), 2) << "one of each";
}

// The transfer ends early, with and without an announced length.
TEST_F(SessionClient, isNotTakenForCompleteWhenTheLineBreaks) {
    const std::string body = "0 Successful\nclient.run\n" + digestOf(program) + "\n#!/bin/sh\n";
    for (const std::string length : {"Content-Length: 200\r\n", ""}) {
        for (const std::string end : {"close", "cut"}) {
            const std::string text = "HTTP/1.0 200 OK\r\n" + length + "\r\n" + body;
            m_appliance.on("/get_wqc", {"raw " + toHex(text), end});
            EXPECT_FALSE(refusal().starts_with("got ")) << length << end;
            EXPECT_TRUE(fs::is_empty(dataPath(".cache")));
        }
    }
}

// A machine that has just started has had no time to ask.
TEST_F(SessionClient, isCheckedBeforeItsFirstUse) {
    ASSERT_NE(spawn(), "");
    nextRequest();
    harlen::SessionClient next(m_agent.settings(), m_agent.connectionFactory(),
                               m_agent.eventContext());
    host::shiftClocks(0s, 10s - std::chrono::seconds(clocks::monotonicSeconds().value));
    next.download_wqc();
    EXPECT_EQ(nextRequest()["hash"], digestOf(program));
}

TEST_F(SessionClient, replacesOlderOnesThatDoNotRun) {
    const std::string old = std::string(64, 'a') + "-client.run";
    const fs::path cache = CEnvironment::GetCacheDir().path(),
                   copies = CEnvironment::GetTempDir().path();
    std::ofstream(cache / old);
    std::ofstream(copies / "launch-other");
    fs::copy_file("/bin/sleep", copies / ("launch-" + old));
    const auto session = host::start({copies / ("launch-" + old), "60"});
    ASSERT_TRUE(session);
    const auto filesIn = [](const fs::path& folder) {
        return std::distance(fs::directory_iterator(folder), {});
    };
    EXPECT_NE(spawn(), "");
    EXPECT_EQ(filesIn(cache), 1);
    EXPECT_EQ(filesIn(copies), 3) << "the new one, that which runs, and somebody else's";
    host::kill(*session);
    EXPECT_TRUE(host::waitFor(*session, {}));

    m_appliance.on("/get_wqc", {offer("client.run", digestOf(program + "2"), program + "2")});
    host::shiftClocks(0s, 301s);
    EXPECT_NE(spawn(), "");
    EXPECT_EQ(filesIn(cache), 1);
    EXPECT_EQ(filesIn(copies), 2);
}

TEST_F(SessionClient, mayRunTwiceAtATime) {
    const std::string path = dataPath("sleep");
    fs::copy_file("/bin/sleep", path);
    m_agent.settings().setCachedWqcPath(path);
    m_agent.settings().setCachedWqcHash(digestOf(*host::readFile(path)));
    m_appliance.on("/get_wqc", {"answer 304"});
    const auto session = host::start({spawn(), "60"});
    ASSERT_TRUE(session);
    EXPECT_NE(spawn(), "");
    host::kill(*session);
    EXPECT_TRUE(host::waitFor(*session, {}));
}

TEST_F(SessionClient, mayRunFromAnOldCopyOnlyWhenThatIsTheSame) {
    const std::string copy = spawn();
    ASSERT_NE(copy, "");

    const host::FileSizeLimit fullDisk(5);
    EXPECT_EQ(spawn(), copy);
    fs::remove(copy);
    EXPECT_EQ(spawn(), "");
    EXPECT_TRUE(m_log.texts().back().starts_with("exception while launching wqc -- "));
}

}  // namespace
