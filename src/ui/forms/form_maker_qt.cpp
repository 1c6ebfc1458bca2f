#include "ui/forms/form_maker_qt.h"

#include <QBuffer>
#include <QCheckBox>
#include <QComboBox>
#include <QCoreApplication>
#include <QGroupBox>
#include <QGuiApplication>
#include <QImageReader>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QStyleOptionButton>
#include <QStylePainter>
#include <QTextBoundaryFinder>
#include <QTextDocumentFragment>
#include <QTextLayout>
#include <QVBoxLayout>
#include <QWheelEvent>
#include <algorithm>
#include <memory>

#include "nls/text.h"
#include "platform/folders.h"
#include "ui/forms/plain_text_edit.h"
#include "ui/forms/screen_reader.h"

namespace {

constexpr const char* requiredMark = "<span style='color: rgb(192, 28, 40)'>&bull;</span>";
constexpr int indent = 20;
constexpr int mostCharacters = 1000;  // what a description asks for may be absurd
constexpr int mostLines = 100;
constexpr int mostImagePixels = 512;

// Texts of the form are shown as they are: no "&" in them names a key.
QString buttonText(QString text) {
    return text.replace('&', "&&");
}

constexpr QChar breakHere(0x200B);  // takes no room

// Lets links and paths break that have no place for it, so that they don't widen the form. Shorter
// words fit on a line of their own.
QString breakLongWords(const QString& text) {
    constexpr int longestWord = 45, shortestPart = 30;
    QTextBoundaryFinder places(QTextBoundaryFinder::Line, text);
    QTextBoundaryFinder characters(QTextBoundaryFinder::Grapheme, text);
    QString result;
    int sincePlace = 0;
    bool isLong = false;
    for (int from = 0, to; (to = characters.toNextBoundary()) > from; from = to) {
        places.setPosition(from);
        if (places.isAtBoundary()) {
            sincePlace = 0;
            isLong =
                text.midRef(from, places.toNextBoundary() - from).trimmed().size() > longestWord;
        }
        if (isLong && sincePlace++ >= shortestPart)
            result += breakHere;
        result += text.midRef(from, to - from);
    }
    return result;
}

QString asRichText(const std::string& text) {
    return breakLongWords(QString::fromStdString(text)).toHtmlEscaped().replace('\n', "<br/>");
}

QLabel* makeLabel(const QString& richText) {
    auto* label = new QLabel(richText);
    // Screen readers would say or spell the places for a break.
    label->setAccessibleName(
        QTextDocumentFragment::fromHtml(richText).toPlainText().remove(breakHere));
    label->setTextFormat(Qt::RichText);
    label->setWordWrap(true);
    return label;
}

QLabel* makeErrorLabel() {
    auto* error = new QLabel;
    error->setTextFormat(Qt::PlainText);
    error->setWordWrap(true);
    error->setStyleSheet("color: rgb(192, 28, 40); font-weight: bold");
    error->hide();
    return error;
}

QString wrap(const QString& text, const QFont& font, int width) {
    QTextLayout layout(text, font);
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    layout.setTextOption(option);
    QStringList lines;
    layout.beginLayout();
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(width);
        lines += text.mid(line.textStart(), line.textLength()).trimmed();
    }
    layout.endLayout();
    return lines.join('\n');
}

// How the style calls the parts of a button.
struct Look {
    QStyle::ControlElement control;
    QStyle::ContentsType contentsType;
    QStyle::SubElement contents;
};

constexpr Look lookOf(const QCheckBox*) {
    return {QStyle::CE_CheckBox, QStyle::CT_CheckBox, QStyle::SE_CheckBoxContents};
}
constexpr Look lookOf(const QRadioButton*) {
    return {QStyle::CE_RadioButton, QStyle::CT_RadioButton, QStyle::SE_RadioButtonContents};
}
constexpr Look lookOf(const QPushButton*) {
    return {QStyle::CE_PushButton, QStyle::CT_PushButton, QStyle::SE_PushButtonContents};
}

// A button whose text takes the lines that it needs.
template <class Button>
class Wrapping : public Button {
public:
    explicit Wrapping(const std::string& text)
        : Button(buttonText(QString::fromStdString(text))), m_text(QString::fromStdString(text)) {
        QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Minimum);
        policy.setHeightForWidth(true);
        this->setSizePolicy(policy);
    }

    int heightForWidth(int width) const override {
        const QStyleOptionButton option = wrapped(width);
        const QSize text = this->fontMetrics().size(Qt::TextShowMnemonic, option.text);
        const QSize contents = text.expandedTo({0, iconRoom().height()});
        return this->style()->sizeFromContents(look.contentsType, &option, contents, this).height();
    }
    QSize minimumSizeHint() const override {
        return {iconRoom().width(), Button::minimumSizeHint().height()};
    }

