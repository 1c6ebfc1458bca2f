#include "ui/tray/badged_icon.h"

#include <QPainter>
#include <algorithm>

namespace {

QPixmap paint(const QIcon& base, const QIcon& badge, QSize size, QIcon::Mode mode,
              QIcon::State state) {
    const QSize baseSize = size * 0.88;
    const int side = std::min(size.width(), size.height()) / 2;
    const QRect corner(size.width() - side, size.height() - side, side, side);

    QImage image(size, QImage::Format_ARGB32);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawPixmap(QRect(QPoint(), baseSize), base.pixmap(baseSize, mode, state));
    painter.drawPixmap(corner, badge.pixmap(corner.size(), mode, state));
    painter.end();
    return QPixmap::fromImage(image);
}

}  // namespace

QIcon composeBadgedIcon(const QIcon& base, const QIcon& badge) {
    QIcon icon;
    for (const auto mode : {QIcon::Normal, QIcon::Disabled, QIcon::Active, QIcon::Selected})
        for (const auto state : {QIcon::On, QIcon::Off})
            for (const QSize size : base.availableSizes(mode, state))
                icon.addPixmap(paint(base, badge, size, mode, state), mode, state);
    return icon;
}
