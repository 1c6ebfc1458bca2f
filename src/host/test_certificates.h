#pragma once

#include <openssl/sha.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "host/process.h"
#include "host/testing.h"

namespace host {

// Certificates for a test, made by the openssl program.
//
//     const host::TestHost machine;
//     const host::TestCertificates certificates(machine);
//     certificates.make("root", "/CN=Root", {"basicConstraints=critical,CA:TRUE"});
//     certificates.make("server", "/CN=Server", {"subjectAltName=DNS:server.example"}, "root");
//
// Their files lie in the machine's folder: "server.pem" and its key, "server.key".
class TestCertificates {
public:
    explicit TestCertificates(const TestHost& machine) : m_folder(machine.path()) {}

    // Valid from now on for 30 days. Without an issuer it is signed with its own key.
    void make(const std::string& name, const std::string& subject,
              const std::vector<std::string>& extensions = {},
              const std::string& issuer = {}) const {
        std::vector<std::string> command = {"openssl", "req",       "-x509",
                                            "-config", "/dev/null", "-newkey",
                                            "ec",      "-pkeyopt",  "ec_paramgen_curve:P-256",
                                            "-noenc",  "-utf8",     "-subj",
                                            subject,   "-keyout",   key(name),
                                            "-out",    pem(name)};
        for (const std::string& extension : extensions)
            command.insert(command.end(), {"-addext", extension});
        if (!issuer.empty())
            command.insert(command.end(), {"-CA", pem(issuer), "-CAkey", key(issuer)});
        run(command);
    }

    // Puts it among the present user's own. Its SHA-1, by which names refer to it.
    std::string giveToUser(const std::string& name) const {
        const std::string folder =
            m_folder + "user/" + std::to_string(geteuid()) + "/certificates/";
        std::filesystem::create_directories(folder);
        std::filesystem::copy(pem(name), folder);
        const std::string bytes = der(name);
        std::string hash(SHA_DIGEST_LENGTH, '\0');
        SHA1(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
             reinterpret_cast<unsigned char*>(hash.data()));
        return hash;
    }

    // Gives this machine an authority's list of what it has revoked: what it named before, and
    // `more`.
    void listRevoked(const std::string& issuer, const std::string& more = {}) const {
        const std::string settings = m_folder + "ca.cnf", names = m_folder + "revoked";
        std::ofstream(settings) << "[ca]\ndefault_ca=x\n[x]\ndatabase=" << names
                                << "\ndefault_md=sha256\ndefault_crl_days=30\n";
        std::ofstream(names, std::ios::app).close();
        std::filesystem::create_directories(m_folder + "trust/revoked");
        const std::vector<std::string> authority = {
            "openssl", "ca", "-config", settings, "-cert", pem(issuer), "-keyfile", key(issuer)};
        const auto ask = [&](std::vector<std::string> what) {
            what.insert(what.begin(), authority.begin(), authority.end());
            run(what);
        };
        if (!more.empty())
            ask({"-revoke", pem(more)});
        ask({"-gencrl", "-out", m_folder + "trust/revoked/" + issuer + ".pem"});
    }

    // The same list as it is published (DER), and not on this machine.
    std::string takeList(const std::string& issuer, const std::string& more = {}) const {
        listRevoked(issuer, more);
        const std::string file = m_folder + "trust/revoked/" + issuer + ".pem";
        const std::string list = run({"openssl", "crl", "-in", file, "-outform", "DER"});
        std::filesystem::remove(file);
        return list;
    }

    // As the publisher's own tool does it.
    void signInstaller(const std::string& file, const std::string& publisher) const {
        run({sourceFile("tools/vorla-sign"), "installer", key(publisher), pem(publisher), file});
    }

    std::string pem(const std::string& name) const { return m_folder + name + ".pem"; }
    std::string key(const std::string& name) const { return m_folder + name + ".key"; }
    std::string der(const std::string& name) const {
        return run({"openssl", "x509", "-in", pem(name), "-outform", "DER"});
    }

    static std::string run(const std::vector<std::string>& command) {
        const auto done = host::run(command);
        if (!done || done->exitCode != 0)
            throw std::runtime_error("failed: " + command[0] + " " + command[1]);
        return done->text;
    }

private:
    std::string m_folder;
};

}  // namespace host
