#include "host/desktop/testing.h"

#include <algorithm>

namespace host {

std::shared_ptr<void> ScriptedAppVisibility::watch(std::function<void(std::string, bool)> onApp,
                                                   std::function<void(bool)> onLauncher) {
    using Both = std::pair<std::shared_ptr<void>, std::shared_ptr<void>>;
    return std::make_shared<Both>(m_onApp.add(std::move(onApp)),
                                  m_onLauncher.add(std::move(onLauncher)));
}

void ScriptedAppVisibility::showApp(const std::string& display, bool visible) {
    {
        const std::lock_guard lock(m_mutex);
        m_display = visible ? display : "";
    }
    m_onApp.call(display, visible);
}

void ScriptedAppVisibility::showLauncher(bool visible) {
    m_launcher = visible;
    m_onLauncher.call(visible);
}

namespace {

class MemoryView : public Screen {
public:
    explicit MemoryView(MemoryScreen& memory) : m_memory(memory) {}

    std::vector<Display> displays() override { return m_memory.displays; }
    std::pair<int, ErrorCode> probe() override { return m_memory.probe; }
    PixelBits pixelBits() override { return m_memory.pixelBits; }
    ErrorCode grab(const Rect& from, const Pixels& to, bool smooth) override;
    Result<Cursor> cursor(int frame) override {
        if (m_memory.cursor.empty())
            return Failure{Error::NotFound};
        Cursor cursor = m_memory.cursor[size_t(frame) % m_memory.cursor.size()];
        cursor.frames = int(m_memory.cursor.size());
        return cursor;
    }
    Result<std::pair<int, int>> pointer() override { return m_memory.pointer; }
    std::vector<Window> windows() override { return m_memory.windows; }
    std::optional<Window> window(uint64_t id) override {
        const auto found = std::ranges::find(m_memory.windows, id, &Window::id);
        return found == m_memory.windows.end() ? std::nullopt : std::optional(*found);
    }
    uint64_t foregroundWindow() override { return m_memory.foregroundWindow; }
    Picture icon(uint64_t) override { return {}; }
    std::shared_ptr<void> onDisplaysChanged(std::function<void()> call) override {
        return m_memory.displaysChanged.add(std::move(call));
    }
    std::shared_ptr<AppVisibility> appVisibility() override { return m_memory.appVisibility; }

private:
    uint32_t colourAt(int x, int y) const {
        for (auto paint = m_memory.painted.rbegin(); paint != m_memory.painted.rend(); ++paint) {
            const Rect& area = paint->first;
            if (x >= area.x && y >= area.y && x < area.x + area.width && y < area.y + area.height)
                return paint->second;
        }
        return 0;
    }

