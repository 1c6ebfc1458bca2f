#pragma once

#include <atomic>
#include <deque>
#include <list>
#include <mutex>
#include <set>

#include "host/desktop/duplication.h"
#include "host/desktop/input.h"
#include "host/desktop/screen.h"
#include "host/desktop/sound.h"

// What a test scripts in place of a machine's displays, input and sound.
namespace host {

// Those who want to be called back. When a call's handle has been destroyed it doesn't run any
// more.
template <class... Args>
class Callbacks {
public:
    using Call = std::function<void(Args...)>;

    std::shared_ptr<void> add(Call call) {
        const std::lock_guard lock(m_shared->mutex);
        m_shared->calls.push_back(std::move(call));
        return {&m_shared->calls.back(), [shared = m_shared](Call* which) {
                    const std::lock_guard removing(shared->mutex);
                    shared->calls.remove_if([&](const Call& other) { return &other == which; });
                }};
    }
    void call(Args... args) {
        const std::lock_guard lock(m_shared->mutex);
        for (const Call& call : m_shared->calls)
            call(args...);
    }

private:
    struct Shared {
        std::recursive_mutex mutex;
        std::list<Call> calls;
    };
    const std::shared_ptr<Shared> m_shared = std::make_shared<Shared>();
};

class ScriptedAppVisibility : public AppVisibility {
public:
    bool isAppVisible(std::string_view display) override {
        const std::lock_guard lock(m_mutex);
        return display == m_display;
    }
    bool isLauncherVisible() override { return m_launcher; }
    std::shared_ptr<void> watch(std::function<void(std::string, bool)> onApp,
                                std::function<void(bool)> onLauncher) override;

    void showApp(const std::string& display, bool visible);
    void showLauncher(bool visible);

private:
    std::mutex m_mutex;
    std::string m_display;
    std::atomic<bool> m_launcher = false;
    Callbacks<std::string, bool> m_onApp;
    Callbacks<bool> m_onLauncher;
};

// The screen of a test, from its creation to its end.
//
//     host::MemoryScreen screen;
//     screen.displays = {{.name = R"(\\.\DISPLAY1)", .area = {0, 0, 1920, 1080}, .primary = true}};
//     screen.painted = {{{0, 0, 960, 540}, 0xFF0000}};
class MemoryScreen {
public:
    MemoryScreen();
    ~MemoryScreen() { useScreen(nullptr); }
    MemoryScreen(const MemoryScreen&) = delete;
    MemoryScreen& operator=(const MemoryScreen&) = delete;

    std::vector<Display> displays;
    std::vector<std::pair<Rect, uint32_t>> painted;  // the last one lies on top
    std::function<void()> onGrab;                    // while the screen is being copied
    std::pair<int, ErrorCode> probe;
    PixelBits pixelBits;
    std::vector<Cursor> cursor;  // the frames of the one that shows
    std::pair<int, int> pointer;
    std::vector<Window> windows;
    uint64_t foregroundWindow = 0;
    std::shared_ptr<ScriptedAppVisibility> appVisibility;
    Callbacks<> displaysChanged;
};

// Moves the pointer of a MemoryScreen, or fails to.
class RecordedPointer : public PointerSink {
public:
    explicit RecordedPointer(MemoryScreen& screen) : m_screen(screen) {}

    ErrorCode send(const PointerInput& input) override;

    std::vector<PointerInput> sent;
    bool isStuck = false;

private:
    MemoryScreen& m_screen;
};

// Knows the American layout and what is special about the Turkish one.
class RecordedKeyboard : public Keyboard {
public:
    void send(const KeyInput& input) override;
    bool isDown(int key) override { return down.contains(key); }
    bool isToggled(int key) override { return toggled.contains(key); }
    uint16_t layout() override { return language; }
    bool isTypingHangul() override { return hangul; }
    int keyOf(char16_t character, uint16_t layout) override;
    char16_t characterOf(int key, int modifiers, uint16_t layout) override;
    uint8_t scanCodeOf(int key, uint16_t) override { return uint8_t(key / 2); }

    std::vector<KeyInput> sent;
    std::set<int> down;
    std::set<int> toggled;
    uint16_t language = 0x0409;
    bool hangul = false;
};

class ScriptedSound : public SoundDevices {
public:
    Result<std::unique_ptr<PlayedSound>> play() override;
    RecordingDevices recording() override;
    Result<std::shared_ptr<void>> onChange(std::function<void()> call) override;

    void setRecording(RecordingDevices devices);
    void addPacket(SoundPacket packet);

    // Set these before anything is recorded.
    ErrorCode playFailure = 0;
    ErrorCode nextFailure = 0;
    ErrorCode noticeFailure = 0;

private:
    class Played;

    std::mutex m_mutex;
    RecordingDevices m_recording;
    std::deque<SoundPacket> m_packets;
    Callbacks<> m_changed;
};

class ScriptedDuplication : public Duplication {
public:
    struct Output : DisplayOutput {
        int format = Texture::Bgra;
        bool canConvert = true;
        std::deque<Result<DisplayFrame>> frames = {};  // then nothing changes any more
    };

    Result<std::vector<DisplayOutput>> outputs() override;
    Result<std::shared_ptr<GraphicsDevice>> device(int adapter) override;
    Result<std::unique_ptr<DuplicatedOutput>> duplicate(const DisplayOutput& output,
                                                        GraphicsDevice& device) override;

    std::list<Output> scripted;
    std::shared_ptr<GraphicsDevice> adapter = std::make_shared<GraphicsDevice>();

private:
    class Duplicated;
};

}  // namespace host
