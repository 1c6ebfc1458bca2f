#include "forms/form_description.h"

#include <gmock/gmock.h>

#include "forms/testing.h"
#include "log/config.h"
#include "platform/compress.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using Definition = std::map<std::string, std::string>;

// As the appliance writes it.
const std::string survey =
    R"(FORMDESC:2:f1:d=dt=1\\\;ie=1\\\;lb=E-mail\\\;mntl=1\\\;mxtl=64\\\;nm=email\;w=20;)"
    R"(d=dt=7\\\;ie=1\\\;lb=Systems\\\;mnsv=1\\\;mxsv=-1\\\;nm=os\\\;)"
    R"(svl=Alpha\\\\\\\;Beta\\\\\\\;Gamma\\\\\\\;\\\;svv=a\\\\\\\;b\\\\\\\;c\\\\\\\;;)";

TEST(FormDescription, isReadLevelByLevel) {
    for (const std::string& text : {survey, compressString(survey), "\xB0" + survey}) {
        const auto form = parseFormDesc(text);
        ASSERT_TRUE(form);
        EXPECT_EQ(form->formId, "f1");
        const auto& fields = form->elements;
        ASSERT_EQ(fields.size(), 2u);

        const FormFieldDef& email = fields[0];
        EXPECT_EQ(email.displayType, FormDisplayType::Text);
        EXPECT_EQ(email.name, "email");
        EXPECT_EQ(email.label, "E-mail");
        EXPECT_EQ(email.width, 20);
        EXPECT_EQ(email.maxTextLength, 64);
        EXPECT_TRUE(email.editable);

        const FormFieldDef& systems = fields[1];
        EXPECT_EQ(systems.displayType, FormDisplayType::MultiSelect);
        EXPECT_EQ(systems.maxSelectableValues, 3);
        ASSERT_EQ(systems.selectableValues.size(), 3u);
        EXPECT_EQ(systems.selectableValues[2].label, "Gamma");
        EXPECT_EQ(systems.selectableValues[2].value, "c");
    }
}

TEST(FormDescription, ofAnotherKindIsRefused) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "invalid magic value in formDesc: ''"},
        {"text", "invalid magic value in formDesc: 'text'"},
        {"formdesc:2:f1:", "invalid magic value in formDesc: 'formdesc'"},
        {"FORMDESC:3:f1:", "invalid version: '3'"},
    };
    for (const auto& [text, line] : cases) {
        const tavlo::Capture log(tavlo::Category::NONE);
        EXPECT_FALSE(parseFormDesc(text));
        EXPECT_THAT(log.texts(), ElementsAre(line));
    }
    const tavlo::Capture log(tavlo::Category::NONE);
    EXPECT_THAT(parseFormDesc("FORMDESC:2:f1:")->elements, IsEmpty());
    EXPECT_THAT(log.texts(), IsEmpty());
}

TEST(FormDescription, losesOnlyTheFieldsThatMakeNoSense) {
    const std::pair<Definition, const char*> cases[] = {
        {{{"dt", "1"}}, "isDefValid: form field name is empty"},
        {{{"nm", "x"}, {"dt", "10"}}, "isDisplayTypeValid: unhandled display type"},
        {{{"nm", "x"}, {"dt", "6"}, {"dh", "4"}}, "isDisplayHintValid: unhandled display hint"},
        {{{"nm", "x"}, {"dt", "3"}, {"mntl", "5"}, {"mxtl", "4"}},
         "isDefValid: minTextLength or maxTextLength is invalid (5 .. 4)"},
        {{{"nm", "x"}, {"dt", "5"}, {"mniv", "1"}},
         "isDefValid: minIntegerValue is greater than maxIntegerValue (1 .. 0)"},
        {{{"nm", "x"}, {"dt", "6"}},
         "isDefValid: there are no selectable values for a Select field"},
        {{{"nm", "x"}, {"dt", "7"}, {"svl", "a;b;c"}, {"svv", "a;b;c"}, {"mnsv", "1"}},
         "isDefValid: minSelectableValues > maxSelectableValues (1 .. 0)"},
        {{{"nm", "x"}, {"dt", "7"}, {"svl", "a;b"}, {"svv", "a;b"}, {"mxsv", "3"}},
         "isDefValid: maxSelectableValues is larger than the number of selectableValues: 3"},
        {{{"nm", "x"}, {"dt", "8"}, {"dv", "\xE4"}},
         "isDefValid: a name or value is not valid UTF-8"},
    };
    for (const auto& [definition, line] : cases) {
        const tavlo::Capture log(tavlo::Category::NONE);
        const auto fields =
            parseFormDesc(
                describeForm(
                    {{{"nm", "first"}}, definition, {{"nm", "last"}, {"dt", "1"}, {"mntl", "1"}}}))
                ->elements;
        ASSERT_EQ(fields.size(), 2u) << line;
        EXPECT_EQ(fields[1].name, "last");
        EXPECT_THAT(log.texts(), ElementsAre(line));
    }

    const tavlo::Capture log(tavlo::Category::NONE);
    const Definition unequal = {{"nm", "x"}, {"dt", "6"}, {"svl", "a;b;c"}, {"svv", "a;b"}};
    EXPECT_THAT(parseFormDesc(describeForm({unequal}))->elements, IsEmpty());
    EXPECT_TRUE(log.contains("size mismatch when deserializing selectableValues"));
}

TEST(FormDescription, endsBeforeItKeepsTheWizardBusy) {
    std::string options;
    for (int i = 0; i < 6000; ++i)
        options += "o;";
    const Definition small = {{"nm", "x"}, {"dt", "1"}};
    const std::pair<std::vector<Definition>, size_t> cases[] = {
        {std::vector<Definition>(600, small), 500},
        {{small, {{"nm", "x"}, {"dt", "6"}, {"svl", options}, {"svv", options}}, small}, 1},
        {{small, {{"nm", "x"}, {"dt", "0"}, {"lb", std::string(1'000'000, 'x')}}, small}, 1},
    };
    for (const auto& [fields, used] : cases) {
        const tavlo::Capture log(tavlo::Category::NONE);
        EXPECT_EQ(parseFormDesc(describeForm(fields))->elements.size(), used);
        EXPECT_THAT(log.texts(), ElementsAre("the form is too long: leaving out what follows"));
    }
}

TEST(FormDescription, takesNoPictureFromElsewhere) {
    const auto button = [](const std::string& image) {
        return parseFormDesc(describeForm({{{"nm", "b"}, {"dt", "9"}, {"img", image}}}))
            ->elements.at(0);
    };
    EXPECT_EQ(button("logo").imageName, "logo");
    for (const char* path : {"../logo", "..\\logo", "a\\b", "/etc/logo"})
        EXPECT_EQ(button(path).imageName, "") << path;

    const std::string png = "\x89PNG\r\n\x1A\n../\\";
    EXPECT_EQ(button(png).pngImage, png);
    EXPECT_EQ(button(png).imageName, "");
}

}  // namespace
