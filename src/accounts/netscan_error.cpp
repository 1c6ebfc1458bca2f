#include "accounts/netscan_error.h"

#include "platform/error_category.h"

namespace netscan {

const std::error_category& netscanCategory() {
    class Category : public std::error_category {
        const char* name() const noexcept override { return "netscan"; }
        std::string message(int value) const override {
            return value == InternalError ? "Internal error"
                                          : misc::win32::HResultCategory().message(value);
        }
    };
    static const auto& category = *new Category;
    return category;
}

std::error_code makeNetscanErrorCode(int value) {
    return {value, netscanCategory()};
}

}  // namespace netscan
