#pragma once

#include <optional>
#include <set>
#include <string>

#include "forms/form_description.h"

// What stands in the widget of a field: a text that was typed, or the options that are chosen, by
// their position. A check box is one option, and a button that was pressed is one, too.
struct FormInput {
    std::string text = {};
    std::set<size_t> chosen = {};

    bool operator==(const FormInput&) const = default;
};

// With which the form begins.
FormInput initialInput(const FormFieldDef& field);

// What the appliance is told. Nothing for a label, and for a list in which nothing is chosen. A
// password stays here: its answer is always the same.
std::optional<std::string> answerOf(const FormFieldDef& field, const FormInput& input);

// What is wrong with an answer, or with there being none, for the user to read; nothing when it
// will do. The text can be empty. Of a password it wants what was typed.
std::optional<std::string> validateValue(const FormFieldDef& field,
                                         const std::optional<std::string>& answer);

// Whether the user has to do something about the field.
bool isRequired(const FormFieldDef& field);
