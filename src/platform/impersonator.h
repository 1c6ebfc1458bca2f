#pragma once

#include <optional>

#include "host/session.h"
#include "host/wait.h"
#include "runtime/signals.h"

// Lets the service do something as the user who sits before the machine:
//
//     const Impersonator asUser;
//     TempFileMaker file;    // his file, in his folder
//
// It holds for this thread and this scope: for files, for the folders of `CEnvironment` and for
// the programs of shexec.h. Without elevated rights, and while nobody is logged on, the thread
// goes on as it is. Inside another one it changes nothing.
class Impersonator {
public:
    Impersonator();
    ~Impersonator();
    Impersonator(const Impersonator&) = delete;
    Impersonator& operator=(const Impersonator&) = delete;

    void release();

    // The session and user that it would act for; NobodyLoggedOn: nobody is logged on.
    static host::Result<host::Session> GetToken();
    // Waits for somebody to log on, if nobody is. False: nobody came.
    static bool DetectToken(const host::Wait& wait);
    // Emitted by DetectToken() when it finds another user than the last time, or nobody any more.
    static signals::signal<>& eventTokenChanged();
    // Those that this thread acts for now, or null.
    static const host::Session* current();
    // Whether the user at the machine is the one whom this process belongs to.
    static bool isProcessUser();

private:
    std::optional<host::Session> m_session;
    std::optional<host::ActingAs> m_acting;
};
