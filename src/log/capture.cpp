#include <algorithm>
#include <mutex>

#include "log/config.h"
#include "log/writer.h"

namespace tavlo {

struct Capture::Lines : Sink {
    void write(Level, std::string_view line) override {
        const std::lock_guard lock(mutex);
        texts.emplace_back(line);
    }

    std::mutex mutex;
    std::vector<std::string> texts;
};

Capture::Capture(Category category, Level level) : m_lines(std::make_shared<Lines>()) {
    Outlet outlet;
    outlet.sink = m_lines;
    outlet.levels[size_t(category)] = level;
    outlet.style.prefix = false;
    outlet.announcements = false;
    outlet.isConfigured = false;
    Writer::instance().change(
        [&](std::vector<Outlet>& outlets, LineFormat&) { outlets.push_back(std::move(outlet)); });
}

Capture::~Capture() {
    Writer::instance().change([this](std::vector<Outlet>& outlets, LineFormat&) {
        std::erase_if(outlets, [this](const Outlet& outlet) { return outlet.sink == m_lines; });
    });
}

std::vector<std::string> Capture::texts() const {
    flush();
    const std::lock_guard lock(m_lines->mutex);
    return m_lines->texts;
}

bool Capture::contains(std::string_view part) const {
    return std::ranges::any_of(
        texts(), [part](const std::string& text) { return text.find(part) != text.npos; });
}

}  // namespace tavlo
