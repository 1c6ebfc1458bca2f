#include "ui/message_box.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QCheckBox>
#include <QKeyEvent>
#include <QPushButton>
#include <QScreen>
#include <QSettings>
#include <QTextDocument>
#include <QTextEdit>
#include <QTimer>
#include <functional>

#include "host/testing.h"
#include "ui/testing.h"

using namespace QMessageBoxFactory;
using testing::Contains;
using testing::HasSubstr;

namespace {

class MessageBoxTest : public testing::Test {
protected:
    // Runs the box while `user` operates it.
    static QMessageBox::StandardButton run(const Message& message, const QString& name,
                                           const DoNotShowAgain& options,
                                           const std::function<void(QMessageBox&)>& user) {
        QTimer::singleShot(0, [=] { user(*static_cast<QMessageBox*>(shownBox())); });
        return showInformation(name, nullptr, message, options);
    }
    static QWidget* shownBox() { return QApplication::activeModalWidget(); }

    const host::TestHost m_machine;
    TestApplication m_application;
    QSettings m_store{QString::fromStdString(m_machine.path()) + "answers.ini",
                      QSettings::IniFormat};
    const Message m_question{"Title", "Really?", {}, QMessageBox::Yes | QMessageBox::No};
};

TEST_F(MessageBoxTest, showsMarkupOnlyOfRichTexts) {
    const auto shown = [](const char* text) {
        const std::unique_ptr<QMessageBox> box(critical("", nullptr, {"Title", text}));
        QTextDocument document;
        document.setHtml(box->text());
        return document.toPlainText().toStdString();
    };
    EXPECT_EQ(shown("if a < b & c\nthen d"), "if a < b & c\nthen d");
    EXPECT_EQ(shown("<b>bold</b> &amp; more"), "bold & more");
}

TEST_F(MessageBoxTest, returnsTheAnswerAndDeletesTheBox) {
    const auto answerAfter = [this](const std::function<void(QMessageBox&)>& user) {
        return run(m_question, "", {}, user);
    };
    EXPECT_EQ(answerAfter([](auto& box) { box.button(QMessageBox::Yes)->click(); }),
              QMessageBox::Yes);
    EXPECT_EQ(answerAfter([](auto& box) { box.done(0); }), QMessageBox::Cancel);
    EXPECT_EQ(answerAfter([](auto& box) { box.done(QMessageBox::Close); }), QMessageBox::Cancel);
    for (const QWidget* window : QApplication::topLevelWidgets())
        EXPECT_FALSE(qobject_cast<const QMessageBox*>(window));
}

TEST_F(MessageBoxTest, survivesTheEndOfItsParent) {
    auto* parent = new QWidget;
    QTimer::singleShot(0, [parent] { delete parent; });
    EXPECT_EQ(showCritical("", parent, m_question), QMessageBox::Cancel);
}

TEST_F(MessageBoxTest, growsByTheDetailsOnDemand) {
    const QString lines = QString("a line of the details\n").repeated(200);
    run({"Title", "It failed.", lines}, "", {}, [](QMessageBox& box) {
        auto* view = box.findChild<QTextEdit*>();
        QPushButton* button = nullptr;
        for (auto* each : box.findChildren<QPushButton*>())
            if (each->text() == "&Details")
                button = each;
        ASSERT_TRUE(view && button);
        EXPECT_FALSE(view->isVisible());

        const int height = box.height();
        button->setFocus();
        QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
        QCoreApplication::sendEvent(button, &enter);
        QCoreApplication::processEvents();
        EXPECT_TRUE(view->isVisible());
        EXPECT_FALSE(view->testAttribute(Qt::WA_InputMethodEnabled));  // or a keyboard comes up
        EXPECT_FALSE(button->isEnabled());
        EXPECT_GE(box.height(), height + 500);
        const QPoint distance = box.frameGeometry().center() -
                                QGuiApplication::primaryScreen()->availableGeometry().center();
        EXPECT_LE(distance.manhattanLength(), 2);
        box.done(0);
    });
    run({"Title", "It failed.", " \n "}, "", {}, [](QMessageBox& box) {
        EXPECT_FALSE(box.findChild<QTextEdit*>());
        box.done(0);
    });
}

TEST_F(MessageBoxTest, remembersAnAnswer) {
    const DoNotShowAgain onlyYes{&m_store, QMessageBox::Yes};
    const auto answer = [&](bool remember, QMessageBox::StandardButton button) {
        return run(m_question, "box", onlyYes, [=](QMessageBox& box) {
            EXPECT_TRUE(box.button(QMessageBox::No)->isEnabled());
            box.checkBox()->setChecked(remember);
            EXPECT_EQ(box.button(QMessageBox::No)->isEnabled(), !remember);
            EXPECT_TRUE(box.button(QMessageBox::Yes)->isEnabled());
            box.done(button);
        });
    };
    answer(true, QMessageBox::Cancel);
    EXPECT_FALSE(m_store.contains("dnsa/box"));
    answer(true, QMessageBox::Yes);
    EXPECT_EQ(m_store.value("dnsa/box").toInt(), QMessageBox::Yes);
    EXPECT_EQ(showInformation("box", nullptr, m_question, onlyYes), QMessageBox::Yes);

    m_store.setValue("dnsa/box", int(QMessageBox::Retry));  // not one of its buttons
    answer(false, QMessageBox::No);
    EXPECT_FALSE(m_store.contains("dnsa/box"));
}

std::vector<std::string> said;  // by Qt's own log
void keepSaid(QtMsgType, const QMessageLogContext&, const QString& text) {
    said.push_back(text.toStdString());
}

TEST_F(MessageBoxTest, tellsWhoeverMisusesIt) {
    const auto previous = qInstallMessageHandler(keepSaid);
    const auto expectNoOffer = [](QMessageBox& box) {
        EXPECT_FALSE(box.checkBox());
        box.done(0);
    };
    run(m_question, "", {&m_store, QMessageBox::Yes}, expectNoOffer);
    EXPECT_THAT(said, Contains(HasSubstr("no objectName")));
    run(m_question, "box", {&m_store, QMessageBox::Ok}, expectNoOffer);
    EXPECT_THAT(said, Contains(HasSubstr("don't overlap")));
    EXPECT_THAT(said, Contains(HasSubstr("there is no parent")));

    QWidget parent;
    QMessageBox foreign(&parent);
    QTimer::singleShot(0, [&] { foreign.done(QMessageBox::Ok); });
    EXPECT_EQ(exec(foreign), QMessageBox::Ok);
    EXPECT_THAT(said, Contains(HasSubstr("wasn't created with a factory method")));
    qInstallMessageHandler(previous);
}

TEST_F(MessageBoxTest, hasAPictureOfItsOwn) {
    QPixmap red(8, 8);
    red.fill(Qt::red);
    const std::unique_ptr<QMessageBox> box(create(QMessageBox::Warning, "", nullptr, {}, red));
    EXPECT_EQ(box->iconPixmap().toImage().pixelColor(0, 0), QColor(Qt::red));
}

}  // namespace
