#pragma once

#include <vector>

#include "net/proxy_gui.h"

class QDialog;

// Asks the user of this desktop, in a dialog.
//
// Any thread may call. The dialog runs on that of the application object; a process without one
// gets one for as long as the question lasts, and without a screen there is no answer.
class ProxyGUIQT : public ProxyGUI {
public:
    std::shared_ptr<ICredential> getCredentials(const std::string& proxy,
                                                const host::Wait& wait) override;

    // Both are for the application's thread.
    bool isAsking() const { return !m_dialogs->empty(); }
    void cancel();

private:
    using Dialogs = std::vector<QDialog*>;

    static std::shared_ptr<ICredential> ask(Dialogs& dialogs, const std::string& proxy,
                                            const host::Wait& wait);
    std::shared_ptr<ICredential> askOnApplicationThread(const std::string& proxy,
                                                        const host::Wait& wait);
    std::shared_ptr<ICredential> askWithoutApplication(const std::string& proxy,
                                                       const host::Wait& wait);

    // Those that are open. A dialog that is asked for from another thread may outlive this object.
    const std::shared_ptr<Dialogs> m_dialogs = std::make_shared<Dialogs>();
};
