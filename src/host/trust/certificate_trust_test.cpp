/*
 * Checks the verdicts on server certificates against a small set of authorities made anew for each
 * test. The tests go from the machine's roots and given certificates to revocation lists on disk,
 * and then to issuers and lists that a fake network delivers. Counting its requests shows what is
 * remembered and when it is asked for again. Time passes by shifting clocks: the first argument
 * moves the one that certificates are judged by, the second the one that waiting times go by.
 * Tests that shift the first one set it back at their end.
 */
#include "host/trust/certificate_trust.h"

#include <gtest/gtest.h>

#include <map>
#include <thread>

#include "host/clock.h"
#include "host/openssl.h"
#include "host/test_certificates.h"

using host::Error;
using host::Revocation;
using namespace std::chrono_literals;

namespace {

const std::string authority = "basicConstraints=critical,CA:TRUE";
const std::string forServer = "subjectAltName=DNS:*.example.com,IP:10.0.0.5,IP:fd00::5";

// Has root, middle and server as a chain, and "alone", which signs itself and so is its own end of
// a chain.
class CertificateTrust : public testing::Test {
protected:
    CertificateTrust() {
        m_certificates.make("root", "/CN=Root", {authority});
        m_certificates.make("middle", "/CN=Middle", {authority}, "root");
        m_certificates.make("server", "/CN=Server", {forServer}, "middle");
        m_certificates.make("alone", "/CN=Alone", {forServer});
    }
    // The errors of OpenSSL stay queued for the thread and could be taken for those of a later
    // call, so even a refused certificate must leave none behind.
    ~CertificateTrust() override { EXPECT_EQ(ERR_peek_error(), 0u); }

    std::string der(const std::string& name) const { return m_certificates.der(name); }
    static host::ErrorCode checkChain(const host::ChainQuestion& question) {
        return host::checkChain(question).code;
    }
    static host::ErrorCode checkChain(const host::ChainQuestion& question,
                                      const std::vector<std::string>& trusted) {
        return host::checkChain(question, trusted).code;
    }

