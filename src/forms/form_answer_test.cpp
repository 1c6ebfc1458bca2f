/*
 * Checks the way from a field's definition to its answer and faults. Definitions are written as
 * the keys and values of a description, packed into a form with describeForm() and read back with
 * parseFormDesc(), so the parser takes part in each test. Tables of cases cover answers, defaults,
 * messages and required fields, and a last test puts random descriptions through the same
 * functions.
 */
#include "forms/form_answer.h"

#include <gmock/gmock.h>

#include <random>

#include "forms/testing.h"

using Definition = std::map<std::string, std::string>;
using testing::HasSubstr;

namespace {

// The name is added only where the definition has none. A definition that the parser refuses
// leaves the form without elements, and at(0) throws.
FormFieldDef fieldOf(Definition definition) {
    definition.insert({"nm", "x"});
    return parseFormDesc(describeForm({definition}))->elements.at(0);
}

FormInput typed(std::string text) {
    return {.text = std::move(text)};
}

FormInput choose(std::set<size_t> options) {
    return {.chosen = std::move(options)};
}

// Two options share the value "a" to show which of them is taken. The second value reads b=c\d
// once the escapes are undone.
const Definition select = {{"dt", "6"}, {"svl", "Alpha;Beta;Gamma;"}, {"svv", "a;b=c\\\\d;a;"}};
// The values are in reverse order, so that sorting shows in the answer. A maximum of -1 stands for
// all three options.
const Definition multiSelect = {
    {"dt", "7"}, {"svl", "Alpha;Beta;Gamma;"}, {"svv", "c;b=c\\\\d;a;"}, {"mxsv", "-1"}};

// For a key that both have, the left side wins, as insert() keeps what is there.
Definition operator+(Definition definition, const Definition& more) {
    definition.insert(more.begin(), more.end());
    return definition;
}

TEST(FormAnswers, areWhatTheApplianceWants) {
    const struct {
        Definition field;
        FormInput input;
        std::optional<std::string> answer;
    } cases[] = {
        {{{"dt", "0"}}, {}, std::nullopt},
        {{{"dt", "1"}}, typed(" a b \t"), "a b"},
        {{{"dt", "2"}}, typed("secret"), "000000000000000"},
        {{{"dt", "3"}}, typed("\na\nb\n"), "a\nb"},
        {{{"dt", "4"}}, choose({0}), "1"},
        {{{"dt", "4"}}, {}, "0"},
        {select, choose({1}), "b=c\\d"},
        {select, {}, std::nullopt},
        {multiSelect, choose({0, 1, 2}), "a;b=c\\\\d;c;"},
        {multiSelect, {}, ""},
        {{{"dt", "8"}, {"dv", "id"}}, {}, "id"},
        {{{"dt", "9"}, {"dv", "go"}}, choose({0}), "go"},
        {{{"dt", "9"}, {"dv", "go"}}, {}, ""},
    };
    for (const auto& [field, input, answer] : cases)
        EXPECT_EQ(answerOf(fieldOf(field), input), answer) << field.at("dt");
}

TEST(FormInputs, beginWithTheDefault) {
    // Defaults name values, not labels, so "Alpha" chooses nothing. In "a;x;c" the unknown "x" is
    // passed over, and the others are options 2 and 0.
    const std::pair<Definition, FormInput> cases[] = {
        {{{"dt", "5"}, {"dv", "7"}}, typed("7")},
        {{{"dt", "2"}, {"dv", "secret"}}, {}},
        {{{"dt", "4"}, {"dv", "1"}}, choose({0})},
        {{{"dt", "4"}, {"dv", "yes"}}, {}},
        {select + Definition{{"dv", "a"}}, choose({2})},  // the last that fits
        {select + Definition{{"dv", "Alpha"}}, {}},
        {multiSelect + Definition{{"dv", "a;x;c"}}, choose({0, 2})},
    };
    for (const auto& [field, input] : cases)
        EXPECT_EQ(initialInput(fieldOf(field)), input) << field.at("dt");
}

TEST(FormFaults, tellWhatToDo) {
    const std::string umlauts = "\xC3\xA4\xC3\xA4";
    const struct {
        Definition field;
        FormInput input;
        std::optional<std::string> fault;
    } cases[] = {
        {{{"dt", "1"}, {"mntl", "1"}}, typed(" "), "Please enter a value."},
        {{{"dt", "1"}, {"mntl", "3"}}, typed("ab"), "Please enter at least 3 characters."},
        {{{"dt", "1"}, {"mxtl", "3"}}, typed(umlauts), "The value exceeds 3 characters."},
        {{{"dt", "1"}}, typed(umlauts), std::nullopt},
        {{{"dt", "1"}}, typed("a\nb"), "The value may not contain multiple lines"},
        {{{"dt", "3"}}, typed("a\nb"), std::nullopt},
        {{{"dt", "1"}, {"rgx", "[a-z]+"}}, typed("a1"), "The value is not in the proper form."},
        {{{"dt", "1"}, {"rgx", "[a-z]+"}, {"rgxe", "Letters!"}}, typed("a1"), "Letters!"},
        {{{"dt", "1"}, {"rgx", "[a-z]+"}, {"rgxe", "#^|unknown"}},
         typed("a1"),
         "The value is not in the proper form."},
        {{{"dt", "1"}, {"mntl", "1"}, {"e", "Who?"}}, typed(" "), "Who?"},
        {{{"dt", "1"}, {"rgx", "("}},
         {},
         "error processing regular expression -- missing closing parenthesis"},
        {{{"dt", "5"}, {"mxiv", "50"}}, typed(" 42 "), std::nullopt},
        {{{"dt", "5"}, {"mxiv", "50"}}, typed("4a"), "Please enter an integer value"},
        {{{"dt", "5"}, {"mniv", "1"}, {"mxiv", "50"}}, {}, "The value must be at least 1"},
        {{{"dt", "5"}, {"mxiv", "9999999999"}},
         typed("99999999999"),
         "The value must be between 0 and 9999999999"},
        {select, {}, std::nullopt},
        {select + Definition{{"mnsv", "1"}}, {}, "Please select an option."},
        {multiSelect + Definition{{"mnsv", "1"}}, {}, "Please select between 1 and 3 options."},
        {multiSelect + Definition{{"mnsv", "3"}}, choose({1}), "Please select 3 options."},
        {multiSelect, choose({0, 1, 2}), std::nullopt},
        {{{"dt", "1"}, {"ie", "true"}},
         typed("a"),
         "internal error -- x -- this field is not editable"},
        {{{"dt", "0"}, {"ie", "0"}}, {}, std::nullopt},
    };
    // The input goes through answerOf() first, which trims it: a single blank arrives as an empty
    // text and breaks a minimum of 1.
    for (const auto& [field, input, fault] : cases)
        EXPECT_EQ(validateValue(fieldOf(field), answerOf(fieldOf(field), input)), fault)
            << testing::PrintToString(field) << " " << input.text;
}

TEST(FormFaults, areFoundInAnswersFromElsewhere) {
    // answerOf() gives no such answers: a box yields only "0" or "1", and choices yield values of
    // the list. So they are handed to validateValue() directly.
    const struct {
        Definition field;
        const char *answer, *fault;
    } cases[] = {
        {{{"dt", "2"}}, "a\nb", "The value may not contain multiple lines"},
        {{{"dt", "4"}}, "yes", "internal error -- x -- invalid bool value [yes]"},
        {select, "z", "internal error -- x -- the selected value is not valid [z]"},
        {multiSelect, "a;z;", "internal error -- x -- the selected value is not valid [z]"},
    };
    for (const auto& [field, answer, fault] : cases)
        EXPECT_EQ(validateValue(fieldOf(field), answer), fault);
}

TEST(FormFields, areRequiredWhenTheyCannotStayEmpty) {
    // A text that isn't editable counts as required, because each answer to it is a fault, whereas
    // a label is let through before that test. A check box needs an answer of "0" or "1".
    const std::pair<Definition, bool> cases[] = {
        {{{"dt", "1"}}, false},
        {{{"dt", "1"}, {"mntl", "1"}}, true},
        {{{"dt", "1"}, {"rgx", ".+"}}, true},
        {{{"dt", "1"}, {"rgx", ".*"}}, false},
        {{{"dt", "1"}, {"ie", "0"}}, true},
        {{{"dt", "4"}}, true},
        {select, false},
        {multiSelect + Definition{{"mnsv", "1"}}, true},
        {{{"dt", "0"}, {"ie", "0"}}, false},
    };
    for (const auto& [field, required] : cases)
        EXPECT_EQ(isRequired(fieldOf(field)), required) << testing::PrintToString(field);
}

// Any text gives a form that can be filled in and checked.
TEST(FormFields, ofRandomDescriptionsCanBeUsed) {
    // The seed is fixed and numbers are cut down with %, so every run gets the same rounds and a
    // failure can be repeated.
    std::mt19937 random(1);
    const auto any = [&random](const auto& items) { return items[random() % std::size(items)]; };
    const std::string keys[] = {"dt",  "dh",  "dv",  "mntl", "mxtl", "mniv", "mxiv",
                                "rgx", "svl", "svv", "mnsv", "mxsv", "img",  "w"};
    const std::string values[] = {"",       "0",  "1",           "2",   "5",   "6",
                                  "7",      "-1", "99999999999", "a;",  "a;b", "a;b;",
                                  "[a-z]*", "(",  "\\",          "\xFF"};
    size_t used = 0;
    for (int round = 0; round < 3'000; ++round) {
        std::vector<Definition> fields(3, {{"nm", "x"}});
        for (Definition& field : fields) {
            // Gives 0 to 10, where 10 is beyond the last type and gets the field refused; the loop
            // below may replace it again.
            field["dt"] = std::to_string(random() % 11);
            for (int i = 0; i < 4; ++i)
                field[any(keys)] = any(values);
        }
        std::string text = describeForm(fields);
        // Every other round overwrites one character, perhaps in the header, and then there may be
        // no form at all.
        if (round % 2)
            text[random() % text.size()] = any(std::string("\\;=:0\n"));
        const auto form = parseFormDesc(text);
        for (const FormFieldDef& field : form ? form->elements : std::vector<FormFieldDef>()) {
            FormInput input = initialInput(field);
            input.text += any(values);
            // The results don't matter here, only that nothing throws. The raw text is checked as
            // well, since for passwords and lists the answer doesn't contain it.
            validateValue(field, answerOf(field, input));
            validateValue(field, input.text);
            isRequired(field);
            ++used;
        }
    }
    // Guards against a test that passes because hardly any description could be read.
    EXPECT_GT(used, 1'000u);
}

}  // namespace
