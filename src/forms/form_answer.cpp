#include "forms/form_answer.h"

#include <stdexcept>

#include "forms/pattern.h"
#include "nls/text.h"
#include "text/escaped_text.h"
#include "text/strings.h"
#include "text/utf.h"

namespace {

constexpr size_t maxAnswerSize = 8192;
constexpr std::string_view passwordAnswer = "000000000000000";

using Fault = std::optional<std::string>;
using Options = std::vector<FormFieldDef::Option>;

std::set<size_t> findOptions(const Options& options, const std::set<std::string>& values) {
    std::set<size_t> found;
    for (size_t i = 0; i < options.size(); ++i) {
        if (values.contains(options[i].value))
            found.insert(i);
    }
    return found;
}

std::set<std::string> valuesOf(const Options& options, const std::set<size_t>& chosen) {
    std::set<std::string> values;
    for (const size_t i : chosen)
        values.insert(options.at(i).value);
    return values;
}

std::optional<std::string> wholeAnswer(const FormFieldDef& field, const FormInput& input) {
    const bool isChosen = !input.chosen.empty();
    switch (field.displayType) {
        case FormDisplayType::Label:
            return std::nullopt;
        case FormDisplayType::Text:
        case FormDisplayType::MultilineText:
        case FormDisplayType::Integer:
            return std::string(trim(input.text));
        case FormDisplayType::Password:
            return std::string(passwordAnswer);
        case FormDisplayType::Checkbox:
            return isChosen ? "1" : "0";
        case FormDisplayType::Select:
            return isChosen ? std::optional(field.selectableValues.at(*input.chosen.begin()).value)
                            : std::nullopt;
        case FormDisplayType::MultiSelect:
            return escapedSetToText(valuesOf(field.selectableValues, input.chosen));
        case FormDisplayType::Hidden:
            return field.defaultValue;
        case FormDisplayType::Button:
            return isChosen ? field.defaultValue : "";
    }
    return std::nullopt;
}

// Numbers as people type them: TR() would part their thousands.
template <class... Numbers>
std::string withNumbers(std::string_view text, Numbers... numbers) {
    return unpack_ex_tr(EX_TR(text, numbers...));
}

Fault internalFault(const FormFieldDef& field, const std::string& what) {
    return "internal error -- " + field.name + " -- " + what;
}

Fault findLengthFault(const FormFieldDef& field, std::string_view value) {
    const auto length = int64_t(value.size());
    if (length < field.minTextLength)
        return field.minTextLength == 1
                   ? TR("Please enter a value.")
                   : withNumbers("Please enter at least %d characters.", field.minTextLength);
    if (field.maxTextLength > 0 && length > field.maxTextLength)
        return withNumbers("The value exceeds %d characters.", field.maxTextLength);
    return std::nullopt;
}

Fault findNumberFault(const FormFieldDef& field, std::string_view value) {
    if (value.find_first_not_of("-0123456789") != value.npos)
        return TR("Please enter an integer value");
    const int64_t number = stringToInt64(value);
    if (number < field.minIntegerValue)
        return withNumbers("The value must be at least %d", field.minIntegerValue);
    if (number > field.maxIntegerValue)
        return withNumbers("The value must be between %d and %d", field.minIntegerValue,
                           field.maxIntegerValue);
    return std::nullopt;
}

Fault findPatternFault(const FormFieldDef& field, std::string_view value) {
    try {
        if (field.regex.empty() || fitsPattern(value, field.regex))
            return std::nullopt;
    } catch (const std::runtime_error& error) {
        return std::string("error processing regular expression -- ") + error.what();
    }
    return field.regexError.empty() ? TR("The value is not in the proper form.")
                                    : unpack_ex_tr(field.regexError);
}

Fault findCountFault(const FormFieldDef& field, const FormInput& input) {
    const auto count = int32_t(valuesOf(field.selectableValues, input.chosen).size());
    const int32_t min = field.minSelectableValues;
    const int32_t max = field.maxSelectableValues;
    if (count >= min && count <= max)
        return std::nullopt;
    if (min != max)
        return withNumbers("Please select between %d and %d options.", min, max);
    return min == 1 ? TR("Please select an option.")
                    : withNumbers("Please select %d options.", min);
}

Fault findChoiceFault(const FormFieldDef& field, const FormInput& input) {
    if (wholeAnswer(field, input).value_or("").size() > maxAnswerSize)
        return internalFault(field, "the selected values are too long");
    if (field.displayType == FormDisplayType::MultiSelect)
        return findCountFault(field, input);
    if (input.chosen.empty() && field.minSelectableValues == 1)
        return TR("Please select an option.");
    return std::nullopt;
}

}  // namespace

FormInput initialInput(const FormFieldDef& field) {
    switch (field.displayType) {
        case FormDisplayType::Text:
        case FormDisplayType::MultilineText:
        case FormDisplayType::Integer:
            return {.text = field.defaultValue};
        case FormDisplayType::Checkbox:
            return {.chosen = findOptions({{field.label, "1"}}, {field.defaultValue})};
        case FormDisplayType::Select: {
            const auto found = findOptions(field.selectableValues, {field.defaultValue});
            return {.chosen = found.empty() ? found : std::set{*found.rbegin()}};
        }
        case FormDisplayType::MultiSelect:
            return {.chosen =
                        findOptions(field.selectableValues, escapedTextToSet(field.defaultValue))};
        default:
            return {};
    }
}

std::optional<std::string> answerOf(const FormFieldDef& field, const FormInput& input) {
    auto answer = wholeAnswer(field, input);
    if (answer)
        answer->resize(firstBytes(*answer, maxAnswerSize).size());
    return answer;
}

std::optional<std::string> findFault(const FormFieldDef& field, const FormInput& input) {
    const auto type = field.displayType;
    if (type == FormDisplayType::Label || type == FormDisplayType::Hidden ||
        type == FormDisplayType::Button)
        return std::nullopt;  // nobody can edit them
    if (!field.editable)
        return internalFault(field, "this field is not editable");

    const std::string answer = answerOf(field, input).value_or("");
    Fault fault;
    switch (type) {
        case FormDisplayType::Password:
            return findLengthFault(field, input.text);
        case FormDisplayType::Text:
            if (answer.find('\n') != answer.npos)
                return TR("The value may not contain multiple lines");
            [[fallthrough]];
        case FormDisplayType::MultilineText:
            fault = findLengthFault(field, answer);
            return fault ? fault : findPatternFault(field, answer);
        case FormDisplayType::Integer:
            fault = findNumberFault(field, answer);
            return fault ? fault : findPatternFault(field, answer);
        case FormDisplayType::Select:
        case FormDisplayType::MultiSelect:
            return findChoiceFault(field, input);
        default:
            return std::nullopt;
    }
}

bool isRequired(const FormFieldDef& field) {
    return field.displayType == FormDisplayType::Checkbox || findFault(field, {});
}
