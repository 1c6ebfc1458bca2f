/*
 * Tests crash reports from end to end against a collector that runs in the test itself, behind TLS
 * with certificates made for it. A test writes a dump, calls reportCrash() and looks at the
 * requests that arrived and the files that remain. The pause between reports outlasts a call, so
 * tests that need another report shift the clock first.
 */
#include "crash/crash_report.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "config/registry_config_db.h"
#include "config/testing.h"
#include "host/clock.h"
#include "peers/server.h"
#include "platform/environment.h"
#include "text/strings.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

// m_collector is declared last: its callback uses the mutex, the requests and the certificates, so
// it has to start after them and be gone before them.
class Crash : public testing::Test {
protected:
    // The server's certificate is issued for localhost by a root that the site trusts. Both are
    // needed for the connection to count as verified.
    Crash() {
        m_certificates.make("root", "/CN=Root", {"basicConstraints=critical,CA:TRUE"});
        m_certificates.make("server", "/CN=Server", {"subjectAltName=DNS:localhost"}, "root");
        m_site.trust({m_certificates.der("root")});
        m_site.set("CRASH_HOST", "localhost:" + std::to_string(m_collector.port()));
    }

    std::string path(const std::string& name) const { return m_machine.path() + name; }
    // The requests that the crash leads to.
    std::vector<std::string> requestsAfterCrash(const std::string& dump = "memory",
                                                const CrashReport& report = {}) {
        std::ofstream(path("new.dmp")) << dump;
        reportCrash(path("new.dmp"), report);
        // Holds for each call, whether the report was sent, held back or failed.
        EXPECT_FALSE(CPath::existsPath(path("new.dmp")));
        const std::lock_guard lock(m_mutex);
        // Takes the requests out, so the next call returns only its own.
        return std::exchange(m_requests, {});
    }

    void collect(CTCPSocket& client) {
        const auto secure = peers::startTLS(client, peers::identity(m_certificates, "server"));
        std::string request = peers::readHead(*secure);
        const std::string length = "Content-Length: ";
        // The head says how long the body is. It may contain zeros and line ends, so it is read by
        // length.
        std::string body(stringToInt(request.substr(request.find(length) + length.size())), '\0');
        int error;
        secure->read(CTCPSocket::WaitAll, body.data(), int(body.size()), error);
        // Stored before the response goes out. reportCrash() waits for that response, so the
        // request is there when it returns.
        const std::lock_guard lock(m_mutex);
        m_requests.push_back(request + body);
        peers::send(*secure, "HTTP/1.0 200 OK\r\n\r\n");
    }

    const host::TestHost m_machine;
    const host::TestCertificates m_certificates{m_machine};
    TestSite m_site{{"COMPANY", "acme"}, {"TOUCHID", "sra"}};
    std::mutex m_mutex;
    std::vector<std::string> m_requests;
    const peers::Server m_collector{[this](CTCPSocket& client) { collect(client); }};
};

TEST_F(Crash, tellsTheCollector) {
    const auto requests = requestsAfterCrash("any\r\n bytes");
    ASSERT_EQ(requests.size(), 1u);
    std::string request = requests[0];
    const std::string mark = "boundary=";
    const size_t start = request.find(mark) + mark.size();
    // The head has plain "\n" line ends here, unlike the body, which comes as it was sent.
    const std::string boundary = request.substr(start, request.find('\n', start) - start);
    EXPECT_EQ(boundary.find_first_not_of("0123456789"), boundary.npos);
    // The boundary differs from run to run. With "B" in its place the whole body can be compared.
    for (size_t at; (at = request.find(boundary)) != request.npos;)
        request.replace(at, boundary.size(), "B");

    const auto field = [](const std::string& name, const std::string& value) {
        return "--B\r\nContent-Disposition: form-data; name=\"" + name + "\"\r\n\r\n" + value +
               "\r\n";
    };
    EXPECT_THAT(request, StartsWith("POST / HTTP/1.0\nHost: localhost\nUser-Agent: KS-CrashDump\n"
                                    "Content-Type: multipart/form-data; boundary=B\n"
                                    "Content-Length: "));
    // The fields are in the order of a std::map, by name, and the files follow. "SRA" is the
    // TOUCHID of the fixture in upper case, and the line end inside the dump arrives unchanged.
    EXPECT_EQ(
        request.substr(request.find("--B")),
        field("Company", "acme") + field("CrashCountSinceLastSend", "0") +
            field("NSPlatform", "Win32") + field("NSProduct", "SRA") +
            field("NSProductVersion", CEnvironment::GetBuildVersion()) +
            field("OS", CEnvironment::GetWindowsProductName()) +
            field("OSVersion", CEnvironment::GetOSVersionString()) +
            "--B\r\nContent-Disposition: form-data; name=\"FILE0\"; filename=\"crash.dmp\"\r\n"
            "Content-Type: application/octet-stream\r\n\r\nany\r\n bytes\r\n--B--\r\n");
}

