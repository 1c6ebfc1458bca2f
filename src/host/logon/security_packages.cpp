#include "host/logon/security_packages.h"

#include <gssapi/gssapi.h>
#include <gssapi/gssapi_ext.h>
#include <krb5.h>
#include <utf8.h>

#include <algorithm>
#include <boost/algorithm/string/replace.hpp>
#include <iterator>
#include <type_traits>

#include "host/secure_memory.h"
#include "text/strings.h"

namespace host::sspi {
namespace {

std::string_view view(const gss_buffer_desc& buffer) {
    return {static_cast<const char*>(buffer.value), buffer.length};
}

gss_buffer_desc bufferOf(std::string_view text) {
    return {text.size(), const_cast<char*>(text.data())};
}

// An object of the library, with the function that gives it back.
template <class Handle, auto release, class... Base>
struct Owned : Base... {
    Handle handle{};

    Owned() = default;
    ~Owned() {
        OM_uint32 minor;
        release(&minor, &handle);
    }
    Owned(const Owned&) = delete;
    Owned& operator=(const Owned&) = delete;
};

OM_uint32 deleteContext(OM_uint32* minor, gss_ctx_id_t* context) {
    return gss_delete_sec_context(minor, context, GSS_C_NO_BUFFER);
}

using Buffer = Owned<gss_buffer_desc, gss_release_buffer>;
using Name = Owned<gss_name_t, gss_release_name>;
using GssCredential = Owned<gss_cred_id_t, gss_release_cred, Credential>;
using GssContext = Owned<gss_ctx_id_t, deleteContext, Context>;

gss_cred_id_t handleOf(const Credential& credential) {
    return static_cast<const GssCredential&>(credential).handle;
}

gss_ctx_id_t handleOf(const Context& context) {
    return static_cast<const GssContext&>(context).handle;
}

Status statusOf(OM_uint32 major, OM_uint32 minor) {
    constexpr OM_uint32 sequenceErrors =
        GSS_S_DUPLICATE_TOKEN | GSS_S_OLD_TOKEN | GSS_S_UNSEQ_TOKEN | GSS_S_GAP_TOKEN;
    if (major & sequenceErrors)
        return SEC_E_OUT_OF_SEQUENCE;
    if (!GSS_ERROR(major))
        return major & GSS_S_CONTINUE_NEEDED ? SEC_I_CONTINUE_NEEDED : SEC_E_OK;

    if (GSS_ERROR(major) == GSS_S_BAD_SIG)
        return SEC_E_MESSAGE_ALTERED;
    // Of a log-on Kerberos says more than the library does.
    switch (krb5_error_code(minor)) {
        case KRB5_KDC_UNREACH:
        case KRB5_REALM_UNKNOWN:
        case KRB5_REALM_CANT_RESOLVE:
            return SEC_E_NO_AUTHENTICATING_AUTHORITY;
        case KRB5KDC_ERR_C_PRINCIPAL_UNKNOWN:
            return SEC_E_UNKNOWN_CREDENTIALS;
        case KRB5KDC_ERR_PREAUTH_FAILED:
        case KRB5KDC_ERR_CLIENT_REVOKED:
        case KRB5KDC_ERR_KEY_EXP:
        case KRB5KRB_AP_ERR_BAD_INTEGRITY:
            return SEC_E_LOGON_DENIED;
        case KRB5KDC_ERR_S_PRINCIPAL_UNKNOWN:
            return SEC_E_TARGET_UNKNOWN;
    }
    switch (GSS_ERROR(major)) {
        case GSS_S_BAD_MECH:
            return SEC_E_SECPKG_NOT_FOUND;
        case GSS_S_BAD_NAME:
            return SEC_E_TARGET_UNKNOWN;
        case GSS_S_NO_CRED:
            return SEC_E_NO_CREDENTIALS;
        case GSS_S_DEFECTIVE_TOKEN:
            return SEC_E_INVALID_TOKEN;
        default:
            return SEC_E_INTERNAL_ERROR;
    }
}

// Calls a function of the library, which all begin with the mechanism's own code for an error.
template <class... Parameters>
Status call(OM_uint32 (*function)(OM_uint32*, Parameters...),
            std::type_identity_t<Parameters>... arguments) {
    OM_uint32 minor;
    const OM_uint32 major = function(&minor, arguments...);
    return statusOf(major, minor);
}

bool hasFailed(Status status) {
    return status != SEC_E_OK && status != SEC_I_CONTINUE_NEEDED;
}

Status importName(std::string_view text, gss_OID type, Name& name) {
    gss_buffer_desc buffer = bufferOf(text);
    return call(gss_import_name, &buffer, type, &name.handle);
}

// "HTTP/proxy" is a service on a host, everything else a user.
Status importPrincipal(std::string_view principal, Name& name) {
    std::string text(principal);
    const size_t slash = text.find('/');
    if (slash == text.npos)
        return importName(text, GSS_C_NT_USER_NAME, name);
    text[slash] = '@';
    return importName(text, GSS_C_NT_HOSTBASED_SERVICE, name);
}

Result<std::string> textOf(gss_name_t name) {
    Buffer text;
    if (const Status status = call(gss_display_name, name, &text.handle, nullptr))
        return Failure{status};
    const std::string_view bytes = view(text.handle);
    return std::string(bytes.substr(0, bytes.find('\0')));  // some mechanisms count the NUL
}

// A name with a domain is understood by all packages in this form only. The name itself may have an
// "@", too.
Status importUser(const Identity& identity, Name& name) {
    std::string text, domain;
    utf8::utf16to8(identity.user.begin(), identity.user.end(), std::back_inserter(text));
    utf8::utf16to8(identity.domain.begin(), identity.domain.end(), std::back_inserter(domain));
    boost::replace_all(text, "@", "\\@");
    if (!domain.empty())
        text += '@' + toUpper(domain);
    return importName(text, GSS_C_NT_USER_NAME, name);
}

// The library reads a password up to a NUL, whatever its length says.
class ClearPassword {
public:
    explicit ClearPassword(std::u16string_view password)
        : ClearPassword() {  // from here on it is wiped, also when the text isn't UTF-16
        constexpr size_t longestCharacter = 3;  // so that the text never moves and leaves a copy
        m_text.reserve(password.size() * longestCharacter);
        utf8::utf16to8(password.begin(), password.end(), std::back_inserter(m_text));
    }
    ~ClearPassword() { wipe(m_text.data(), m_text.size()); }
    ClearPassword(const ClearPassword&) = delete;
    ClearPassword& operator=(const ClearPassword&) = delete;

