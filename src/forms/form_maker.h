#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "forms/form_answer.h"
#include "security/secure_buffer.h"

// A form that the support team has designed, to be filled in: it reads the answers, checks them
// and tells what is wrong. Whatever shows the fields derives from it, and names each by its place
// in the description.
class AFormMaker {
public:
    virtual ~AFormMaker() = default;

    // Longer texts are cut, and more options than that can't be chosen.
    void setMaxValueLength(size_t bytes) { m_maxValueLength = bytes; }

    // Tells at each field what is wrong with it, and takes the user to one of them.
    bool validate();

    // The answers by the names of the fields. Lists in which nothing is chosen have an empty one,
    // or none when those aren't wanted.
    std::map<std::string, std::string> getValues(bool includeUnset = true) const;
    // What was typed as passwords, which getValues() doesn't tell.
    std::map<std::string, SecureBuffer> getSecureValues() const;

protected:
    explicit AFormMaker(FormDesc form) : m_form(std::move(form)) {}

    const FormDesc& form() const { return m_form; }

    virtual FormInput read(size_t field) const = 0;
    // Only for passwords, in UTF-8. What read() gives for them need only be as long.
    virtual SecureBuffer readPassword(size_t) const { return {}; }
    // An empty text takes the error away.
    virtual void showError(size_t field, const std::string& text) = 0;
    virtual void focus(size_t field) = 0;

private:
    std::optional<std::string> findFault(size_t field) const;
    std::string cut(std::string answer) const;

    const FormDesc m_form;
    size_t m_maxValueLength = SIZE_MAX;
};
