/*
 * Puts OpenSSL on top of a TCP socket and judges whom it has reached. A donated handle gets a
 * context and a connection built from the settings, then the handshake, then a verdict on the
 * certificate: by OpenSSL first, and by the machine's authorities where OpenSSL finds fault. A bad
 * certificate is only recorded, but a failed handshake closes the socket and throws. Handshake,
 * reads and writes share one loop that turns the library's wish to read or write into a wait. The
 * callbacks for keys reach the settings through the connection, so the settings must outlive it.
 */
#include "socket/tls_socket.h"

#include <cerrno>
#include <optional>

#include "config/site_settings.h"
#include "host/socket_error.h"
#include "socket/peer_certificate.h"
#include "socket/socket_watch.h"
#include "text/escaped_text.h"

using host::openssl::Certificate;

namespace {

std::string textOf(unsigned long error) {
    char text[256];
    ERR_error_string_n(error, text, sizeof text);
    return text;
}

// Works by exclusion: with the default 16 | 32 = 48 the bits 2, 4 and 8 are missing, so SSLv3,
// TLSv1 and TLSv1.1 are switched off and the other two are left alone.
void disableProtocols(SSL_CTX* context, unsigned allowed) {
    constexpr struct {
        TLSSettings::Protocol protocol;
        uint64_t option;
        const char* name;
    } protocols[] = {
        {TLSSettings::SSLv3, SSL_OP_NO_SSLv3, "SSLv3"},
        {TLSSettings::TLSv1, SSL_OP_NO_TLSv1, "TLSv1"},
        {TLSSettings::TLSv1_1, SSL_OP_NO_TLSv1_1, "TLSv1.1"},
        {TLSSettings::TLSv1_2, SSL_OP_NO_TLSv1_2, "TLSv1.2"},
        {TLSSettings::TLSv1_3, SSL_OP_NO_TLSv1_3, "TLSv1.3"},
    };
    for (const auto& entry : protocols) {
        if (allowed & entry.protocol)
            continue;
        LOG(SOCK, INFO) << "SSL: Disabling " << entry.name;
        SSL_CTX_set_options(context, entry.option);
    }
}

// What goes wrong with a handshake.
std::string nameOfError(int kind, int result) {
    switch (kind) {
        case SSL_ERROR_NONE:
            return "SSL_ERROR_NONE";
        case SSL_ERROR_WANT_READ:
            return "SSL_ERROR_WANT_READ";
        case SSL_ERROR_WANT_WRITE:
            return "SSL_ERROR_WANT_WRITE";
        case SSL_ERROR_SSL:
            return "SSL_ERROR_SSL";
        case SSL_ERROR_SYSCALL:
            // A result of 0 means that the peer ended the connection in the middle of the
            // handshake, without an error from the system.
            return result == 0 ? "SSL_ERROR_SYSCALL[EOF]" : "SSL_ERROR_SYSCALL";
        case SSL_ERROR_ZERO_RETURN:
            return "SSL_ERROR_ZERO_RETURN";
        default:
            return "SSL_ERROR_UNKNOWN";
    }
}

// The library hands its callbacks nothing but the connection. initialize() has stored the address
// of the socket's own settings there, and must do so before the handshake can call back.
const TLSSettings& settingsOf(const SSL* connection) {
    return *static_cast<const TLSSettings*>(SSL_get_app_data(connection));
}

// Serves a server directly, and a client through choosePreSharedKey(). The result is the length of
// the key in bytes; 0 tells the library that there is none.
unsigned findPreSharedKey(SSL* connection, const char* identity, unsigned char* key,
                          unsigned capacity) {
    LOG(SOCK, DBG1) << "OpenSSL: psk callback called";
    const auto& keys = settingsOf(connection).preSharedKeys;
    const auto entry = keys.find(identity);
    if (entry == keys.end()) {
        LOGF(SOCK, ERROR, "OpenSSL: failed to find pskey with identity [%s]", identity);
        return 0;
    }
    const size_t size = entry->second.size();
    if (size > capacity)
        LOGF(SOCK, WARNING,
             "OpenSSL: pskey with identity [%s] was longer than the max length (%zu > %u).  "
             "Continuing anyway.",
             identity, size, capacity);
    return unsigned(entry->second.copy(reinterpret_cast<char*>(key), capacity));
}

unsigned choosePreSharedKey(SSL* connection, const char*, char* identity, unsigned identityCapacity,
                            unsigned char* key, unsigned keyCapacity) {
    LOG(SOCK, DBG1) << "OpenSSL: psk client callback called";
    const auto& keys = settingsOf(connection).preSharedKeys;
    // A client has to name its identity itself, and nothing here could choose between several.
    // With none or more than one it offers no key.
    if (keys.size() != 1) {
        LOGF(SOCK, WARNING,
             "OpenSSL: pskey client authentication requested, but we're expecting that only one "
             "psk was previous added -- %zu were added",
             keys.size());
        return 0;
    }
    // copy() adds no terminator, so one byte is kept back for it: of a capacity of 128, at most
    // 127 go to the name.
    const size_t size = keys.begin()->first.copy(identity, identityCapacity - 1);
    identity[size] = 0;
    return findPreSharedKey(connection, keys.begin()->first.c_str(), key, keyCapacity);
}

bool isWrongDate(int error) {
    return error == X509_V_ERR_CERT_HAS_EXPIRED || error == X509_V_ERR_CERT_NOT_YET_VALID;
}

// So the result is a wrong date only when nothing else is wrong.
int goOnAfterWrongDate(int valid, X509_STORE_CTX* check) {
    // The library calls this for each problem it finds, and a nonzero result lets it go on
    // checking. After an expired date it thus still gets to a bad signature, whose error then
    // replaces the date's and ends the check. isOnlyDateWrong() relies on this.
    return valid || isWrongDate(X509_STORE_CTX_get_error(check));
}

TLSSettings siteSettings(net::AskProxy askProxy) {
    TLSSettings settings;
    settings.askProxy = std::move(askProxy);
    settings.trusted = escapedTextToVector(getSiteSetting("CACERT"));
    settings.strictRevocation = getSiteSetting("VERIFY_STRICT") == "1";
    return settings;
}

}  // namespace

