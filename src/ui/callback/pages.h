#pragma once

#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <string>
#include <vector>

// What the pages of the wizard are made of. All of it takes texts of any length.

// Without markup.
QLabel* makeText(const QString& text, Qt::Alignment alignment = Qt::AlignLeft);

template <class Layout>
Layout* makeLayout(QWidget* widget, const QMargins& margins, int spacing) {
    auto* layout = new Layout(widget);
    layout->setContentsMargins(margins);
    layout->setSpacing(spacing);
    return layout;
}

// For what a small screen has no room for.
QWidget* makeScrolling(QWidget* content);

QWidget* makeWaitingPage(const QString& text);

// Of the appliance, in BBCode.
QWidget* makeMessagesPage(const std::vector<std::string>& messages);

// One way to a session.
class MethodButton : public QPushButton {
public:
    MethodButton(const QIcon& icon, const QString& text);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
    int heightForWidth(int width) const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QRect textRect(int width, int height) const;
};

// Where the user enters the key that somebody of the support team has told.
class AccessKeyPage : public QWidget {
public:
    AccessKeyPage();

    // False when there is none, which the user is told.
    bool validate();
    std::string key() const { return m_edit->text().trimmed().toStdString(); }

private:
    QLineEdit* m_edit;
    QLabel* m_error;
};
