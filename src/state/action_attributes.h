#pragma once

#include <map>
#include <string>

enum class AppearanceAttribute {
    Text,
    IconText,
    ToolTip,
    ConfirmationMessage,  // the question before the action starts or stops; none when empty
    ConfirmationFlags,
};

// How an action looks.
//
//     ActionAttributes().text(TR("Uninstall")).confirmation(TR("Are you sure?"), YesAndNo)
class ActionAttributes {
public:
    enum ConfirmationFlags {
        PlainText = 1,  // the message is escaped here, for a view that shows rich text
        YesAndNo = 4,   // buttons; else OK and Cancel
    };

    ActionAttributes& text(std::string text);
    ActionAttributes& iconText(std::string text);
    ActionAttributes& toolTip(std::string text);
    ActionAttributes& confirmation(const std::string& message, int flags);

    const std::map<AppearanceAttribute, std::string>& texts() const { return m_texts; }

private:
    std::map<AppearanceAttribute, std::string> m_texts;
};
