#include "accounts/netscan_error.h"

#include <cstdio>

#include "host/error.h"

namespace netscan {

const std::error_category& netscanCategory() {
    class Category : public std::error_category {
        const char* name() const noexcept override { return "netscan"; }
        std::string message(int value) const override {
            if (value == InternalError)
                return "Internal error";
            char number[16];
            std::snprintf(number, sizeof number, "[%xh] ", unsigned(value));
            return number + host::errorText(host::ErrorCode(value));
        }
    };
    static const auto& category = *new Category;
    return category;
}

std::error_code makeNetscanErrorCode(int value) {
    return {value, netscanCategory()};
}

}  // namespace netscan
