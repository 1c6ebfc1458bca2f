#pragma once

class QComboBox;
class QString;
class QWidget;

// Screen readers say what a widget is and what describes it when it gets the focus. These are for
// what changes while the focus stays where it is.

// Has them say a text at once.
void sayToScreenReaders(QWidget& near, const QString& text);

// Has them say what is chosen in a list now, if it has the focus.
void sayChoice(QComboBox& list);

// Gives the widget the focus. Its description is said also when the focus was there already.
void takeFocusTo(QWidget& widget);
