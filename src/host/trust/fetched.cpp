/*
 * Finds the revocation lists and issuer certificates that a certificate names by URI, and gets
 * them through a fetch function of the caller. listsFor() and issuerOf() collect the addresses
 * from the certificate's extensions and pair each with a check of the signature. get() then
 * answers from memory where it can, fetches the rest and keeps what passes the check. Threads
 * share this memory behind a mutex, which isn't held during the fetch, so a slow server doesn't
 * block other callers.
 */
#include "host/trust/fetched.h"

#include <openssl/x509v3.h>

#include <map>
#include <mutex>
#include <set>

#include "host/clock.h"

using namespace std::chrono_literals;

namespace host {

namespace {

using Addresses = std::vector<std::string>;

// Each may take seconds, and a stranger's certificate may name thousands.
void takeAddress(const GENERAL_NAME* name, Addresses& addresses) {
    // The list is that of the whole certificate, so there are four addresses in all, not four for
    // each distribution point.
    constexpr size_t most = 4;
    if (name->type != GEN_URI || addresses.size() == most)
        return;
    const ASN1_IA5STRING* const text = name->d.uniformResourceIdentifier;
    addresses.emplace_back(reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
                           size_t(ASN1_STRING_length(text)));
}

Addresses listAddresses(const X509& certificate) {
    const openssl::Owned<CRL_DIST_POINTS, CRL_DIST_POINTS_free> points(
        static_cast<CRL_DIST_POINTS*>(
            X509_get_ext_d2i(&certificate, NID_crl_distribution_points, nullptr, nullptr)));
    Addresses addresses;
    // Without the extension, points is null, for which sk_DIST_POINT_num() gives -1, so the loop
    // doesn't run.
    for (int i = 0; i < sk_DIST_POINT_num(points.get()); ++i) {
        const DIST_POINT_NAME* const point = sk_DIST_POINT_value(points.get(), i)->distpoint;
        // A point may lack a name, and type 1 is a name relative to the issuer's, which holds no
        // address.
        if (!point || point->type != 0)
            continue;
        for (int j = 0; j < sk_GENERAL_NAME_num(point->name.fullname); ++j)
            takeAddress(sk_GENERAL_NAME_value(point->name.fullname, j), addresses);
    }
    return addresses;
}

Addresses issuerAddresses(const X509& certificate) {
    const openssl::Owned<AUTHORITY_INFO_ACCESS, AUTHORITY_INFO_ACCESS_free> entries(
        static_cast<AUTHORITY_INFO_ACCESS*>(
            X509_get_ext_d2i(&certificate, NID_info_access, nullptr, nullptr)));
    Addresses addresses;
    for (int i = 0; i < sk_ACCESS_DESCRIPTION_num(entries.get()); ++i) {
        const ACCESS_DESCRIPTION* const entry = sk_ACCESS_DESCRIPTION_value(entries.get(), i);
        if (OBJ_obj2nid(entry->method) == NID_ad_ca_issuers)
            takeAddress(entry->location, addresses);
    }
    return addresses;
}

// X509_cmp_time() gives 0 for a time it can't read, so that counts as over. So does a missing one:
// a list that doesn't say when the next is due is asked for again after each pause.
bool isOver(const ASN1_TIME* end) {
    time_t now = std::chrono::floor<std::chrono::seconds>(wallTime()).count();
    return !end || X509_cmp_time(end, &now) <= 0;
}

// Anybody on the way may have made what comes. It only counts when the right one has signed it:
// otherwise it would hide the real one for as long as it likes.
template <class T>
struct Source {
    const X509* namedBy;  // which needs only one of its sources
    std::string address;
    std::function<bool(T*)> isSigned;
};

// What the sources have, as far as it can be had. `endOf` tells until when it is valid.
template <class Object, class T = typename Object::element_type>
std::vector<Object> get(const std::vector<Source<T>>& sources,
                        T* (*read)(T**, const unsigned char**, long),
                        const ASN1_TIME* (*endOf)(const T*), const Fetch& fetch,
                        std::chrono::minutes pause) {
    struct Kept {
        std::string content;
        std::chrono::microseconds asked;
    };
    static std::mutex mutex;
    // Statics in a template exist once for each instantiation, so lists and certificates have
    // separate memories. The map is never destroyed, which lets threads use it while the process
    // exits.
    static auto& all = *new std::map<std::string, Kept>;
    constexpr size_t most = 16;  // a server may name another address each time
    // Kept content is checked anew for each source, because certificates of different issuers may
    // name the same address.
    const auto decode = [&](const Source<T>& source, const std::string& content) {
        Object object = openssl::decode<Object>(read, content);
        return object && source.isSigned(object.get()) ? std::move(object) : nullptr;
    };

    std::vector<Object> objects;
    std::set<const X509*> served;
    std::vector<Source<T>> due;
    std::unique_lock lock(mutex);
    for (const Source<T>& source : sources) {
        const auto known = all.find(source.address);
        const bool isKnown = known != all.end();
        Object object = isKnown ? decode(source, known->second.content) : nullptr;
        const bool isValid = object && !isOver(endOf(object.get()));
        if (isValid)
            served.insert(source.namedBy);
        // With a pause of 10 minutes, an address that gave nothing at 12:00 is left alone until
        // 12:10. An object that has run out is still returned in the meantime.
        if (!isValid && !(isKnown && monotonicTime() < known->second.asked + pause))
            due.push_back(source);
        else if (object)
            objects.push_back(std::move(object));
    }
    lock.unlock();
    std::erase_if(due, [&](const Source<T>& source) { return served.contains(source.namedBy); });
    if (due.empty())
        return objects;
    Addresses addresses;
    for (const Source<T>& source : due)
        addresses.push_back(source.address);
    // Results are matched by position: fetch must give one content for each address, in the same
    // order.
    const std::vector<std::string> contents = fetch(addresses);
    lock.lock();
    if (all.size() + due.size() > most)
        all.clear();
    for (size_t i = 0; i < due.size(); ++i) {
        // What doesn't come now may have come before, or to another connection meanwhile. Whoever
        // is on the way may also send what has come long ago.
        Kept& kept = all[addresses[i]];
        // Noted even if nothing usable came, as this is what starts the pause.
        kept.asked = monotonicTime();
        Object object = decode(due[i], contents[i]), before = decode(due[i], kept.content);
        // What ends earlier is taken for older: a list valid until May doesn't replace a kept one
        // valid until June.
        const bool isOlder =
            object && before && ASN1_TIME_compare(endOf(object.get()), endOf(before.get())) < 0;
        if (!object || isOlder)
            object = std::move(before);
        else
            kept.content = contents[i];
        if (object)
            objects.push_back(std::move(object));
    }
    return objects;
}

}  // namespace

std::vector<RevocationList> listsFor(const STACK_OF(X509) & chain, const Fetch& fetch,
                                     std::chrono::minutes pause) {
    std::vector<Source<X509_CRL>> sources;
    // Each certificate must be followed by its issuer. The last has none here to check its list
    // with, so a chain of three gives sources for the first two.
    for (int i = 0; i + 1 < sk_X509_num(&chain); ++i) {
        const X509* const certificate = sk_X509_value(&chain, i);
        const auto isSigned = [issuer = sk_X509_value(&chain, i + 1)](X509_CRL* list) {
            return X509_CRL_verify(list, X509_get0_pubkey(issuer)) == 1;
        };
        for (std::string& address : listAddresses(*certificate))
            sources.push_back({certificate, std::move(address), isSigned});
    }
    return get<RevocationList>(sources, d2i_X509_CRL, X509_CRL_get0_nextUpdate, fetch, pause);
}

openssl::Certificate issuerOf(X509& certificate, const Fetch& fetch) {
    const auto isSigned = [&](const X509* issuer) {
        return X509_verify(&certificate, X509_get0_pubkey(issuer)) == 1;
    };
    std::vector<Source<X509>> sources;
    for (std::string& address : issuerAddresses(certificate))
        sources.push_back({&certificate, std::move(address), isSigned});
    auto issuers = get<openssl::Certificate>(sources, d2i_X509, X509_get0_notAfter, fetch, 1min);
    return issuers.empty() ? nullptr : std::move(issuers.front());
}

}  // namespace host
