#include "agent/remote/callback_button_proxied.h"

#include "agent/remote/mirror.h"

namespace harlen {

using namespace remote;

CallbackButtonProxied::CallbackButtonProxied(dato::rp::Client& client)
    : m_behavior(Mirror(client).function(names::behavior)),
      m_submitDirect(Mirror(client).function(names::submitDirect)),
      m_submitAccessKey(Mirror(client).function(names::submitAccessKey)),
      m_submitFrontendSurvey(Mirror(client).function(names::submitFrontendSurvey)),
      m_fetchRDF(Mirror(client).function(names::fetchRDF)) {}

}  // namespace harlen
