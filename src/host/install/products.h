#pragma once

#include <nlohmann/json.hpp>
#include <string_view>

#include "host/error.h"
#include "host/install/installer.h"

namespace host::installer {

// What a package has noted of itself: an object of texts, with "remove", the command that removes
// the product. ProductUnknown: there is none. For src/host/install only.
Result<nlohmann::json> productIn(Context context, std::string_view code);
Result<nlohmann::json> findProduct(std::string_view code);  // the user's own first

}  // namespace host::installer
