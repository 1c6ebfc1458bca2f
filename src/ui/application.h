#pragma once

#include <QApplication>
#include <QWidget>
#include <memory>
#include <vector>

#include "runtime/signals.h"
#include "ui/graphics_provider.h"
#include "ui/queue_qt.h"

namespace detail {
// Qt refers to them as long as there is an application.
struct ApplicationArguments {
    ApplicationArguments();

    int count;
    std::vector<char*> texts;
};
}  // namespace detail

// The application object of every process that shows windows. It takes the arguments of the
// process, has Qt's own texts translated like all others, follows the scale of the screen, and lets
// no exception into Qt: an ev::ExitException ends the loop with its code, any other std::exception
// is logged.
//
// The loop goes on when the last window has closed.
class HarlApplication : private detail::ApplicationArguments, public QApplication {
public:
    // Throws std::runtime_error when there is no screen.
    HarlApplication();

    // These are of the application that exists.
    static GraphicsProvider& graphics();
    static ev::Queue& queue();

    // Speaks the language of the pack from now on, also in what Qt says, and with a language that
    // is written from right to left turns the windows. Texts that are shown already stay. Throws
    // std::runtime_error when it is no pack, and goes on with the last one.
    static void speak(const std::string& locale, const std::string& pack);

    bool notify(QObject* receiver, QEvent* event) override;

    // The desktop hands a link to this program, which runs already.
    signals::signal<std::string> eventURLOpen;

protected:
    bool event(QEvent* event) override;

private:
    void keepLastNumber();

    GraphicsProvider m_graphics;
    ev::QueueQt m_queue;
    std::unique_ptr<QWidget> m_lastNumber;
};
