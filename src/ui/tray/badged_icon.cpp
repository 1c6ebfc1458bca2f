#include "ui/tray/badged_icon.h"

#include <QPainter>
#include <algorithm>

namespace {

// The rectangle of that size in a corner of the area.
QRect inCorner(Qt::Corner corner, QSize size, QSize area) {
    QRect rect(QPoint(), size);
    if (corner == Qt::TopRightCorner || corner == Qt::BottomRightCorner)
        rect.moveRight(area.width() - 1);
    if (corner == Qt::BottomLeftCorner || corner == Qt::BottomRightCorner)
        rect.moveBottom(area.height() - 1);
    return rect;
}

Qt::Corner opposite(Qt::Corner corner) {
    return Qt::Corner(Qt::BottomRightCorner - corner);
}

QPixmap paint(const QIcon& base, const QIcon& badge, const BadgePlace& place, QSize size,
              QIcon::Mode mode, QIcon::State state) {
    const QSize baseSize = size * place.baseScale;
    const int side = int(std::min(size.width(), size.height()) * place.badgeScale);
    const QSize badgeSize(side, side);

    QImage image(size, QImage::Format_ARGB32);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawPixmap(inCorner(opposite(place.corner), baseSize, size),
                       base.pixmap(baseSize, mode, state));
    painter.drawPixmap(inCorner(place.corner, badgeSize, size),
                       badge.pixmap(badgeSize, mode, state));
    painter.end();
    return QPixmap::fromImage(image);
}

// Icons that are drawings have all sizes and list none.
QList<QSize> sizesOf(const QIcon& icon, QIcon::Mode mode, QIcon::State state) {
    QList<QSize> sizes = icon.availableSizes(mode, state);
    const QSize shape = icon.pixmap(100, 100).size();
    if (sizes.isEmpty() && state == QIcon::Off && !shape.isEmpty())
        for (const int height : {16, 24, 32, 64, 128})
            sizes += {height * shape.width() / shape.height(), height};
    return sizes;
}

}  // namespace

QIcon composeBadgedIcon(const QIcon& base, const QIcon& badge, const BadgePlace& place) {
    QIcon icon;
    for (const auto mode : {QIcon::Normal, QIcon::Disabled, QIcon::Active, QIcon::Selected})
        for (const auto state : {QIcon::On, QIcon::Off})
            for (const QSize size : sizesOf(base, mode, state))
                icon.addPixmap(paint(base, badge, place, size, mode, state), mode, state);
    return icon;
}
