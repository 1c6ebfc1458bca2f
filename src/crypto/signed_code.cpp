/*
 * Decides whether a signed file comes from an expected publisher. A SignedCode gets the host's
 * verdict and the signers' certificates once, in its constructor. HasSignatureFromPublisher then
 * hands these certificates one by one to a SignedCodePublisher, which compares either the SHA-1 of
 * the public key or the attributes of the subject, depending on how it was made. A certificate
 * that can't be decoded counts as no match.
 */
#include "crypto/signed_code.h"

#include <algorithm>
#include <utility>

#include "crypto/dn_parser.h"
#include "crypto/hash.h"
#include "host/openssl.h"
#include "log/log.h"
#include "platform/environment.h"

namespace {

using host::openssl::Certificate;

// As names in the settings are written, which isn't always OpenSSL's way.
constexpr std::pair<int, const char*> attributeNames[] = {
    {NID_countryName, "C"},        {NID_stateOrProvinceName, "ST"},
    {NID_localityName, "L"},       {NID_streetAddress, "STREET"},
    {NID_organizationName, "O"},   {NID_organizationalUnitName, "OU"},
    {NID_commonName, "CN"},        {NID_domainComponent, "DC"},
    {NID_pkcs9_emailAddress, "E"}, {NID_serialNumber, "SERIALNUMBER"},
};

// Types outside the table get their dotted number, such as OID.2.5.4.12 for a title, so they still
// appear in the text and can be compared.
std::string attributeName(const ASN1_OBJECT* type) {
    for (const auto& [id, name] : attributeNames) {
        if (id == OBJ_obj2nid(type))
            return name;
    }
    char number[80];
    OBJ_obj2txt(number, sizeof number, type, 1);
    return std::string("OID.") + number;
}

std::string textOf(const ASN1_STRING* string) {
    unsigned char* bytes = nullptr;
    const int size = ASN1_STRING_to_UTF8(&bytes, string);
    // On failure the size is negative and bytes stays null. The text is then empty, which
    // subjectOf counts as unclear.
    const std::string text(reinterpret_cast<char*>(bytes), std::max(size, 0));
    OPENSSL_free(bytes);
    return text;
}

struct Subject {
    NameAttributes attributes;
    std::string text;
    // Whether the text means these attributes and no others.
    bool isClear = true;
};

Subject subjectOf(const X509* certificate) {
    const X509_NAME* name = X509_get_subject_name(certificate);
    Subject subject;
    // OpenSSL numbers the sets from 0, so the first entry can't look like part of an earlier one.
    int previous = -1;
    for (int i = 0; i < X509_NAME_entry_count(name); ++i) {
        const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, i);
        const std::string attribute = attributeName(X509_NAME_ENTRY_get_object(entry));
        const std::string value = textOf(X509_NAME_ENTRY_get_data(entry));
        const int group = X509_NAME_ENTRY_set(entry);
        // Three things blur the joined text: an attribute in the same set as the one before
        // (O=Org+CN=x), an empty value, and a comma or equals sign inside a value. A single CN
        // with the value "x, O=Org" would otherwise read like two attributes.
        if (group == previous || value.empty() || value.find_first_of(",=") != value.npos)
            subject.isClear = false;
        previous = group;
        subject.text += (i == 0 ? "" : ", ") + attribute + '=' + value;
        subject.attributes.emplace_back(attribute, value);
    }
    return subject;
}

}  // namespace

SignedCodePublisher SignedCodePublisher::withKey(std::string sha1) {
    SignedCodePublisher publisher;
    publisher.m_keyHash = std::move(sha1);
    return publisher;
}

bool SignedCodePublisher::IsThisSigner(const std::string& certificate) const {
    TRACE(UTIL, DBG1, "SignedCodePublisher::IsThisSigner");
    const host::openssl::ErrorScope errors;
    const auto signer = host::openssl::decode<Certificate>(d2i_X509, certificate);
    if (!signer) {
        LOG(UTIL, ERROR) << "Unable to get the name from Certificate from the file.";
        return false;
    }
    // Having a hash at all selects the key check, even an empty one, which then fails on its
    // length.
    return m_keyHash ? verifyKeySHA1Hash(*signer) : verifySubjectDN(*signer);
}