    host::TestHost m_machine;
    // Comes after m_machine, which it is built from; the other order would use a machine that
    // doesn't exist yet.
    host::TestCertificates m_certificates{m_machine};
};

TEST_F(CertificateTrust, restsOnTheMachinesRoots) {
    // The name fits the entry "*.example.com". The machine has no file of roots yet, hence the
    // refusal that follows.
    const host::ChainQuestion server{der("server"), {der("middle")}, "pc.example.com"};
    EXPECT_EQ(checkChain(server), Error::RootUntrusted);

    m_machine.system("/etc/ssl/certs/ca-certificates.crt",
                     host::contentOf(m_certificates.pem("root")));
    EXPECT_EQ(checkChain(server), 0u);
    EXPECT_EQ(checkChain({der("alone"), {}, "pc.example.com"}), Error::RootUntrusted);

    // After 31 days the certificates have run out. Going back 32 leaves the clock one day before
    // they were made, which is Expired as well.
    host::shiftClocks(31 * 24h, 0s);
    EXPECT_EQ(checkChain(server), Error::Expired);
    host::shiftClocks(-32 * 24h, 0s);
    EXPECT_EQ(checkChain(server), Error::Expired);
    // Still a day too early, but now the date is ignored, and the same chain holds.
    EXPECT_EQ(
        checkChain({der("server"), {der("middle")}, "pc.example.com", Revocation::Ignored, true}),
        0u);
    // 31 - 32 + 1 = 0: the clock is where it was.
    host::shiftClocks(24h, 0s);
}

TEST_F(CertificateTrust, restsOnGivenCertificates) {
    // Has a trusted issuer, yet its extended key usage admits only clients, so just the purpose
    // can refuse it.
    m_certificates.make("client", "/CN=Client", {"extendedKeyUsage=clientAuth"}, "root");
    // Signed by the server's certificate, which isn't an authority. The signatures are right all
    // the way up to the root, so only that rule can refuse it.
    m_certificates.make("forged", "/CN=Forged", {forServer}, "server");
    const std::string root = der("root"), middle = der("middle"), server = der("server"),
                      alone = der("alone");
    // A name of {} is no expectation, while "" is a name that nothing matches. In "damaged link"
    // the authority in the middle is trusted itself, so the server would pass without the extra
    // byte; one bad certificate refuses all. "damaged trust" shows the same for the trusted ones.
    const struct {
        const char* name;
        host::ChainQuestion question;
        std::vector<std::string> trusted;
        host::ErrorCode expected;
    } cases[] = {
        {"root", {server, {middle}, "pc.example.com"}, {alone, root}, 0},
        {"authority below an unknown root", {server, {}, "pc.example.com"}, {middle}, 0},
        {"missing link", {server, {}, "pc.example.com"}, {root}, Error::RootUntrusted},
        {"itself", {alone, {}, "pc.example.com"}, {alone}, 0},
        {"nobody", {alone, {}, "pc.example.com"}, {}, Error::RootUntrusted},
        {"another name", {alone, {}, "pc.example.org"}, {alone}, Error::NameMismatch},
        {"empty name", {alone, {}, ""}, {alone}, Error::NameMismatch},
        {"any name", {alone, {}, {}}, {alone}, 0},
        {"address", {alone, {}, "10.0.0.5"}, {alone}, 0},
        {"long address", {alone, {}, "fd00::5"}, {alone}, 0},
        {"another address", {alone, {}, "10.0.0.6"}, {alone}, Error::NameMismatch},
        {"issuer is no authority",
         {der("forged"), {server, middle}, {}},
         {root},
         Error::ChainIncomplete},
        {"not for servers", {der("client"), {}, {}}, {root}, Error::ChainIncomplete},
        {"no certificate", {"x", {}, {}}, {root}, Error::RootUntrusted},
        {"damaged link", {server, {middle + "x"}, {}}, {root, middle}, Error::RootUntrusted},
        {"damaged trust", {server, {middle}, {}}, {root, "x"}, Error::RootUntrusted},
    };
    for (const auto& [name, question, trusted, expected] : cases)
        EXPECT_EQ(checkChain(question, trusted), expected) << name;
}

TEST_F(CertificateTrust, looksRevokedCertificatesUp) {
    // Without `fetch` the lists can only come from the machine's own folder.
    const host::ChainQuestion server{der("server"), {der("middle")}, {}, Revocation::LookedUp};
    const std::vector<std::string> trusted = {der("root"), der("alone")};

    EXPECT_EQ(checkChain(server, trusted), Error::RevocationUnknown);
    // Two lists do for a chain of three: the root's covers the middle one, and the middle's covers
    // the server. None is needed for the root itself.
    m_certificates.listRevoked("root");
    m_certificates.listRevoked("middle");
    EXPECT_EQ(checkChain(server, trusted), 0u);
    // The chain consists of "alone" only. It is the trusted end at depth 0, 0 + 1 equals the
    // length, and so its missing list is excused.
    EXPECT_EQ(checkChain({der("alone"), {}, {}, Revocation::LookedUp}, trusted), 0u);

    // The list of the middle one now names the server.
    m_certificates.listRevoked("middle", "server");
    EXPECT_EQ(checkChain(server, trusted), Error::Revoked);
}

TEST_F(CertificateTrust, fetchesWhatCertificatesName) {
    // The authority that the server forgets to send. It names the address of the root's list, and
    // the certificate below it names that of its own issuer's list.
    m_certificates.make("linked", "/CN=Linked",
                        {authority, "crlDistributionPoints=URI:http://a.example/root"}, "root");
    m_certificates.make("linking", "/CN=Server",
                        {forServer, "crlDistributionPoints=URI:http://a.example/linked",
                         "authorityInfoAccess=caIssuers;URI:http://a.example/issuer"},
                        "linked");
    std::map<std::string, std::string> network;
    int requests = 0;
    // The intermediates are left empty, so the issuer has to be fetched. The date is ignored, as
    // the clock moves by a month below and Expired would hide what is tested.
    host::ChainQuestion question{der("linking"), {}, {}, Revocation::LookedUp, true};
    question.fetch = [&](const std::vector<std::string>& addresses) {
        std::vector<std::string> contents;
        // The last part of the address is the key, "issuer" for example. What the network doesn't
        // have becomes an empty text, as after a download that failed.
        for (const std::string& address : addresses)
            contents.push_back(network[address.substr(address.rfind('/') + 1)]);
        ++requests;
        return contents;
    };
    const auto ask = [&] { return checkChain(question, {der("root")}); };

    // The first request, for the issuer, brings nothing.
    EXPECT_EQ(ask(), Error::RootUntrusted);
    network["issuer"] = der("linked");
    EXPECT_EQ(ask(), Error::RootUntrusted);
    EXPECT_EQ(requests, 1);  // not again within a minute
    // One second more than the minute for which a failed download isn't repeated.
    host::shiftClocks(0s, 61s);
    EXPECT_EQ(ask(), Error::RevocationUnknown);
    EXPECT_EQ(requests, 3);  // for the issuer, and then for both lists at once
    question.revocation = Revocation::Heeded;
    // 59 minutes after the lists were asked for in vain: too early for Heeded, which waits an
    // hour, but long enough for LookedUp, which waits a minute.
    host::shiftClocks(0s, 59min);
    EXPECT_EQ(ask(), 0u);
    EXPECT_EQ(requests, 3);  // a connection that goes on without them doesn't wait for them again
    question.revocation = Revocation::LookedUp;

    network["root"] = m_certificates.takeList("root");
    network["linked"] = m_certificates.takeList("linked");
    // One request brings both lists. The issuer is known from before and isn't asked for again.
    EXPECT_EQ(ask(), 0u);
    EXPECT_EQ(requests, 4);
    // The network now has a list that revokes the certificate, but it goes unnoticed as long as
    // the one at hand is valid.
    network["linked"] = m_certificates.takeList("linked", "linking");
    host::shiftClocks(24h, 24h);
    EXPECT_EQ(ask(), 0u);
    EXPECT_EQ(requests, 4);  // the lists are still valid
    // 31 days in all, so the lists at hand have run out and the new one is fetched.
    host::shiftClocks(30 * 24h, 30 * 24h);
    EXPECT_EQ(ask(), Error::Revoked);
    host::shiftClocks(-31 * 24h, 0s);
}

TEST_F(CertificateTrust, needsOneOfSeveralAddresses) {
    m_certificates.make("middle2", "/CN=Middle", {authority}, "root");
    // Names two addresses for the list and two for the issuer, and the first of each stays silent.
    // One good answer has to be enough.
    m_certificates.make("many", "/CN=Server",
                        {forServer,
                         "crlDistributionPoints=URI:http://c.example/silent1,"
                         "URI:http://c.example/list",
                         "authorityInfoAccess=caIssuers;URI:http://c.example/silent2,"
                         "caIssuers;URI:http://c.example/issuer"},
                        "middle2");
    int requests = 0;
    host::ChainQuestion question{der("many"), {}, {}, Revocation::Heeded};
    question.fetch = [&](const std::vector<std::string>& addresses) {
        ++requests;
        std::vector<std::string> contents;
        // Answers by the end of the address, in the order of the addresses, since contents are
        // matched to them by position.
        for (const std::string& address : addresses)
            contents.push_back(address.ends_with("list")     ? m_certificates.takeList("middle2")
                               : address.ends_with("issuer") ? der("middle2")
                                                             : "");
        return contents;
    };
    EXPECT_EQ(checkChain(question, {der("root")}), 0u);
    // Longer than the hour after which a failed download would be tried again. The silent
    // addresses still cause no request, because their neighbours have delivered.
    host::shiftClocks(0s, 2h);
    EXPECT_EQ(checkChain(question, {der("root")}), 0u);
    EXPECT_EQ(requests, 2);  // the second time it has what it needs
}

TEST_F(CertificateTrust, keepsAListWhenAnotherDownloadFails) {
    m_certificates.make("revoked", "/CN=Server",
                        {forServer, "crlDistributionPoints=URI:http://d.example/root"}, "root");
    const std::string list = m_certificates.takeList("root", "revoked");
    const std::vector<std::string> trusted = {der("root")};
    // `other` is copied before either has its `fetch`, so both ask about the same certificate and
    // the same address but get different answers.
    host::ChainQuestion question{der("revoked"), {}, {}, Revocation::Heeded}, other = question;
    other.fetch = [&](const auto&) { return std::vector{list}; };
    // While this download is under way a second check runs from start to end and obtains the list.
    // Then this one comes back empty, which must neither discard that list nor hide it from the
    // outer check. A lock held during the download would block the inner check.
    question.fetch = [&](const auto&) {
        EXPECT_EQ(checkChain(other, trusted), Error::Revoked);  // on another connection meanwhile
        return std::vector<std::string>{""};
    };
    EXPECT_EQ(checkChain(question, trusted), Error::Revoked);
    // The list also outlasts the failure for later checks.
    EXPECT_EQ(checkChain(other, trusted), Error::Revoked);
}

// Whoever is on the way may also send one from before the certificate was revoked.
TEST_F(CertificateTrust, heedsNoListThatEndsBeforeTheLastOne) {
    m_certificates.make("withdrawn", "/CN=Server",
                        {forServer, "crlDistributionPoints=URI:http://e.example/root"}, "root");
    const std::string old = m_certificates.takeList("root");
    std::this_thread::sleep_for(1s);  // or both end in the same second
    std::string list = m_certificates.takeList("root", "withdrawn");
    // Ignores the date, because the certificate itself will have run out after the 31 days below.
    host::ChainQuestion question{der("withdrawn"), {}, {}, Revocation::Heeded, true};
    question.fetch = [&](const auto&) { return std::vector{list}; };

    EXPECT_EQ(checkChain(question, {der("root")}), Error::Revoked);
    // The list at hand has run out by then, and the network offers only the older one, which
    // doesn't name the certificate. Taking it would make the answer 0.
    list = old;
    host::shiftClocks(31 * 24h, 31 * 24h);
    EXPECT_EQ(checkChain(question, {der("root")}), Error::Revoked);
    host::shiftClocks(-31 * 24h, 0s);
}

// Whoever is on the way may send a list of his own, which nobody has to replace for years.
TEST_F(CertificateTrust, heedsOnlyListsOfTheIssuer) {
    m_certificates.make("named", "/CN=Server",
                        {forServer, "crlDistributionPoints=URI:http://b.example/root"}, "root");
    // Bears the same name as the root but has another key, so only the signature tells their lists
    // apart.
    m_certificates.make("impostor", "/CN=Root", {authority});
    std::string list = m_certificates.takeList("impostor");
    host::ChainQuestion question{der("named"), {}, {}, Revocation::LookedUp};
    question.fetch = [&](const auto&) { return std::vector{list}; };

    // The impostor's list counts as none, and LookedUp refuses a certificate without one.
    EXPECT_EQ(checkChain(question, {der("root")}), Error::RevocationUnknown);
    list = m_certificates.takeList("root", "named");
    // Past the minute of waiting, the root's real list is fetched from the same address; the
    // rejected one hasn't taken its place.
    host::shiftClocks(0s, 61s);
    EXPECT_EQ(checkChain(question, {der("root")}), Error::Revoked);
}

}  // namespace
