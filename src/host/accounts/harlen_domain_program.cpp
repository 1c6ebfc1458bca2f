// harlen-domain FILE
//
// Asks a server of the domain that this machine has joined. The file holds a question, a line of
// JSON with the secrets behind it, and gets the answer. joined_domain.cpp is the other end.
//
// Whoever has started this program ends it when that takes too long. What it takes is given back
// by the system.

#include <krb5.h>
#include <ldap.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "host/accounts/accounts.h"
#include "host/accounts/domain_texts.h"
#include "host/files.h"
#include "host/library.h"
#include "host/process.h"
#include "text/json.h"
#include "text/strings.h"
#include "text/utf.h"

namespace {

using host::Error;
using host::ErrorCode;
using nlohmann::json;
using namespace host::domain;

struct Refusal {
    ErrorCode code;
};

[[noreturn]] void missPackages() {
    fputs("harlen-domain needs the packages ldap-utils and libsasl2-modules-gssapi-mit\n", stderr);
    _exit(1);
}

// Each Debian has its own name for it, and none has that of the last one. What is used here is the
// same in all.
struct Ldap : host::Library {
    Ldap() : Library({"libldap.so.2", "libldap-2.5.so.0"}) {}
    FROM_LIBRARY(ber_pvt_opt_on);  // LDAP_OPT_ON
    FROM_LIBRARY(ldap_domain2hostlist);
    FROM_LIBRARY(ldap_first_attribute);
    FROM_LIBRARY(ldap_first_entry);
    FROM_LIBRARY(ldap_get_dn);
    FROM_LIBRARY(ldap_get_option);
    FROM_LIBRARY(ldap_get_values_len);
    FROM_LIBRARY(ldap_initialize);
    FROM_LIBRARY(ldap_modify_ext_s);
    FROM_LIBRARY(ldap_next_attribute);
    FROM_LIBRARY(ldap_next_entry);
    FROM_LIBRARY(ldap_sasl_interactive_bind_s);
    FROM_LIBRARY(ldap_search_ext_s);
    FROM_LIBRARY(ldap_set_option);
};

// Kerberos would call a server by the name that its address has. Many domains keep no such names,
// or wrong ones.
void keepServerNames() {
    constexpr std::string_view setting = "[libdefaults]\nrdns = false\n";
    const int file = memfd_create("krb5.conf", MFD_CLOEXEC);
    const char* const known = getenv("KRB5_CONFIG");
    const std::string files =
        "/proc/self/fd/" + std::to_string(file) + ":" + (known ? known : "/etc/krb5.conf");
    if (write(file, setting.data(), setting.size()) == ssize_t(setting.size()))
        setenv("KRB5_CONFIG", files.c_str(), 1);
}

// The machine's account in the domain, and tickets for it or for somebody else.
class Kerberos {
public:
    explicit Kerberos(const std::string& keytab) {
        check(krb5_init_context(&m_context));
        check(krb5_kt_resolve(m_context, keytab.c_str(), &m_keys));
        findMachine();
    }

    const std::string& realm() const { return m_realm; }
    const std::string& machine() const { return m_machineName; }

    void logOnMachine() {
        krb5_creds ticket{};
        const krb5_error_code code =
            krb5_get_init_creds_keytab(m_context, &ticket, m_machine, m_keys, 0, nullptr, nullptr);
        if (code == KRB5KDC_ERR_C_PRINCIPAL_UNKNOWN)
            throw Refusal{Error::AccountUnknown};
        check(code);
        use(ticket);
    }
    // "alice", or "alice@corp.example" as the domain knows her, which may be another name.
    void logOn(const std::string& user, const std::string& password) {
        const bool isMailName = user.find('@') != user.npos;
        krb5_principal principal;
        check(krb5_parse_name_flags(
            m_context, user.c_str(),
            isMailName ? KRB5_PRINCIPAL_PARSE_ENTERPRISE : KRB5_PRINCIPAL_PARSE_NO_DEF_REALM,
            &principal));
        check(krb5_set_principal_realm(m_context, principal, m_realm.c_str()));
        krb5_get_init_creds_opt* options;
        check(krb5_get_init_creds_opt_alloc(m_context, &options));
        krb5_get_init_creds_opt_set_canonicalize(options, 1);
        krb5_creds ticket{};
        check(krb5_get_init_creds_password(m_context, &ticket, principal, password.c_str(), nullptr,
                                           nullptr, 0, nullptr, options));
        use(ticket);
    }

private:
    static void check(krb5_error_code code) {
        const bool isSilent = code == KRB5_KDC_UNREACH || code == KRB5_REALM_UNKNOWN ||
                              code == KRB5_REALM_CANT_RESOLVE;
        if (code)
            throw Refusal{isSilent ? Error::DirectoryUnreachable : Error::NotAllowed};
    }

