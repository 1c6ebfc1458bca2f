/*
 * Reads a form description into a list of fields. parseFormDesc() unpacks the text, checks the
 * header and goes through the items, and readField() fills one field from each, with separate
 * readers for what only some types have. A field that breaks a rule throws Unusable, which costs
 * that field alone, while a wrong header costs the whole form. Limits on fields, options and text
 * end the list early when a form grows too long.
 */
#include "forms/form_description.h"

#include <utf8.h>

#include <algorithm>
#include <map>
#include <stdexcept>

#include "log/log.h"
#include "platform/compress.h"
#include "text/escaped_text.h"
#include "text/strings.h"
#include "text/token.h"

// A description is "FORMDESC:2:<id>:" and a list of items. Each level below is escaped into the one
// above it:
//
//     list        of items
//     item        map: "d" the definition, and how to show it
//     definition  map: "nm" the name, "dt" the type and so on
//     "svl"       list of the options' labels, and "svv" of their values
//
// The whole may be packed by compressString().
namespace {

// More would keep the toolkit busy for longer than anybody waits.
constexpr size_t maxFields = 500;
// Of all fields together:
constexpr size_t maxOptions = 5000;
// In bytes, as textSize() counts them.
constexpr size_t maxTextSize = 100'000;

using Pairs = std::map<std::string, std::string>;

class Unusable : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

std::string textAt(const Pairs& pairs, const std::string& key) {
    const auto pair = pairs.find(key);
    return pair == pairs.end() ? std::string() : pair->second;
}

template <class T = int32_t>
T numberAt(const Pairs& pairs, const std::string& key) {
    return stringToNumber<T>(textAt(pairs, key));
}

std::string range(int64_t min, int64_t max) {
    return "(" + std::to_string(min) + " .. " + std::to_string(max) + ")";
}

void readTextBounds(FormFieldDef& field, const Pairs& definition) {
    field.minTextLength = numberAt(definition, "mntl");
    field.maxTextLength = numberAt(definition, "mxtl");
    // A maximum of 0 means that there is none, so 3 and 0 will do while 3 and 2 won't. A negative
    // one is refused, being below any valid minimum.
    const bool hasMaximum = field.maxTextLength != 0;
    if (field.minTextLength < 0 || (hasMaximum && field.maxTextLength < field.minTextLength))
        throw Unusable("isDefValid: minTextLength or maxTextLength is invalid " +
                       range(field.minTextLength, field.maxTextLength));
}

void readIntegerBounds(FormFieldDef& field, const Pairs& definition) {
    field.minIntegerValue = numberAt<int64_t>(definition, "mniv");
    field.maxIntegerValue = numberAt<int64_t>(definition, "mxiv");
    // Here 0 is a bound like any other: 1 and 0 is refused, and equal bounds leave a single value.
    if (field.maxIntegerValue < field.minIntegerValue)
        throw Unusable("isDefValid: minIntegerValue is greater than maxIntegerValue " +
                       range(field.minIntegerValue, field.maxIntegerValue));
}

void readPattern(FormFieldDef& field, const Pairs& definition) {
    // The pattern isn't tried yet; one that can't be used shows only when an answer is checked.
    field.regex = textAt(definition, "rgx");
    field.regexError = textAt(definition, "rgxe");
}

void readOptions(FormFieldDef& field, const Pairs& definition) {
    const auto labels = escapedTextToVector(textAt(definition, "svl"));
    const auto values = escapedTextToVector(textAt(definition, "svv"));
    // Labels and values belong together by position. If their numbers differ, none is taken, and
    // the field is refused below for having no options.
    if (labels.size() != values.size())
        LOG(NONE, WARNING) << "deserialize -- size mismatch when deserializing selectableValues";
    else
        for (size_t i = 0; i < labels.size(); ++i)
            field.selectableValues.push_back({labels[i], values[i]});
    if (field.selectableValues.empty())
        throw Unusable("isDefValid: there are no selectable values for a Select field");
    // Only lists with multiple choice get this checked, in readOptionBounds(), which has to run
    // after this.
    field.minSelectableValues = numberAt(definition, "mnsv");
}

void readOptionBounds(FormFieldDef& field, const Pairs& definition) {
    const auto count = int32_t(field.selectableValues.size());
    const auto max = numberAt(definition, "mxsv");
    // A negative maximum stands for all options: -1 with three of them gives 3.
    field.maxSelectableValues = max < 0 ? count : max;

    // After these tests the minimum lies between 0 and the maximum, and the maximum doesn't exceed
    // the number of options.
    if (field.minSelectableValues < 0)
        throw Unusable("isDefValid: minSelectableValues is invalid (" +
                       std::to_string(field.minSelectableValues) + ")");
    if (field.maxSelectableValues < field.minSelectableValues)
        throw Unusable("isDefValid: minSelectableValues > maxSelectableValues " +
                       range(field.minSelectableValues, field.maxSelectableValues));
    if (field.maxSelectableValues > count)
        throw Unusable(
            "isDefValid: maxSelectableValues is larger than the number of selectableValues: " +
            std::to_string(field.maxSelectableValues));
}

void readImage(FormFieldDef& field, const Pairs& definition) {
    const std::string image = textAt(definition, "img");
    // Either the picture itself, told by the signature that each PNG file starts with, or the name
    // of one. A name with ".." or a slash of either kind is dropped, but the button stays.
    if (image.starts_with("\x89PNG\r\n\x1A\n"))
        field.pngImage = image;
    else if (image.find("..") == image.npos && image.find_first_of("/\\") == image.npos)
        field.imageName = image;
    else
        LOG(NONE, ERROR) << "security: ignoring imgData for a button which contains path component "
                            "characters: '"
                         << image << "'";
}

void readWhatTheTypeHas(FormFieldDef& field, const Pairs& definition) {
    // The type must be set by now. Passwords share the length bounds with texts but get no
    // pattern, so their regex stays empty.
    switch (field.displayType) {
        case FormDisplayType::Text:
        case FormDisplayType::MultilineText:
            readPattern(field, definition);
            [[fallthrough]];
        case FormDisplayType::Password:
            return readTextBounds(field, definition);
        case FormDisplayType::Integer:
            readPattern(field, definition);
            return readIntegerBounds(field, definition);
        case FormDisplayType::Select:
            return readOptions(field, definition);
        case FormDisplayType::MultiSelect:
            readOptions(field, definition);
            return readOptionBounds(field, definition);
        case FormDisplayType::Button:
            return readImage(field, definition);
        default:
            return;
    }
}

// An answer that isn't UTF-8 couldn't be sent.
void checkAnswers(const FormFieldDef& field) {
    const auto isText = [](const std::string& text) { return utf8::is_valid(text); };
    if (!isText(field.name) || !isText(field.defaultValue) ||
        !std::ranges::all_of(field.selectableValues, isText, &FormFieldDef::Option::value))
        throw Unusable("isDefValid: a name or value is not valid UTF-8");
}

FormFieldDef readField(const Pairs& item) {
    const Pairs definition = escapedTextToMap(textAt(item, "d"));
    const auto type = numberAt(definition, "dt");
    const auto hint = numberAt(definition, "dh");

    FormFieldDef field;
    field.name = textAt(definition, "nm");
    if (field.name.empty())
        throw Unusable("isDefValid: form field name is empty");
    // Must precede the cast to FormDisplayType below, which would take a number that no type has.
    if (type < int32_t(FormDisplayType::Label) || type > int32_t(FormDisplayType::Button))
        throw Unusable("isDisplayTypeValid: unhandled display type");
    if (hint < 0 || hint > 3)
        throw Unusable("isDisplayHintValid: unhandled display hint");

    field.label = textAt(definition, "lb");
    field.defaultValue = textAt(definition, "dv");
    field.displayType = FormDisplayType(type);
    field.radioButtons = hint == 1;
    // Just "1" counts: a missing key or "true" leaves the field not editable.
    field.editable = textAt(definition, "ie") == "1";
    field.width = numberAt(item, "w");
    field.height = numberAt(item, "h");
    field.customError = textAt(item, "e");
    // Depends on displayType, and checkAnswers() in turn needs the options that it reads.
    readWhatTheTypeHas(field, definition);
    checkAnswers(field);
    return field;
}

// Of all that the user may get to see.
size_t textSize(const FormFieldDef& field) {
    size_t size = field.label.size() + field.defaultValue.size() + field.customError.size() +
                  field.regexError.size();
    for (const auto& option : field.selectableValues)
        size += option.label.size();
    return size;
}

}  // namespace

