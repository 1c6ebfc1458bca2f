#pragma once

#include <cstdlib>
#include <fstream>

#include "host/testing.h"

// A machine whose NTLM package can check the password of one user: "alice" of the domain "CORP",
// whose password is "secret". Her domain also knows her as "alice@company.com". There is no
// Kerberos server. Make it before any thread starts.
namespace host {

class TestNtlm {
public:
    explicit TestNtlm(const TestHost& machine) {
        const std::string users = machine.path() + "ntlm-users";
        std::ofstream(users) << "CORP:alice:secret\n:alice@company.com:secret\n";
        setenv("NTLM_USER_FILE", users.c_str(), 1);
        const std::string kerberos = machine.path() + "krb5.conf";
        std::ofstream(kerberos) << "[libdefaults]\ndns_lookup_kdc = false\n";
        setenv("KRB5_CONFIG", kerberos.c_str(), 1);
    }
    ~TestNtlm() {
        unsetenv("NTLM_USER_FILE");
        unsetenv("KRB5_CONFIG");
    }
    TestNtlm(const TestNtlm&) = delete;
    TestNtlm& operator=(const TestNtlm&) = delete;
};

}  // namespace host

// The package loses some memory with each logon.
extern "C" [[gnu::used]] inline const char* __lsan_default_suppressions() {
    return "leak:gssntlmssp\nleak:libcrypto\n";
}