    // Accounts of machines end in "$". The other keys are for the services on them. A machine that
    // has had other names or domains may have kept their keys; it is known by the last one.
    void findMachine() {
        krb5_kt_cursor cursor;
        krb5_keytab_entry entry;
        if (krb5_kt_start_seq_get(m_context, m_keys, &cursor) != 0)
            throw Refusal{Error::DirectoryUnreachable};
        uint32_t newest = 0;
        while (krb5_kt_next_entry(m_context, m_keys, &entry, &cursor) == 0) {
            char* text;
            check(krb5_unparse_name_flags(m_context, entry.principal,
                                          KRB5_PRINCIPAL_UNPARSE_NO_REALM, &text));
            const std::string_view name = text;
            if (!name.ends_with('$') || name.find('/') != name.npos ||
                uint32_t(entry.timestamp) < newest)
                continue;
            newest = uint32_t(entry.timestamp);
            m_machine = entry.principal;
            m_machineName = name;
            m_realm.assign(entry.principal->realm.data, entry.principal->realm.length);
        }
        if (m_machineName.empty())
            throw Refusal{Error::ObjectNotFound};
    }

    // Where the LDAP library looks for it.
    void use(krb5_creds& ticket) {
        constexpr auto name = "MEMORY:domain";
        krb5_ccache tickets;
        check(krb5_cc_resolve(m_context, name, &tickets));
        check(krb5_cc_initialize(m_context, tickets, ticket.client));
        check(krb5_cc_store_cred(m_context, tickets, &ticket));
        setenv("KRB5CCNAME", name, 1);
    }

    krb5_context m_context;
    krb5_keytab m_keys;
    krb5_principal m_machine;
    std::string m_machineName, m_realm;
};

// The first value of each attribute, and none of those that are missing.
using Entry = std::map<std::string, std::string, IgnoreCase>;

const std::vector ofObjects = {"objectGUID",
                               "objectSid",
                               "canonicalName",
                               "sAMAccountName",
                               "userPrincipalName",
                               "servicePrincipalName",
                               "displayName",
                               "userAccountControl",
                               "nTMixedDomain",
                               "fSMORoleOwner",
                               "msDS-User-Account-Control-Computed"};

class Server : Ldap {
public:
    explicit Server(const std::string& addresses) {
        check(ldap_initialize(&m_ldap, addresses.c_str()));
        const int version = LDAP_VERSION3, leastProtection = 56;  // so it seals
        const timeval network{3, 0}, answer{10, 0};
        ldap_set_option(m_ldap, LDAP_OPT_PROTOCOL_VERSION, &version);
        ldap_set_option(m_ldap, LDAP_OPT_REFERRALS, LDAP_OPT_OFF);
        ldap_set_option(m_ldap, LDAP_OPT_NETWORK_TIMEOUT, &network);
        ldap_set_option(m_ldap, LDAP_OPT_TIMEOUT, &answer);
        ldap_set_option(m_ldap, LDAP_OPT_X_SASL_NOCANON, ber_pvt_opt_on);
        ldap_set_option(m_ldap, LDAP_OPT_X_SASL_SSF_MIN, &leastProtection);
        const auto tellNothing = [](LDAP*, unsigned, void*, void*) { return LDAP_SUCCESS; };
        const int bound = ldap_sasl_interactive_bind_s(m_ldap, nullptr, "GSSAPI", nullptr, nullptr,
                                                       LDAP_SASL_QUIET, tellNothing, nullptr);
        if (bound == LDAP_AUTH_UNKNOWN)
            missPackages();
        check(bound);
        root = search("", "(objectClass=*)", {}, LDAP_SCOPE_BASE).at(0);
    }

    Entry root;  // what the server says of itself and the domain

