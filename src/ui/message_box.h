#pragma once

#include <QMessageBox>
#include <QPointer>
#include <QString>
#include <vector>

class QSettings;

// The message boxes of the user interface.
//
//     QMessageBoxFactory::showCritical("", this, {.title = title, .text = text});
//
//     QMessageBox* box = QMessageBoxFactory::question("uninstallConfirmation", this, message);
//     connect(box, &QMessageBox::buttonClicked, ...);
//     box->open();
//
// A box belongs to its parent, or else to the caller. Its text may be rich text; in a plain one
// markup shows as it is.
namespace QMessageBoxFactory {

enum Position { CenterOnParent, CenterOnScreen };

struct Message {
    QString title;
    QString text;
    QString details = {};  // the user sees them on demand, in a box that exec() shows
    QMessageBox::StandardButtons buttons = QMessageBox::Ok;
    QMessageBox::StandardButton defaultButton = QMessageBox::NoButton;
    Position position = CenterOnParent;  // in exec(); without a parent the screen
};

// Lets the user have an answer remembered, under the object name of the box.
struct DoNotShowAgain {
    QSettings* store = nullptr;
    QMessageBox::StandardButtons buttons = {};  // the answers that can be remembered
};

// A picture takes the place of the icon.
QMessageBox* create(QMessageBox::Icon icon, const QString& name, QWidget* parent,
                    const Message& message, const QPixmap& picture = {});
QMessageBox* critical(const QString& name, QWidget* parent, const Message& message);
QMessageBox* information(const QString& name, QWidget* parent, const Message& message);
QMessageBox* question(const QString& name, QWidget* parent, const Message& message);

// Shows a box that one of the above has made and waits for the answer, or returns the remembered
// one. Cancel when it is closed, also by the end of its parent.
QMessageBox::StandardButton exec(QMessageBox& box, const DoNotShowAgain& options = {});

QMessageBox::StandardButton showCritical(const QString& name, QWidget* parent,
                                         const Message& message,
                                         const DoNotShowAgain& options = {});
QMessageBox::StandardButton showInformation(const QString& name, QWidget* parent,
                                            const Message& message,
                                            const DoNotShowAgain& options = {});

// Boxes that are shown without waiting for an answer. They go when they are closed, or with this
// object.
class OpenBoxes {
public:
    OpenBoxes() = default;
    ~OpenBoxes();
    OpenBoxes(const OpenBoxes&) = delete;
    OpenBoxes& operator=(const OpenBoxes&) = delete;

    void open(QMessageBox* box);

private:
    std::vector<QPointer<QMessageBox>> m_boxes;
};

}  // namespace QMessageBoxFactory
