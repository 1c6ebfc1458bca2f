#include "agent/core/product_type.h"

#include <cstdlib>

#include "config/site_settings.h"
#include "log/config.h"
#include "log/log.h"

ProductType getProductType() {
    const std::string product = getSiteSetting("PRODUCT");
    if (product == "tolvane")
        return ProductType::Tolvane;
    if (product == "zask")
        return ProductType::Zask;
    LOG(HARLEN_CLIENT, FATAL_ERROR) << "PRODUCT type not found in license file";
    tavlo::flush();
    std::_Exit(0);  // without tidying up, as other threads are at work
}