    std::vector<Entry> search(const std::string& base, const std::string& filter,
                              std::vector<const char*> attributes = ofObjects,
                              int scope = LDAP_SCOPE_SUBTREE) {
        attributes.push_back(nullptr);
        LDAPMessage* found = nullptr;
        const int code =
            ldap_search_ext_s(m_ldap, base.c_str(), scope, filter.c_str(),
                              const_cast<char**>(attributes[0] ? attributes.data() : nullptr), 0,
                              nullptr, nullptr, nullptr, 1000, &found);
        if (code == LDAP_NO_SUCH_OBJECT || code == LDAP_INVALID_DN_SYNTAX)
            return {};
        if (code != LDAP_SIZELIMIT_EXCEEDED)
            check(code);
        std::vector<Entry> entries;
        for (LDAPMessage* entry = ldap_first_entry(m_ldap, found); entry;
             entry = ldap_next_entry(m_ldap, entry))
            entries.push_back(entryOf(entry));
        return entries;
    }
    // The object of that name, or none.
    std::vector<Entry> read(const std::string& name) {
        return search(name, "(objectClass=*)", ofObjects, LDAP_SCOPE_BASE);
    }

    void replace(const std::string& name, const char* attribute, std::string_view value) {
        berval bytes{value.size(), const_cast<char*>(value.data())};
        berval* values[] = {&bytes, nullptr};
        LDAPMod change{LDAP_MOD_REPLACE | LDAP_MOD_BVALUES, const_cast<char*>(attribute), {}};
        change.mod_bvalues = values;
        LDAPMod* changes[] = {&change, nullptr};
        check(ldap_modify_ext_s(m_ldap, name.c_str(), changes, nullptr, nullptr));
    }

private:
    Entry entryOf(LDAPMessage* message) {
        Entry entry{{"distinguishedName", ldap_get_dn(m_ldap, message)}};
        BerElement* position;
        for (char* name = ldap_first_attribute(m_ldap, message, &position); name;
             name = ldap_next_attribute(m_ldap, message, position)) {
            berval** const values = ldap_get_values_len(m_ldap, message, name);
            if (values && *values)
                entry[name].assign((*values)->bv_val, (*values)->bv_len);
        }
        return entry;
    }

    void check(int code) {
        if (code == LDAP_SUCCESS)
            return;
        // "0000052D: ...": the number that the server's own system has for it.
        char* text = nullptr;
        if (m_ldap)
            ldap_get_option(m_ldap, LDAP_OPT_DIAGNOSTIC_MESSAGE, &text);
        const std::string_view reason = text ? text : "";
        if (reason.size() > 8 && reason[8] == ':')
            if (const auto number = wholeNumber<ErrorCode>(reason.substr(0, 8), 16);
                number && *number > 0 && *number < 0x10000)
                throw Refusal{*number};
        const bool isSilent = code == LDAP_SERVER_DOWN || code == LDAP_CONNECT_ERROR ||
                              code == LDAP_TIMEOUT || code == LDAP_UNAVAILABLE;
        throw Refusal{isSilent                      ? Error::DirectoryUnreachable
                      : code == LDAP_NO_SUCH_OBJECT ? Error::NotInDirectory
                                                    : Error::NotAllowed};
    }

    LDAP* m_ldap = nullptr;
};

class Directory {
public:
    explicit Directory(Server& server)
        : m_server(server),
          m_base(server.root["defaultNamingContext"]),
          m_dnsName(dnsNameOf(m_base)) {
        for (Entry& part :
             server.search("CN=Partitions," + server.root["configurationNamingContext"],
                           "(&(objectClass=crossRef)(nETBIOSName=*))", {"nCName", "nETBIOSName"}))
            if (equalsIgnoreCase(part["nCName"], m_base))
                m_shortName = part["nETBIOSName"];
    }

