#include "ui/forms/screen_reader.h"

#include <QAbstractItemView>
#include <QAccessibleWidget>
#include <QApplication>
#include <QComboBox>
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

// Of a closed list some say nothing new, others all of it. So they hear what an open one tells.
void sayChoice(QComboBox& list) {
    if (!list.hasFocus())
        return;
    list.view()->setCurrentIndex(list.model()->index(list.currentIndex(), list.modelColumn()));
    QAccessibleEvent chosen(list.view(), QAccessible::Focus);
    chosen.setChild(list.currentIndex());
    QAccessible::updateAccessibility(&chosen);
}

void takeFocusTo(QWidget& widget) {
    const bool wasThere = widget.hasFocus();
    widget.setFocus(Qt::TabFocusReason);
    if (wasThere)
        sayToScreenReaders(widget, QApplication::focusWidget()->accessibleDescription());
}
