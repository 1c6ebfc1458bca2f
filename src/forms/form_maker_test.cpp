#include "forms/form_maker.h"

#include <gmock/gmock.h>

#include "forms/testing.h"

using testing::ElementsAre;
using testing::Pair;

namespace {

// A form that nobody sees.
class Form : public AFormMaker {
public:
    explicit Form(const std::vector<std::map<std::string, std::string>>& fields)
        : AFormMaker(parseFormDesc(describeForm(fields)).value()), inputs(form().elements.size()) {}

    std::vector<FormInput> inputs;
    std::map<size_t, std::string> errors;
    size_t focused = SIZE_MAX;

protected:
    FormInput read(size_t field) const override { return inputs[field]; }
    SecureBuffer readPassword(size_t field) const override {
        std::string text = inputs[field].text;
        return SecureBuffer::fromBytes(text.data(), text.size());
    }
    void showError(size_t field, const std::string& text) override { errors[field] = text; }
    void focus(size_t field) override { focused = field; }
};

TEST(FormMaker, asksUntilAllIsAnswered) {
    Form form({{{"nm", "z"}, {"dt", "1"}, {"mntl", "1"}},
               {{"nm", "label"}, {"dt", "0"}},
               {{"nm", "a"}, {"dt", "6"}, {"svl", "A;B"}, {"svv", "a;b"}, {"mnsv", "1"}}});
    EXPECT_FALSE(form.validate());
    EXPECT_THAT(form.errors, ElementsAre(Pair(0, "Please enter a value."), Pair(1, ""),
                                         Pair(2, "Please select an option.")));
    EXPECT_EQ(form.focused, 2u);
    EXPECT_THAT(form.getValues(), ElementsAre(Pair("a", ""), Pair("z", "")));
    EXPECT_THAT(form.getValues(false), ElementsAre(Pair("z", "")));

    form.inputs = {{.text = "x"}, {}, {.chosen = {1}}};
    EXPECT_TRUE(form.validate());
    EXPECT_THAT(form.errors, ElementsAre(Pair(0, ""), Pair(1, ""), Pair(2, "")));
    EXPECT_THAT(form.getValues(false), ElementsAre(Pair("a", "b"), Pair("z", "x")));
}

TEST(FormMaker, keepsPasswordsApart) {
    Form form({{{"nm", "pin"}, {"dt", "2"}, {"mntl", "20"}}, {{"nm", "text"}, {"dt", "1"}}});
    form.inputs[0].text = std::string(19, 'x');
    EXPECT_FALSE(form.validate());
    form.inputs[0].text += "y";
    EXPECT_TRUE(form.validate());
    EXPECT_EQ(form.getValues().at("pin"), "000000000000000");
    const auto passwords = form.getSecureValues();
    ASSERT_EQ(passwords.size(), 1u);
    EXPECT_EQ(SecureBuffer::ClearTextScope(passwords.at("pin")).bytes(), form.inputs[0].text);
}

TEST(FormMaker, losesNoChoiceToTheLongestValue) {
    Form form({{{"nm", "text"}, {"dt", "1"}, {"mxtl", "4"}},
               {{"nm", "list"}, {"dt", "7"}, {"svl", "A;B"}, {"svv", "a;b"}, {"mxsv", "2"}}});
    form.inputs = {{.text = "abc\xC3\xA4"}, {.chosen = {0, 1}}};
    EXPECT_FALSE(form.validate());
    EXPECT_EQ(form.errors[1], "");

    form.setMaxValueLength(4);
    EXPECT_TRUE(form.validate());
    EXPECT_EQ(form.getValues().at("text"), "abc") << "a character is whole or not there";
    form.setMaxValueLength(2);
    EXPECT_FALSE(form.validate());
    EXPECT_EQ(form.errors[1], "internal error -- list -- the selected values are too long");
}

}  // namespace
