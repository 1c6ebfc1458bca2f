#include "platform/error_category.h"

#include <cstdio>

#include "host/error.h"

namespace misc::win32 {
namespace {

class Category : public std::error_category {
public:
    explicit Category(const char* name) : m_name(name) {}

    const char* name() const noexcept override { return m_name; }
    std::string message(int code) const override { return host::errorText(uint32_t(code)); }

private:
    const char* m_name;
};

class HResults : public Category {
public:
    HResults() : Category("hresult") {}

    std::string message(int code) const override {
        char number[16];
        std::snprintf(number, sizeof number, "[%xh] ", unsigned(code));
        return number + Category::message(code);
    }
};

}  // namespace

const std::error_category& Win32Category() {
    static const Category& category = *new Category("win32");
    return category;
}

const std::error_category& NtStatusCategory() {
    static const Category& category = *new Category("ntstatus");
    return category;
}

const std::error_category& HResultCategory() {
    static const HResults& category = *new HResults;
    return category;
}

std::error_code makeWin32ErrorCode(uint32_t code) {
    return {int(code), Win32Category()};
}
std::error_code makeNtStatusErrorCode(uint32_t code) {
    return {int(code), NtStatusCategory()};
}
std::error_code makeHResultErrorCode(uint32_t code) {
    return {int(code), HResultCategory()};
}

}  // namespace misc::win32
