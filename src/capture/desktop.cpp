#include "capture/desktop.h"

#include <algorithm>
#include <limits>
#include <map>

#include "host/desktop/screen.h"
#include "log/log.h"
#include "text/escaped_text.h"

namespace nspw {

namespace {

using host::Display;

std::vector<Display> displays() {
    return host::screen().displays();
}

// Null: there is no such display.
const Display* find(const std::vector<Display>& displays, const std::string& name) {
    const auto found = std::ranges::find_if(displays, [&](const Display& display) {
        return name.empty() || name == kWholeDesktopName ? display.primary : display.name == name;
    });
    return found == displays.end() ? nullptr : &*found;
}

Rectangle rectangleOf(const Display& display) {
    Rectangle area = toRectangle(display.area);
    area.width &= ~1;
    return area;
}

template <class T>
T limited(int number) {
    return T(std::clamp<int>(number, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
}

}  // namespace

Rectangle toRectangle(const host::Rect& rect) {
    return {limited<int16_t>(rect.x), limited<int16_t>(rect.y), limited<uint16_t>(rect.width),
            limited<uint16_t>(rect.height)};
}

std::unique_ptr<Desktop> createDesktopWin(ev::ContextInterface* context) {
    return std::make_unique<Desktop>(context);
}

std::vector<std::string> Desktop::displayNames() const {
    std::vector<std::string> names;
    for (const Display& display : displays())
        names.push_back(display.name);
    return names;
}

std::vector<std::string> Desktop::displayNamesWithDesktop() const {
    std::vector<std::string> names = displayNames();
    if (!names.empty())
        names.push_back(kWholeDesktopName);
    return names;
}

std::string Desktop::primaryDisplayName() const {
    const auto all = displays();
    const Display* primary = find(all, "");
    return primary ? primary->name : "";
}

Rectangle Desktop::displayRect(const std::string& name) const {
    if (name == kWholeDesktopName)
        return desktopRegion().boundingBox();
    const auto all = displays();
    const Display* display = find(all, name);
    return display ? rectangleOf(*display) : Rectangle();
}

// All displays together have the scale of the primary one.
int Desktop::displayScalePercent(const std::string& name) const {
    const auto all = displays();
    const Display* display = find(all, name);
    return std::max(display ? display->dpi * 100 / 96 : 0, 100);
}

Region Desktop::desktopRegion() const {
    Region region;
    for (const Display& display : displays())
        region.unite(rectangleOf(display));
    return region;
}

std::string Desktop::displayListText() const {
    std::map<std::string, std::string> list;
    for (const std::string& name : displayNamesWithDesktop()) {
        const Rectangle area = displayRect(name);
        list[name] = mapToEscapedText({{"h", std::to_string(area.height)},
                                       {"s", std::to_string(displayScalePercent(name))},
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