protected:
    void paintEvent(QPaintEvent*) override {
        QStylePainter(this).drawControl(look.control, wrapped(this->width()));
    }

private:
    static constexpr Look look = lookOf(static_cast<Button*>(nullptr));

    QSize iconRoom() const {
        return this->icon().isNull() ? QSize(0, 0) : this->iconSize() + QSize(4, 0);
    }

    QStyleOptionButton wrapped(int width) const {
        QStyleOptionButton option;
        this->initStyleOption(&option);
        option.rect.setWidth(width);
        const int room = this->style()->subElementRect(look.contents, &option, this).width();
        option.text = buttonText(wrap(m_text, this->font(), room - iconRoom().width()));
        return option;
    }

    const QString m_text;
};

// Over a closed list the wheel scrolls the form.
class DropDown : public QComboBox {
    void wheelEvent(QWheelEvent* event) override { event->ignore(); }
};

struct Input {
    QWidget* widget;
    std::function<FormInput()> read;  // as long as there is the widget
};

void limitWidth(QWidget& input, const FormFieldDef& field) {
    if (field.width > 0)
        input.setMaximumWidth(std::min(field.width, mostCharacters) *
                              input.fontMetrics().horizontalAdvance('X'));
}

Input makeLineEdit(const FormFieldDef& field) {
    auto* edit = new QLineEdit(QString::fromStdString(initialInput(field).text));
    limitWidth(*edit, field);
    if (field.displayType != FormDisplayType::Password)
        return {edit, [edit] {  // as it looks: what was pasted may have line feeds
                    const QString text = edit->displayText().replace(QChar::Nbsp, ' ');
                    return FormInput{.text = text.toStdString()};
                }};

    edit->setEchoMode(QLineEdit::Password);
    return {edit, [edit] {  // only its length matters
                return FormInput{.text = std::string(size_t(edit->text().toUtf8().size()), '0')};
            }};
}

Input makeMultilineEdit(const FormFieldDef& field) {
    auto* edit = new PlainTextEdit(QString::fromStdString(initialInput(field).text));
    limitWidth(*edit, field);
    const int lines = field.height > 0 ? std::min(field.height, mostLines) : 8;
    edit->setFixedHeight(lines * edit->fontMetrics().lineSpacing() + 12);
    return {edit, [edit] { return FormInput{.text = edit->toPlainText().toStdString()}; }};
}

Input makeDropDown(const FormFieldDef& field) {
    auto* list = new DropDown;
    list->setSizeAdjustPolicy(QComboBox::AdjustToContents);
    list->setMinimumWidth(1);  // so that long options don't widen the form
    // The first item stands for no choice.
    list->addItem(field.minSelectableValues >= 1 ? QString::fromStdString(TR("- Choose -"))
                                                 : QString());
    for (const auto& option : field.selectableValues)
        list->addItem(QString::fromStdString(option.label));
    const auto chosen = initialInput(field).chosen;
    list->setCurrentIndex(chosen.empty() ? 0 : int(*chosen.begin()) + 1);
    return {list, [list] {
                const int index = list->currentIndex();
                return index > 0 ? FormInput{.chosen = {size_t(index - 1)}} : FormInput{};
            }};
}

Input makeListBox(const FormFieldDef& field) {
    const bool isMultiple = field.displayType == FormDisplayType::MultiSelect;
    auto* list = new QListWidget;
    list->setSelectionMode(isMultiple ? QListWidget::ExtendedSelection
                                      : QListWidget::SingleSelection);
    for (const auto& option : field.selectableValues)
        list->addItem(QString::fromStdString(option.label));
    for (const size_t i : initialInput(field).chosen)
        list->item(int(i))->setSelected(true);
    const int rows = std::min(field.visibleRows, mostLines);
    list->setFixedHeight(rows * std::max(list->sizeHintForRow(0), 1) + 8);
    return {list, [list] {
                FormInput input;
                for (int i = 0; i < list->count(); ++i) {
                    if (list->item(i)->isSelected())
                        input.chosen.insert(size_t(i));
                }
                return input;
            }};
}

