#pragma once

#include <memory>
#include <optional>
#include <stdexcept>
#include <string>

#include "agent/languages/nls_context.h"
#include "app/command_line_handler.h"
#include "config/config_db.h"
#include "laspio/properties.h"
#include "net/fennor_connection_factory.h"
#include "runtime/context.h"

// For the user, in his language.
struct ErrorMessage : std::runtime_error {
    using runtime_error::runtime_error;
};

namespace slab {

// What the parts of a program share. Each program derives its own:
//
//     OwnContext application;
//     application.init(queue, settings);
//     application.addCommandLineArgumentHandler(m_options);
//     application.handleCommandLine();
class ApplicationContext {
public:
    explicit ApplicationContext(std::string name) : m_name(std::move(name)) {}
    virtual ~ApplicationContext() = default;
    ApplicationContext(const ApplicationContext&) = delete;
    ApplicationContext& operator=(const ApplicationContext&) = delete;

    // Comes before all else. Clears the cache when another build has filled it. Throws an
    // ErrorMessage when the site settings name no company: then the program isn't installed as it
    // should be. Context and settings have to outlive this object.
    void init(ev::ContextInterface& eventContext, AConfigDB& settings);

    ev::ContextInterface& eventContext() const { return *m_eventContext; }
    AConfigDB& settings() const { return *m_settings; }
    NLSContext& nls() { return *m_nls; }
    virtual CFennorConnectionFactory& connectionFactory() = 0;

    // Removes what can be fetched again.
    virtual void clearCache();

    // The caller keeps the handler.
    void addCommandLineArgumentHandler(const std::shared_ptr<CommandLineArgumentHandler>& handler) {
        m_handlers.add(handler);
    }
    // Offers each argument to the handlers. Those that nobody understands are for others.
    void handleCommandLine(const CCmdLineArgs& arguments = CCmdLineArgs::current());

    Properties properties;  // that parts leave for each other

protected:
    virtual void onInit() {}

private:
    const std::string m_name;
    ev::ContextInterface* m_eventContext = nullptr;
    AConfigDB* m_settings = nullptr;
    std::optional<NLSContext> m_nls;
    std::shared_ptr<CommandLineArgumentHandler> m_languageOptions;
    CompositeCommandLineArgumentHandler m_handlers;
};

}  // namespace slab

namespace dharl {

// The agent's, in the service.
class ApplicationContext : public slab::ApplicationContext {
public:
    ApplicationContext(ev::ContextInterface& eventContext, AConfigDB& settings,
                       CFennorConnectionFactory& factory)
        : slab::ApplicationContext("harl"), m_factory(factory) {
        init(eventContext, settings);
    }

    CFennorConnectionFactory& connectionFactory() override { return m_factory; }

private:
    CFennorConnectionFactory& m_factory;
};

}  // namespace dharl
