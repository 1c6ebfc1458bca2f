#include "state/action_attributes.h"

#include <utility>

#include "text/utf.h"

ActionAttributes& ActionAttributes::text(std::string text) {
    m_texts[AppearanceAttribute::Text] = std::move(text);
    return *this;
}

ActionAttributes& ActionAttributes::iconText(std::string text) {
    m_texts[AppearanceAttribute::IconText] = std::move(text);
    return *this;
}

ActionAttributes& ActionAttributes::toolTip(std::string text) {
    m_texts[AppearanceAttribute::ToolTip] = std::move(text);
    return *this;
}

ActionAttributes& ActionAttributes::confirmation(const std::string& message, int flags) {
    const std::string escaped = flags & PlainText ? htmlEscape(message) : message;
    // A view takes a text for rich text when it finds an element in it.
    m_texts[AppearanceAttribute::ConfirmationMessage] =
        escaped == message ? message : "<b></b>" + escaped;
    m_texts[AppearanceAttribute::ConfirmationFlags] = std::to_string(flags);
    return *this;
}
