#pragma once

#include <QMenu>
#include <QSystemTrayIcon>

// The icon in the panel, with its menu.
struct Tray {
    Tray() { icon.setContextMenu(&menu); }

    QMenu menu;
    QSystemTrayIcon icon;
};
