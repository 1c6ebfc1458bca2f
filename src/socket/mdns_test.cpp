/*
 * Tests the datagrams of multicast DNS on their own, and then whole queries over a test network.
 * The MDNSMessage tests build datagrams with answer() and hand them to readResponse through
 * read(), without any socket. The MDNS fixture sets up this machine and a neighbour, on which
 * serve() starts a server that replies as the test tells it. query() then asks for the service and
 * collects the results, while the log lines gather in m_log.
 */
#include "socket/mdns.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <memory>
#include <random>

#include "host/test_network.h"
#include "host/testing.h"
#include "peers/dns.h"
#include "runtime/thread.h"
#include "socket/mdns_message.h"

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::SizeIs;

namespace {

// The dot at the end is dropped by makeQuestion, as the expected bytes in writesQuestions show.
const std::string service = "_kvq-acme._tcp.local.";
const std::string header(12, '\0');

// The question precedes the records, so pointers in them can lead to its name.
std::string answer(const std::vector<peers::DnsRecord>& records) {
    return peers::dnsAnswer(*mdns::makeQuestion(service, mdns::PTR), records);
}

int read(std::string_view datagram, mdns::QueryResult& result) {
    return mdns::readResponse(datagram, "sender", result, [](const std::string&) {});
}

TEST(MDNSMessage, writesQuestions) {
    using namespace std::string_literals;
    // The suffix s keeps the zero bytes, at the first of which a plain literal would end. After
    // the header come the labels with lengths 9, 4 and 5, the closing 0, type 12 and class 0x8001.
    EXPECT_EQ(mdns::makeQuestion(service, mdns::PTR),
              "\0\0\0\0\0\1\0\0\0\0\0\0\x09_kvq-acme\4_tcp\5local\0\0\x0c\x80\1"s);
    // 63 bytes are the longest label, 64 are one too many.
    EXPECT_TRUE(mdns::makeQuestion(std::string(63, 'a') + ".local", mdns::PTR));
    EXPECT_FALSE(mdns::makeQuestion(std::string(64, 'a') + ".local", mdns::PTR));
    EXPECT_FALSE(mdns::makeQuestion("_a..local", mdns::PTR));
}

// Has a record of each type that is understood, and one of type 47, which adds nothing to the
// result but counts, so there are 6. The text "=no" has no key and is left out.
TEST(MDNSMessage, readsAllRecords) {
    mdns::QueryResult result;
    const std::string ipv6 = "\xfd" + std::string(14, '\0') + "\5";
    EXPECT_EQ(read(answer({
                       {service, mdns::PTR, peers::dnsName("proxy one.local")},
                       {"proxy one.local", mdns::SRV, peers::srvData(1, 2, 3128, "pc7.local")},
                       {"pc7.local", mdns::A, "\x0a\1\1\5"},
                       {"pc7.local", mdns::AAAA, ipv6},
                       {"proxy one.local", mdns::TXT, "\7path=/x\4flag\3=no\0"},
                       {"pc7.local", 47, "?"},
                   }),
                   result),
              6);
    EXPECT_EQ(result.name, "proxy one.local");
    EXPECT_EQ(result.srv.priority, 1);
    EXPECT_EQ(result.srv.weight, 2);
    EXPECT_EQ(result.srv.port, 3128);
    EXPECT_EQ(result.srv.target, "pc7.local");
    EXPECT_EQ(result.ipv4Address, "10.1.1.5");
    EXPECT_EQ(result.ipv6Address, "fd00::5");
    EXPECT_THAT(result.txt, ElementsAre(Pair("path", "/x"), Pair("flag", "")));
}

TEST(MDNSMessage, followsPointers) {
    // The question's name begins at 12, its second label at 22.
    mdns::QueryResult result;
    // The bytes 0xc0 0x16 are a pointer to 22, so "one" goes on with the last two labels of the
    // question.
    EXPECT_EQ(read(answer({{service, mdns::PTR, "\3one\xc0\x16"}}), result), 1);
    EXPECT_EQ(result.name, "one._tcp.local");
}

TEST(MDNSMessage, keepsWhatIsGood) {
    // Takes away the last byte, so that the last record announces one byte more than there is.
    const auto cut = [](std::string datagram) { return datagram.substr(0, datagram.size() - 1); };
    const peers::DnsRecord ptr = {service, mdns::PTR, peers::dnsName("one")};
    std::string loop = answer({ptr});
    // Writes a pointer to 12 at position 12, over the beginning of the question's name.
    loop.replace(12, 2, "\xc0\x0c");
    const struct {
        std::string name, datagram;
        int records;
    } cases[] = {
        {"nothing", "", 0},
        {"half a header", std::string(7, '\1'), 0},
        {"a name that points to itself", loop, 0},
        {"a record that doesn't fit", cut(answer({ptr, {"x", mdns::A, "1234"}})), 1},
        {"short data", answer({ptr, {"x", mdns::A, "1"}, {"x", mdns::SRV, "1"}}), 3},
        {"a text that is too long", answer({ptr, {"x", mdns::TXT, "\x09path"}}), 2},
    };
    // Wherever records are counted the first is the PTR, so its name must survive what is wrong
    // behind it.
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        mdns::QueryResult result;
        EXPECT_EQ(read(test.datagram, result), test.records);
        EXPECT_EQ(result.name, test.records ? "one" : "");
        EXPECT_THAT(result.txt, IsEmpty());
        EXPECT_EQ(result.srv.port, 0);
    }
}

