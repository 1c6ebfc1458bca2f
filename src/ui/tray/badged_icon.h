#pragma once

#include <QIcon>

// The icon, a little smaller, with the badge over its lower right corner. Empty when the icon is
// empty or broken.
QIcon composeBadgedIcon(const QIcon& base, const QIcon& badge);