Input makeCheckBox(const FormFieldDef& field) {
    auto* box = new Wrapping<QCheckBox>(field.label);
    box->setChecked(!initialInput(field).chosen.empty());
    return {box, [box] { return box->isChecked() ? FormInput{.chosen = {0}} : FormInput{}; }};
}

// One button for each option.
template <class Button>
Input makeButtons(const FormFieldDef& field) {
    const std::set<size_t> chosen = initialInput(field).chosen;
    // Screen readers say the name of such a box to whoever enters it.
    auto* group = new QGroupBox;
    group->setStyleSheet("QGroupBox { border: none; margin: 0; padding: 0 }");
    auto* layout = new QVBoxLayout(group);
    layout->setContentsMargins(0, 0, 0, 0);
    std::vector<Button*> buttons;
    for (const auto& option : field.selectableValues) {
        auto* button = new Wrapping<Button>(option.label);
        button->setChecked(chosen.contains(buttons.size()));
        layout->addWidget(button);
        buttons.push_back(button);
    }
    group->setFocusProxy(buttons[chosen.empty() ? 0 : *chosen.begin()]);
    return {group, [buttons] {
                FormInput input;
                for (size_t i = 0; i < buttons.size(); ++i) {
                    if (buttons[i]->isChecked())
                        input.chosen.insert(i);
                }
                return input;
            }};
}

// What screen readers say after the name of an input. Of a list not all say by themselves what is
// chosen.
void describe(QWidget& input, const QString& error) {
    const auto* list = qobject_cast<QComboBox*>(&input);
    // Of a group people meet the button that has the focus.
    QWidget& met = input.focusProxy() ? *input.focusProxy() : input;
    met.setAccessibleDescription(list && error.isEmpty() ? list->currentText() : error);
}

// Of a list screen readers take the label beside it for the name, and its name for what is chosen.
QLabel* makeSpokenLabel(QComboBox* list) {
    auto* label = new QLabel;
    label->setAccessibleName(list->accessibleName());
    label->setBuddy(list);
    label->hide();
    list->setAccessibleName({});
    describe(*list, {});
    QObject::connect(list, &QComboBox::currentTextChanged, label, [list] {
        sayChoice(*list);
        describe(*list, {});
    });
    return label;
}

QPixmap loadImage(const FormFieldDef& field) {
    QByteArray bytes = QByteArray::fromStdString(field.pngImage);
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    if (!field.imageName.empty())
        reader.setFileName(QString::fromStdString(
            (CEnvironment::GetBaseDir() / (field.imageName + ".png")).path()));
    const QSize size = reader.size();
    if (size.width() > mostImagePixels || size.height() > mostImagePixels)
        return {};
    return QPixmap::fromImage(reader.read());
}

Input makeButton(const FormFieldDef& field) {
    auto* button = new Wrapping<QPushButton>(field.label);
    const QPixmap image = loadImage(field);
    if (!image.isNull()) {
        button->setIcon(image);
        button->setIconSize(image.size());
    }
    const auto pressed = std::make_shared<FormInput>();
    QObject::connect(button, &QPushButton::clicked, [pressed] { pressed->chosen = {0}; });
    return {button, [pressed] { return *pressed; }};
}

Input makeInput(const FormFieldDef& field) {
    switch (field.displayType) {
        case FormDisplayType::Text:
        case FormDisplayType::Password:
        case FormDisplayType::Integer:
            return makeLineEdit(field);
        case FormDisplayType::MultilineText:
            return makeMultilineEdit(field);
        case FormDisplayType::Checkbox:
            return makeCheckBox(field);
        case FormDisplayType::Select:
            if (field.visibleRows > 0)
                return makeListBox(field);
            return field.radioButtons ? makeButtons<QRadioButton>(field) : makeDropDown(field);
        case FormDisplayType::MultiSelect:
            if (field.visibleRows > 0)
                return makeListBox(field);
            return makeButtons<QCheckBox>(field);
        case FormDisplayType::Button:
            return makeButton(field);
        default:
            return {nullptr, [] { return FormInput{}; }};
    }
}

}  // namespace