    json facts(const std::string& machine) {
        const std::string configuration = m_server.root["configurationNamingContext"];
        const json computer = find("account", machine);
        Entry domain = firstOf(m_server.read(m_base)),
              schema = firstOf(m_server.read(m_server.root["schemaNamingContext"]));
        json servers = json::array(), sites = json::object(), trees = json::array();
        for (Entry& each :
             m_server.search("CN=Sites," + configuration, "(&(objectClass=server)(dNSHostName=*))",
                             {"dNSHostName", "serverReference"})) {
            sites[each["dNSHostName"]] = partOf(each["distinguishedName"], 2);
            // The forest may have more domains.
            if (isDomain(dnsNameOf(each["serverReference"])))
                servers.push_back(each["dNSHostName"]);
        }
        for (Entry& tree : m_server.search("CN=Partitions," + configuration,
                                           "(&(nETBIOSName=*)(!(trustParent=*)))", {"dnsRoot"}))
            trees.push_back(tree["dnsRoot"]);
        return {{"domain", m_shortName},
                {"dnsName", m_dnsName},
                {"forest", dnsNameOf(m_server.root["rootDomainNamingContext"])},
                {"trees", trees},
                {"servers", servers},
                {"sites", sites},
                {"site", ownSite()},
                {"isNative", domain["nTMixedDomain"] == "0"},
                {"pdc", domain["fSMORoleOwner"]},
                {"schemaMaster", schema["fSMORoleOwner"]},
                {"computer", computer["distinguishedName"]},
                {"user", computer["distinguishedName"]},
                {"objects", {computer, describe(domain)}}};
    }

    json find(const std::string& key, const std::string& name) {
        std::vector<Entry> found;
        if (key == "distinguishedName")
            found = m_server.read(name);
        else if (key == "guid")
            found = byId("GUID", trimBraces(name));
        else if (key == "sid")
            found = byId("SID", name);
        else if (key == "account")
            found = byAccount(name);
        else if (key == "principal")
            found = byPrincipal(name);
        else if (key == "service")
            found = by("servicePrincipalName", name);
        else if (key == "display")
            found = by("displayName", name);
        else if (key == "canonical")
            found = byPath(name);
        if (found.size() != 1)
            throw Refusal{Error::NotInDirectory};
        return describe(found[0]);
    }

private:
    static Entry firstOf(const std::vector<Entry>& found) {
        return found.empty() ? Entry() : found[0];
    }
    std::vector<Entry> byId(const std::string& kind, std::string_view id) {
        const bool isOne = id.find('>') == id.npos;
        return isOne ? m_server.read("<" + kind + "=" + std::string(id) + ">")
                     : std::vector<Entry>();
    }
    std::vector<Entry> by(const char* attribute, std::string_view value) {
        return m_server.search(m_base, "(" + std::string(attribute) + "=" + escaped(value) + ")");
    }

    // The server knows it by the machine's address.
    std::string ownSite() {
        const std::string filter = "(&(DnsDomain=" + m_dnsName + ")(NtVer=\\06\\00\\00\\00))";
        return siteIn(
            firstOf(m_server.search("", filter, {"netlogon"}, LDAP_SCOPE_BASE))["netlogon"]);
    }

    bool isDomain(std::string_view name) const {
        return equalsIgnoreCase(name, m_shortName) || equalsIgnoreCase(name, m_dnsName);
    }
    static std::string_view trimBraces(std::string_view id) {
        return id.starts_with('{') && id.ends_with('}') ? id.substr(1, id.size() - 2) : id;
    }

    // "CORP\alice", "alice", and "CORP" or "CORP\" for the domain itself.
    std::vector<Entry> byAccount(std::string_view name) {
        const size_t end = name.find('\\');
        const std::string_view account = end == name.npos ? name : name.substr(end + 1);
        if (end != name.npos && !isDomain(name.substr(0, end)))
            return {};
        return account.empty() || (end == name.npos && isDomain(name))
                   ? m_server.read(m_base)
                   : by("sAMAccountName", account);
    }
    // An account that was given none has one all the same.
    std::vector<Entry> byPrincipal(std::string_view name) {
        auto found = by("userPrincipalName", name);
        const size_t at = name.rfind('@');
        if (found.empty() && at != name.npos && isDomain(name.substr(at + 1)))
            found = by("sAMAccountName", name.substr(0, at));
        return found;
    }
    // "corp.example/Users/Alice", which no server can look for as a whole.
    std::vector<Entry> byPath(const std::string& name) {
        if (name.ends_with('/'))
            return isDomain(std::string_view(name).substr(0, name.size() - 1))
                       ? m_server.read(m_base)
                       : std::vector<Entry>();
        auto found = by("name", std::string_view(name).substr(name.rfind('/') + 1));
        std::erase_if(
            found, [&](Entry& entry) { return !equalsIgnoreCase(entry["canonicalName"], name); });
        return found;
    }