COpenSSLSocket::COpenSSLSocket(Role role, TLSSettings settings)
    : m_role(role), m_settings(std::move(settings)) {
    TRACE(SOCK, DBG1, "COpenSSLSocket::COpenSSLSocket");
}

COpenSSLSocket::~COpenSSLSocket() {
    TRACE(SOCK, DBG1, "COpenSSLSocket::~COpenSSLSocket");
    // The base class's destructor can no longer reach this override, so the TLS part has to be
    // ended here. It does no harm after an earlier close(), which has already dropped the
    // connection.
    COpenSSLSocket::close();
}

void COpenSSLSocket::donateConnectedSocketHandle(SOCKET handle, const std::string& host,
                                                 uint16_t port, const std::string& targetHost,
                                                 uint16_t targetPort) {
    TRACE(SOCK, DBG1, "COpenSSLSocket::donateConnectedSocketHandle");
    // The base class has to take the handle first: initialize() attaches the connection to it and
    // asks for the target's name. That is the target and not the host connected to, because behind
    // a proxy the target is the one that answers the handshake.
    CTCPSocket::donateConnectedSocketHandle(handle, host, port, targetHost, targetPort);
    try {
        initialize(getTargetHost());
        handshake();
    } catch (...) {
        // tryPeerLast() is called in both cases that leave the peer unverified: here, before the
        // handle is closed, and below, where the connection stays open for the caller to decide.
        tryPeerLast();
        close();
        throw;
    }
    if (!isVerified())
        tryPeerLast();
}

