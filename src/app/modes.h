#pragma once

#include <functional>
#include <string>

#include "config/config_db.h"
#include "host/wait.h"
#include "net/proxy_gui.h"

// What a process can be, by the option that it was started with; the exit code is returned.
// `endpoint` names the pipe on which the service of this installation listens.
namespace dharl {

void indicateFarewell(const std::string& endpoint);                              // --farewell
void launchSessionFromURL(const std::string& endpoint, const std::string& url);  // --launch-session
// Whether the agent gets to its appliance in that time. Where it doesn't, it says why on the
// standard output.
bool verifyOnline(const host::Wait& wait);                                  // --verify-online
int runCallbackButton(const std::string& endpoint, const std::string& id);  // --callback-button

// --ui, and in --full until the thread is asked to stop. Only the former has to be alone in its
// session.
int runUI(const std::string& endpoint, bool isAlone = true);

// Asks the user, for a process that looks for proxies. Nothing is loaded before it has to.
ProxyGUI& proxyPrompt();

// --service NAME. Calls `agent` on the service's thread; NotAService when nobody started it as one.
int runAsService(const std::string& name, const std::function<int()>& agent);

// The agent, alone or with a user interface in the same process (--full). They throw what run()
// wants to know of its end.
int runService(const std::string& endpoint, AConfigDB& settings, AConfigDB& proxySettings);
int runAll(const std::string& endpoint, AConfigDB& settings, AConfigDB& proxySettings);

}  // namespace dharl
