#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/error.h"

namespace host {

// Who vouches for a program or an installer. The signature stands behind the file's own bytes;
// tools/vorla-sign puts it there.
struct PublisherSignature {
    // None: signed by somebody whom the certificates in `trust/publishers/` vouch for. Others may
    // have signed it too, as a publisher does while agents change over to his next certificate.
    //
    // Not signed:     Unreadable        the file can't be read
    //                 NotSigned         there is no signature
    // Not trusted:    ContentChanged    the file or its signature has been changed
    //                 RootUntrusted     no chain leads to a trusted certificate
    //                 Expired           expired, or not valid yet
    //                 UseMismatch       the certificate isn't for signing programs
    //                 ChainIncomplete   anything else
    ErrorCode trust;
    std::vector<std::string> signers;  // certificates (DER) of those who are trusted
};

// A path may name another file when the program is started. To run what has been checked, give the
// opened file to both.
PublisherSignature checkPublisher(int file);
PublisherSignature checkPublisher(std::string_view path);

}  // namespace host
