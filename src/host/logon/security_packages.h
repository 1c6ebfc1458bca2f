#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/error.h"
#include "host/logon/credentials.h"

// Logging on to a peer by exchanging tokens. The tokens are opaque; how they travel is the caller's
// business, which is GSS::SSPIContext.
namespace host::sspi {

using Status = ErrorCode;

enum : Status {
    SEC_E_OK = 0,
    SEC_I_CONTINUE_NEEDED = 0x00090312,
    SEC_I_INCOMPLETE_CREDENTIALS = 0x00090320,
    SEC_E_INSUFFICIENT_MEMORY = 0x80090300,
    SEC_E_INVALID_HANDLE,
    SEC_E_UNSUPPORTED_FUNCTION,
    SEC_E_TARGET_UNKNOWN,
    SEC_E_INTERNAL_ERROR,
    SEC_E_SECPKG_NOT_FOUND,
    SEC_E_NOT_OWNER,
    SEC_E_INVALID_TOKEN = 0x80090308,
    SEC_E_LOGON_DENIED = 0x8009030C,
    SEC_E_UNKNOWN_CREDENTIALS,
    SEC_E_NO_CREDENTIALS,
    SEC_E_MESSAGE_ALTERED,
    SEC_E_OUT_OF_SEQUENCE,
    SEC_E_NO_AUTHENTICATING_AUTHORITY,
    SEC_E_WRONG_PRINCIPAL = 0x80090322,
};

// What the functions below made; only they know what is inside.
struct Credential {
    virtual ~Credential() = default;
};
struct Context {
    virtual ~Context() = default;
};

enum class Use { Accept = 1, Initiate = 2, Both = 3 };

// What a context can do for its messages and its peer.
enum Service : uint32_t {
    Delegation = 0x1,
    MutualAuthentication = 0x2,
    ReplayDetection = 0x4,
    SequenceDetection = 0x8,
    Confidentiality = 0x10,
    Integrity = 0x20,
};

// What the initiator wants.
struct Request {
    std::string_view mechanism;
    std::string_view target;  // a service and its host ("HTTP/proxy")
    uint32_t services;
};

// What one step of the exchange gave.
struct Step {
    std::string token;      // for the peer, if not empty
    uint32_t services = 0;  // granted
    uint32_t lifetime = 0;  // of the context, in seconds
    // The initiator's own, for an acceptor to whom he lends it.
    std::unique_ptr<Credential> delegated = {};
};

struct ClearMessage {
    std::string text;
    bool wasEncrypted;
};

// The calls that the system offers. Tests make tables of their own; a function that is empty isn't
// there. A mechanism is named by its object identifier in DER, without tag and length.
struct Functions {
    std::function<std::vector<std::string>()> mechanisms;

    // For the given user, or for the logon of this process; the latter adds to a credential that
    // exists already. The first may ask a server, for half a minute when that is silent.
    std::function<Status(std::string_view mechanism, Use use, const Identity& identity,
                         std::unique_ptr<Credential>& credential)>
        acquireCredential;
    std::function<Status(std::string_view principal, std::string_view mechanism, Use use,
                         std::unique_ptr<Credential>& credential)>
        addOwnCredential;
    std::function<Result<std::string>(const Credential&)> credentialName;

    // The first call makes the context.
    std::function<Status(const Credential&, std::unique_ptr<Context>& context,
                         const Request& request, std::string_view input, Step& step)>
        initializeContext;
    std::function<Status(const Credential&, std::unique_ptr<Context>& context,
                         std::string_view input, Step& step)>
        acceptContext;

    // Of an established context: who initiated it, and the mechanism that was agreed on.
    std::function<Result<std::string>(const Context&)> userName;
    std::function<Result<std::string>(const Context&)> mechanismOf;

    std::function<Result<std::string>(const Context&, std::string_view message, bool encrypt)>
        encryptMessage;
    std::function<Result<ClearMessage>(const Context&, std::string_view message)> decryptMessage;
    // How long a message may be for its encrypted form to have at most that size.
    std::function<Result<uint32_t>(const Context&, uint32_t size)> longestMessage;
};

// Those of the GSSAPI library, which knows NTLM when its plug-in is installed.
const Functions& functions();

}  // namespace host::sspi
