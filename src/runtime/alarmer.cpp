#include "runtime/alarmer.h"

#include "runtime/thread.h"

namespace {

class Alarmer {
public:
    Alarmer() {
        m_thread.start("alarmer", [this] {
            while (!AThread::current().isStopRequested()) {
                Task run = [this] { context.exec(); };
                runLogged(run);
            }
        });
    }

    ev::RunnableContext context;

private:
    CThread m_thread;
};

}  // namespace

ev::ContextInterface& alarmer() {
    static Alarmer& alarmer = *new Alarmer;
    return alarmer.context;
}
