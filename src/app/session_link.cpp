#include "app/session_link.h"

#include <algorithm>

#include "config/site_settings.h"

std::string dharl::urlSchemeName() {
    std::string company = getSiteSetting("COMPANY");
    std::ranges::replace(company, '_', '-');  // no scheme may have one
    return "harlen-" + company;
}
