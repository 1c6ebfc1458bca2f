#pragma once

#include <QIcon>
#include <QMovie>
#include <map>
#include <memory>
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

    QIcon icon(Icon icon) const;
    // Runs, and is shared by all who show it.
    QMovie& findMovie(Movie movie);

    // Prefers the pictures made for dark windows, where there are any.
    void setDarkMode(bool dark) { m_isDark = dark; }

private:
    QString findFile(const char* name) const;

    bool m_isDark = false;
    std::map<std::pair<Movie, bool>, std::unique_ptr<QMovie>> m_movies;  // by darkness, too
};
