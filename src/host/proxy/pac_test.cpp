#include "host/proxy/pac.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "host/process.h"
#include "host/proxy/test_silent_dns.h"
#include "host/testing.h"

using namespace std::chrono_literals;

namespace {

class Pac : public testing::Test {
protected:
    // Nothing may be left behind, whatever the script does.
    ~Pac() override {
        EXPECT_TRUE(host::childrenOf(getpid()).empty());
        const std::string folder = m_machine.path() + "user/" + std::to_string(geteuid()) + "/tmp/";
        EXPECT_TRUE(!std::filesystem::exists(folder) || std::filesystem::is_empty(folder));
    }

    static std::string run(const std::string& script, host::Wait wait = {}) {
        const auto uris =
            host::evaluatePac(script, "https://www.example.com/", "www.example.com", wait);
        return uris ? *uris : std::to_string(uris.code());
    }
    static std::string answer(const std::string& expression) {
        return run("function FindProxyForURL(url, host) { return " + expression + "; }");
    }

    host::TestHost m_machine;
};

TEST_F(Pac, readsAnswers) {
    const struct {
        const char *expression, *expected;
    } cases[] = {
        {"'PROXY p:8080'", "p:8080"},
        {"'proxy p:8080;SOCKS s:1 ; SOCKS5 t:2; DIRECT'",
         "p:8080;socks://s:1;socks5://t:2;direct://"},
        {"'HTTPS p:443; PROXY; DIRECT'", "direct://"},
        {"'PROXY ' + host + url.length", "www.example.com24"},
        {"''", ""},
        {"null", ""},
        {"'nonsense'", "12178"},
        {"42", "12178"},
        {"missing()", "12178"},
        {"'PROXY ' + Array(9000).join('x')", "12178"},
    };
    for (const auto& test : cases)
        EXPECT_EQ(answer(test.expression), test.expected) << test.expression;
    EXPECT_EQ(run(""), "12178");
    EXPECT_EQ(run("function ("), "12178");
    EXPECT_EQ(run("\uFEFF'use strict';\r\n function FindProxyForURL() { return 'PROXY p:1'; }"),
              "p:1");
    // As tools make one file of several.
    EXPECT_EQ(run("'use strict'; this.proxy = 'PROXY p:1';"
                  "this.FindProxyForURL = function() { return this.proxy; }"),
              "p:1");
    EXPECT_EQ(run(std::string(1 << 20, ' ') + "function FindProxyForURL() {}"), "");
}

TEST_F(Pac, offersTheUsualFunctions) {
    const char* isTrue[] = {
        "isPlainHostName('www') && !isPlainHostName(host)",
        "dnsDomainIs(host, '.example.com') && !dnsDomainIs('com', '.example.com')",
        "localHostOrDomainIs('www', 'www.example.com') && !localHostOrDomainIs('ww', 'www.x')",
        "isInNet('10.1.2.3', '10.1.0.0', '255.255.0.0')",
        "!isInNet('10.2.2.3', '10.1.0.0', '255.255.0.0')",
        "isInNet('localhost', '127.0.0.0', '255.0.0.0')",
        "dnsResolve('localhost') === '127.0.0.1' && !isResolvable('')",
        "/^[0-9.]+$/.test(myIpAddress())",
        "dnsDomainLevels(host) === 2",
        "shExpMatch(url, 'https://*.example.c?m/') && !shExpMatch(host, 'www.example')",
        "shExpMatch(host, '(*.example.com|example.com)') && shExpMatch('172.17.0.1', "
        "'172.1[6-9].*')",
        "shExpMatch('a[0.b', '*[?.b') && !shExpMatch('a[0xb', '*[?.b')",
        "isInNetEx('10.1.2.3', '10.1.2.2/31') && !isInNetEx('10.1.2.3', '10.1.2.2/32')",
        "isInNetEx('10.1.2.3', '0.0.0.0/0') && !isInNetEx('10.1.2.3', '10.0.0.0/33')",
        "!isInNetEx('10.1.2.3', '10.1.2.3') && !isInNet('10.1.2.3', '10.1.2.3')",
        "dnsResolveEx('localhost') === '127.0.0.1' && dnsResolveEx('') === ''",
        "isResolvableEx('localhost') && myIpAddressEx() === myIpAddress()",
        "sortIpAddressList('200.1.1.1;10.10.0.1;10.2.0.1') === '10.2.0.1;10.10.0.1;200.1.1.1'",
        "weekdayRange('SUN', 'SAT') && weekdayRange('SAT', 'FRI', 'GMT')",
        "weekdayRange('MON') + weekdayRange('TUE', 'SUN') === 1",
        "timeRange(0, 23) && timeRange(0, 0, 0, 23, 59, 59, 'GMT') && timeRange(12, 11)",
        "timeRange(0, 0, 11, 59) + timeRange(12, 0, 23, 59) === 1",
        "dateRange(1, 31) && dateRange('JAN', 'DEC') && dateRange(2020, 2100) && !dateRange(2020)",
        "dateRange(1, 'JAN', 30, 'JUN') + dateRange(1, 'JUL', 31, 'DEC') === 1",
        "dateRange(1, 'JAN', 2020, 31, 'DEC', 2100, 'GMT')",
    };
    for (const std::string expression : isTrue)
        EXPECT_EQ(answer("(" + expression + ") ? 'DIRECT' : 'no'"), "direct://") << expression;
}

// As inside a company, where nobody answers for the internet's names.
TEST_F(Pac, endsWhereDnsIsSilent) {
    std::string found;
    const bool isSilent = host::whereDnsIsSilent(m_machine, [&] {
        found = run(R"(function FindProxyForURL(url, host) {
            if (isPlainHostName(host) || isInNet(host, '10.0.0.0', '255.0.0.0') ||
                isInNet(host, '172.16.0.0', '255.240.0.0') ||
                isInNet(dnsResolve(host), '192.168.0.0', '255.255.0.0'))
                return 'DIRECT';
            return 'PROXY p:3128';
        })");
    });
    if (!isSilent)
        GTEST_SKIP() << host::TestNetwork::reason;
    EXPECT_EQ(found, "p:3128");
}