// Goes from context to connection, and the order matters: SSL_new() copies options, ciphers,
// verify mode and identity from the context, so a change to these in the context after it wouldn't
// reach this connection. A step that fails throws through require(), and
// donateConnectedSocketHandle() cleans up.
void COpenSSLSocket::initialize(const std::string& hostName) {
    m_context.reset(SSL_CTX_new(m_role == Server ? TLS_server_method() : TLS_client_method()));
    SSL_CTX* const context = m_context.get();
    require(context, "error creating context -- ");
    SSL_CTX_set_options(context, SSL_OP_ALL | SSL_OP_NO_COMPRESSION);
    // SSL_OP_ALL contains this option, so it can only be cleared afterwards. Without it the
    // library goes on putting empty fragments ahead of CBC records in TLS 1.0 and older.
    SSL_CTX_clear_options(context, SSL_OP_DONT_INSERT_EMPTY_FRAGMENTS);
    disableProtocols(context, m_settings.protocols);
    // For a client, SSL_VERIFY_NONE lets the handshake finish whatever the certificate is like.
    // The library checks it all the same and keeps the result, which verify() picks up.
    SSL_CTX_set_verify(context, SSL_VERIFY_NONE, goOnAfterWrongDate);
    if (m_role == Server)
        loadIdentity();
    loadTrusted();
    if (!m_settings.ciphers.empty())
        require(SSL_CTX_set_cipher_list(context, m_settings.ciphers.c_str()),
                "error setting cipher list -- ");
    if (m_settings.preferServerCiphers)
        SSL_CTX_set_options(context, SSL_OP_CIPHER_SERVER_PREFERENCE);

    m_connection.reset(SSL_new(context));
    SSL* const connection = m_connection.get();
    require(connection, "error allocating SSL handle --  ");
    SSL_set_app_data(connection, &m_settings);
    if (!m_settings.preSharedKeys.empty()) {
        LOG(SOCK, DBG1) << "OpenSSL: setting psk callback for "
                        << (m_role == Server ? "server" : "client");
        if (m_role == Server)
            SSL_set_psk_server_callback(connection, findPreSharedKey);
        else
            SSL_set_psk_client_callback(connection, choosePreSharedKey);
    }
    // Partial writes let SSL_write() report what it has sent so far, which transfer() adds up. A
    // moving buffer lets a caller that didn't wait repeat its write from another address. Auto
    // retry has a read go on past records that carry no data for us.
    SSL_set_mode(connection, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER |
                                 SSL_MODE_AUTO_RETRY | SSL_MODE_RELEASE_BUFFERS);
    if (m_role == Client && !hostName.empty())
        expectHost(hostName);
    // The library doesn't own a handle attached this way: freeing the connection leaves it open,
    // and CTCPSocket::close() closes it.
    require(SSL_set_fd(connection, int(getHandle())), "error attaching the socket -- ");
}

void COpenSSLSocket::loadIdentity() {
    SSL_CTX* const context = m_context.get();
    const std::string &certificate = m_settings.certificateFile, &key = m_settings.keyFile,
                      &chain = m_settings.chainFile;
    const int type = m_settings.isCertificateBinary ? SSL_FILETYPE_ASN1 : SSL_FILETYPE_PEM;
    if (!certificate.empty())
        require(SSL_CTX_use_certificate_file(context, certificate.c_str(), type) == 1,
                "error setting public key -- ");
    if (!key.empty())
        require(SSL_CTX_use_PrivateKey_file(context, key.c_str(), SSL_FILETYPE_PEM) == 1,
                "error setting private key -- ");
    // Also runs when only one of the two is set, and then fails for want of the other. A server
    // that works with pre-shared keys alone may set neither.
    if (!certificate.empty() || !key.empty())
        require(SSL_CTX_check_private_key(context), "error mismatched public/private pair -- ");
    // The library takes the first certificate in this file as the server's own, in place of one
    // set above, and the rest as intermediates. The file must therefore begin with the certificate
    // that belongs to the key.
    if (!chain.empty())
        require(SSL_CTX_use_certificate_chain_file(context, chain.c_str()) == 1,
                "error setting intermediates -- ");
}

void COpenSSLSocket::loadTrusted() {
    // Null tells the library that there is no such place, while an empty string would be taken for
    // a path.
    const char* const file = m_settings.caFile.empty() ? nullptr : m_settings.caFile.c_str();
    const char* const folder =
        m_settings.caDirectory.empty() ? nullptr : m_settings.caDirectory.c_str();
    if (file || folder)
        require(SSL_CTX_load_verify_locations(m_context.get(), file, folder),
                "error adding trusted certificates file -- ");

    X509_STORE* const store = SSL_CTX_get_cert_store(m_context.get());
    for (const std::string& trusted : m_settings.trusted) {
        const auto certificate = host::openssl::decode<Certificate>(d2i_X509, trusted);
        // The store takes its own reference, so the local one may go at the end of the pass. An
        // entry that can't be decoded ends the whole setup instead of being skipped.
        require(certificate && X509_STORE_add_cert(store, certificate.get()),
                "error adding trusted certificate --  ");
    }
}

