#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

// How the calls of this layer fail: with the number that the agent prints, stores or branches
// on. It is never a raw errno, so don't give it to std::system_category.
namespace host {

// Error::None is success. Some codes come from outside, so not every one has a name below.
using ErrorCode = uint32_t;

// A name says what has happened, whoever reports it.
struct Error {
    enum : ErrorCode {
        None = 0,
        NotFound = 2,
        PathNotFound = 3,
        NotAllowed = 5,
        BadHandle = 6,
        OutOfMemory = 8,
        BadData = 13,
        Failed = 31,
        InUse = 32,
        OtherComputer = 53,
        BadParameter = 87,
        Disconnected = 109,
        DiskFull = 112,
        BadName = 123,
        Exists = 183,
        NotAProgram = 193,
        NameTooLong = 206,
        TooLarge = 223,
        Busy = 231,
        MoreData = 234,
        NobodyLoggedOn = 1008,
        DamagedStore = 1009,
        ServiceSilent = 1053,
        ServiceRunning = 1056,
        ServiceUnknown = 1060,
        ServiceNotRunning = 1062,
        NotAService = 1063,
        ServiceMarkedForDeletion = 1072,
        ServiceExists = 1073,
        NoProgramForTarget = 1155,
        Cancelled = 1223,
        ForbiddenByPolicy = 1260,
        PrivilegeMissing = 1314,
        AccountUnknown = 1332,
        BadAccessRule = 1336,
        TimedOut = 1460,
        InstallationFailed = 1603,
        ProductUnknown = 1605,
        InstallerBusy = 1618,
        PackageUnreadable = 1619,
        InstallationLogFailed = 1622,
        RestartBegun = 1641,
        NoSupervisor = 1722,
        UserUnknown = 2221,
        RestartNeeded = 3010,
        DirectoryUnreachable = 8250,
        NotInDirectory = 8470,

        DnsNameUnknown = 9003,
        DnsRecordsMissing = 9501,
        RequestTimedOut = 12002,
        LogonRequired = 12015,
        ProxyScriptFailed = 12178,
        ProxyScriptNotFound = 12180,

        KeyUnusable = 0x80090020,
        Undecodable = 0x80092002,
        Unreadable = 0x80092003,
        ObjectNotFound = 0x80092004,
        ContentChanged = 0x80096010,
        NotSigned = 0x800B0100,
        Expired = 0x800B0101,
        RootUntrusted = 0x800B0109,
        ChainIncomplete = 0x800B010A,
        Revoked = 0x800B010C,
        RevocationUnknown = 0x800B010E,
        NameMismatch = 0x800B010F,
        UseMismatch = 0x800B0110,
    };
};

// The form in which the directory, the shell and tasks report a plain code.
constexpr ErrorCode asResult(ErrorCode code) {
    return 0x80070000 | code;
}

struct Failure {
    ErrorCode code;
};

// The value that a call was asked for, or why there is none.
//
//     auto key = RegistryKey::open(Hive::CurrentUser, "Software", Open::Read);
//     if (!key)
//         return key.code();
//     key->valueNames();
template <class T>
class [[nodiscard]] Result {
public:
    Result(T value) : m_value(std::move(value)) {}
    Result(Failure failure) : m_code(failure.code) {}

    explicit operator bool() const { return m_value.has_value(); }
    ErrorCode code() const { return m_code; }

    T& operator*() & { return *m_value; }
    const T& operator*() const& { return *m_value; }
    T&& operator*() && { return *std::move(m_value); }
    T* operator->() { return &*m_value; }
    const T* operator->() const { return &*m_value; }

private:
    std::optional<T> m_value;
    ErrorCode m_code = Error::None;
};

ErrorCode fromErrno(int number);

// English, as log lines and messages show it.
std::string errorText(ErrorCode code);

// What the machine's facts tell the named step to fail with, for tests. Ask it where the step
// would otherwise go on.
std::optional<ErrorCode> forcedFailure(std::string_view step);

}  // namespace host