TEST_F(Crash, holdsWhatAProgramAddsToIt) {
    std::ofstream(path("log")) << "last words";
    // Exactly the limit of 8 MiB, so it would fit alone. As "z.log" it comes last, when the other
    // parts have already used some of the room.
    std::ofstream(path("large")) << std::string(8388608, 'x');
    CrashReport report{{{"NSProduct", "OTHER"}}, {{"a.log", path("log")}, {"gone", path("gone")}}};
    // The callback changes the report that is being sent, not `report`, which is copied on the
    // way.
    report.isWanted = [&](CrashReport& own) {
        own.files["z.log"] = path("large");
        return true;
    };
    const auto requests = requestsAfterCrash("memory", report);
    ASSERT_EQ(requests.size(), 1u);
    for (const char* part :
         {"name=\"NSProduct\"\r\n\r\nOTHER\r\n", "name=\"gone\"\r\n\r\nopen failed, error = 2 -- ",
          "name=\"z.log\"\r\n\r\n8388608 too big, skipped",
          "name=\"FILE0\"; filename=\"a.log\"\r\nContent-Type: "
          "application/octet-stream\r\n\r\nlast words",
          "name=\"FILE1\"; filename=\"crash.dmp\""})
        EXPECT_THAT(requests[0], HasSubstr(part));

    // Makes the next report due, so that only the callback can hold it back.
    host::shiftClocks(3601s, 0s);
    report.isWanted = [](auto&) { return false; };
    EXPECT_THAT(requestsAfterCrash("memory", report), IsEmpty());
    // No shift in between: had the refused report started a new pause, this one would be held
    // back.
    EXPECT_EQ(requestsAfterCrash().size(), 1u) << "the other one doesn't count";
}

// One report goes out, then two crashes are held back and a third after 3590 seconds. Another 11
// make 3601, when the pause is over and the report tells of 3. The one after that has none to tell
// of.
TEST_F(Crash, goesOutOnceAnHour) {
    EXPECT_EQ(requestsAfterCrash().size(), 1u);
    for (int i = 0; i < 2; ++i)
        EXPECT_THAT(requestsAfterCrash(), IsEmpty());
    host::shiftClocks(3590s, 0s);
    EXPECT_THAT(requestsAfterCrash(), IsEmpty());
    host::shiftClocks(11s, 0s);
    EXPECT_THAT(requestsAfterCrash(), ElementsAre(HasSubstr("SinceLastSend\"\r\n\r\n3\r\n")));
    host::shiftClocks(3601s, 0s);
    EXPECT_THAT(requestsAfterCrash(), ElementsAre(HasSubstr("SinceLastSend\"\r\n\r\n0\r\n")));
    // The last report now lies a day in the future, which must not block new ones until then.
    host::shiftClocks(-24h, 0s);
    EXPECT_EQ(requestsAfterCrash().size(), 1u) << "the clock was ahead";
}

// 8388608 bytes are 8 MiB and still fit, as nothing comes before them. One byte more and the
// report goes out without the dump, with the reason in its place.
TEST_F(Crash, leavesOutADumpThatIsTooBig) {
    EXPECT_THAT(requestsAfterCrash(std::string(8388608, 'x')), ElementsAre(HasSubstr("FILE0")));
    host::shiftClocks(3601s, 0s);
    const auto requests = requestsAfterCrash(std::string(8388609, 'x'));
    EXPECT_THAT(requests,
                ElementsAre(HasSubstr("name=\"crash.dmp\"\r\n\r\n8388609 too big, skipped\r\n")));
    EXPECT_THAT(requests, ElementsAre(testing::Not(HasSubstr("FILE0"))));
}

// It may hold whatever the program had in its memory.
TEST_F(Crash, goesToNobodyElse) {
    // The collector still answers, but without the root its certificate can't be verified.
    m_site.set("CACERT", "");
    EXPECT_THAT(requestsAfterCrash(), IsEmpty());
    m_site.set("CRASH_HOST", "");
    // The failed attempt has started a pause as well. Without the shift the next crash would be
    // held back by that and say nothing about the missing collector.
    host::shiftClocks(3601s, 0s);
    EXPECT_THAT(requestsAfterCrash(), IsEmpty());
}

TEST_F(Crash, removesDumpsThatWereNeverSent) {
    const auto before = std::filesystem::file_time_type::clock::now();
    // One for each outcome: old enough to go, too young at one minute where the limit is ten, and
    // old but not named with digits.
    for (const std::string name : {"1234", "5678", "other"}) {
        std::ofstream(path(name + ".dmp")) << "memory";
        std::filesystem::last_write_time(path(name + ".dmp"),
                                         before - (name == "5678" ? 1min : 1h));
    }
    requestsAfterCrash();
    EXPECT_FALSE(CPath::existsPath(path("1234.dmp")));
    EXPECT_TRUE(CPath::existsPath(path("5678.dmp"))) << "somebody may be about to send it";
    EXPECT_TRUE(CPath::existsPath(path("other.dmp")));
}

TEST_F(Crash, keepsTheLastDumpOnRequest) {
    CRegistryConfigDB(host::Hive::LocalMachine, "SOFTWARE\\Olvane", CRegistryConfigDB::Writable)
        .setInt("DisableCrashdumpCleanup", 1);
    // Three bytes, against the six of "memory", so the size tells that the older dump was
    // replaced.
    std::ofstream(path("last-dump.dmp")) << "old";
    requestsAfterCrash();
    EXPECT_EQ(std::filesystem::file_size(path("last-dump.dmp")), 6u);
    std::filesystem::remove(path("last-dump.dmp"));
    // A folder with something in it can't be replaced by a file, so the renaming fails.
    // requestsAfterCrash() then checks that the dump was removed instead.
    std::filesystem::create_directories(path("last-dump.dmp/in the way"));
    requestsAfterCrash();
}

}  // namespace
