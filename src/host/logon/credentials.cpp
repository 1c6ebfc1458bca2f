#include "host/logon/credentials.h"

#include <openssl/pem.h>
#include <openssl/sha.h>
#include <openssl/x509v3.h>

#include <filesystem>

#include "host/files.h"
#include "host/openssl.h"
#include "host/root.h"
#include "host/user.h"
#include "text/hex.h"

namespace fs = std::filesystem;

namespace host {

namespace {

openssl::Certificate readCertificate(const std::string& path) {
    const auto text = readFile(path);
    if (!text)
        return nullptr;
    const openssl::ErrorScope errors;
    const openssl::Stream bytes(BIO_new_mem_buf(text->data(), static_cast<int>(text->size())));
    return openssl::Certificate(PEM_read_bio_X509(bytes.get(), nullptr, nullptr, nullptr));
}

std::string hashOf(const X509* certificate) {
    std::string hash(SHA_DIGEST_LENGTH, '\0');
    X509_digest(certificate, EVP_sha1(), reinterpret_cast<unsigned char*>(hash.data()), nullptr);
    return hash;
}

std::string textOf(const ASN1_STRING* string) {
    unsigned char* bytes = nullptr;
    const int size = ASN1_STRING_to_UTF8(&bytes, string);
    const std::string text(reinterpret_cast<char*>(bytes), size > 0 ? size : 0);
    OPENSSL_free(bytes);
    return text;
}

std::string commonName(const X509_NAME* name) {
    const int at = X509_NAME_get_index_by_NID(name, NID_commonName, -1);
    return at < 0 ? "" : textOf(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, at)));
}

std::string principalName(const X509* certificate) {
    const openssl::Owned<GENERAL_NAMES, GENERAL_NAMES_free> names(static_cast<GENERAL_NAMES*>(
        X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr)));
    for (int i = 0; i < sk_GENERAL_NAME_num(names.get()); ++i) {
        ASN1_OBJECT* type;
        ASN1_TYPE* value;
        if (GENERAL_NAME_get0_otherName(sk_GENERAL_NAME_value(names.get(), i), &type, &value) &&
            OBJ_obj2nid(type) == NID_ms_upn && value->type == V_ASN1_UTF8STRING)
            return textOf(value->value.utf8string);
    }
    return "";
}

}  // namespace

bool isMarshalled(std::string_view name) {
    return name.size() > 2 && name.starts_with("@@") && name[2] >= 'A' && name[2] <= 'Z';
}

Result<MarshalledName> unmarshal(std::string_view name) {
    const auto value = isMarshalled(name) ? fromHex(name.substr(3)) : std::nullopt;
    const auto kind = name.starts_with("@@C")   ? MarshalledName::Certificate
                      : name.starts_with("@@U") ? MarshalledName::User
                                                : MarshalledName::Other;
    const bool isHash = kind == MarshalledName::Certificate;
    if (!value || (isHash ? value->size() != SHA_DIGEST_LENGTH : value->empty()))
        return Failure{Error::BadParameter};
    return MarshalledName{kind, *value};
}

Result<PersonalCertificate> personalCertificate(std::string_view hash) {
    std::error_code error;
    for (fs::directory_iterator entry(userRoot(currentUid()) + "certificates", error), end;
         !error && entry != end; entry.increment(error)) {
        if (entry->path().extension() != ".pem")
            continue;
        const auto certificate = readCertificate(entry->path());
        if (certificate && hashOf(certificate.get()) == hash)
            return PersonalCertificate{commonName(X509_get_subject_name(certificate.get())),
                                       commonName(X509_get_issuer_name(certificate.get())),
                                       principalName(certificate.get()),
                                       openssl::encode(i2d_X509, certificate.get())};
    }
    return Failure{error ? fromErrno(error.value()) : Error::NotFound};
}

}  // namespace host
