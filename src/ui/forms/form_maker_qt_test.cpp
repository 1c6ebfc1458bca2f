#include "ui/forms/form_maker_qt.h"

#include <gmock/gmock.h>

#include <QAbstractItemView>
#include <QAccessible>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QWheelEvent>

#include "forms/testing.h"
#include "ui/testing.h"

using testing::ElementsAre;
using testing::Pair;

namespace {

struct Forms : testing::Test {
    // In a window of its own.
    CFormMaker_Qt& show(const std::string& description) {
        m_form = std::make_unique<CFormMaker_Qt>(description);
        m_form->show();
        m_form->activateWindow();
        QApplication::processEvents();
        return *m_form;
    }

    std::vector<std::string> visibleTexts() const {
        std::vector<std::string> texts;
        for (const QLabel* label : m_form->findChildren<QLabel*>()) {
            if (label->isVisible())
                texts.push_back(label->text().toStdString());
        }
        return texts;
    }

    TestApplication m_application;
    std::unique_ptr<CFormMaker_Qt> m_form;
};

constexpr const char* mark = " <span style='color: rgb(192, 28, 40)'>&bull;</span>";

TEST_F(Forms, tellWhatIsMissingAndWhatWasAnswered) {
    auto& form = show(describeForm({
        {{"nm", "email"}, {"dt", "1"}, {"lb", "E-mail"}, {"mntl", "1"}, {"mxtl", "64"}},
        {{"nm", "os"},
         {"dt", "7"},
         {"lb", "R&D <b>"},
         {"mnsv", "1"},
         {"mxsv", "-1"},
         {"svl", "Alpha;Beta;Gamma;"},
         {"svv", "a;b;c;"}},
    }));
    EXPECT_FALSE(form.validate());
    EXPECT_THAT(
        visibleTexts(),
        testing::IsSupersetOf({std::string("E-mail") + mark, std::string("Please enter a value."),
                               std::string("R&amp;D &lt;b&gt;") + mark,
                               std::string("Please select between 1 and 3 options.")}));
    auto* email = form.findChild<QLineEdit*>();
    EXPECT_EQ(QApplication::focusWidget(), email);
    EXPECT_EQ(email->accessibleName(), "E-mail, required");
    EXPECT_EQ(email->accessibleDescription(), "Please enter a value.");

    email->setText("a;b=c\\d");
    const auto systems = form.findChildren<QCheckBox*>();
    systems.at(2)->click();
    systems.at(0)->click();
    EXPECT_TRUE(form.validate());
    EXPECT_EQ(email->accessibleDescription(), "");
    EXPECT_EQ(mapToEscapedText(form.getValues()), R"(email=a\;b=c\\d;os=a\;c\;)");
}

TEST_F(Forms, readEachKindOfField) {
    auto& form = show(describeForm({
        {{"nm", "box"}, {"dt", "4"}, {"lb", "box"}},
        {{"nm", "button"}, {"dt", "9"}, {"dv", "go"}},
        {{"nm", "hidden"}, {"dt", "8"}, {"dv", "id"}},
        {{"nm", "label"}, {"dt", "0"}},
        {{"nm", "list"}, {"dt", "6"}, {"svl", "A;B"}, {"svv", "a;b"}, {"mnsv", "1"}},
        {{"nm", "lines"}, {"dt", "3"}, {"dv", "x"}},
        {{"nm", "pin"}, {"dt", "2"}, {"mntl", "4"}},
        {{"nm", "radio"}, {"dt", "6"}, {"dh", "1"}, {"svl", "A;B"}, {"svv", "a;b"}},
    }));
    EXPECT_THAT(
        form.getValues(),
        ElementsAre(Pair("box", "0"), Pair("button", ""), Pair("hidden", "id"), Pair("lines", "x"),
                    Pair("list", ""), Pair("pin", "000000000000000"), Pair("radio", "")));
    EXPECT_FALSE(form.validate());
    auto* list = form.findChild<QComboBox*>();
    EXPECT_EQ(list->currentText(), "- Choose -");
    EXPECT_EQ(QApplication::focusWidget(), list);

    form.findChild<QCheckBox*>()->click();
    form.findChild<QPushButton*>()->click();
    list->setCurrentIndex(2);
    form.findChild<QPlainTextEdit*>()->setPlainText("a\nb");
    form.findChildren<QRadioButton*>().at(0)->click();
    form.findChild<QLineEdit*>()->setText("1234");
    EXPECT_TRUE(form.validate());
    const auto passwords = form.getSecureValues();
    ASSERT_EQ(passwords.size(), 1u);
    EXPECT_EQ(SecureBuffer::ClearTextScope(passwords.at("pin")).bytes(), "1234");
    EXPECT_THAT(form.getValues(),
                ElementsAre(Pair("box", "1"), Pair("button", "go"), Pair("hidden", "id"),
                            Pair("lines", "a\nb"), Pair("list", "b"),
                            Pair("pin", "000000000000000"), Pair("radio", "a")));
}

TEST_F(Forms, takeWhatIsPastedAsItLooks) {
    auto& form = show(describeForm({{{"nm", "a"}, {"dt", "1"}}}));
    const std::pair<QString, const char*> cases[] = {
        {"Room 5\nBerlin", "Room 5 Berlin"},
        {"alice@company.com\u00A0", "alice@company.com"},
        {"\u00A0+49\u00A030 1234\r\n", "+49 30 1234"},
    };
    for (const auto& [copied, answer] : cases) {
        QApplication::clipboard()->setText(copied);
        auto* edit = form.findChild<QLineEdit*>();
        edit->selectAll();
        edit->paste();
        EXPECT_TRUE(form.validate());
        EXPECT_THAT(form.getValues(), ElementsAre(Pair("a", answer)));
    }
}

TEST_F(Forms, breakOnlyWordsThatFillMoreThanALine) {
    const std::string address = "maria.musterfrau@kundendienst.example.com";
    auto& form = show(describeForm({{{"nm", "a"}, {"dt", "1"}, {"lb", "Write to " + address}},
                                    {{"nm", "b"}, {"dt", "1"}, {"lb", std::string(50, 'x')}}}));
    QString texts;
    for (const QLabel* label : form.findChildren<QLabel*>())
        texts += label->text();
    EXPECT_TRUE(texts.contains(QString::fromStdString(address)));
    EXPECT_TRUE(texts.contains(QString(30, 'x') + QChar(0x200B) + "x"));
}

TEST_F(Forms, haveListBoxesWhereTheProgramWantsThem) {
    FormDesc description = parseFormDesc(describeForm({{{"nm", "os"},
                                                        {"dt", "7"},
                                                        {"dv", "c;"},
                                                        {"mxsv", "2"},
                                                        {"svl", "Alpha;Beta;Gamma"},
                                                        {"svv", "a;b;c"}}}))
                               .value();
    description.elements[0].visibleRows = 2;
    CFormMaker_Qt form(description);
    EXPECT_THAT(form.getValues(), ElementsAre(Pair("os", "c;")));
    auto* list = form.findChild<QListWidget*>();
    list->item(0)->setSelected(true);
    EXPECT_TRUE(form.validate());
    EXPECT_THAT(form.getValues(), ElementsAre(Pair("os", "a;c;")));
    list->selectAll();
    EXPECT_FALSE(form.validate());
}

TEST_F(Forms, leaveTheWheelToTheForm) {
    auto& form = show(describeForm({{{"nm", "a"}, {"dt", "6"}, {"svl", "A;B"}, {"svv", "a;b"}}}));
    auto* list = form.findChild<QComboBox*>();
    QWheelEvent down({}, {}, {}, {0, -120}, {}, {}, Qt::NoScrollPhase, false);
    QApplication::sendEvent(list, &down);
    EXPECT_EQ(list->currentIndex(), 0);
}

TEST_F(Forms, haveScreenReadersSayQuestionsAndChoices) {
    std::vector<std::map<std::string, std::string>> fields{{{"nm", "a"}, {"dt", "6"}},
                                                           {{"nm", "b"}, {"dt", "6"}, {"dh", "1"}},
                                                           {{"nm", "c"}, {"dt", "4"}}};
    for (auto& field : fields)
        field.insert({{"lb", "R&D"}, {"mnsv", "1"}, {"svl", "A"}, {"svv", "a"}});
    auto& form = show(describeForm(fields));
    auto* list = form.findChild<QComboBox*>();
    const auto said = [](QWidget* widget) { return QAccessible::queryAccessibleInterface(widget); };
    const auto labels = said(list)->relations(QAccessible::Label);
    ASSERT_EQ(labels.size(), 1);
    EXPECT_EQ(labels[0].first->text(QAccessible::Name), "R&D, required");
    EXPECT_EQ(said(list)->text(QAccessible::Description), "- Choose -");
    form.focusFirstField();
    form.focusFirstField();
    EXPECT_FALSE(form.findChild<QWidget*>("news")) << "they say the choice by themselves";

    EXPECT_FALSE(form.validate());
    EXPECT_EQ(said(list)->text(QAccessible::Description), "Please select an option.");
    list->setCurrentIndex(1);
    EXPECT_EQ(said(list)->text(QAccessible::Description), "A");
    EXPECT_TRUE(said(list->view())->child(1)->state().selected);  // or they say that it isn't
    EXPECT_FALSE(form.validate());
    EXPECT_EQ(said(list)->text(QAccessible::Description), "A");
    auto* button = form.findChild<QRadioButton*>();
    EXPECT_EQ(said(button)->parent()->role(), QAccessible::Grouping);
    EXPECT_EQ(said(button)->parent()->text(QAccessible::Name), "R&D, required");
    EXPECT_EQ(said(button)->text(QAccessible::Description), "Please select an option.");
    EXPECT_EQ(said(form.findChild<QCheckBox*>())->text(QAccessible::Name), "R&D, required");
}

TEST_F(Forms, haveScreenReadersSayAnErrorWhereTheFocusIsAlready) {
    auto& form = show(describeForm({{{"nm", "a"}, {"dt", "1"}, {"mntl", "1"}}}));
    EXPECT_FALSE(form.validate());
    auto* news = QAccessible::queryAccessibleInterface(form.findChild<QWidget*>("news"));
    ASSERT_TRUE(news);
    EXPECT_EQ(news->role(), QAccessible::Notification);
    EXPECT_EQ(news->text(QAccessible::Name), "Please enter a value.");
}

TEST_F(Forms, showTheLineThatIsTyped) {
    auto& form = show(describeForm({{{"nm", "a"}, {"dt", "3"}}, {{"nm", "b"}, {"dt", "3"}}}));
    form.resize(400, 200);
    QApplication::processEvents();
    auto* text = form.findChildren<QPlainTextEdit*>().at(1);
    text->setFocus(Qt::TabFocusReason);
    const auto seesCursor = [&] {
        QApplication::processEvents();
        return text->viewport()->visibleRegion().contains(text->cursorRect().center());
    };
    for (int line = 1; line <= 20; ++line) {
        text->insertPlainText("\nline");
        EXPECT_TRUE(seesCursor()) << line;
    }
    text->moveCursor(QTextCursor::Start);
    EXPECT_TRUE(seesCursor());
}

TEST_F(Forms, breakLongTextsIntoLines) {
    std::string words;
    for (int i = 0; i < 100; ++i)
        words += "word ";
    const QString path = R"(\\server\)" + QString(100, 'x');
    words += path.toStdString();
    std::vector<std::map<std::string, std::string>> fields;
    for (const char* type : {"0", "1", "2", "3", "4", "5", "6", "7", "8", "9"})
        fields.push_back({{"nm", type},
                          {"dt", type},
                          {"lb", words},
                          {"e", words},
                          {"mntl", "1"},
                          {"mniv", "1"},
                          {"mxiv", "1"},
                          {"mnsv", "1"},
                          {"mxsv", "1"},
                          {"svl", words},
                          {"svv", "a"}});
    fields.push_back({{"nm", "radio"}, {"dt", "6"}, {"dh", "1"}, {"svl", words}, {"svv", "a"}});
    auto& form = show(describeForm(fields));
    form.resize(400, 300);
    EXPECT_FALSE(form.validate());
    QApplication::processEvents();
    EXPECT_EQ(form.findChild<QScrollArea*>()->horizontalScrollBar()->maximum(), 0);
    for (QLabel* label : form.findChildren<QLabel*>()) {
        const QString said = QAccessible::queryAccessibleInterface(label)->text(QAccessible::Name);
        EXPECT_EQ(said.count("word") > 0, said.contains(path)) << said.toStdString();
    }
}

TEST_F(Forms, surviveAbsurdFields) {
    std::vector<std::map<std::string, std::string>> fields;
    for (const char* type : {"0", "1", "2", "3", "4", "5", "6", "7", "8", "9"})
        fields.push_back({{"nm", "same"},
                          {"dt", type},
                          {"lb", std::string(5000, 'x') + "\xFF"},
                          {"dv", std::string(4000, 'y')},
                          {"svl", ";;"},
                          {"svv", "a;a"},
                          {"img", "\x89PNG\r\n\x1A\n"},
                          {"w", "2147483647"},
                          {"h", "2147483647"}});
    auto& form = show(describeForm(fields));
    form.focusFirstField();
    form.validate();
    EXPECT_THAT(form.getValues(), ElementsAre(Pair("same", testing::_)));

    EXPECT_TRUE(show("").validate());
    m_form->focusFirstField();
}

}  // namespace
