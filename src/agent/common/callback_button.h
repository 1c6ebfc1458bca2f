#pragma once

#include <string>
#include <utility>
#include <vector>

#include "dato/ar/detailed_error.h"
#include "dato/mo/record.h"

namespace harlen {

// What the wizard that asks for a support session needs of the appliance.
//
// `id` is the agent id under which the appliance knows the callback button, from the command line
// of the wizard. Each call may take as long as a request to the appliance. Any call may throw, also
// one whose failure the result could tell: between processes the way itself can fail.
class CallbackButton {
public:
    // How the wizard looks and which ways to a session it offers.
    class Behavior : public dato::mo::Record<Behavior, 10001> {
    public:
        // clang-format off
        //             name                   id  ordinal
        // In BBCode. While there are any, no way is offered.
        DATO_ATTRIBUTE(messages,               1,  0, std::vector<std::string>);
        DATO_ATTRIBUTE(directQueueName,        2,  1, std::string);  // each way that is set is offered
        DATO_ATTRIBUTE(allowAccessKey,         3,  2, bool);
        DATO_ATTRIBUTE(frontendSurveyFormDesc, 4,  3, std::string);  // see forms/form_description.h
        DATO_ATTRIBUTE(title,                  5,  4, std::string);
        DATO_ATTRIBUTE(shortTitle,             6,  5, std::string);  // for the window's title bar
        DATO_ATTRIBUTE(profileImagePath,       7,  6, std::string);
        // clang-format on
    };

    // The texts of the error may be packed by EX_TR(). With a path the caller has to start the
    // session client there, and hand it the start information.
    class SubmitResult : public dato::mo::Record<SubmitResult, 10002> {
    public:
        // clang-format off
        //             name                    id  ordinal
        DATO_ATTRIBUTE(error,                   1,  0, DetailedError);
        DATO_ATTRIBUTE(wqcInstallerPath,        2,  1, std::string);
        DATO_ATTRIBUTE(supportSessionStartInfo, 3,  2, std::string, .isSecret = true);
        // clang-format on
    };

    virtual ~CallbackButton() = default;

    virtual Behavior behavior(const std::string& id, const std::string& localeCode) = 0;

    virtual SubmitResult submitDirect(const std::string& id, const std::string& localeCode) = 0;
    virtual SubmitResult submitAccessKey(const std::string& id, const std::string& localeCode,
                                         const std::string& accessKey) = 0;
    // `values` are the answers of the form, as mapToEscapedText() writes them.
    virtual SubmitResult submitFrontendSurvey(const std::string& id, const std::string& localeCode,
                                              const std::string& values) = 0;

    // The locale that the appliance chose for the wish, and the path of its language pack.
    virtual std::pair<std::string, std::string> fetchRDF(const std::string& localeCode) = 0;
};

}  // namespace harlen
