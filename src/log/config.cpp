#include "log/config.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>

#include "host/clock.h"
#include "log/writer.h"
#include "text/strings.h"

namespace fs = std::filesystem;
using std::chrono::microseconds;

namespace tavlo {

namespace {

using Keys = std::map<std::string, std::string, IgnoreCase>;
using Sections = std::vector<std::pair<std::string, Keys>>;

fs::path currentFolder() {
    std::error_code deleted;
    return fs::current_path(deleted);
}

// Used only within Writer::change().
struct Settings {
    const std::string startTime =
        localTimeText(std::chrono::floor<std::chrono::seconds>(host::wallTime()));
    const fs::path startFolder = currentFolder();
    std::string builtin;
    std::string path;
    fs::file_time_type modified;
    std::map<std::string, LineWriterFactory, std::less<>> factories;
};

Settings& settings() {
    static Settings& settings = *new Settings;  // the writer's thread may outlive static objects
    return settings;
}

std::atomic<microseconds> nextCheck{microseconds(0)};

constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";

void parse(std::istream& text, Sections& sections) {
    Keys* keys = nullptr;
    for (std::string whole; std::getline(text, whole);) {
        std::string_view line = trim(whole);
        if (line.starts_with(byteOrderMark))
            line.remove_prefix(byteOrderMark.size());
        const size_t equals = line.find('=');
        if (line.starts_with('[') && line.ends_with(']')) {
            const std::string name = toLower(std::string(line.substr(1, line.size() - 2)));
            auto found = std::ranges::find(sections, name, &Sections::value_type::first);
            if (found == sections.end())
                found = sections.insert(found, {name, {}});
            keys = &found->second;
        } else if (keys && equals != line.npos && !line.starts_with(';') &&
                   !line.starts_with('#')) {
            (*keys)[std::string(trim(line.substr(0, equals)))] = trim(line.substr(equals + 1));
        }
    }
}

// Makes the outlet of one section and collects what is wrong with it.
class OutletMaker {
public:
    // With a substitute no outlet is made for a file that this user may not write.
    OutletMaker(const std::string& section, Keys keys, bool hasSubstitute,
                std::vector<std::string>& problems)
        : m_section(section),
          m_keys(std::move(keys)),
          m_hasSubstitute(hasSubstitute),
          m_problems(problems) {}

    Outlet make() {
        Outlet outlet;
        outlet.style.prefix = number("include_prefix", 1);
        outlet.style.program = number("include_program", 1);
        outlet.style.subseconds = int(number("subseconds", 0));
        outlet.announcements = number("announcements", 1);
        outlet.levels.fill(level("category.all"));
        for (size_t category = 0; category < categoryCount; ++category) {
            const std::string key = "category." + std::string(nameOf(Category(category)));
            if (m_keys.contains(key))
                outlet.levels[category] = level(key);
        }
        try {
            chooseSink(outlet);
        } catch (const std::exception& error) {
            complain(error.what());
        }
        for (const auto& [key, value] : m_keys)
            if (!startsWith(key, "category.", false))
                complain("unknown key " + key);
        return outlet;
    }

private:
    void chooseSink(Outlet& outlet) {
        const Rotation rotation{number("rotate_size", 0), number("rotate_count", 5)};
        const std::string output = take("output");
        if (output == "syslog") {
            outlet.sink = makeSyslogSink();
        } else if (output == "stdout" || output == "stderr") {
            outlet.sink = makeStreamSink(output == "stdout" ? STDOUT_FILENO : STDERR_FILENO);
        } else if (output.empty()) {
            complain("no output");
        } else if (!chooseRegisteredSink(outlet, output)) {
            const std::string file = settings().startFolder / tavloExpandPathVariables(output);
            if (openLogFile(file))
                outlet.file = file;
            else if (errno == EACCES && m_hasSubstitute)
                return;
            else
                complain("can't write to " + file);
            outlet.sink = makeFileSink(file, rotation);
        }
    }

    bool chooseRegisteredSink(Outlet& outlet, std::string_view output) {
        for (const auto& [prefix, make] : settings().factories) {
            if (!output.starts_with(prefix))
                continue;
            outlet.sink = makeSink(make(output.substr(prefix.size())));
            return true;
        }
        return false;
    }

    std::string take(const std::string& key) {
        const auto node = m_keys.extract(key);
        return node ? node.mapped() : std::string();
    }

    size_t number(const std::string& key, size_t fallback) {
        const std::string text = take(key);
        const auto value = wholeNumber<size_t>(text);
        if (!value && !text.empty())
            complain(key + " is no number: " + text);
        return value.value_or(fallback);
    }

    Level level(const std::string& key) {
        const std::string text = take(key);
        const auto level = levelOf(text);
        if (!level && !text.empty())
            complain(key + " is no level: " + text);
        return level.value_or(Level::NONE);
    }

    void complain(const std::string& problem) {
        m_problems.push_back("[" + m_section + "] " + problem);
    }