CFormMaker_Qt::CFormMaker_Qt(FormDesc description, QWidget* parent)
    : QWidget(parent),
      AFormMaker(std::move(description)),
      m_legend(makeLabel(QString(requiredMark) + " - Required")),
      m_area(new QScrollArea) {
    m_legend->setAlignment(Qt::AlignRight);
    m_legend->hide();
    m_area->setStyleSheet(
        "QScrollArea { border: 1px solid transparent }"
        "QScrollArea:focus { border-color: palette(highlight) }");
    m_area->setFocusPolicy(Qt::NoFocus);
    connect(m_area->verticalScrollBar(), &QScrollBar::rangeChanged, m_area,
            [this](int, int end) { m_area->setFocusPolicy(end > 0 ? Qt::TabFocus : Qt::NoFocus); });
    m_area->setWidgetResizable(true);
    m_area->setWidget(new QWidget);
    auto* rows = new QVBoxLayout(m_area->widget());
    rows->setContentsMargins(0, 9, 9, 9);
    rows->setSpacing(15);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_legend);
    layout->addWidget(m_area);

    for (const FormFieldDef& field : form().elements)
        addRow(field);
    rows->addStretch(1);
}

void CFormMaker_Qt::addRow(const FormFieldDef& field) {
    const auto [input, read] = makeInput(field);
    m_rows.push_back({read, input, nullptr});
    auto* rows = static_cast<QVBoxLayout*>(m_area->widget()->layout());
    switch (field.displayType) {
        case FormDisplayType::Hidden:
            return;
        case FormDisplayType::Label:
            return rows->addWidget(makeLabel(asRichText(field.label)));
        case FormDisplayType::Button:
            return rows->addWidget(input, 0, Qt::AlignLeft);
        default:
            m_rows.back().error = makeErrorLabel();
            return rows->addLayout(makeRow(field, m_rows.back()));
    }
}

QLayout* CFormMaker_Qt::makeRow(const FormFieldDef& field, const Row& row) {
    const std::string& name = field.label;
    const bool mustAnswer = isRequired(field);
    m_legend->setVisible(mustAnswer || m_legend->isVisibleTo(this));
    row.input->setAccessibleName(
        QString::fromStdString(mustAnswer ? TR("%1$s, required", name) : name));

    // A check box has its text beside it, which leaves a place for the mark only.
    const bool hasOwnText = field.displayType == FormDisplayType::Checkbox;
    auto* label = makeLabel((hasOwnText ? QString() : asRichText(name)) +
                            (mustAnswer ? QString(" ") + requiredMark : QString()));
    if (hasOwnText)
        label->setFixedWidth(indent);

    auto* line = new QHBoxLayout;  // the rest of it is free when the input is narrow
    line->addWidget(row.input, 1);
    if (auto* list = qobject_cast<QComboBox*>(row.input))
        line->addWidget(makeSpokenLabel(list));
    if (auto* text = qobject_cast<QPlainTextEdit*>(row.input))
        connect(text, &QPlainTextEdit::cursorPositionChanged, m_area, [this, text] {
            if (QGuiApplication::mouseButtons())
                return;  // or a selection would run away from the mouse
            text->ensureCursorVisible();
            m_area->ensureWidgetVisible(text, 0, 0);
        });
    line->addStretch();
    auto* below = new QVBoxLayout;
    below->setContentsMargins(hasOwnText ? 0 : indent, 0, 0, 0);
    below->setSpacing(6);
    below->addWidget(row.error);
    below->addLayout(line);

    auto* layout = new QBoxLayout(hasOwnText ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    layout->setSpacing(hasOwnText ? 0 : 6);
    layout->addWidget(label);
    layout->addLayout(below);
    return layout;
}

void CFormMaker_Qt::focusFirstField() {
    const auto first = std::ranges::find_if(m_rows, [](const Row& row) { return row.input; });
    if (first != m_rows.end())
        focus(size_t(first - m_rows.begin()));
}

void CFormMaker_Qt::focus(size_t field) {
    const Row& row = m_rows[field];
    const bool hasError = row.error && row.error->isVisible();
    if (hasError)
        takeFocusTo(*row.input);
    else
        row.input->setFocus(Qt::TabFocusReason);
    // Errors that have just appeared move what lies below them.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
    m_area->ensureWidgetVisible(row.input);
    if (hasError)
        m_area->ensureWidgetVisible(row.error);
}

void CFormMaker_Qt::showError(size_t field, const std::string& message) {
    const auto& [read, input, error] = m_rows[field];
    if (!error)
        return;
    const QString text = QString::fromStdString(message);
    error->setText(breakLongWords(text));
    error->setAccessibleName(text);
    error->setVisible(!text.isEmpty());
    describe(*input, text);
}

SecureBuffer CFormMaker_Qt::readPassword(size_t field) const {
    QByteArray text = static_cast<QLineEdit*>(m_rows[field].input)->text().toUtf8();
    return SecureBuffer::fromBytes(text.data(), size_t(text.size()));
}