// Sets the name twice, for different ends: SNI tells the server which certificate to show, and the
// host to expect makes the library compare it. Without the first, the handshake may still succeed,
// so that is only logged. Without the second, a certificate for any name would pass the library,
// so that throws.
void COpenSSLSocket::expectHost(const std::string& name) {
    SSL* const connection = m_connection.get();
    if (!SSL_set_tlsext_host_name(connection, name.c_str()))
        LOG(SOCK, ERROR) << m_label << "Unable to set SNI for hostname -- " << name;
    SSL_set_hostflags(connection, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    require(SSL_set1_host(connection, name.c_str()),  // or an address
            "error setting hostname for hostname validation -- ");
}

// Any number but 0 turns into true here, so callers compare with 1 where the library promises
// success only for that value. The error is read without being removed from the library's queue.
void COpenSSLSocket::require(bool succeeded, const char* detail) const {
    if (!succeeded)
        fail("COpenSSLSocket::initialize", detail + textOf(ERR_peek_last_error()));
}

void COpenSSLSocket::handshake() {
    SSL* const connection = m_connection.get();
    int kind, error, result = 0;
    // Success is the result 1, which transfer() counts as the one unit it was asked for. If
    // SSL_connect() first gives -1 and wants to read, the loop waits, calls again, gets 1 and
    // ends. The last result is kept as well, since nameOfError() needs it to tell an end of the
    // connection from an error.
    transfer(WaitAll, Readable, 1, kind, error, [&](int) {
        return result = m_role == Server ? SSL_accept(connection) : SSL_connect(connection);
    });
    LOG(SOCK, INFO) << m_label << "OpenSSL negotiated cipher -- " << SSL_get_cipher(connection);
    LOG(SOCK, INFO) << m_label << "OpenSSL negotiated method -- " << SSL_get_version(connection);
    if (result != 1) {
        // Has to be set before fail(), which throws.
        m_connectError = error;
        const long code = SSL_get_verify_result(connection);
        fail("COpenSSLSocket::handshake",
             "error initiating SSL connection --" + nameOfError(kind, result) +
                 "::" + textOf(ERR_peek_error()) + " -- verifyResult:" + std::to_string(code) +
                 "::" + X509_verify_cert_error_string(code));
    }
    m_verifyResult = verify();
    if (m_verifyResult != 0)
        LOG(SOCK, WARNING) << m_label << "SSL: Connection not verified. Result was "
                           << m_verifyResult << " -- " << getTargetHost() << ":" << getTargetPort()
                           << ": " << m_refusal;
}

// Returns an X509_V_ code, with 0 for a peer that is believed, and fills in m_refusal or m_issuer
// on the way. OpenSSL's approval is enough unless the certificate has been revoked. Otherwise the
// machine decides, and when it refuses too, the code stays OpenSSL's, so that verifyStatus() can
// sort it.
int COpenSSLSocket::verify() {
    SSL* const connection = m_connection.get();
    int code = int(SSL_get_verify_result(connection));
    const Certificate peer(SSL_get1_peer_certificate(connection));
    if (!peer) {
        // A client's certificate is optional. A server without one must have shown that it knows
        // our key: the library has no complaint about one that shows nothing.
        if (m_role == Server || !m_settings.preSharedKeys.empty())
            return code;
        m_refusal = "it shows no certificate";
        return X509_V_ERR_APPLICATION_VERIFICATION;
    }
    if (code == X509_V_OK && isRevoked(SSL_get0_verified_chain(connection)))
        code = X509_V_ERR_CERT_REVOKED;
    if (code == X509_V_OK)
        return code;

    // The machine's authorities are kept up to date. Those of the settings may have expired.
    const host::ChainAnswer answer = askMachine(peer, false);
    if (answer.isTrusted()) {
        if (answer.element >= 0)  // not by the settings
            m_issuer = CSSPISSLSocket::issuerText(*peer);
        return X509_V_OK;
    }
    // An unknown root says little when OpenSSL has already found something more exact, such as
    // another name, so its code is put into words then. Any other answer of the machine is used as
    // it is.
    m_refusal = CSSPISSLSocket::refusalText(
        answer.code == host::Error::RootUntrusted ? host::answerOf(code, answer.element) : answer,
        *peer);
    return code;
}

bool COpenSSLSocket::isOnlyDateWrong() const {
    if (!m_connection || isVerified())
        return false;
    const Certificate peer(SSL_get1_peer_certificate(m_connection.get()));
    if (!peer)
        return false;
    const long code = SSL_get_verify_result(m_connection.get());
    // X509_V_OK can stand here although the socket isn't verified: verify() found the certificate
    // revoked, which the library doesn't know. With a wrong date, goOnAfterWrongDate() has made
    // sure that the library found nothing else. Either way only revocation is left to ask about.
    if (code == X509_V_OK || isWrongDate(int(code)))
        return !isRevoked(SSL_get0_verified_chain(m_connection.get()));
    // The library had another complaint, perhaps just that it doesn't know the root. The machine
    // may know it, so it gets the whole question again, without the date.
    return askMachine(peer, true).isTrusted();
}

host::ChainAnswer COpenSSLSocket::askMachine(const Certificate& peer, bool ignoreDate) const {
    host::ChainQuestion question =
        questionAbout(*peer, SSL_get_peer_cert_chain(m_connection.get()));
    question.ignoreDate = ignoreDate;
    // This governs only what the machine is asked; expectHost() has the library compare the name
    // regardless. When it is off, a peer that the library refuses for its name can still be
    // accepted by the machine.
    if (m_settings.checkPeerIdentity)
        question.hostName = getTargetHost();
    if (m_settings.strictRevocation)
        question.revocation = host::Revocation::LookedUp;
    return CSSPISSLSocket::verifyCertificate(question, m_settings.trusted);
}

// The chain leads to somebody whom we trust, its dates aside.
bool COpenSSLSocket::isRevoked(const STACK_OF(X509) * chain) const {
    // A missing chain counts as -1 elements and an empty one as 0, so both end here, before the
    // first and last elements are taken.
    if (!m_settings.strictRevocation || sk_X509_num(chain) < 1)
        return false;
    host::ChainQuestion question = questionAbout(*sk_X509_value(chain, 0), chain);
    question.ignoreDate = true;
    question.revocation = host::Revocation::Heeded;
    // The chain's own end is given as the one to trust, so that the question is about revocation
    // and not about who vouches for the root. Every answer other than Revoked counts as not
    // revoked.
    const X509* const last = sk_X509_value(chain, sk_X509_num(chain) - 1);
    return host::checkChain(question, {host::openssl::encode<X509>(i2d_X509, last)}).code ==
           host::Error::Revoked;
}

// Others than the server are asked only about what somebody may have revoked.
host::ChainQuestion COpenSSLSocket::questionAbout(const X509& peer,
                                                  const STACK_OF(X509) * others) const {
    host::ChainQuestion question;
    question.certificate = host::openssl::encode<X509>(i2d_X509, &peer);
    // On a client the library's list includes the peer's own certificate, on a server it doesn't,
    // hence the comparison. A null list has the size -1 and gives no intermediates.
    for (int i = 0; i < sk_X509_num(others); ++i) {
        const X509* const certificate = sk_X509_value(others, i);
        if (X509_cmp(certificate, &peer) != 0)
            question.intermediates.push_back(host::openssl::encode<X509>(i2d_X509, certificate));
    }
    if (!m_settings.strictRevocation)
        return question;
    // The proxy callback is copied into the function, so the question doesn't depend on this
    // socket's settings later on.
    question.fetch = [askProxy = m_settings.askProxy](const std::vector<std::string>& addresses) {
        // Meanwhile the server waits for us, and not for long.
        constexpr std::chrono::seconds patience(5);
        return net::downloadUnverified(addresses, askProxy, {patience});
    };
    return question;
}

int COpenSSLSocket::verifyStatus() const {
    switch (m_verifyResult) {
        case -1:
            return -1;
        case X509_V_OK:
            return 0;
        case X509_V_ERR_CERT_HAS_EXPIRED:
            return 1;
        case X509_V_ERR_HOSTNAME_MISMATCH:
        case X509_V_ERR_IP_ADDRESS_MISMATCH:
            return 2;
        case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
        case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
        case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
            return 3;
        // A certificate that isn't valid yet also ends here, as 4 and not as 1, though
        // isOnlyDateWrong() can be true for it. So do a revoked one and a server that shows none.
        default:
            return 4;
    }
}

// Calls the library until as much is exchanged as is wanted, or one call fails. Returns how much.
// When there is less, `kind` is the library's error, and `error` the system's or the watch's. The
// library wants something and the error is 0: it can't now, and may not wait.
template <class Call>
int COpenSSLSocket::transfer(WaitTypes wait, Event event, int length, int& kind, int& error,
                             Call call) {
    int total = 0;
    kind = SSL_ERROR_NONE;
    error = 0;
    // With WaitAll the loop runs until the length is reached, otherwise until the first success.
    // If 10 bytes are wanted and the calls give 4 and then 6, WaitAll calls with 0 and 4 done and
    // returns 10, while WaitSome returns 4.
    while (total < length && (total == 0 || wait == WaitAll)) {
        if (wait != NoWait && (error = checkWatch()))
            break;
        // SSL_get_error() also looks at the thread's error queue, where an old entry would make
        // this call look failed. The errno of 0 lets a lost connection without a system error be
        // recognized, here and in write().
        ERR_clear_error();
        errno = 0;
        const int count = call(total);
        kind = SSL_get_error(m_connection.get(), count);
        if (kind == SSL_ERROR_NONE) {
            total += count;
            continue;
        }
        if (kind == SSL_ERROR_SYSCALL)
            error = host::keepSocketError();
        if (kind != SSL_ERROR_WANT_READ && kind != SSL_ERROR_WANT_WRITE)
            break;
        // This needn't be the caller's direction: a read may have to send something first, and a
        // write to receive. That is why waitFor() gets what the library wants and not `event`.
        const Event wanted = kind == SSL_ERROR_WANT_READ ? Readable : Writable;
        // Nothing to read, or no room to write, is an ordinary outcome for a caller that won't
        // wait, so the error stays 0.
        if (wait == NoWait && wanted == event)
            break;
        std::optional<SocketWatch> watch;
        // The watch lasts until the end of this pass, so each such wait has its own 10 seconds.
        if (wait == NoWait)  // the library has something of its own to exchange first
            watch.emplace(host::Wait{std::chrono::seconds(10)});
        if ((error = waitFor(wanted)))
            break;
    }
    return total;
}

int COpenSSLSocket::read(WaitTypes wait, void* buffer, int length, int& error) {
    const char* const method = "COpenSSLSocket::read";
    checkTransfer(method, wait, length);
    int kind;
    const int total = transfer(wait, Readable, length, kind, error, [&](int done) {
        return SSL_read(m_connection.get(), static_cast<char*>(buffer) + done, length - done);
    });
    m_bytesRead += size_t(total);
    // Bytes that have arrived come before a failure that followed them. If 4 of 10 are read and
    // then the connection breaks, this returns 4 without an error, and the next call meets the
    // failure.
    if (total > 0) {
        error = 0;
        return total;
    }
    switch (kind) {
        // No success and no complaint: the length was 0, or the watch ended the call before its
        // first try. Wanting to read means that nothing has come, or that the wait failed; `error`
        // tells these apart.
        case SSL_ERROR_NONE:
        case SSL_ERROR_WANT_READ:
            return 0;
        case SSL_ERROR_WANT_WRITE:
            LOG(SOCK, ERROR) << "OpenSSL: failed wait for additional writes to SSL";
            return -1;
        case SSL_ERROR_SYSCALL:
            shutdown(SHUT_RDWR);
            // An end without a system error is -1 in every mode. A system error is -1 only for
            // NoWait; callers that wait get 0 and have to look at `error`.
            return error == 0 || wait == NoWait ? -1 : 0;
        default:
            return endTransfer(method, kind, error);
    }
}

int COpenSSLSocket::write(WaitTypes wait, const void* data, int length, int& error) {
    const char* const method = "COpenSSLSocket::write";
    checkTransfer(method, wait, length);
    int kind;
    const int total = transfer(wait, Writable, length, kind, error, [&](int done) {
        return SSL_write(m_connection.get(), static_cast<const char*>(data) + done, length - done);
    });
    m_bytesWritten += size_t(total);
    // Taken before anything is logged, since that could change errno. EPIPE means that the peer no
    // longer takes data, and 0 that the connection ended without a system error.
    const bool isClosed = errno == EPIPE || errno == 0;
    switch (kind) {
        case SSL_ERROR_NONE:
        case SSL_ERROR_WANT_WRITE:
            return total;
        case SSL_ERROR_WANT_READ:
            LOG(SOCK, ERROR) << "OpenSSL: failed wait for additional reads from SSL, closing";
            return -1;
        case SSL_ERROR_SYSCALL:
            break;
        default:
            return endTransfer(method, kind, error);
    }
    if (wait != NoWait)
        LOG(SOCK, ERROR) << "OpenSSL: unexpected EOF on blocking write errno: " << error;
    else if (error == 0)
        LOG(SOCK, ERROR) << "OpenSSL: unexpected EOF on non-blocking write errno: 0";
    else if (isClosed)
        LOG(SOCK, ERROR) << "OpenSSL: EPIPE encountered on non-blocking write";
    else
        LOG(SOCK, ERROR) << "OpenSSL: error encountered on non-blocking write: " << error;
    shutdown(SHUT_RDWR);
    // When the peer has closed, what went out before still counts, and -1 means that nothing did.
    // Other system errors give 0, with the reason in `error`.
    if (isClosed)
        return total > 0 ? total : -1;
    return 0;
}

void COpenSSLSocket::checkTransfer(const char* method, WaitTypes wait, int length) const {
    CTCPSocket::checkTransfer(method, length);
    if (wait != NoWait && wait != WaitSome && wait != WaitAll)
        fail(method, "unimplemented waitType");
}

int COpenSSLSocket::endTransfer(const std::string& method, int kind, int& error) {
    // The peer has announced the end of its data, which is an orderly close: `error` stays 0 and
    // nothing is logged.
    if (kind == SSL_ERROR_ZERO_RETURN)
        return -1;
    error = host::SocketError::TlsFailed;
    if (kind == SSL_ERROR_SSL) {
        logSocketEvent(method + m_label + " -- SSL protocol error -- " + textOf(ERR_peek_error()),
                       tavlo::Level::ERROR);
        shutdown(SHUT_RDWR);
    } else {
        logSocketEvent(method + m_label + " -- unhandled error value: " + std::to_string(kind),
                       tavlo::Level::ERROR);
    }
    return -1;
}

void COpenSSLSocket::close() {
    if (m_connection) {
        TRACE(SOCK, DBG1, "COpenSSLSocket::close");
        // Says goodbye only if neither side has done so yet. A single SSL_shutdown() sends the
        // notice and doesn't wait for the peer's.
        if (SSL_get_shutdown(m_connection.get()) == 0)
            SSL_shutdown(m_connection.get());
        // What the goodbye left in the thread's error queue must not turn up in a later call for
        // another connection.
        ERR_clear_error();
        m_connection.reset();
        // What the server sent on its own, as session tickets, may be unread. If we closed now, the
        // system would reset the connection and drop what is still on its way.
        CTCPSocket::shutdown(SHUT_WR);
    }
    CTCPSocket::close();
}

bool COpenSSLSocket::hasPendingData() const {
    // Counts what is decrypted but not yet fetched: after one byte is read from a record of 100,
    // 99 are left here, and a wait on the handle wouldn't notice them.
    return m_connection && SSL_pending(m_connection.get()) > 0;
}

CTCPSSLClientSocket::CTCPSSLClientSocket(net::AskProxy askProxy)
    : COpenSSLSocket(Client, siteSettings(std::move(askProxy))) {}

void CTCPSSLClientSocket::adoptConnection(CTCPSocket& connected) {
    // The handle has to be read before it is released. From then on only this socket closes it,
    // also when the handshake throws, and the other one can be destroyed without cutting the
    // connection.
    const SOCKET handle = connected.getHandle();
    connected.releaseHandle();
    // Set before the handle is donated, so that the messages of the handshake already carry it.
    m_label = " (" + connected.label() + ")";
    donateConnectedSocketHandle(handle, connected.getRemoteHost(), connected.getRemotePort(),
                                connected.getTargetHost(), connected.getTargetPort());
}
