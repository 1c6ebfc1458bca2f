#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "host/error.h"

namespace host {

// What becomes of a certificate that its issuer may have revoked.
enum class Revocation {
    Ignored,
    // Refused when a list names it. A company's own authority may well publish none.
    Heeded,
    // The same, and without a valid list it is refused, too.
    LookedUp,
};

// The certificate of a TLS server, with what to expect of it. Certificates are in binary form
// (DER).
struct ChainQuestion {
    std::string certificate;
    std::vector<std::string> intermediates;       // what the server sent besides
    std::optional<std::string> hostName;          // or an IP address; without one any name will do
    Revocation revocation = Revocation::Ignored;  // by the lists in `trust/revoked/`
    bool ignoreDate = false;
    // Gives the contents of some addresses in the network, in their order, and empty texts after a
    // few seconds. With it the lists that certificates name count as well, and so do intermediates
    // that the server has forgotten.
    std::function<std::vector<std::string>(const std::vector<std::string>& addresses)> fetch = {};
};

// Whether a certificate can be trusted, or why not:
//
//     RootUntrusted       no chain leads to a trusted certificate, or the bytes aren't certificates
//     Expired             expired, or not valid yet
//     NameMismatch        made out to another name
//     Revoked             revoked
//     RevocationUnknown   there is no valid revocation list to look it up in
//     ChainIncomplete     anything else
struct ChainAnswer {
    ErrorCode code;
    // The certificate that is refused, or the one that somebody trusted has issued, counted from
    // the server's own. -1: none in particular.
    int element = -1;
    const char* detail = "";  // what the library says

    bool isTrusted() const { return code == Error::None; }
};

// From what the library says of a certificate.
ChainAnswer answerOf(int libraryError, int element = -1);

// The first form asks the roots of this machine. The second asks the given certificates alone; the
// server's own and that of any authority above it will do.
ChainAnswer checkChain(const ChainQuestion& question);
ChainAnswer checkChain(const ChainQuestion& question, const std::vector<std::string>& trusted);

}  // namespace host
