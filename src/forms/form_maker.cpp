#include "forms/form_maker.h"

#include "text/utf.h"

std::string AFormMaker::cut(std::string answer) const {
    answer.resize(firstBytes(answer, m_maxValueLength).size());
    return answer;
}

std::optional<std::string> AFormMaker::findFault(size_t i) const {
    const FormFieldDef& field = m_form.elements[i];
    const FormInput input = read(i);
    if (field.displayType == FormDisplayType::Password)
        return validateValue(field, input.text);
    const auto answer = answerOf(field, input);
    if (!answer)
        return validateValue(field, answer);
    const bool isChoice = field.displayType == FormDisplayType::Select ||
                          field.displayType == FormDisplayType::MultiSelect;
    if (isChoice && answer->size() > m_maxValueLength)
        return "internal error -- " + field.name + " -- the selected values are too long";
    return validateValue(field, cut(*answer));
}

bool AFormMaker::validate() {
    std::optional<size_t> first;  // by its name, whatever its place
    for (size_t i = 0; i < m_form.elements.size(); ++i) {
        const auto fault = findFault(i);
        showError(i, fault.value_or(""));
        if (fault && (!first || m_form.elements[i].name < m_form.elements[*first].name))
            first = i;
    }
    if (first)
        focus(*first);
    return !first;
}

std::map<std::string, std::string> AFormMaker::getValues(bool includeUnset) const {
    std::map<std::string, std::string> values;
    for (size_t i = 0; i < m_form.elements.size(); ++i) {
        const FormFieldDef& field = m_form.elements[i];
        if (field.displayType == FormDisplayType::Label)
            continue;
        const auto answer = answerOf(field, read(i));
        if (answer || includeUnset)
            values[field.name] = cut(answer.value_or(""));
    }
    return values;
}

std::map<std::string, SecureBuffer> AFormMaker::getSecureValues() const {
    std::map<std::string, SecureBuffer> passwords;
    for (size_t i = 0; i < m_form.elements.size(); ++i) {
        if (m_form.elements[i].displayType == FormDisplayType::Password)
            passwords[m_form.elements[i].name] = readPassword(i);
    }
    return passwords;
}
