#pragma once

class QString;
class QWidget;

// Screen readers say what a widget is and what describes it when it gets the focus. These are for
// what changes while the focus stays where it is.

// Has them say a text at once.
void sayToScreenReaders(QWidget& near, const QString& text);

// Gives the widget the focus. Its description is said also when the focus was there already.
void takeFocusTo(QWidget& widget);
