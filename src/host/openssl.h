#pragma once

#include <openssl/cms.h>
#include <openssl/err.h>
#include <openssl/x509.h>

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

// What whoever calls OpenSSL needs.
namespace host::openssl {

template <auto release>
struct ReleaseWith {
    template <class T>
    void operator()(T* object) const {
        release(object);
    }
};

// An object of the library with the function that frees it.
template <class T, auto release>
using Owned = std::unique_ptr<T, ReleaseWith<release>>;

inline void releaseCertificates(STACK_OF(X509) * certificates) {
    sk_X509_pop_free(certificates, X509_free);
}

using Certificate = Owned<X509, X509_free>;
using Certificates = Owned<STACK_OF(X509), releaseCertificates>;
using Key = Owned<EVP_PKEY, EVP_PKEY_free>;
using Message = Owned<CMS_ContentInfo, CMS_ContentInfo_free>;
using Stream = Owned<BIO, BIO_free_all>;

// Takes the errors that calls in its scope leave behind out of the thread's queue. Otherwise the
// next read from a TLS connection on this thread would fail with them.
class ErrorScope {
public:
    ErrorScope() { ERR_set_mark(); }
    ~ErrorScope() { ERR_pop_to_mark(); }
    ErrorScope(const ErrorScope&) = delete;
    ErrorScope& operator=(const ErrorScope&) = delete;
};

// Between objects and their binary form (DER), with the library's functions for the type:
//
//     const auto certificate = decode<Certificate>(d2i_X509, bytes);
//
// Null when the bytes aren't one such object and nothing else.
template <class Object, class T = typename Object::element_type>
Object decode(T* (*read)(T**, const unsigned char**, long), std::string_view bytes) {
    auto* at = reinterpret_cast<const unsigned char*>(bytes.data());
    const unsigned char* const end = at + bytes.size();
    Object object(read(nullptr, &at, static_cast<long>(bytes.size())));
    return at == end ? std::move(object) : nullptr;
}

template <class T>
std::string encode(int (*write)(const T*, unsigned char**), const T* object) {
    std::string bytes(static_cast<size_t>(std::max(write(object, nullptr), 0)), '\0');
    auto* at = reinterpret_cast<unsigned char*>(bytes.data());
    if (!bytes.empty())
        write(object, &at);
    return bytes;
}

}  // namespace host::openssl
