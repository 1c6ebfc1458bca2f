#pragma once

#include "agent/common/callback_button.h"
#include "dato/rp/call.h"

namespace harlen {

// The service's callback button as a process of the user has it, over the service's
// CallbackButtonProxiedServer.
//
// A call waits for the service, which serves one at a time. It may be made, and this object may
// die, on any thread and also after the client: then a call throws, as it does for whatever else a
// dato::rp::Call throws.
class CallbackButtonProxied : public CallbackButton {
public:
    explicit CallbackButtonProxied(dato::rp::Client& client);

    Behavior behavior(const std::string& id, const std::string& localeCode) override {
        return m_behavior(id, localeCode);
    }
    SubmitResult submitDirect(const std::string& id, const std::string& localeCode) override {
        return m_submitDirect(id, localeCode);
    }
    SubmitResult submitAccessKey(const std::string& id, const std::string& localeCode,
                                 const std::string& accessKey) override {
        return m_submitAccessKey(id, localeCode, accessKey);
    }
    SubmitResult submitFrontendSurvey(const std::string& id, const std::string& localeCode,
                                      const std::string& values) override {
        return m_submitFrontendSurvey(id, localeCode, values);
    }
    std::pair<std::string, std::string> fetchRDF(const std::string& localeCode) override {
        return m_fetchRDF(localeCode);
    }

private:
    using Text = std::string;

    const dato::rp::Call<Behavior(Text, Text)> m_behavior;
    const dato::rp::Call<SubmitResult(Text, Text)> m_submitDirect;
    const dato::rp::Call<SubmitResult(Text, Text, Text)> m_submitAccessKey;
    const dato::rp::Call<SubmitResult(Text, Text, Text)> m_submitFrontendSurvey;
    const dato::rp::Call<std::pair<Text, Text>(Text)> m_fetchRDF;
};

}  // namespace harlen
