#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/error.h"

namespace host {

// Who vouches for a program or an installer. The signature stands behind the file's own bytes;
// tools/vorla-sign puts it there.
struct PublisherSignature {
    // 0: signed by somebody whom the certificates in `trust/publishers/` vouch for.
    //
    // Not signed:     0x80092003   the file can't be read
    //                 0x800B0100   there is no signature
    // Not trusted:    0x80096010   the file or its signature has been changed
    //                 0x800B0109   no chain leads to a trusted certificate
    //                 0x800B0101   expired, or not valid yet
    //                 0x800B0110   the certificate isn't for signing programs
    //                 0x800B010A   anything else
    ErrorCode trust;
    std::vector<std::string> signers;  // their certificates (DER), also when they aren't trusted
};

// A path may name another file when the program is started. To run what has been checked, give the
// opened file to both.
PublisherSignature checkPublisher(int file);
PublisherSignature checkPublisher(std::string_view path);

}  // namespace host
