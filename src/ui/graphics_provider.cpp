#include "ui/graphics_provider.h"

#include <QFileInfo>
#include <QImageReader>

#include "platform/folders.h"

namespace {

const char* fileOf(GraphicsProvider::Icon icon) {
    using Icon = GraphicsProvider::Icon;
    switch (icon) {
        case Icon::WaitingBadge:
            return "icons/waiting_badge.svg";
        case Icon::No:
            return "icons/no.svg";
        case Icon::App:
            return "icons/app_icon.svg";
        case Icon::Online:
            return "icons/online.svg";
        case Icon::Offline:
            return "icons/offline.svg";
        case Icon::Team:
            return "icons/button_cb_team.svg";
        case Icon::AccessKey:
            return "icons/button_cb_access_key.svg";
        case Icon::Survey:
            return "icons/button_cb_survey.svg";
    }
    return "";
}

const char* fileOf(GraphicsProvider::Movie movie) {
    return movie == GraphicsProvider::Movie::LargeSpinner ? "large_spinner.webp" : "";
}

// An icon made of the drawing itself lists no sizes, and panels show only those that are listed.
void addPictures(QIcon& icon, const QString& file, QIcon::Mode mode = QIcon::Normal) {
    for (const int size : {16, 22, 24, 32, 48, 64, 128, 256}) {
        QImageReader reader(file);
        reader.setScaledSize(reader.size().scaled(size, size, Qt::KeepAspectRatio));
        icon.addPixmap(QPixmap::fromImage(reader.read()), mode);
    }
}

}  // namespace

QIcon GraphicsProvider::icon(Icon icon, std::optional<Icon> whenSelected) const {
    QIcon pictures;
    addPictures(pictures, findFile(fileOf(icon)));
    if (whenSelected)
        addPictures(pictures, findFile(fileOf(*whenSelected)), QIcon::Selected);
    return pictures;
}

QIcon GraphicsProvider::waitingBadge() const {
    return QIcon(findFile(fileOf(Icon::WaitingBadge)));
}

QIcon GraphicsProvider::iconForStartOption(const std::string& name) const {
    QIcon pictures;
    if (!name.empty())
        addPictures(pictures, findFile("icons/" + name + ".svg"));
    return pictures;
}

QMovie& GraphicsProvider::findMovie(Movie movie) {
    std::unique_ptr<QMovie>& found = m_movies[{movie, m_isDark}];
    if (!found)
        found = std::make_unique<QMovie>(findFile(fileOf(movie)));
    if (found->state() != QMovie::Running)
        found->start();
    return *found;
}

QString GraphicsProvider::findFile(const std::string& name) const {
    const CDir base = CEnvironment::GetBaseDir();
    for (const std::string folder : {"pixmaps/darkmode/", "pixmaps/"}) {
        const QString file = QString::fromStdString((base / (folder + name)).path());
        if ((m_isDark || folder == "pixmaps/") && QFileInfo(file).isFile())
            return file;
    }
    return {};
}
