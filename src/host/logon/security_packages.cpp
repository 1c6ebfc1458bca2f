#include "host/logon/security_packages.h"

#include <gssapi/gssapi.h>
#include <gssapi/gssapi_ext.h>
#include <krb5.h>
#include <utf8.h>

#include <algorithm>
#include <iterator>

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

struct Buffer : gss_buffer_desc {
    Buffer() : gss_buffer_desc{} {}
    ~Buffer() {
        OM_uint32 minor;
        gss_release_buffer(&minor, this);
    }
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;
};

struct Name {
    gss_name_t handle = GSS_C_NO_NAME;

    Name() = default;
    ~Name() {
        OM_uint32 minor;
        gss_release_name(&minor, &handle);
    }
    Name(const Name&) = delete;
    Name& operator=(const Name&) = delete;
};

struct GssCredential : Credential {
    gss_cred_id_t handle = GSS_C_NO_CREDENTIAL;

    ~GssCredential() override {
        OM_uint32 minor;
        gss_release_cred(&minor, &handle);
    }
};

struct GssContext : Context {
    gss_ctx_id_t handle = GSS_C_NO_CONTEXT;

    ~GssContext() override {
        OM_uint32 minor;
        gss_delete_sec_context(&minor, &handle, GSS_C_NO_BUFFER);
    }
};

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

Status importName(std::string_view text, gss_OID type, Name& name) {
    gss_buffer_desc buffer = bufferOf(text);
    OM_uint32 minor;
    const OM_uint32 major = gss_import_name(&minor, &buffer, type, &name.handle);
    return statusOf(major, minor);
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
    OM_uint32 minor;
    const OM_uint32 major = gss_display_name(&minor, name, &text, nullptr);
    if (GSS_ERROR(major))
        return Failure{statusOf(major, minor)};
    const std::string_view bytes = view(text);
    return std::string(bytes.substr(0, bytes.find('\0')));  // some mechanisms count the NUL
}

// A name with a domain is understood by all packages in this form only.
Status importUser(const Identity& identity, Name& name) {
    std::string text, domain;
    utf8::utf16to8(identity.user.begin(), identity.user.end(), std::back_inserter(text));
    utf8::utf16to8(identity.domain.begin(), identity.domain.end(), std::back_inserter(domain));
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
    OM_uint32 minor;
    const OM_uint32 major =
        gss_acquire_cred_with_password(&minor, name.handle, &buffer, GSS_C_INDEFINITE, &ids,
                                       usageOf(use), &made->handle, nullptr, nullptr);
    if (!GSS_ERROR(major))
        credential = std::move(made);
    return statusOf(major, minor);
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
    OM_uint32 minor;
    const OM_uint32 major =
        gss_add_cred(&minor, credential ? handleOf(*credential) : GSS_C_NO_CREDENTIAL, name.handle,
                     &id, usageOf(use), GSS_C_INDEFINITE, GSS_C_INDEFINITE,
                     credential ? nullptr : &made->handle, nullptr, nullptr, nullptr);
    if (!GSS_ERROR(major) && !credential)
        credential = std::move(made);
    return statusOf(major, minor);
}

Result<std::string> credentialName(const Credential& credential) {
    Name name;
    OM_uint32 minor;
    const OM_uint32 major =
        gss_inquire_cred(&minor, handleOf(credential), &name.handle, nullptr, nullptr, nullptr);
    if (GSS_ERROR(major))
        return Failure{statusOf(major, minor)};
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
    OM_uint32 minor;
    const OM_uint32 major =
        gss_init_sec_context(&minor, handleOf(credential), &handle, name.handle, &mechanism,
                             request.services, GSS_C_INDEFINITE, GSS_C_NO_CHANNEL_BINDINGS,
                             &inputBuffer, nullptr, &output, &step.services, &step.lifetime);
    if (GSS_ERROR(major))
        return statusOf(major, minor);
    if (!context)
        context = std::move(made);
    step.token = view(output);

    // The library would wait for the peer's last word, which many proxies never send. Whoever
    // doesn't ask the peer to prove itself needs none.
    if (major == GSS_S_CONTINUE_NEEDED && !(request.services & MutualAuthentication) &&
        gss_context_time(&minor, handle, &step.lifetime) == GSS_S_COMPLETE)
        return SEC_E_OK;
    return statusOf(major, minor);
}

Status acceptContext(const Credential& credential, std::unique_ptr<Context>& context,
                     std::string_view input, Step& step) {
    auto made = std::make_unique<GssContext>();
    gss_ctx_id_t& handle = context ? static_cast<GssContext&>(*context).handle : made->handle;
    gss_buffer_desc inputBuffer = bufferOf(input);
    Buffer output;
    auto delegated = std::make_unique<GssCredential>();
    OM_uint32 minor;
    const OM_uint32 major = gss_accept_sec_context(
        &minor, &handle, handleOf(credential), &inputBuffer, GSS_C_NO_CHANNEL_BINDINGS, nullptr,
        nullptr, &output, &step.services, &step.lifetime, &delegated->handle);
    if (GSS_ERROR(major))
        return statusOf(major, minor);
    if (!context)
        context = std::move(made);
    if (delegated->handle != GSS_C_NO_CREDENTIAL)
        step.delegated = std::move(delegated);
    step.token = view(output);
    return statusOf(major, minor);
}

Result<std::string> userName(const Context& context) {
    Name name;
    OM_uint32 minor;
    const OM_uint32 major = gss_inquire_context(&minor, handleOf(context), &name.handle, nullptr,
                                                nullptr, nullptr, nullptr, nullptr, nullptr);
    if (GSS_ERROR(major))
        return Failure{statusOf(major, minor)};
    return textOf(name.handle);
}

Result<std::string> mechanismOf(const Context& context) {
    gss_OID mechanism = GSS_C_NO_OID;
    OM_uint32 minor;
    const OM_uint32 major = gss_inquire_context(&minor, handleOf(context), nullptr, nullptr,
                                                nullptr, &mechanism, nullptr, nullptr, nullptr);
    if (GSS_ERROR(major))
        return Failure{statusOf(major, minor)};
    return textOf(*mechanism);
}

Result<std::string> encryptMessage(const Context& context, std::string_view message, bool encrypt) {
    gss_buffer_desc input = bufferOf(message);
    Buffer output;
    OM_uint32 minor;
    const OM_uint32 major =
        gss_wrap(&minor, handleOf(context), encrypt, GSS_C_QOP_DEFAULT, &input, nullptr, &output);
    if (const Status status = statusOf(major, minor))
        return Failure{status};
    return std::string(view(output));
}

Result<ClearMessage> decryptMessage(const Context& context, std::string_view message) {
    gss_buffer_desc input = bufferOf(message);
    Buffer output;
    OM_uint32 minor;
    int wasEncrypted = 0;
    const OM_uint32 major =
        gss_unwrap(&minor, handleOf(context), &input, &output, &wasEncrypted, nullptr);
    if (const Status status = statusOf(major, minor))
        return Failure{status};
    return ClearMessage{std::string(view(output)), wasEncrypted != 0};
}

Result<uint32_t> longestMessage(const Context& context, uint32_t size) {
    uint32_t longest = 0;
    OM_uint32 minor;
    const OM_uint32 major =
        gss_wrap_size_limit(&minor, handleOf(context), true, GSS_C_QOP_DEFAULT, size, &longest);
    if (GSS_ERROR(major))
        return Failure{statusOf(major, minor)};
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
