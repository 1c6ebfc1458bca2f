#pragma once

#include <QMenu>
#include <QSystemTrayIcon>

#include "ui/application.h"
#include "ui/tray/badged_icon.h"

// The icon in the panel, with its menu.
struct Tray {
    Tray() {
        const GraphicsProvider& graphics = HarlApplication::graphics();
        icons.icon(true, graphics.icon(GraphicsProvider::Icon::Online))
            .icon(false, graphics.icon(GraphicsProvider::Icon::Offline));
        icon.setContextMenu(&menu);
    }

    StateIcons<bool> icons;  // by whether the agent is online
    QMenu menu;
    QSystemTrayIcon icon;
};