bool SignedCodePublisher::verifyKeySHA1Hash(const X509& certificate) const {
    using crypto::hash::Algorithm;
    TRACE(UTIL, DBG1, "SignedCodePublisher::verifyKeySHA1Hash");
    // The hash is expected as raw bytes; the same hash as 40 hex digits is refused here.
    if (m_keyHash->size() != crypto::hash::Engine::hashSize(Algorithm::SHA1)) {
        LOG(UTIL, ERROR)
            << "SHA1 Hash of Key failed validate because the given hash is not 20 bytes";
        return false;
    }
    const std::string key =
        host::openssl::encode<X509_PUBKEY>(i2d_X509_PUBKEY, X509_get_X509_PUBKEY(&certificate));
    const auto hash = crypto::hash::engine().digest(Algorithm::SHA1, key.data(), key.size());
    return std::string(hash.begin(), hash.end()) == *m_keyHash;
}

bool SignedCodePublisher::verifySubjectDN(const X509& certificate) const {
    TRACE(UTIL, DBG1, "SignedCodePublisher::verifySubjectDN");
    LOG(UTIL, DBG1) << "Checking for signature matching subject: [" << m_subject << ']';
    const Subject subject = subjectOf(&certificate);
    LOG(UTIL, DBG1) << "CertGetName Subject X500 string  -> [" << subject.text << ']';
    // An unclear subject is refused even if the expected attributes are in it: /O=Org doesn't
    // match a certificate with O=Org and CN=a,b.
    if (!subject.isClear) {
        LOG(UTIL, ERROR) << "Failed to parse the Certificate Subject [" << subject.text << "].";
        return false;
    }

    const NameAttributes expected = DNParser(m_subject).parse();
    // Without this check an empty list would match every clear subject, since the loop below would
    // find nothing missing.
    if (expected.empty()) {
        LOG(UTIL, WARNING) << "failing signature check for empty required subject fields";
        return false;
    }
    // Name and value must match as a pair, in whatever order. For a subject of O=Org and CN=Name,
    // /CN=Name passes and /CN=Org doesn't.
    for (const auto& attribute : expected) {
        if (std::ranges::find(subject.attributes, attribute) == subject.attributes.end())
            return false;
    }
    LOG(UTIL, INFO) << "Signature found that matches subjectDN [" << m_subject << ']';
    return true;
}

bool SignedCode::isSupported() {
    return CEnvironment::IsOSAtLeast(CEnvironment::Windows7, CEnvironment::GetOSType());
}

SignedCode::SignedCode(const std::string& path) {
    LOG(UTIL, DBG2) << "Verifying trust for file [" << path << ']';
    // The result is kept, so changes made to the file afterwards don't show in this object.
    m_signature = host::checkPublisher(path);
    LOGF(UTIL, DBG1, "Trust result is %x (%s)", m_signature.trust,
         host::errorText(m_signature.trust).c_str());
}

// This path leads to the open file itself, even if its name has since been given to another file.
// The descriptor has to stay open while the constructor runs.
SignedCode::SignedCode(int file) : SignedCode("/proc/self/fd/" + std::to_string(file)) {}

bool SignedCode::isSigned() const {
    return m_signature.trust != host::Error::Unreadable &&
           m_signature.trust != host::Error::NotSigned;
}

bool SignedCode::HasSignatureFromPublisher(const SignedCodePublisher& publisher) const {
    TRACE(UTIL, DBG1, "SignedCode::HasSignatureFromPublisher");
    // A certificate can carry whatever subject its maker chose, so a name counts only after the
    // host has accepted the signature.
    if (!isTrusted())
        return false;
    for (const std::string& signer : m_signature.signers) {
        if (publisher.IsThisSigner(signer))
            return true;
    }
    LOG(UTIL, DBG1) << "No signature matched";
    return false;
}