std::optional<FormDesc> parseFormDesc(std::string_view text) {
    const std::string unpacked = decompressString(text);
    // Views into unpacked, which therefore has to live until the loop is done. Each popToken()
    // takes the next part of the header off it, so their order matters.
    std::string_view rest = unpacked;
    if (const auto magic = popToken(rest, ':'); magic != "FORMDESC") {
        LOG(NONE, WARNING) << "invalid magic value in formDesc: '" << magic << "'";
        return std::nullopt;
    }
    if (const auto version = popToken(rest, ':'); version != "2") {
        LOG(NONE, WARNING) << "invalid version: '" << version << "'";
        return std::nullopt;
    }
    FormDesc form{std::string(popToken(rest, ':')), {}};
    size_t options = 0, texts = 0;
    for (const std::string& item : escapedTextToVector(rest)) {
        try {
            FormFieldDef field = readField(escapedTextToMap(item));
            // Counts the new field before it is added, so the one that exceeds a limit is left out
            // along with the rest: with 4,990 options taken, a field with 11 more ends the form.
            // Refused fields have thrown by then and don't count.
            options += field.selectableValues.size();
            texts += textSize(field);
            if (form.elements.size() == maxFields || options > maxOptions || texts > maxTextSize) {
                LOG(NONE, WARNING) << "the form is too long: leaving out what follows";
                break;
            }
            form.elements.push_back(std::move(field));
        } catch (const Unusable& error) {
            LOG(NONE, WARNING) << error.what();
        }
    }
    // Even a form without any field left is returned; std::nullopt is for a wrong header.
    return form;
}
