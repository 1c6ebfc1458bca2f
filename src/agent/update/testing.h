#pragma once

#include <chrono>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "config/testing.h"
#include "host/test_certificates.h"
#include "host/testing.h"
#include "host/wait.h"
#include "platform/environment.h"
#include "platform/folders.h"

// This build's own version, without its commit.
inline std::string ownVersion() {
    const std::string version = CEnvironment::GetBuildVersion();
    return version.substr(0, version.find(' '));
}

// Installers for a test, signed by a publisher that the site accepts.
class TestInstallers {
public:
    TestInstallers(const host::TestHost& machine, TestSite& site)
        : m_folder(machine.path()), m_certificates(machine) {
        site.set("ACCEPT_CODE_SIGNING_CERT_SUBJECTS", "/O=Other;/O=Org;");
        site.set("BRAND_CNAME", "brand");
        setupAppDataDir(m_folder + "data");
        m_certificates.make("authority", "/O=Org, Inc.", {"basicConstraints=critical,CA:TRUE"});
        m_certificates.make("publisher", "/O=Org", {"extendedKeyUsage=codeSigning"}, "authority");
        std::filesystem::create_directories(m_folder + "trust/publishers");
        std::filesystem::copy(m_certificates.pem("publisher"), m_folder + "trust/publishers");
    }

    // It tells its arguments to the test and then does what the shell script says.
    std::string make(const std::string& name, const std::string& script = {}) const {
        const std::string told = m_folder + "told";
        std::ofstream(m_folder + name) << "#!/bin/sh\nprintf '%s\\n' \"$@\" >" << told
                                       << ".new\nmv " << told << ".new " << told << "\n"
                                       << script << "\nexit 0\n"
                                       << std::string(100'000, '#');
        m_certificates.signInstaller(m_folder + name, "publisher");
        return m_folder + name;
    }
    // The arguments of one that runs, a line each. Waits for that; empty when it doesn't happen.
    std::string told(std::chrono::milliseconds patience = std::chrono::minutes(1)) const {
        const std::string file = m_folder + "told";
        host::waitUntil({{patience}}, [&](auto) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            return std::filesystem::exists(file);
        });
        const std::string text = host::contentOf(file);
        std::filesystem::remove(file);
        return text;
    }

private:
    const std::string m_folder;
    const host::TestCertificates m_certificates;
};
