#include "agent/button/callback_button_direct.h"

#include <algorithm>
#include <climits>
#include <stdexcept>

#include "agent/button/request.h"
#include "dato/rp/server.h"
#include "log/log.h"
#include "nls/text.h"
#include "platform/base64.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "socket/socket_watch.h"

using namespace std::chrono_literals;
using nlohmann::json;

namespace harlen {
namespace {

template <class T>
void readInto(dato::mo::Attribute<T>& attribute, const json& answer, const char* member) {
    if (answer.contains(member))
        attribute.set(answer[member].get<T>());
}

// The reason is shown as it is: a "%" in it means nothing else.
CallbackButton::SubmitResult failure(std::string message, const std::string& reason = {}) {
    CallbackButton::SubmitResult result;
    result.error.set({false, std::move(message), reason.empty() ? "" : "#&%" + reason});
    return result;
}

}  // namespace

CallbackButtonDirect::~CallbackButtonDirect() {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::CallbackButtonDirect::~CallbackButtonDirect");
    m_download.requestStop();
    m_download.wait();
}

CallbackButton::Behavior CallbackButtonDirect::behavior(const std::string& id,
                                                        const std::string& localeCode) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::CallbackButtonDirect::behavior");
    fetchSessionClient();

    const json answer =
        makeCBHTTPRequest(m_agent, CHTTPRequest::Get10, id, "callback_button_behavior",
                          {{"locale_code", localeCode}});
    Behavior behavior;
    readInto(behavior.messages, answer, "messages");
    readInto(behavior.directQueueName, answer, "direct_queue_name");
    readInto(behavior.allowAccessKey, answer, "allow_access_key");
    readInto(behavior.frontendSurveyFormDesc, answer, "frontend_survey_form_description");
    if (behavior.frontendSurveyFormDesc.isSet())
        behavior.frontendSurveyFormDesc.set(base64Decode(*behavior.frontendSurveyFormDesc));
    const ButtonTitles titles(answer);
    behavior.title.set(titles.title);
    behavior.shortTitle.set(titles.shortTitle);

    const std::string picture =
        m_agent.settings().db().getValue("profile_icon_file", "bogus", "callback_button");
    behavior.profileImagePath.set((CEnvironment::GetAppDataDir() / picture).path());
    return behavior;
}

std::shared_future<std::string> CallbackButtonDirect::fetchSessionClient() {
    const std::lock_guard lock(m_mutex);
    if (!m_download.isRunning()) {
        std::packaged_task<std::string()> download([this] {
            try {
                return m_client.download_wqc();
            } catch (const std::exception& error) {
                LOG(HARLEN_CLIENT, ERROR) << "exception from download_wqc -- " << error.what();
                throw;
            }
        });
        m_program = download.get_future().share();
        m_download.start("cb-wqc-dl", std::move(download));
    }
    return m_program;
}

CallbackButton::SubmitResult CallbackButtonDirect::submitDirect(const std::string& id,
                                                                const std::string& localeCode) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::CallbackButtonDirect::submitDirect");
    return submit(id, "submit_direct", {{"locale_code", localeCode}});
}

CallbackButton::SubmitResult CallbackButtonDirect::submitAccessKey(const std::string& id,
                                                                   const std::string& localeCode,
                                                                   const std::string& accessKey) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::CallbackButtonDirect::submitAccessKey");
    return submit(id, "submit_access_key",
                  {{"locale_code", localeCode}, {"access_key", accessKey}});
}

CallbackButton::SubmitResult CallbackButtonDirect::submitFrontendSurvey(
    const std::string& id, const std::string& localeCode, const std::string& values) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::CallbackButtonDirect::submitFrontendSurvey");
    return submit(id, "submit_frontend_survey", {{"locale_code", localeCode}, {"values", values}});
}

CallbackButton::SubmitResult CallbackButtonDirect::submit(
    const std::string& id, const std::string& way, std::map<std::string, std::string> values) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::CallbackButtonDirect::submit");
    try {
        const auto program = fetchSessionClient();
        if (host::waitUntil(host::Wait{-1ms, &AThread::current().stopFlag()}, [&](auto slice) {
                return program.wait_for(slice) == std::future_status::ready;
            }))
            return failure(
                EX_TR("The program for the session is still on its way.\n"
                      "Please try again in a moment."));
        const std::string path = program.get();  // a request uses the key up
        json answer = makeCBHTTPRequest(m_agent, CHTTPRequest::Post10, id, "callback_button/" + way,
                                        std::move(values));
        return handleSubmission(path, answer["startInfo"].get<std::string>(),
                                answer["elevationMode"].get<double>());
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception while submitting callback button -- "
                                  << error.what();
        return failure(EX_TR("Failure while submitting information."), error.what());
    }
}

// Mode 0 wants the session client to run as the user, whose process starts it; 1 and 2 with the
// rights of the service, if it has more.
CallbackButton::SubmitResult CallbackButtonDirect::handleSubmission(const std::string& program,
                                                                    const std::string& startInfo,
                                                                    double elevationMode) {
    TRACE(HARLEN_CLIENT, DBG1, "harlen::CallbackButtonDirectWin32::handleSubmission");
    const int mode = int(std::clamp<double>(elevationMode, INT_MIN, INT_MAX));
    if (mode < 0 || mode > 2)
        throw std::runtime_error("unhandled elevation mode: " + std::to_string(mode));
    SubmitResult result;
    if (mode == 0 || !CEnvironment::IsElevated()) {
        result.wqcInstallerPath.set(program);
        result.supportSessionStartInfo.set(startInfo);
        return result;
    }
    try {
        const auto caller = m_callers.peerIdentity(dato::rp::Server::currentInvokation().address);
        m_client.eventLaunchWQC.emit(program, startInfo, desktopOf(caller.pid, caller.uid));
    } catch (const std::exception& error) {
        LOG(HARLEN_CLIENT, ERROR) << "exception while launching wqc -- " << error.what();
        return failure(
            EX_TR("There was an unexpected error requesting a session.\nPlease try again."),
            error.what());
    }
    return result;
}

std::pair<std::string, std::string> CallbackButtonDirect::fetchRDF(const std::string& localeCode) {
    const std::string wanted = m_nls.systemLocaleCode(localeCode).code;
    const bool isHere = !m_nls.lastDownloadedRDFFilename(wanted).empty();
    // The user waits, and a newer pack is seldom worth that.
    const SocketWatch watch({isHere ? 5s : -1s});
    std::string fetched = m_nls.fetchRDF(wanted, {}, false);
    if (fetched.empty())
        fetched = isHere ? wanted : "en-us";
    return {fetched, m_nls.lastDownloadedRDFFilename(fetched)};
}

}  // namespace harlen
