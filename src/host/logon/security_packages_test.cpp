#include "host/logon/security_packages.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "host/logon/test_ntlm.h"

namespace host::sspi {
namespace {

constexpr std::string_view ntlm = "\x2B\x06\x01\x04\x01\x82\x37\x02\x02\x0A";

class SecurityPackages : public testing::Test {
protected:
    Status acquire(std::u16string_view password, std::string_view mechanism = ntlm) {
        return functions().acquireCredential(mechanism, Use::Initiate,
                                             {u"alice", u"corp", password}, m_credential);
    }
    Status initialize(std::string_view input) {
        return functions().initializeContext(*m_credential, m_context, {ntlm, "HTTP/proxy", 0},
                                             input, m_step);
    }

    const TestHost m_machine;
    const TestNtlm m_ntlm{m_machine};
    std::unique_ptr<Credential> m_credential;
    std::unique_ptr<Context> m_context;
    Step m_step;
};

TEST_F(SecurityPackages, knowNtlm) {
    const auto mechanisms = functions().mechanisms();
    EXPECT_EQ(std::count(mechanisms.begin(), mechanisms.end(), ntlm), 1);
}

TEST_F(SecurityPackages, refuseACredential) {
    EXPECT_EQ(acquire(u""), SEC_E_LOGON_DENIED);
    EXPECT_EQ(acquire(u"\xD800"), SEC_E_LOGON_DENIED);
    EXPECT_EQ(acquire(u"secret", "\x2A\x03"), SEC_E_SECPKG_NOT_FOUND);
    constexpr std::string_view kerberos = "\x2A\x86\x48\x86\xF7\x12\x01\x02\x02";
    EXPECT_EQ(acquire(u"secret", kerberos), SEC_E_NO_AUTHENTICATING_AUTHORITY);
    EXPECT_FALSE(m_credential);
}

TEST_F(SecurityPackages, refuseAToken) {
    ASSERT_EQ(acquire(u"secret"), SEC_E_OK);
    ASSERT_EQ(initialize({}), SEC_I_CONTINUE_NEEDED);
    EXPECT_EQ(initialize({}), SEC_E_INVALID_TOKEN);
    EXPECT_EQ(initialize("nonsense"), SEC_E_INVALID_TOKEN);
}

}  // namespace
}  // namespace host::sspi
