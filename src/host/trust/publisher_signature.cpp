/*
 * Checks who signed a file by the CMS message at its end. takeApart() splits the file into content
 * and message, CMS_verify() checks the signatures against the content, which it reads through a
 * stream over the open file, and checkSigner() judges each signer's certificate by those in the
 * machine's folder. The order matters: it is CMS_verify() that attaches the certificates to the
 * signatures, and a chain says nothing about the file until the signatures hold.
 */
#include "host/trust/publisher_signature.h"

#include <fcntl.h>
#include <openssl/x509v3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <boost/endian/conversion.hpp>

#include "host/descriptor.h"
#include "host/root.h"
#include "host/trust/certificate_chain.h"

namespace host {

namespace {

// The file ends with a detached CMS message over all bytes before it, the message's length (8
// bytes, the most significant first) and the mark.
constexpr std::string_view mark = "HARLSIG1";
constexpr size_t tailSize = 8 + mark.size(), largestMessage = 1 << 20;

struct Signed {
    off_t contentSize;
    std::string message;
};

Result<Signed> takeApart(int file) {
    struct stat status;
    if (fstat(file, &status) != 0 || !S_ISREG(status.st_mode))
        return Failure{Error::Unreadable};
    // One read takes in the largest message with its tail, or the whole file if that is smaller.
    std::string end(std::min<size_t>(status.st_size, largestMessage + tailSize), '\0');
    const auto size = static_cast<ssize_t>(end.size());
    if (pread(file, end.data(), end.size(), status.st_size - size) != size)
        return Failure{Error::Unreadable};
    if (end.size() < tailSize || !end.ends_with(mark))
        return Failure{Error::NotSigned};

    const std::string tail = end.substr(end.size() - tailSize);
    end.resize(end.size() - tailSize);
    const uint64_t messageSize =
        boost::endian::load_big_u64(reinterpret_cast<const unsigned char*>(tail.data()));
    // This also refuses messages that reach beyond what has been read, and keeps the subtraction
    // below from wrapping round.
    if (messageSize > end.size())
        return Failure{Error::ContentChanged};
    // A file of 11,516 bytes with a message of 1,500 has 11,516 - (1,500 + 16) = 10,000 bytes of
    // content.
    return Signed{status.st_size - static_cast<off_t>(messageSize + tailSize),
                  end.substr(end.size() - messageSize)};
}

// The first bytes of a file, as the library reads them.
struct Content {
    int file;
    off_t end;
    off_t position = 0;
};

// pread() leaves the descriptor's own offset alone, so the caller finds it as it was. At the end
// of the content left is 0, so the count is 0 too and the library stops before the message.
int readContent(BIO* stream, char* buffer, int size) {
    auto& content = *static_cast<Content*>(BIO_get_data(stream));
    const off_t left = content.end - content.position;
    const ssize_t count =
        pread(content.file, buffer, std::min<off_t>(size, left), content.position);
    content.position += std::max<ssize_t>(count, 0);
    return static_cast<int>(count);
}

// The stream only points to the content, which must outlive it.
openssl::Stream streamOf(Content& content) {
    static BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "content");
        BIO_meth_set_read(made, readContent);
        return made;
    }();
    openssl::Stream stream(BIO_new(method));
    BIO_set_data(stream.get(), &content);
    BIO_set_init(stream.get(), 1);
    return stream;
}

ErrorCode checkSigner(X509_STORE& publishers, X509* signer, STACK_OF(X509) * others) {
    // The chain comes first, so UseMismatch is said only of a signer whose chain holds.
    if (const ErrorCode error = verifyChain(publishers, signer, others).code)
        return error;
    // Certificates that don't say what they are for are for everything.
    const bool forPrograms = X509_get_extended_key_usage(signer) & XKU_CODE_SIGN &&
                             X509_get_key_usage(signer) & KU_DIGITAL_SIGNATURE;
    return forPrograms ? Error::None : Error::UseMismatch;
}

}  // namespace

PublisherSignature checkPublisher(int file) {
    const openssl::ErrorScope errors;
    const auto parts = takeApart(file);
    if (!parts)
        return {parts.code(), {}};
    const auto message = openssl::decode<openssl::Message>(d2i_CMS_ContentInfo, parts->message);
    Content content{file, parts->contentSize};
    // CMS_BINARY keeps line ends as they are. The chains are left to checkSigner(), as the library
    // would fail the whole message for one unknown signer.
    if (!message || CMS_verify(message.get(), nullptr, nullptr, streamOf(content).get(), nullptr,
                               CMS_BINARY | CMS_NO_SIGNER_CERT_VERIFY) != 1)
        return {Error::ContentChanged, {}};

    const CertificateStore publishers(X509_STORE_new());
    // The publisher's own certificate will do, or that of the authority right above him.
    X509_STORE_set_flags(publishers.get(), X509_V_FLAG_PARTIAL_CHAIN);
    addFolder(*publishers, machineRoot() + "trust/publishers");
    const openssl::Certificates others(CMS_get1_certs(message.get()));
    const auto* signatures = CMS_get0_SignerInfos(message.get());
    PublisherSignature result{Error::RootUntrusted, {}};
    for (int i = 0; i < sk_CMS_SignerInfo_num(signatures); ++i) {
        X509* signer;
        CMS_SignerInfo_get0_algs(sk_CMS_SignerInfo_value(signatures, i), nullptr, &signer, nullptr,
                                 nullptr);
        const ErrorCode error = checkSigner(*publishers, signer, others.get());
        // A stranger and an expired publisher give Expired in either order. A trusted signer
        // beside them turns it into None below.
        if (error == Error::None)
            result.signers.push_back(openssl::encode(i2d_X509, signer));
        else if (error != Error::RootUntrusted)
            result.trust = error;  // of somebody known, which tells more than a stranger
    }
    if (!result.signers.empty())
        result.trust = Error::None;
    return result;
}

PublisherSignature checkPublisher(std::string_view path) {
    // Without O_NONBLOCK, opening a pipe that nobody writes to would hang. This way takeApart()
    // gets to refuse it, as it isn't a regular file.
    const Descriptor file(open(std::string(path).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    return checkPublisher(file.get());
}

}  // namespace host
