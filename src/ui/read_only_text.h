#pragma once

#include <Qt>

// For a QTextEdit or QPlainTextEdit that only shows its text. Keys can read and select in it, and
// screen readers say all of it to whoever comes there.
template <class Edit>
void makeReadOnly(Edit& edit) {
    edit.setReadOnly(true);  // also keeps a touch screen's keyboard away, which the flags don't
    edit.setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    edit.setAccessibleDescription(edit.toPlainText().trimmed());
}
