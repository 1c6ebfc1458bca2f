#pragma once

#include <QActionGroup>
#include <QMenu>
#include <optional>
#include <string>

#include "state/action_start_options.h"

// The submenu of an entry that starts an action, with the ways to do so. Brought up to date each
// time it opens.
class StartOptionsMenu : public QMenu {
public:
    // They have to outlive it.
    explicit StartOptionsMenu(ActionStartOptions& options);

    // The option behind an entry of it.
    static std::string idOf(const QAction& entry) { return entry.data().toString().toStdString(); }

private:
    void fill();
    void add(const ActionStartOption& option);

    ActionStartOptions& m_options;
    std::optional<QActionGroup> m_group;  // of which one is checked
};