    MemoryScreen& m_memory;
};

ErrorCode MemoryView::grab(const Rect& from, const Pixels& to, bool) {
    if (m_memory.onGrab)
        m_memory.onGrab();
    if (const auto forced = forcedFailure("screen.grab"))
        return *forced;
    if (from.intersect(areaOf(m_memory.displays)) != from)
        return Error::BadParameter;
    for (int y = 0; y < to.height; ++y) {
        uint8_t* pixel = to.rows + ptrdiff_t(y) * to.stride;
        for (int x = 0; x < to.width; ++x) {
            const uint32_t colour =
                colourAt(from.x + x * from.width / to.width, from.y + y * from.height / to.height);
            for (const int shift : {0, 8, 16, 24})
                *pixel++ = uint8_t(colour >> shift);
        }
    }
    return Error::None;
}

}  // namespace

MemoryScreen::MemoryScreen() {
    useScreen(std::make_unique<MemoryView>(*this));
}

ErrorCode RecordedPointer::send(const PointerInput& input) {
    sent.push_back(input);
    if (isStuck || m_screen.displays.empty())
        return Error::None;
    const Rect& area = m_screen.displays.front().area;
    const auto pixel = [](int position, int size) { return (position * size + 65534) / 65535; };
    m_screen.pointer = {area.x + pixel(input.x, area.width), area.y + pixel(input.y, area.height)};
    return Error::None;
}

void RecordedKeyboard::send(const KeyInput& input) {
    sent.push_back(input);
    constexpr int capsLock = 20, numLock = 144;
    if (!input.down) {
        down.erase(input.key);
    } else if (down.insert(input.key).second && (input.key == capsLock || input.key == numLock)) {
        if (!toggled.erase(input.key))
            toggled.insert(input.key);
    }
}

namespace {

struct KeyLabels {
    int key;
    char16_t plain, shifted;
};

constexpr std::u16string_view shiftedDigits = u")!@#$%^&*(";
constexpr std::array<KeyLabels, 12> symbols{{{32, ' ', ' '},
                                             {186, ';', ':'},
                                             {187, '=', '+'},
                                             {188, ',', '<'},
                                             {189, '-', '_'},
                                             {190, '.', '>'},
                                             {191, '/', '?'},
                                             {192, '`', '~'},
                                             {219, '[', '{'},
                                             {220, '\\', '|'},
                                             {221, ']', '}'},
                                             {222, '\'', '"'}}};

KeyLabels labelsOf(int key, uint16_t layout) {
    constexpr uint16_t turkish = 0x041F;
    if (layout == turkish && key == 222)
        return {key, 'i', 0x130};
    if (layout == turkish && key == 'I')
        return {key, 0x131, 'I'};
    if (key >= 'A' && key <= 'Z')
        return {key, char16_t(key + 32), char16_t(key)};
    if (key >= '0' && key <= '9')
        return {key, char16_t(key), shiftedDigits[size_t(key - '0')]};
    const auto* found = std::ranges::find(symbols, key, &KeyLabels::key);
    return found == symbols.end() ? KeyLabels{key, 0, 0} : *found;
}

}  // namespace

int RecordedKeyboard::keyOf(char16_t character, uint16_t layout) {
    for (int key = 1; character && key < 256; ++key) {
        const KeyLabels labels = labelsOf(key, layout);
        if (character == labels.plain)
            return key;
        if (character == labels.shifted)
            return key | Shift << 8;
    }
    return -1;
}

char16_t RecordedKeyboard::characterOf(int key, int modifiers, uint16_t layout) {
    const KeyLabels labels = labelsOf(key, layout);
    return modifiers & (Control | Alt) ? 0 : modifiers & Shift ? labels.shifted : labels.plain;
}

class ScriptedSound::Played : public PlayedSound {
public:
    explicit Played(ScriptedSound& sound) : m_sound(sound) {}

    Result<std::optional<SoundPacket>> next() override {
        const std::lock_guard lock(m_sound.m_mutex);
        if (m_sound.nextFailure)
            return Failure{m_sound.nextFailure};
        if (m_sound.m_packets.empty())
            return std::optional<SoundPacket>();
        std::optional packet = std::move(m_sound.m_packets.front());
        m_sound.m_packets.pop_front();
        return packet;
    }

private:
    ScriptedSound& m_sound;
};

Result<std::unique_ptr<PlayedSound>> ScriptedSound::play() {
    if (playFailure)
        return Failure{playFailure};
    return std::unique_ptr<PlayedSound>(std::make_unique<Played>(*this));
}

RecordingDevices ScriptedSound::recording() {
    const std::lock_guard lock(m_mutex);
    return m_recording;
}

Result<std::shared_ptr<void>> ScriptedSound::onChange(std::function<void()> call) {
    if (noticeFailure)
        return Failure{noticeFailure};
    return m_changed.add(std::move(call));
}

void ScriptedSound::setRecording(RecordingDevices devices) {
    {
        const std::lock_guard lock(m_mutex);
        m_recording = std::move(devices);
    }
    m_changed.call();
}

void ScriptedSound::addPacket(SoundPacket packet) {
    const std::lock_guard lock(m_mutex);
    m_packets.push_back(std::move(packet));
}

class ScriptedDuplication::Duplicated : public DuplicatedOutput {
public:
    explicit Duplicated(Output& output) : m_output(output) {}

    int format() const override { return m_output.format; }
    bool canConvert() const override { return m_output.canConvert; }
    Result<DisplayFrame> next(std::chrono::milliseconds) override {
        if (m_output.frames.empty())
            return Failure{Error::TimedOut};
        auto frame = std::move(m_output.frames.front());
        m_output.frames.pop_front();
        return frame;
    }

private:
    Output& m_output;
};

Result<std::vector<DisplayOutput>> ScriptedDuplication::outputs() {
    return std::vector<DisplayOutput>(scripted.begin(), scripted.end());
}

Result<std::shared_ptr<GraphicsDevice>> ScriptedDuplication::device(int) {
    return adapter;
}

Result<std::unique_ptr<DuplicatedOutput>> ScriptedDuplication::duplicate(
    const DisplayOutput& output, GraphicsDevice&) {
    const auto found = std::ranges::find(scripted, output.name, &Output::name);
    return std::unique_ptr<DuplicatedOutput>(std::make_unique<Duplicated>(*found));
}

}  // namespace host
