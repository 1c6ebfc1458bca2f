#include "capture/desktop.h"

#include <algorithm>
#include <limits>
#include <map>

#include "host/desktop/screen.h"
#include "log/log.h"
#include "platform/environment.h"
#include "text/escaped_text.h"

namespace nspw {

namespace {

using host::Display;

template <class T>
T limited(int number) {
    return T(std::clamp<int>(number, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
}

}  // namespace

Rectangle toRectangle(const host::Rect& rect) {
    return {limited<int16_t>(rect.x), limited<int16_t>(rect.y), limited<uint16_t>(rect.width),
            limited<uint16_t>(rect.height)};
}

namespace {

// The displays of one moment.
class Displays {
public:
    std::vector<std::string> names() const {
        std::vector<std::string> names;
        for (const Display& display : m_all)
            names.push_back(display.name);
        return names;
    }
    std::vector<std::string> namesWithDesktop() const {
        std::vector<std::string> names = this->names();
        if (!names.empty())
            names.push_back(kWholeDesktopName);
        return names;
    }
    std::string primaryName() const {
        const Display* const primary = find("");
        return primary ? primary->name : "";
    }
    Region region() const {
        Region region;
        for (const Display& display : m_all)
            region.unite(rectangleOf(display));
        return region;
    }
    Rectangle rectangle(const std::string& name) const {
        if (name == kWholeDesktopName)
            return region().boundingBox();
        const Display* const display = find(name);
        return display ? rectangleOf(*display) : Rectangle();
    }
    // All displays together have the scale of the primary one.
    int scalePercent(const std::string& name) const {
        const Display* const display = find(name == kWholeDesktopName ? "" : name);
        return std::max(display ? display->dpi * 100 / 96 : 0, 100);
    }

private:
    static Rectangle rectangleOf(const Display& display) {
        Rectangle area = toRectangle(display.area);
        area.width &= ~1;
        return area;
    }
    // Null: there is no such display.
    const Display* find(const std::string& name) const {
        const auto found = std::ranges::find_if(m_all, [&](const Display& display) {
            return name.empty() ? display.primary : display.name == name;
        });
        return found == m_all.end() ? nullptr : &*found;
    }

    const std::vector<Display> m_all = host::screen().displays();
};

}  // namespace

std::unique_ptr<Desktop> createDesktopWin(ev::ContextInterface* context) {
    return std::make_unique<Desktop>(context);
}

bool Desktop::hasGraphicalShell() const {
    return !CEnvironment::GetServerLevel();
}

std::vector<std::string> Desktop::displayNames() const {
    return Displays().names();
}

std::vector<std::string> Desktop::displayNamesWithDesktop() const {
    return Displays().namesWithDesktop();
}

std::string Desktop::primaryDisplayName() const {
    return Displays().primaryName();
}

Rectangle Desktop::displayRect(const std::string& name) const {
    return Displays().rectangle(name);
}

int Desktop::displayScalePercent(const std::string& name) const {
    return Displays().scalePercent(name);
}

Region Desktop::desktopRegion() const {
    return Displays().region();
}

std::string Desktop::displayListText() const {
    const Displays displays;
    std::map<std::string, std::string> list;
    for (const std::string& name : displays.namesWithDesktop()) {
        const Rectangle area = displays.rectangle(name);
        list[name] = mapToEscapedText({{"h", std::to_string(area.height)},
                                       {"s", std::to_string(displays.scalePercent(name))},
                                       {"w", std::to_string(area.width)},
                                       {"x", std::to_string(area.x)},
                                       {"y", std::to_string(area.y)}});
    }
    return mapToEscapedText(list);
}

bool isInputDesktop() {
    const auto input = host::inputDesktop();
    // The user is logging off, and there is no other desktop any more.
    constexpr host::ErrorCode loggingOff = 624;
    if (input.code() == loggingOff)
        return true;
    if (!input) {
        LOGF(NSPW, WARNING, "IDS OID (%u)\n", input.code());
        return false;
    }
    return *input == host::threadDesktop();
}

bool switchToInputDesktop() {
    if (isInputDesktop())
        return true;
    const auto input = host::inputDesktop();
    if (!input) {
        LOGF(NSPW, WARNING, "SID OID (%u)\n", input.code());
        return false;
    }
    if (const host::ErrorCode error = host::enterDesktop(*input)) {
        LOGF(NSPW, WARNING, "SID STD (%u)\n", error);
        return false;
    }
    return true;
}

}  // namespace nspw
