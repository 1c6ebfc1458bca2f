#pragma once

#include <QIcon>
#include <QMovie>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

// The pictures of the user interface, from the folder "pixmaps" beside the program. One whose file
// is missing is empty.
//
// The application has one; see HarlApplication::graphics().
class GraphicsProvider {
public:
    enum class Icon {
        WaitingBadge = 1,
        No,
        App,
        Online,
        Offline,
        Team,  // these are on the buttons of the callback wizard
        AccessKey,
        Survey,
    };
    enum class Movie { LargeSpinner = 1 };

    // With `whenSelected` it has another picture where the user has selected what it stands for.
    QIcon icon(Icon icon, std::optional<Icon> whenSelected = {}) const;
    // For an action that waits or works. It is drawn only where it is painted onto an icon.
    QIcon waitingBadge() const;
    // One that stands with an option by which an action can be started, by the name of its file.
    QIcon iconForStartOption(const std::string& name) const;
    // Runs, and is shared by all who show it.
    QMovie& findMovie(Movie movie);

    // Prefers the pictures made for dark windows, where there are any.
    void setDarkMode(bool dark) { m_isDark = dark; }

private:
    QString findFile(const std::string& name) const;

    bool m_isDark = false;
    std::map<std::pair<Movie, bool>, std::unique_ptr<QMovie>> m_movies;  // by darkness, too
};
