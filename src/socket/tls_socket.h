#pragma once

#include <openssl/ssl.h>

#include <map>
#include <string>
#include <vector>

#include "host/openssl.h"
#include "host/trust/certificate_trust.h"
#include "socket/tcp_socket.h"
#include "socket/unverified_download.h"

// What a TLS socket offers and demands.
struct TLSSettings {
    enum Protocol : unsigned { SSLv3 = 2, TLSv1 = 4, TLSv1_1 = 8, TLSv1_2 = 16, TLSv1_3 = 32 };

    unsigned protocols = TLSv1_2 | TLSv1_3;
    std::string ciphers;  // as OpenSSL lists them; empty: its own choice
    bool preferServerCiphers = false;
    std::map<std::string, std::string> preSharedKeys;  // by identity; a client has one

    // Whom to believe, besides the authorities of this machine.
    std::vector<std::string> trusted;  // certificates in binary form (DER)
    std::string caFile, caDirectory;
    // How to ask this machine's authorities.
    bool checkPeerIdentity = true;
    // Looks for certificates that have been revoked, also in lists that it has to fetch.
    bool strictRevocation = false;
    net::AskProxy askProxy;  // for these lists, where a proxy leads to the server

    // What a server shows. The certificate may be in binary form, the others are PEM.
    std::string certificateFile, keyFile, chainFile;
    bool isCertificateBinary = false;
};

// A TCP connection with TLS. connect() and donateConnectedSocketHandle() end with the handshake and
// throw when it fails. Whom the peer's certificate belongs to doesn't matter to them: ask
// isVerified() before you trust it. One object serves one connection. SIGPIPE must be ignored.
class COpenSSLSocket : public CTCPSocket {
public:
    enum Role { Client, Server };

    explicit COpenSSLSocket(Role role, TLSSettings settings = {});
    ~COpenSSLSocket() override;

    void donateConnectedSocketHandle(SOCKET handle, const std::string& host, uint16_t port,
                                     const std::string& targetHost, uint16_t targetPort) override;
    int read(WaitTypes wait, void* buffer, int length, int& error) override;
    int write(WaitTypes wait, const void* data, int length, int& error) override;
    void close() override;
    bool hasPendingData() const override;

    bool isVerified() const { return m_verifyResult == 0; }
    // -1 no handshake yet, 0 verified, 1 expired, 2 made out to another name, 3 nobody we trust has
    // signed it, 4 anything else.
    int verifyStatus() const;
    // Why the server isn't verified, to go on after its name: "its certificate is for another name
    // (issuer: O=Acme, CN=Inspection)". Empty when it is.
    const std::string& refusal() const { return m_refusal; }
    // Who has issued the certificate where only this machine's authorities vouch for it, as for a
    // gateway that inspects TLS: " (issuer: O=Acme, CN=Inspection)". Else empty.
    const std::string& issuer() const { return m_issuer; }
    // Whether a server that isn't verified would be on another date: all else is right. For as long
    // as the connection is open.
    bool isOnlyDateWrong() const;

private:
    void initialize(const std::string& hostName);
    void loadIdentity();
    void loadTrusted();
    void expectHost(const std::string& name);
    void require(bool succeeded, const char* detail) const;
    void handshake();
    int verify();
    host::ChainAnswer askMachine(const host::openssl::Certificate& peer, bool ignoreDate) const;
    bool isRevoked(const STACK_OF(X509) * chain) const;
    host::ChainQuestion questionAbout(const X509& peer, const STACK_OF(X509) * others) const;

    template <class Call>
    int transfer(WaitTypes wait, Event event, int length, int& kind, int& error, Call call);
    void checkTransfer(const char* method, WaitTypes wait, int length) const;
    int endTransfer(const std::string& method, int kind, int& error);

    Role m_role;
    TLSSettings m_settings;
    host::openssl::Owned<SSL_CTX, SSL_CTX_free> m_context;
    host::openssl::Owned<SSL, SSL_free> m_connection;
    int m_verifyResult = -1;
    std::string m_refusal, m_issuer;
};

// The agent's own connections. They trust the certificates in the site's setting "CACERT" as well.
class CTCPSSLClientSocket : public COpenSSLSocket {
public:
    explicit CTCPSSLClientSocket(net::AskProxy askProxy = {});

    // Goes on where another socket has connected, with TLS to its target. That one is left without
    // a handle.
    void adoptConnection(CTCPSocket& connected);
};