    gss_buffer_desc buffer() const { return bufferOf(m_text); }

private:
    ClearPassword() = default;

    std::string m_text;
};

std::string textOf(const gss_OID_desc& id) {
    return {static_cast<const char*>(id.elements), id.length};
}

gss_OID_desc idOf(std::string_view text) {
    return {OM_uint32(text.size()), const_cast<char*>(text.data())};
}

std::vector<std::string> mechanisms() {
    gss_OID_set found = GSS_C_NO_OID_SET;
    OM_uint32 minor;
    if (GSS_ERROR(gss_indicate_mechs(&minor, &found)))
        return {};
    std::vector<std::string> ids(found->count);
    std::transform(found->elements, found->elements + found->count, ids.begin(),
                   [](const gss_OID_desc& id) { return textOf(id); });
    gss_release_oid_set(&minor, &found);
    return ids;
}

gss_cred_usage_t usageOf(Use use) {
    constexpr gss_cred_usage_t usages[] = {GSS_C_ACCEPT, GSS_C_INITIATE, GSS_C_BOTH};
    return usages[int(use) - 1];
}

Status acquireCredential(std::string_view mechanism, Use use, const Identity& identity,
                         std::unique_ptr<Credential>& credential) try {
    if (identity.password.empty())
        return SEC_E_LOGON_DENIED;
    Name name;
    if (const Status status = importUser(identity, name))
        return status;

    auto made = std::make_unique<GssCredential>();
    gss_OID_desc id = idOf(mechanism);
    gss_OID_set_desc ids{1, &id};
    const ClearPassword password(identity.password);
    gss_buffer_desc buffer = password.buffer();
    const Status status =
        call(gss_acquire_cred_with_password, name.handle, &buffer, GSS_C_INDEFINITE, &ids,
             usageOf(use), &made->handle, nullptr, nullptr);
    if (!status)
        credential = std::move(made);
    return status;
} catch (const utf8::exception&) {
    return SEC_E_LOGON_DENIED;
}

Status addOwnCredential(std::string_view principal, std::string_view mechanism, Use use,
                        std::unique_ptr<Credential>& credential) {
    Name name;
    if (!principal.empty()) {
        if (const Status status = importPrincipal(principal, name))
            return status;
    }

    auto made = std::make_unique<GssCredential>();
    gss_OID_desc id = idOf(mechanism);
    const Status status =
        call(gss_add_cred, credential ? handleOf(*credential) : GSS_C_NO_CREDENTIAL, name.handle,
             &id, usageOf(use), GSS_C_INDEFINITE, GSS_C_INDEFINITE,
             credential ? nullptr : &made->handle, nullptr, nullptr, nullptr);
    if (!status && !credential)
        credential = std::move(made);
    return status;
}

Result<std::string> credentialName(const Credential& credential) {
    Name name;
    if (const Status status =
            call(gss_inquire_cred, handleOf(credential), &name.handle, nullptr, nullptr, nullptr))
        return Failure{status};
    return textOf(name.handle);
}

static_assert(Delegation == GSS_C_DELEG_FLAG && MutualAuthentication == GSS_C_MUTUAL_FLAG &&
              ReplayDetection == GSS_C_REPLAY_FLAG && SequenceDetection == GSS_C_SEQUENCE_FLAG &&
              Confidentiality == GSS_C_CONF_FLAG && Integrity == GSS_C_INTEG_FLAG);

Status initializeContext(const Credential& credential, std::unique_ptr<Context>& context,
                         const Request& request, std::string_view input, Step& step) {
    // The library crashes on it.
    if (context && input.empty())
        return SEC_E_INVALID_TOKEN;
    Name name;
    if (const Status status = importPrincipal(request.target, name))
        return status;

    auto made = std::make_unique<GssContext>();
    gss_ctx_id_t& handle = context ? static_cast<GssContext&>(*context).handle : made->handle;
    gss_OID_desc mechanism = idOf(request.mechanism);
    gss_buffer_desc inputBuffer = bufferOf(input);
    Buffer output;
    const Status status =
        call(gss_init_sec_context, handleOf(credential), &handle, name.handle, &mechanism,
             request.services, GSS_C_INDEFINITE, GSS_C_NO_CHANNEL_BINDINGS, &inputBuffer, nullptr,
             &output.handle, &step.services, &step.lifetime);
    if (hasFailed(status))
        return status;
    if (!context)
        context = std::move(made);
    step.token = view(output.handle);

    // The library would wait for the peer's last word, which many proxies never send. Whoever
    // doesn't ask the peer to prove itself needs none.
    if (status == SEC_I_CONTINUE_NEEDED && !(request.services & MutualAuthentication))
        return call(gss_context_time, handle, &step.lifetime) ? status : SEC_E_OK;
    return status;
}

Status acceptContext(const Credential& credential, std::unique_ptr<Context>& context,
                     std::string_view input, Step& step) {
    auto made = std::make_unique<GssContext>();
    gss_ctx_id_t& handle = context ? static_cast<GssContext&>(*context).handle : made->handle;
    gss_buffer_desc inputBuffer = bufferOf(input);
    Buffer output;
    auto delegated = std::make_unique<GssCredential>();
    const Status status = call(gss_accept_sec_context, &handle, handleOf(credential), &inputBuffer,
                               GSS_C_NO_CHANNEL_BINDINGS, nullptr, nullptr, &output.handle,
                               &step.services, &step.lifetime, &delegated->handle);
    if (hasFailed(status))
        return status;
    if (!context)
        context = std::move(made);
    if (delegated->handle != GSS_C_NO_CREDENTIAL)
        step.delegated = std::move(delegated);
    step.token = view(output.handle);
    return status;
}

Result<std::string> userName(const Context& context) {
    Name name;
    if (const Status status = call(gss_inquire_context, handleOf(context), &name.handle, nullptr,
                                   nullptr, nullptr, nullptr, nullptr, nullptr))
        return Failure{status};
    return textOf(name.handle);
}

Result<std::string> mechanismOf(const Context& context) {
    gss_OID mechanism = GSS_C_NO_OID;
    if (const Status status = call(gss_inquire_context, handleOf(context), nullptr, nullptr,
                                   nullptr, &mechanism, nullptr, nullptr, nullptr))
        return Failure{status};
    return textOf(*mechanism);
}

Result<std::string> encryptMessage(const Context& context, std::string_view message, bool encrypt) {
    gss_buffer_desc input = bufferOf(message);
    Buffer output;
    if (const Status status = call(gss_wrap, handleOf(context), encrypt, GSS_C_QOP_DEFAULT, &input,
                                   nullptr, &output.handle))
        return Failure{status};
    return std::string(view(output.handle));
}

Result<ClearMessage> decryptMessage(const Context& context, std::string_view message) {
    gss_buffer_desc input = bufferOf(message);
    Buffer output;
    int wasEncrypted = 0;
    if (const Status status =
            call(gss_unwrap, handleOf(context), &input, &output.handle, &wasEncrypted, nullptr))
        return Failure{status};
    return ClearMessage{std::string(view(output.handle)), wasEncrypted != 0};
}

Result<uint32_t> longestMessage(const Context& context, uint32_t size) {
    uint32_t longest = 0;
    if (const Status status =
            call(gss_wrap_size_limit, handleOf(context), true, GSS_C_QOP_DEFAULT, size, &longest))
        return Failure{status};
    return longest;
}

}  // namespace

const Functions& functions() {
    static const Functions& table = *new Functions{
        mechanisms,        acquireCredential, addOwnCredential, credentialName,
        initializeContext, acceptContext,     userName,         mechanismOf,
        encryptMessage,    decryptMessage,    longestMessage,
    };
    return table;
}

}  // namespace host::sspi
