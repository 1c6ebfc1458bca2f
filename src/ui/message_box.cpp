#include "ui/message_box.h"

#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFontDatabase>
#include <QGridLayout>
#include <QPushButton>
#include <QScreen>
#include <QScrollBar>
#include <QSettings>
#include <QStyle>
#include <QTextDocument>
#include <QTextEdit>
#include <algorithm>

#include "nls/text.h"

namespace QMessageBoxFactory {

namespace {

QString toRichText(const QString& text) {
    QTextDocument document;
    document.setHtml(
        Qt::mightBeRichText(text) ? text : Qt::convertFromPlainText(text, Qt::WhiteSpaceNormal));
    return document.toHtml();
}

// A box with less to say would cut its title off. That is bold, and has buttons beside it.
int widthOfTitle(const QString& title) {
    QFont font = QApplication::font();
    font.setBold(true);
    return std::min(QFontMetrics(font).horizontalAdvance(title) + 50, 400);
}

// `most` is what the screen has room for.
QTextEdit* makeDetailsView(const QString& details, int most) {
    auto* view = new QTextEdit;
    view->setReadOnly(true);
    view->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    view->setLineWrapMode(QTextEdit::NoWrap);
    view->setPlainText(details);
    view->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::MinimumExpanding);
    const int borders = view->verticalScrollBar()->sizeHint().width() + 2 * view->frameWidth();
    view->setMinimumWidth(std::min(int(view->document()->idealWidth()) + borders, most));
    view->setMinimumHeight(std::min(view->verticalScrollBar()->maximum() + 100, 500));
    view->hide();
    return view;
}

QMessageBox::StandardButton show(QMessageBoxEx* newBox, const DoNotShowAgain& options) {
    const QPointer<QMessageBoxEx> box = newBox;  // its parent may die meanwhile
    const QMessageBox::StandardButton answer = exec(*box, options);
    delete box;
    return answer;
}

QString keyOf(const QMessageBoxEx& box) {
    return "dnsa/" + box.objectName();
}

}  // namespace

QMessageBoxEx::QMessageBoxEx(Icon icon, const QString& name, QWidget* parent,
                             const Message& message)
    : QMessageBox(icon, message.title, toRichText(message.text), message.buttons, parent,
                  Qt::Dialog | Qt::MSWindowsFixedSizeDialogHint),
      m_details(message.details.trimmed()),
      m_isCentered(!parent || message.position == CenterOnScreen) {
    setObjectName(name);
    setTextFormat(Qt::RichText);
    if (message.defaultButton != NoButton)
        setDefaultButton(message.defaultButton);
    // In the place of the text, which may need more.
    static_cast<QGridLayout*>(layout())->addItem(new QSpacerItem(widthOfTitle(message.title), 0), 0,
                                                 2);
}

// The view gets a row of its own above the buttons, and its button stands beside them.
void QMessageBoxEx::addDetails() {
    auto* grid = static_cast<QGridLayout*>(layout());
    auto* buttons = findChild<QDialogButtonBox*>();
    // QMessageBox cuts itself off at 480 pixels less than a screen that is wider than 1024.
    const int width = screen()->availableGeometry().width();
    auto* view = makeDetailsView(m_details, std::min(std::max(width / 2, width - 520), 950));
    auto* button = new QPushButton(style()->standardIcon(QStyle::SP_CommandLink),
                                   QString::fromStdString(TR("&Details")));
    button->setAutoDefault(false);

    grid->removeWidget(buttons);
    auto* lastRow = new QHBoxLayout;
    lastRow->addWidget(button);
    lastRow->addWidget(buttons, 1);
    grid->addWidget(view, grid->rowCount(), 0, 1, -1);
    grid->addLayout(lastRow, grid->rowCount(), 0, 1, -1);

    connect(button, &QPushButton::clicked, this, [this, button, view] {
        const int room =
            screen()->availableGeometry().height() - frameGeometry().height() - layout()->spacing();
        view->setMinimumHeight(std::clamp(room, 1, view->minimumHeight()));
        view->show();
        view->setFocus();
        button->setEnabled(false);
        QMetaObject::invokeMethod(this, [this] { place(); }, Qt::QueuedConnection);
    });
}

void QMessageBoxEx::offerToRemember(const DoNotShowAgain& options) {
    auto* remember =
        new QCheckBox(QString::fromStdString(TR("Do not show this message again.")), this);
    setCheckBox(remember);
    connect(remember, &QCheckBox::toggled, this,
            [this, rememberable = options.buttons](bool isChecked) {
                for (QAbstractButton* each : buttons())
                    each->setEnabled(!isChecked || rememberable.testFlag(standardButton(each)));
            });
}

void QMessageBoxEx::place() {
    const QRect room = screen()->availableGeometry();
    QRect area = frameGeometry();
    if (m_isCentered)
        area.moveCenter(room.center());
    area.moveBottomRight(
        {std::min(area.right(), room.right()), std::min(area.bottom(), room.bottom())});
    area.moveTopLeft({std::max(area.left(), room.left()), std::max(area.top(), room.top())});
    move(area.topLeft());
}

QMessageBoxEx* critical(const QString& name, QWidget* parent, const Message& message) {
    return new QMessageBoxEx(QMessageBox::Critical, name, parent, message);
}
QMessageBoxEx* information(const QString& name, QWidget* parent, const Message& message) {
    return new QMessageBoxEx(QMessageBox::Information, name, parent, message);
}
QMessageBoxEx* question(const QString& name, QWidget* parent, const Message& message) {
    return new QMessageBoxEx(QMessageBox::Question, name, parent, message);
}

QMessageBox::StandardButton exec(QMessageBoxEx& box, const DoNotShowAgain& options) {
    const bool canRemember =
        options.store && !box.objectName().isEmpty() && (options.buttons & box.standardButtons());
    if (canRemember) {
        const auto remembered =
            QMessageBox::StandardButton(options.store->value(keyOf(box)).toInt());
        if (box.button(remembered))
            return remembered;
        box.offerToRemember(options);
    }
    if (!box.m_details.isEmpty())
        box.addDetails();

    box.setWindowModality(Qt::ApplicationModal);  // comes too late once it is shown
    box.show();
    box.place();
    const QPointer<QMessageBoxEx> alive = &box;
    const auto answer = QMessageBox::StandardButton(box.QMessageBox::exec());
    if (!alive || answer == QMessageBox::NoButton || answer == QMessageBox::Close)
        return QMessageBox::Cancel;
    if (canRemember && answer != QMessageBox::Cancel) {
        if (box.checkBox()->isChecked())
            options.store->setValue(keyOf(box), int(answer));
        else
            options.store->remove(keyOf(box));
    }
    return answer;
}

QMessageBox::StandardButton showCritical(const QString& name, QWidget* parent,
                                         const Message& message, const DoNotShowAgain& options) {
    return show(critical(name, parent, message), options);
}
QMessageBox::StandardButton showInformation(const QString& name, QWidget* parent,
                                            const Message& message, const DoNotShowAgain& options) {
    return show(information(name, parent, message), options);
}

OpenBoxes::~OpenBoxes() {
    for (const auto& box : m_boxes)
        delete box;
}

void OpenBoxes::open(QMessageBox* box) {
    std::erase(m_boxes, nullptr);
    m_boxes.push_back(box);
    box->setAttribute(Qt::WA_DeleteOnClose);
    box->open();
}

}  // namespace QMessageBoxFactory
