#include "app/application_context.h"

#include <stdexcept>

#include "config/site_settings.h"
#include "nls/text.h"
#include "platform/environment.h"
#include "platform/folders.h"

namespace dharl {

ApplicationContext::ApplicationContext(AConfigDB& db, CFennorConnectionFactory& factory)
    : settings(db), connectionFactory(factory), nls(db, factory) {
    if (getSiteSetting("COMPANY").empty())
        throw std::runtime_error(TR("License File Has Not Been Initialized"));

    const std::string build = CEnvironment::GetBuildVersion();
    const std::string last = settings.getValue("lastVersion", build);
    if (last != build)
        CEnvironment::GetCacheDir().removeTreeFiltered();
    settings.setValue("lastVersion", build);
}

}  // namespace dharl
