#include "host/install/products.h"

#include <fcntl.h>

#include "host/root.h"
#include "host/user.h"
#include "text/json.h"

namespace host::installer {

using nlohmann::json;

Result<json> productIn(Context context, std::string_view code) {
    const std::string root = context == Context::Machine ? machineRoot() : userRoot(currentUid());
    const auto text = readFile(root + "products.json", O_NOFOLLOW);
    if (!text && text.code() != Error::NotFound)
        return Failure{text.code()};
    const json products = parseJson(text ? *text : "{}");
    if (!products.is_object())
        return Failure{Error::DamagedStore};
    const auto product = products.find(code);
    if (product == products.end() || !product->is_object())
        return Failure{Error::ProductUnknown};
    return *product;
}

Result<json> findProduct(std::string_view code) {
    auto product = productIn(Context::User, code);
    return product.code() == Error::ProductUnknown ? productIn(Context::Machine, code) : product;
}

}  // namespace host::installer
