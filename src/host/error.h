#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

// How the calls of this layer fail: with the number that the agent prints, stores or branches
// on. It is never a raw errno, so don't give it to std::system_category.
namespace host {

// 0 is success.
using ErrorCode = uint32_t;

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
    ErrorCode m_code = 0;
};

ErrorCode fromErrno(int number);

// English, as log lines and messages show it.
std::string errorText(ErrorCode code);

// What the machine's facts tell the named step to fail with, for tests. Ask it where the step
// would otherwise go on.
std::optional<ErrorCode> forcedFailure(std::string_view step);

}  // namespace host