    json describe(Entry entry) const {
        const std::string account = entry["sAMAccountName"];
        std::string principal = entry["userPrincipalName"];
        if (principal.empty() && !account.empty())
            principal = account + "@" + m_dnsName;
        const auto state = stringToNumber<uint32_t>(entry["msDS-User-Account-Control-Computed"]);
        return {{"distinguishedName", entry["distinguishedName"]},
                {"guid", guidText(entry["objectGUID"])},
                {"sid", sidText(entry["objectSid"])},
                {"canonical", entry["canonicalName"]},
                {"service", entry["servicePrincipalName"]},
                {"display", entry["displayName"]},
                {"principal", principal},
                {"account", m_shortName + (account.empty() ? "" : "\\" + account)},
                {"control", stringToNumber<uint32_t>(entry["userAccountControl"])},
                {"locked", (state & host::LockedOut) != 0}};
    }

    Server& m_server;
    const std::string m_base, m_dnsName;
    std::string m_shortName;
};

// The servers that DNS has below the name, the best first.
std::string addressesBelow(const std::string& name) {
    char* hosts = nullptr;
    if (Ldap().ldap_domain2hostlist(name.c_str(), &hosts) != LDAP_SUCCESS)
        return {};
    std::string addresses;
    for (const std::string& host : splitAny(hosts, " "))
        addresses += "ldap://" + host + " ";
    return addresses;
}

// Those of the machine's own site first: others may be far away, or behind a firewall.
std::string addressesOf(const std::string& domain, const std::string& site) {
    const std::string all = "dc._msdcs." + domain;
    const std::string addresses =
        (site.empty() ? "" : addressesBelow(site + "._sites." + all)) + addressesBelow(all);
    if (addresses.empty())
        throw Refusal{Error::DirectoryUnreachable};
    return addresses;
}

// Takes the next secret, UTF-16 of that length, off the text.
std::u16string take(std::string_view& secrets, size_t length) {
    std::u16string secret(std::min(length, secrets.size() / 2), u'\0');
    memcpy(secret.data(), secrets.data(), secret.size() * 2);
    secrets.remove_prefix(secret.size() * 2);
    return secret;
}

json answer(const std::string& text) {
    const size_t end = text.find('\n');
    const json question = parseJsonOrThrow(text.substr(0, end));
    std::string_view secrets = std::string_view(text).substr(end + 1);
    const std::u16string password = take(secrets, question.at("password"));

    keepServerNames();
    Kerberos kerberos(question.at("keytab"));
    if (const std::string user = question.at("user"); user.empty())
        kerberos.logOnMachine();
    else
        kerberos.logOn(user, toUtf8(password));

    const std::string host = question.at("server");
    Server server(host.empty() ? addressesOf(toLower(kerberos.realm()), question.at("site"))
                               : "ldap://" + host);
    const std::string what = question.at("ask"), name = question.at("name");
    if (what == "setPassword") {
        // The directory takes it in quotes.
        const std::u16string quoted = u'"' + take(secrets, question.at("newPassword")) + u'"';
        server.replace(name, "unicodePwd",
                       {reinterpret_cast<const char*>(quoted.data()), quoted.size() * 2});
        return json::object();
    }
    if (what == "unlock") {
        server.replace(name, "lockoutTime", "0");
        return json::object();
    }
    Directory directory(server);
    return what == "find" ? directory.find(question.at("key"), name)
                          : directory.facts(kerberos.machine());
}

}  // namespace

int main(int count, char** arguments) {
    const auto question = host::readFile(count == 2 ? arguments[1] : "");
    if (!question)
        return 1;
    host::endWithParent();
    if (!Ldap().isWhole())
        missPackages();
    std::string text;
    try {
        text = answer(*question).dump();
    } catch (const Refusal& refusal) {
        text = json{{"error", refusal.code}}.dump();
    } catch (const std::exception&) {
        text = json{{"error", Error::Failed}}.dump();
    }
    std::ofstream file(arguments[1]);
    file << text << std::flush;
    _exit(file ? 0 : 1);
}
