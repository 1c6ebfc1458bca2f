#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

enum class FormDisplayType : int32_t {
    Label,  // no more than its text
    Text,
    Password,
    MultilineText,
    Checkbox,
    Integer,
    Select,
    MultiSelect,
    Hidden,  // answers its default value without being seen
    Button,
};

// One field of a form that was designed at the appliance. What its type doesn't use keeps the
// values below.
struct FormFieldDef {
    struct Option {
        std::string label;
        std::string value;  // the answer
    };

    std::string name;
    std::string label;
    std::string defaultValue;
    FormDisplayType displayType = FormDisplayType::Label;
    bool editable = false;
    int32_t width = 0;        // in characters; 0: whatever fits
    int32_t height = 0;       // in lines; 0: whatever fits
    std::string customError;  // shown in place of any other; may be packed by EX_TR()

    int32_t minTextLength = 0;  // in bytes
    int32_t maxTextLength = 0;  // 0: none
    int64_t minIntegerValue = 0;
    int64_t maxIntegerValue = 0;
    std::string regex;  // see forms/pattern.h
    std::string regexError;

    std::vector<Option> selectableValues;
    bool radioButtons = false;
    int32_t visibleRows = 0;  // of a list box in place of single boxes; no description asks for one
    int32_t minSelectableValues = 0;
    int32_t maxSelectableValues = 0;

    // The picture of a button: a PNG file, or the name of one beside the program without its
    // extension.
    std::string pngImage;
    std::string imageName;
};

struct FormDesc {
    std::string formId;
    std::vector<FormFieldDef> elements;  // in their order; names may repeat
};

// Nothing when the text is no description of this version. A field that makes no sense is left out.
// The log tells of both.
std::optional<FormDesc> parseFormDesc(std::string_view text);