    const std::string& m_section;
    Keys m_keys;
    const bool m_hasSubstitute;
    std::vector<std::string>& m_problems;
};

void removeConfigured(std::vector<Outlet>& outlets) {
    std::erase_if(outlets, [](const Outlet& outlet) { return outlet.isConfigured; });
}

// The time of a file that doesn't exist is the earliest.
fs::file_time_type modificationTime(const std::string& path) {
    std::error_code missing;
    return fs::last_write_time(path, missing);
}

std::vector<std::string> readAgain(std::vector<Outlet>& outlets) {
    std::vector<std::string> problems;
    Settings& current = settings();
    // Before the reading: a file that is still being written will have a later one.
    current.modified = modificationTime(current.path);
    Sections sections;
    std::istringstream builtin(current.builtin);
    parse(builtin, sections);
    std::ifstream file(current.path);
    parse(file, sections);
    if (!file.is_open() && current.modified != fs::file_time_type::min())
        problems.push_back("can't read " + current.path);

    removeConfigured(outlets);
    const auto users = std::ranges::stable_partition(
        sections, [](const auto& section) { return section.first != "tavlo/users"; });
    bool hasFile = false;
    for (const auto& [name, keys] : sections) {
        if (!name.starts_with("tavlo/") || (hasFile && name == "tavlo/users"))
            continue;
        Outlet outlet = OutletMaker(name, keys, !users.empty(), problems).make();
        hasFile |= !outlet.file.empty();
        if (outlet.sink)
            outlets.push_back(std::move(outlet));
    }
    return problems;
}

// Problems go to standard error, too: an outlet that should show them may be what is wrong.
void announce(const std::string& path, const std::vector<std::string>& problems) {
    const auto push = [](Level level, const std::string& text) {
        Writer::instance().push(Category::NONE, level, text, Writer::Audience::Announcements);
    };
    push(Level::INFO, "log configuration: " + path);
    for (const std::string& problem : problems) {
        push(Level::WARNING, problem);
        fprintf(stderr, "%s: %s\n", path.c_str(), problem.c_str());
    }
}

}  // namespace

void flush() {
    Writer::instance().flush();
}

void registerOutlet(std::string_view prefix, LineWriterFactory make) {
    Writer::instance().change([&](auto&, auto&) {
        settings().factories.insert_or_assign(std::string(prefix), std::move(make));
    });
}

}  // namespace tavlo

using tavlo::LineFormat;
using tavlo::Outlet;
using tavlo::Writer;

void tavloInitialize() {
    Writer::instance().change([](std::vector<Outlet>& outlets, LineFormat&) {
        tavlo::removeConfigured(outlets);
        tavlo::settings().path.clear();
    });
}

void tavloReadConfig(std::string_view path) {
    std::vector<std::string> problems;
    Writer::instance().change([&](std::vector<Outlet>& outlets, LineFormat&) {
        tavlo::settings().path = path;
        problems = tavlo::readAgain(outlets);
    });
    tavlo::announce(std::string(path), problems);
}

void tavloCheckConfigReload() {
    const microseconds now = host::monotonicTime();
    if (now < tavlo::nextCheck.load())
        return;
    tavlo::nextCheck = now + std::chrono::seconds(10);

    std::string path;
    std::vector<std::string> problems;
    Writer::instance().change([&](std::vector<Outlet>& outlets, LineFormat&) {
        const auto& current = tavlo::settings();
        const auto modified = tavlo::modificationTime(current.path);
        // A file that has gone may be about to be replaced.
        if (modified == fs::file_time_type::min() || modified == current.modified)
            return;
        path = current.path;
        problems = tavlo::readAgain(outlets);
    });
    if (!path.empty())
        tavlo::announce(path, problems);
}

std::string tavloGetBuiltinConfig() {
    std::string text;
    Writer::instance().change([&](auto&, auto&) { text = tavlo::settings().builtin; });
    return text;
}

void tavloSetBuiltinConfig(std::string_view text) {
    Writer::instance().change([&](auto&, auto&) { tavlo::settings().builtin = text; });
}

void tavloSetProcessTag(std::string_view tag) {
    Writer::instance().change([&](auto&, LineFormat& format) { format.setTag(tag); });
}

std::vector<std::string> tavloGetLogFilePaths() {
    std::vector<std::string> paths;
    Writer::instance().change([&](std::vector<Outlet>& outlets, LineFormat&) {
        for (const Outlet& outlet : outlets)
            if (!outlet.file.empty())
                paths.push_back(outlet.file);
    });
    return paths;
}

std::string tavloLogFileBeside(std::string_view suffix, tavlo::Level level) {
    const std::vector<std::string> logs = tavloGetLogFilePaths();
    if (logs.empty() || !tavlo::isEnabled(tavlo::Category::NONE, level))
        return {};
    fs::path log(logs[0]);
    const std::string extension = log.extension();
    return log.replace_extension().string() + std::string(suffix) + extension;
}

std::string tavloExpandPathVariables(std::string_view path) {
    const std::string& start = tavlo::settings().startTime;  // "20240229 09:05:07"
    const std::string date = start.substr(0, 8);
    const std::string time = start.substr(9, 2) + start.substr(12, 2) + start.substr(15, 2);
    std::string result(path);
    const std::pair<std::string_view, std::string> variables[] = {
        {"$START_DATETIME", date + "-" + time}, {"$START_TIME", time}, {"$START_DATE", date}};
    for (const auto& [name, value] : variables)
        for (size_t at; (at = result.find(name)) != result.npos;)
            result.replace(at, name.size(), value);
    return result;
}