TEST_F(Pac, knowsThisMachinesAddressWithoutAWayToTheInternet) {
    const host::TestNetwork network;
    if (!network)
        GTEST_SKIP() << network.reason;
    const std::string script =
        "isInNet(myIpAddress(), '10.1.0.0', '255.255.0.0') ? 'DIRECT' : 'no'";
    EXPECT_EQ(answer(script), "12178");
    network.ip("address add 10.1.2.3/24 dev eth0");
    EXPECT_EQ(answer(script), "direct://");
}

TEST_F(Pac, needsNoRightToDumpCore) {
    const rlimit none{0, 0};
    ASSERT_EQ(setrlimit(RLIMIT_CORE, &none), 0);
    EXPECT_EQ(answer("'PROXY p:8080'"), "p:8080");
}

TEST_F(Pac, costsABadScriptItsLimitAndNothingElse) {
    EXPECT_EQ(run("for (;;) {}"), "12002");
    EXPECT_EQ(run("try { new ArrayBuffer(1 << 29); } catch (e) { var refused = true; }"
                  "function FindProxyForURL() { return refused ? 'DIRECT' : 'no'; }"),
              "direct://");
    EXPECT_EQ(run("for (var x = []; ; ) x.push(new ArrayBuffer(1 << 27));"), "12178");
    EXPECT_EQ(run("function f() { f(); } f();"), "12178");
    EXPECT_EQ(run("for (;;) {}", {100ms}), "12002");

    host::AbortFlag abort = false;
    std::thread user([&] {
        std::this_thread::sleep_for(100ms);
        abort = true;
    });
    EXPECT_EQ(run("for (;;) {}", {.abort = &abort}), "1223");
    user.join();
}

}  // namespace
