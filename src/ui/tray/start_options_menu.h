#pragma once

#include <QActionGroup>
#include <QMenu>
#include <QPointer>
#include <optional>
#include <string>

#include "state/action_start_options.h"

// The submenu of an entry that starts an action, with the ways to do so. It is brought up to date
// each time it opens.
//
// The entry's tool buttons open it, at once when no way is the usual one.
class StartOptionsMenu : public QMenu {
public:
    // They have to outlive it.
    explicit StartOptionsMenu(ActionStartOptions& options);
    ~StartOptionsMenu() override { attachTo(nullptr); }

    void attachTo(QAction* entry);  // null: to none

    // The option behind an entry of it.
    static std::string idOf(const QAction& entry) { return entry.data().toString().toStdString(); }
    std::string defaultId() const { return m_options.defaultId(); }

private:
    void fill();
    void add(const ActionStartOption& option);
    void updateToolButtons();

    ActionStartOptions& m_options;
    QPointer<QAction> m_entry;
    std::optional<QActionGroup> m_group;  // of which one is checked
};
