#pragma once

#include <QPlainTextEdit>

// A text of several lines that shows whether it has the focus, which Qt's style leaves to the
// cursor. Tab leaves it.
class PlainTextEdit : public QPlainTextEdit {
public:
    explicit PlainTextEdit(const QString& text) : QPlainTextEdit(text) {
        setTabChangesFocus(true);
        setWordWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
        setStyleSheet(
            "QPlainTextEdit { border: 1px solid palette(mid) }"
            "QPlainTextEdit:focus { border-color: palette(highlight) }"
            "QPlainTextEdit[readOnly=\"true\"] { background: transparent }");
    }
};