// Checks above all that reading damaged datagrams comes to an end without a crash. The fixed seed
// gives the same datagrams on each run.
TEST(MDNSMessage, survivesAnything) {
    std::mt19937 random(7);
    const std::string good = answer({
        {service, mdns::PTR, "\3one\xc0\x0c"},
        {"one", mdns::SRV, peers::srvData(1, 2, 3, "pc7")},
        {"one", mdns::TXT, "\7path=/x\4flag"},
        {"pc7", mdns::A, "1234"},
    });
    for (int i = 0; i < 30000; ++i) {
        std::string datagram = good;
        // Up to seven bytes change. About a third of them become 0xc0, the beginning of a pointer,
        // since pointers are what could lead a reader in circles.
        for (unsigned changes = random() % 8; changes > 0; --changes)
            datagram[random() % datagram.size()] = char(random() % 3 ? random() : 0xc0);
        // About one datagram in four is also cut at a random place.
        datagram.resize(random() % 4 ? datagram.size() : random() % datagram.size());
        mdns::QueryResult result;
        // A record takes at least 11 bytes, one for the name and ten for the fixed fields, so
        // there can't be more records than bytes.
        EXPECT_LE(read(datagram, result), int(datagram.size()));
    }
}

// This machine, 10.0.0.5, and a neighbour that answers.
class MDNS : public testing::Test {
protected:
    void SetUp() override {
        if (!m_network)
            GTEST_SKIP() << m_network.reason;
        mdns::setLogSink([this](const std::string& line) { m_log.push_back(line); });
        m_network.ip("address add 10.0.0.5/20 dev eth0");
        m_network.atNeighbour([this] { m_network.ip("address add 10.0.0.1/20 dev eth0"); });
    }
    void serve(peers::DnsServer::Serve serve) {
        m_network.atNeighbour([&] {
            m_neighbour = std::make_unique<peers::DnsServer>("10.0.0.1", std::move(serve));
        });
    }
    std::vector<mdns::QueryResult> query(std::chrono::milliseconds timeout) {
        std::vector<mdns::QueryResult> seen;
        const auto results = mdns::mDNS().executeQuery(
            service, mdns::PTR, [&](mdns::QueryResult& result) { seen.push_back(result); },
            timeout);
        // Each result must have gone to the callback as well as into the returned list.
        EXPECT_EQ(seen.size(), results.size());
        return results;
    }

    // Members are destroyed from the last to the first, so the neighbour's server goes before the
    // network that it was started in.
    host::TestHost m_machine;
    host::TestNetwork m_network;
    std::unique_ptr<peers::DnsServer> m_neighbour;
    std::vector<std::string> m_log;
};

TEST_F(MDNS, collectsAnswers) {
    serve([](const std::string& question, const auto& reply) {
        EXPECT_EQ(question, mdns::makeQuestion(service, mdns::PTR));
        reply(answer({{service, mdns::PTR, peers::dnsName("one")},
                      {"one", mdns::SRV, peers::srvData(0, 0, 3128, "pc7")}}));
        // Too short for a header, so it holds no record. It must neither count as a result nor
        // keep the next answer from being read.
        reply("garbage");
        reply(answer({{service, mdns::PTR, peers::dnsName("two")}}));
    });
    const auto results = query(1s);
    ASSERT_THAT(results, SizeIs(2));
    EXPECT_EQ(results[0].name, "one");
    EXPECT_EQ(results[0].srv.port, 3128);
    EXPECT_EQ(results[1].name, "two");
    // The port of the first answer must not show up in the second, which has no SRV record.
    EXPECT_EQ(results[1].srv.port, 0);
    EXPECT_THAT(m_log, Contains("10.0.0.1:5353 : answer one SRV [SRV pc7 priority 0 weight 0 port "
                                "3128]"));
    EXPECT_THAT(m_log, Contains("Garbage or unwanted response,  ignoring"));
}

TEST_F(MDNS, endsWhenNobodyOrEverybodyAnswers) {
    EXPECT_THAT(query(10ms), IsEmpty());
    CThread thread;
    // The timeout is far longer than a test may take, so it is the request to stop that has to end
    // this query.
    thread.start([&] { EXPECT_THAT(query(10min), IsEmpty()); });
    thread.requestStop();
    thread.wait();

    // The garbage never pauses for 100ms, so only the limit of ten times the timeout can end the
    // query, after 1s.
    std::atomic<bool> isOver = false;
    serve([&](const std::string&, const auto& reply) {
        while (!isOver)
            reply("garbage");
    });
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THAT(query(100ms), IsEmpty());
    EXPECT_GE(std::chrono::steady_clock::now() - start, 1s);
    // Set before the server is destroyed, as its function doesn't leave the loop until then.
    isOver = true;

    m_neighbour.reset();
    serve([](const std::string&, const auto& reply) {
        for (int i = 0; i < 2000; ++i)
            reply(answer({{service, mdns::PTR, peers::dnsName("one")}}));
    });
    // With 60s of patience it is the limit of 256 answers that ends this, well before all 2000 are
    // read.
    EXPECT_THAT(query(60s), SizeIs(256));
}

TEST_F(MDNS, leavesNoSocketBehind) {
    const auto descriptors = [] {
        // Looking opens a descriptor too, but does so both times and cancels out.
        const std::filesystem::directory_iterator all("/proc/self/fd");
        return std::distance(begin(all), end(all));
    };
    serve([](const std::string&, const auto& reply) {
        reply(answer({{service, mdns::PTR, peers::dnsName("one")}}));
    });
    const auto before = descriptors();
    // Calling an empty std::function throws, here in the middle of the query when the answer is
    // handed over. The sockets must be closed on that way out as well.
    EXPECT_THROW(mdns::mDNS().executeQuery(service, mdns::PTR, {}, 60s), std::bad_function_call);
    EXPECT_EQ(descriptors(), before);

    // With no interfaces left there is no network to ask on.
    m_machine.set({{"interfaces", nlohmann::json::array()}});
    EXPECT_THROW(query(10ms), std::runtime_error);
}

}  // namespace
