/*
 * Takes a field from its default to an answer and judges that answer. initialInput() fills the
 * widget, answerOf() makes the text to send from what stands there, and validateValue() returns a
 * fault to show, or nothing. Input refers to options by position while answers hold their values,
 * and findOptions() and valuesOf() translate between the two. The form definition is only read,
 * and nothing is kept between calls.
 */
#include "forms/form_answer.h"

#include <stdexcept>

#include "forms/pattern.h"
#include "nls/text.h"
#include "text/escaped_text.h"
#include "text/strings.h"

namespace {

// Sent for any password, so a check of the answer would say nothing about what was typed;
// validateValue() needs the typed text itself.
constexpr std::string_view passwordAnswer = "000000000000000";

using Fault = std::optional<std::string>;
using Options = std::vector<FormFieldDef::Option>;

// Options may share a value: for "a" in a list of "a", "b", "a" both 0 and 2 are found. Values
// that no option has are passed over.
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

// Numbers as people type them: TR() would part their thousands.
template <class... Numbers>
std::string withNumbers(std::string_view text, Numbers... numbers) {
    return unpack_ex_tr(EX_TR(text, numbers...));
}

Fault internalFault(const FormFieldDef& field, const std::string& what) {
    return "internal error -- " + field.name + " -- " + what;
}

Fault findLengthFault(const FormFieldDef& field, std::string_view value) {
    // Counted in bytes, so that two umlauts in UTF-8 have a length of 4.
    const auto length = int64_t(value.size());
    if (length < field.minTextLength)
        return field.minTextLength == 1
                   ? TR("Please enter a value.")
                   : withNumbers("Please enter at least %d characters.", field.minTextLength);
    // A maximum of 0 stands for none.
    if (field.maxTextLength > 0 && length > field.maxTextLength)
        return withNumbers("The value exceeds %d characters.", field.maxTextLength);
    return std::nullopt;
}

Fault findNumberFault(const FormFieldDef& field, std::string_view value) {
    // An empty value gets past this test and is left to the range below.
    if (trim(value).find_first_not_of("-0123456789") != value.npos)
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
    // A pattern that can't be used turns into a fault to read, rather than an exception for the
    // caller.
    try {
        if (field.regex.empty() || fitsPattern(value, field.regex))
            return std::nullopt;
    } catch (const std::runtime_error& error) {
        return std::string("error processing regular expression -- ") + error.what();
    }
    // The form's own message comes first, and the general one serves where unpacking leaves it
    // empty.
    const std::string own = unpack_ex_tr(field.regexError);
    return own.empty() ? TR("The value is not in the proper form.") : own;
}

Fault findChoiceFault(const FormFieldDef& field, const std::set<std::string>& values) {
    for (const std::string& value : values) {
        if (findOptions(field.selectableValues, {value}).empty())
            return internalFault(field, "the selected value is not valid [" + value + "]");
    }
    const auto count = int32_t(values.size());
    // A single choice has no upper bound to check, and only a minimum of 1 makes it necessary.
    if (field.displayType == FormDisplayType::Select)
        return count == 0 && field.minSelectableValues == 1 ? Fault(TR("Please select an option."))
                                                            : std::nullopt;

    const int32_t min = field.minSelectableValues;
    const int32_t max = field.maxSelectableValues;
    if (count >= min && count <= max)
        return std::nullopt;
    if (min != max)
        return withNumbers("Please select between %d and %d options.", min, max);
    return min == 1 ? TR("Please select an option.")
                    : withNumbers("Please select %d options.", min);
}

Fault findFault(const FormFieldDef& field, const std::optional<std::string>& answer) {
    const auto type = field.displayType;
    // This has to come before the test of editable, or a label that isn't editable would get a
    // fault.
    if (type == FormDisplayType::Label || type == FormDisplayType::Hidden ||
        type == FormDisplayType::Button)
        return std::nullopt;  // nobody can edit them
    if (!field.editable)
        return internalFault(field, "this field is not editable");

    // A missing answer is checked as an empty text, except by check boxes and single choices,
    // which tell the two apart.
    const std::string value = answer.value_or("");
    Fault fault;
    switch (type) {
        case FormDisplayType::Text:
        case FormDisplayType::Password:
            if (value.find('\n') != value.npos)
                return TR("The value may not contain multiple lines");
            [[fallthrough]];
        case FormDisplayType::MultilineText:
            fault = findLengthFault(field, value);
            return fault ? fault : findPatternFault(field, value);
        case FormDisplayType::Integer:
            fault = findNumberFault(field, value);
            return fault ? fault : findPatternFault(field, value);
        case FormDisplayType::Checkbox:
            // An empty text is still a fault, which makes the box required without giving a
            // message.
            if (!answer)
                return "";
            return value == "0" || value == "1"
                       ? std::nullopt
                       : internalFault(field, "invalid bool value [" + value + "]");
        case FormDisplayType::Select:
            return findChoiceFault(field, answer ? std::set{value} : std::set<std::string>());
        case FormDisplayType::MultiSelect:
            return findChoiceFault(field, escapedTextToSet(value));
        default:
            return std::nullopt;
    }
}

}  // namespace

FormInput initialInput(const FormFieldDef& field) {
    switch (field.displayType) {
        case FormDisplayType::Text:
        case FormDisplayType::MultilineText:
        case FormDisplayType::Integer:
            return {.text = field.defaultValue};
        case FormDisplayType::Checkbox:
            // The box is treated as a list of one option with the value "1", so any other default
            // leaves it unchecked.
            return {.chosen = findOptions({{field.label, "1"}}, {field.defaultValue})};
        case FormDisplayType::Select: {
            const auto found = findOptions(field.selectableValues, {field.defaultValue});
            // If several options have the default value, the last one wins, since only one can be
            // chosen.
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
            // The set puts the values in order and drops repeated ones, whatever the order of the
            // options.
            return escapedSetToText(valuesOf(field.selectableValues, input.chosen));
        case FormDisplayType::Hidden:
            return field.defaultValue;
        case FormDisplayType::Button:
            return isChosen ? field.defaultValue : "";
    }
    return std::nullopt;
}

std::optional<std::string> validateValue(const FormFieldDef& field,
                                         const std::optional<std::string>& answer) {
    const Fault fault = findFault(field, answer);
    // The form's own message replaces any fault, the empty one too, but never makes one where
    // there is none.
    const std::string custom = fault ? unpack_ex_tr(field.customError) : "";
    return custom.empty() ? fault : custom;
}

bool isRequired(const FormFieldDef& field) {
    // Tries the field without an answer, so a pattern that an empty text doesn't fit makes it
    // required as well.
    return validateValue(field, std::nullopt).has_value();
}
