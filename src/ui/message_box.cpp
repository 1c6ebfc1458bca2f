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
#include "ui/read_only_text.h"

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
    view->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    view->setLineWrapMode(QTextEdit::NoWrap);
    view->setPlainText(details);
    makeReadOnly(*view);
    view->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::MinimumExpanding);
    const int borders = view->verticalScrollBar()->sizeHint().width() + 2 * view->frameWidth();
    view->setMinimumWidth(std::min(int(view->document()->idealWidth()) + borders, most));
    view->setMinimumHeight(std::min(view->verticalScrollBar()->maximum() + 100, 500));
    view->hide();
    return view;
}

// Keeps what exec() needs.
class QMessageBoxEx : public QMessageBox {
public:
    QMessageBoxEx(Icon icon, const QString& name, QWidget* parent, const Message& message)
        : QMessageBox(icon, message.title, toRichText(message.text), message.buttons, parent,
                      Qt::Dialog | Qt::MSWindowsFixedSizeDialogHint),
          details(message.details.trimmed()),
          position(message.position) {
        setObjectName(name);
        setTextFormat(Qt::RichText);
        if (message.defaultButton != NoButton)
            setDefaultButton(message.defaultButton);
        // In the place of the text, which may need more.
        static_cast<QGridLayout*>(layout())->addItem(
            new QSpacerItem(widthOfTitle(message.title), 0), 0, 2);
    }

    const QString details;
    const Position position;
};

// On the screen, whole.
void place(QMessageBox& box, Position position) {
    const QRect room = box.screen()->availableGeometry();
    QRect area = box.frameGeometry();
    if (position == CenterOnScreen)
        area.moveCenter(room.center());
    area.moveBottomRight(
        {std::min(area.right(), room.right()), std::min(area.bottom(), room.bottom())});
    area.moveTopLeft({std::max(area.left(), room.left()), std::max(area.top(), room.top())});
    box.move(area.topLeft());
}

// The view gets a row of its own above the buttons, and its button stands beside them.
void addDetails(QMessageBox& box, const QString& details, Position position) {
    auto* grid = static_cast<QGridLayout*>(box.layout());
    auto* buttons = box.findChild<QDialogButtonBox*>();
    // QMessageBox cuts itself off at 480 pixels less than a screen that is wider than 1024.
    const int width = box.screen()->availableGeometry().width();
    auto* view = makeDetailsView(details, std::min(std::max(width / 2, width - 520), 950));
    auto* button = new QPushButton(box.style()->standardIcon(QStyle::SP_CommandLink),
                                   QString::fromStdString(TR("&Details")));

    grid->removeWidget(buttons);
    auto* lastRow = new QHBoxLayout;
    lastRow->addWidget(button);
    lastRow->addWidget(buttons, 1);
    grid->addWidget(view, grid->rowCount(), 0, 1, -1);
    grid->addLayout(lastRow, grid->rowCount(), 0, 1, -1);

    QObject::connect(button, &QPushButton::clicked, &box, [&box, button, view, position] {
        const int room = box.screen()->availableGeometry().height() - box.frameGeometry().height() -
                         box.layout()->spacing();
        view->setMinimumHeight(std::clamp(room, 1, view->minimumHeight()));
        view->show();
        view->setFocus();
        button->setEnabled(false);
        QMetaObject::invokeMethod(
            &box, [&box, position] { place(box, position); }, Qt::QueuedConnection);
    });
}

bool canRemember(const QMessageBox& box, const DoNotShowAgain& options) {
    if (!options.store)
        return false;
    if (box.objectName().isEmpty())
        qWarning("DoNotShowAgain was passed, but a there is no objectName set on the message box");
    else if (!(options.buttons & box.standardButtons()))
        qWarning("DoNotShowAgain buttons don't overlap the dialog's buttons");
    else
        return true;
    return false;
}

void offerToRemember(QMessageBox& box, const DoNotShowAgain& options) {
    auto* remember =
        new QCheckBox(QString::fromStdString(TR("Do not show this message again.")), &box);
    box.setCheckBox(remember);
    QObject::connect(
        remember, &QCheckBox::toggled, &box,
        [&box, rememberable = options.buttons](bool isChecked) {
            for (QAbstractButton* each : box.buttons())
                each->setEnabled(!isChecked || rememberable.testFlag(box.standardButton(each)));
        });
}

QMessageBox::StandardButton show(QMessageBox* newBox, const DoNotShowAgain& options) {
    const QPointer<QMessageBox> box = newBox;  // its parent may die meanwhile
    const QMessageBox::StandardButton answer = exec(*box, options);
    delete box;
    return answer;
}

QString keyOf(const QMessageBox& box) {
    return "dnsa/" + box.objectName();
}

}  // namespace

QMessageBox* create(QMessageBox::Icon icon, const QString& name, QWidget* parent,
                    const Message& message, const QPixmap& picture) {
    auto* box = new QMessageBoxEx(icon, name, parent, message);
    if (!picture.isNull())
        box->setIconPixmap(picture);
    return box;
}
QMessageBox* critical(const QString& name, QWidget* parent, const Message& message) {
    return create(QMessageBox::Critical, name, parent, message);
}
QMessageBox* information(const QString& name, QWidget* parent, const Message& message) {
    return create(QMessageBox::Information, name, parent, message);
}
QMessageBox* question(const QString& name, QWidget* parent, const Message& message) {
    return create(QMessageBox::Question, name, parent, message);
}

QMessageBox::StandardButton exec(QMessageBox& box, const DoNotShowAgain& options) {
    const auto* const made = dynamic_cast<QMessageBoxEx*>(&box);
    if (!made)
        qWarning("passed QMessageBoxEx that wasn't created with a factory method");
    Position position = made ? made->position : CenterOnParent;
    if (position == CenterOnParent && !box.parentWidget()) {
        qDebug("CenterOnParent was passed but there is no parent, defaulting to CenterOnScreen");
        position = CenterOnScreen;
    }

    const bool mayRemember = canRemember(box, options);
    if (mayRemember) {
        const auto remembered =
            QMessageBox::StandardButton(options.store->value(keyOf(box)).toInt());
        if (box.button(remembered))
            return remembered;
        offerToRemember(box, options);
    }
    if (made && !made->details.isEmpty())
        addDetails(box, made->details, position);

    box.setWindowModality(Qt::ApplicationModal);  // comes too late once it is shown
    box.show();
    place(box, position);
    const QPointer<QMessageBox> alive = &box;
    const auto answer = QMessageBox::StandardButton(box.exec());
    if (!alive || answer == QMessageBox::NoButton || answer == QMessageBox::Close)
        return QMessageBox::Cancel;
    if (mayRemember && answer != QMessageBox::Cancel) {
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
