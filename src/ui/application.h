#pragma once

#include <QApplication>
#include <vector>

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
// process, has Qt's own texts translated like all others, and lets no exception into Qt:
// an ev::ExitException ends the loop with its code, any other std::exception is logged.
//
// The loop goes on when the last window has closed.
class HarlApplication : private detail::ApplicationArguments, public QApplication {
public:
    // Throws std::runtime_error when there is no screen.
    HarlApplication();

    // These are of the application that exists.
    static GraphicsProvider& graphics();
    static ev::Queue& queue();

    bool notify(QObject* receiver, QEvent* event) override;

private:
    GraphicsProvider m_graphics;
    ev::QueueQt m_queue;
};
