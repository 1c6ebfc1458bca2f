#include "app/application_context.h"

#include "config/site_settings.h"
#include "nls/text.h"
#include "platform/environment.h"
#include "platform/folders.h"

namespace slab {
namespace {

class LanguageOptions : public CommandLineArgumentHandler {
public:
    explicit LanguageOptions(NLSContext& nls) : m_nls(nls) {}

    bool handle(int& index, const CCmdLineArgs& arguments) override {
        return m_nls.handleArgument(arguments[size_t(index)]);
    }

private:
    NLSContext& m_nls;
};

}  // namespace

void ApplicationContext::init(ev::ContextInterface& eventContext, AConfigDB& settings) {
    m_eventContext = &eventContext;
    m_settings = &settings;
    if (getSiteSetting("COMPANY").empty())
        throw ErrorMessage(TR("License File Has Not Been Initialized"));

    const std::string build = CEnvironment::GetBuildVersion();
    if (settings.getValue("lastVersion", build) != build)
        clearCache();
    settings.setValue("lastVersion", build);

    m_nls.emplace(settings, connectionFactory(), m_name);
    m_languageOptions = std::make_shared<LanguageOptions>(*m_nls);
    addCommandLineArgumentHandler(m_languageOptions);
    onInit();
}

void ApplicationContext::clearCache() {
    CEnvironment::GetCacheDir().removeTreeFiltered();
}

void ApplicationContext::handleCommandLine(const CCmdLineArgs& arguments) {
    for (int index = 1; index < int(arguments.size()); ++index)
        m_handlers.handle(index, arguments);
}

}  // namespace slab
