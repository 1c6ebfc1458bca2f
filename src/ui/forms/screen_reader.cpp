#include "ui/forms/screen_reader.h"

#include <QAccessibleWidget>
#include <QApplication>
#include <QWidget>

namespace {

// Of Qt 5 screen readers hear no other news: a change of description comes without the text.
class Notification : public QAccessibleWidget {
public:
    explicit Notification(QWidget* news) : QAccessibleWidget(news, QAccessible::Notification) {}

    QAccessible::State state() const override { return {}; }  // as if it were visible
    // Below the window they would say first what else is in there.
    QAccessibleInterface* parent() const override {
        return QAccessible::queryAccessibleInterface(qApp);
    }
};

}  // namespace

void sayToScreenReaders(QWidget& near, const QString& text) {
    if (text.isEmpty())
        return;
    auto* news = near.window()->findChild<QWidget*>("news", Qt::FindDirectChildrenOnly);
    if (!news) {
        news = new QWidget(near.window());
        news->setObjectName("news");
        news->hide();
        QAccessible::registerAccessibleInterface(new Notification(news));
    }
    news->setAccessibleName(text);
    QAccessibleEvent appeared(news, QAccessible::ObjectShow);
    QAccessible::updateAccessibility(&appeared);
}

void takeFocusTo(QWidget& widget) {
    const bool wasThere = widget.hasFocus();
    widget.setFocus(Qt::TabFocusReason);
    if (wasThere)
        sayToScreenReaders(widget, QApplication::focusWidget()->accessibleDescription());
}
