/*
 * Runs the screen, the pointer and the keyboard against a desktop that is played on a private
 * D-Bus. A WaylandDesktop starts the daemon, points the environment to it, takes the names of the
 * services to play and answers calls on a thread of its own. The tests steer it by its atomics and
 * compare what it has noted with what they sent. It has to exist before the code under test opens
 * its bus, as that finds it by the environment.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <thread>

#include "host/desktop/session_bus.h"
#include "host/desktop/test_x_server.h"
#include "host/desktop/testing.h"
#include "host/desktop/wayland_screen.h"
#include "host/files.h"
#include "host/process.h"
#include "host/session.h"
#include "host/testing.h"

namespace {

using nlohmann::json;
using namespace std::chrono_literals;
using testing::ElementsAre;

// The names alone decide which desktop is played: answer() knows the calls of both, and an empty
// list makes one that offers neither.
const std::vector<std::string> gnome = {"org.gnome.Mutter.DisplayConfig",
                                        "org.gnome.Mutter.ScreenCast",
                                        "org.gnome.Mutter.RemoteDesktop"};
const std::vector<std::string> kde = {"org.kde.KWin.ScreenShot2"};

// Answers on a bus of its own as a desktop does. GNOME has two monitors side by side, and notes how
// it is operated; KDE is green on the left and blue on the right.
class WaylandDesktop {
public:
    explicit WaylandDesktop(const std::vector<std::string>& services) {
        const std::string address = "unix:path=" + m_socket;
        m_daemon = *host::start(
            {"dbus-daemon", "--session", "--nofork", "--nopidfile", "--address=" + address});
        setenv("DBUS_SESSION_BUS_ADDRESS", address.c_str(), 1);
        setenv("WAYLAND_DISPLAY", "wayland-test", 1);
        // The daemon needs a while to open its socket. A connection that failed stays null, so
        // each try makes a new one.
        host::waitUntil(host::Wait{10s}, [this](auto) {
            std::this_thread::sleep_for(5ms);
            m_bus.emplace();
            return m_bus->get() != nullptr;
        });
        // Before the names are taken, so that no call to them can arrive without somebody to
        // answer it.
        sd_bus_add_filter(m_bus->get(), nullptr, onMessage, this);
        for (const std::string& name : services)
            sd_bus_request_name(m_bus->get(), name.c_str(), 0);
        // From here on m_bus belongs to this thread, as a connection of sd-bus mustn't be used by
        // two at once. That is why narrow() opens its own.
        m_thread = std::thread([this] {
            while (!m_isOver) {
                // 0 means that nothing is left to do. The wait ends after 10 ms at the latest, so
                // that m_isOver is noticed.
                if (sd_bus_process(m_bus->get(), nullptr) == 0)
                    sd_bus_wait(m_bus->get(), 10'000);
            }
        });
    }
    ~WaylandDesktop() {
        m_isOver = true;
        // The thread uses the connection, so it has to end before the daemon does.
        m_thread.join();
        unsetenv("WAYLAND_DISPLAY");
        unsetenv("DBUS_SESSION_BUS_ADDRESS");
        host::kill(m_daemon);
        // Collects the ended process, which would otherwise stay as a zombie.
        [[maybe_unused]] const auto ended = host::waitFor(m_daemon, {});
    }

    // What it was told since the last time.
    std::vector<std::string> takeEvents() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_events, {});
    }

    void narrow(int width) {  // the left monitor
        // Set before the signal, so that whoever asks because of it already gets the new width.
        m_width = width;
        host::SessionBus bus;
        constexpr auto service = "org.gnome.Mutter.DisplayConfig";
        sd_bus_emit_signal(bus.get(), "/org/gnome/Mutter/DisplayConfig", service, "MonitorsChanged",
                           "");
        // Ping has no branch in answer() and gets the empty reply at its end.
        EXPECT_TRUE(bus.call({service, "/", service}, "Ping"));  // which sends that, too
    }

    // Marks the session that the test itself runs in as locked.
    void lock() { m_machine.set({{"sessions", {{{"id", host::ownSession()}, {"locked", true}}}}}); }

    // Atomic, like the others, because the tests and the answering thread share them.
    std::atomic<bool> refuses = false;  // to show itself
    std::atomic<int> sessions = 0;
    std::atomic<bool> hasEndedSession = false;  // by its user

private:
    static int onMessage(sd_bus_message* message, void* self, sd_bus_error*) {
        return static_cast<WaylandDesktop*>(self)->answer(message);
    }
    int answer(sd_bus_message* call) {
        const char* const method = sd_bus_message_get_member(call);
        // Has to come before the name is made: replies have no member, and a string can't be made
        // from null. 0 leaves the message to sd-bus.
        if (!sd_bus_message_is_method_call(call, nullptr, nullptr))
            return 0;
        const std::string name = method;
        if (name == "GetCurrentState")
            return describe(call);
        if (name == "CreateSession") {
            ++sessions;
            // A new session works again, which lets the pointer recover after its user has ended
            // the old one.
            hasEndedSession = false;
            return sd_bus_reply_method_return(call, "o", "/session");
        }
        if (name == "Get")
            return sd_bus_reply_method_return(call, "v", "s", "id");
        // Stands before the branches for the captures, so that a refusal goes before their
        // answers.
        if (refuses && (name == "RecordArea" || name.starts_with("Capture")))
            return sd_bus_reply_method_errorf(call, SD_BUS_ERROR_ACCESS_DENIED, "No");
        // Complains about the screen and not, like the refusal above, about the caller.
        if (name == "CaptureScreen")
            return sd_bus_reply_method_errorf(call, "org.kde.KWin.ScreenShot2.Error.InvalidScreen",
                                              "Invalid");
        if (name == "CaptureWorkspace")
            return copy(call);
        if (name == "RecordMonitor") {
            // The path repeats the connector, so "R" becomes "/R", and the noted events tell which
            // monitor was meant.
            const std::string stream = "/" + host::readValues(call).at(0).get<std::string>();
            return sd_bus_reply_method_return(call, "o", stream.c_str());
        }
        if (name.starts_with("Notify")) {
            // Nothing is noted then, so a test sees only what was sent again to a new session.
            if (hasEndedSession)
                return sd_bus_reply_method_errorf(call, SD_BUS_ERROR_UNKNOWN_OBJECT, "Gone");
            const std::lock_guard lock(m_mutex);
            // Cuts off "Notify" and adds the values as JSON: NotifyPointerButton with 273 and true
            // is noted as PointerButton[273,true].
            m_events.push_back(name.substr(6) + host::readValues(call).dump());
        }
        return sd_bus_reply_method_return(call, "");
    }
    static int copy(sd_bus_message* call) {
        // Half the 100 x 50 of the server for X in the test below, so a grab has to convert
        // between the two.
        constexpr uint32_t width = 50, height = 25;
        int target;
        // The options come first and have to be skipped to reach the handle. It stays the
        // message's own, so it isn't closed here.
        sd_bus_message_skip(call, "a{sv}");
        sd_bus_message_read(call, "h", &target);
        std::vector<uint32_t> pixels;
        for (uint32_t i = 0; i < width * height; ++i)
            pixels.push_back(i % width < width / 2 ? 0xFF00FF00 : 0xFF0000FF);
        EXPECT_GT(write(target, pixels.data(), pixels.size() * 4), 0);
        return sd_bus_reply_method_return(call, "a{sv}", 4, "width", "u", width, "height", "u",
                                          height, "stride", "u", width * 4, "format", "u", 6U);
    }
    int describe(sd_bus_message* call) const {
        // sd-bus reads the values by the signature alone, so their types must match it exactly: 1U
        // for u, 60.0 for d, and load() since an atomic can't be passed. The right monitor stays
        // at 1000 even when the left one is narrowed, which leaves a gap between them.
        return sd_bus_reply_method_return(
            call, "ua((ssss)a(siiddada{sv})a{sv})a(iiduba(ssss)a{sv})a{sv}", 1U,  //
            2, "L", "", "", "", 1, "", m_width.load(), 500, 60.0, 1.0, 0, 1, "is-current", "b", 1,
            0,                                                                            //
            "R", "", "", "", 1, "", 1000, 500, 60.0, 1.0, 0, 1, "is-current", "b", 1, 0,  //
            2, 0, 0, 1.0, 0U, 1, 1, "L", "", "", "", 0, 1000, 0, 1.0, 0U, 0, 1, "R", "", "", "", 0,
            1, "layout-mode", "u", 2U);
    }

    host::TestHost m_machine;
    const std::string m_socket = host::folder(host::Folder::Temp) + "bus";
    pid_t m_daemon = 0;
    std::optional<host::SessionBus> m_bus;
    std::atomic<int> m_width = 1000;
    std::mutex m_mutex;
    std::vector<std::string> m_events;
    std::atomic<bool> m_isOver = false;
    std::thread m_thread;
};

TEST(WaylandDesktop, IsOperatedByItsOwnService) {
    host::TestXServer x(2000, 500);
    WaylandDesktop desktop(gnome);
    host::MemoryScreen screen;
    screen.displays = {{.area = {0, 0, 2000, 500}, .primary = true}};

    using host::PointerInput;
    const auto pointer = host::makePointerSink();
    const uint32_t to = PointerInput::Move | PointerInput::Absolute;
    // 49151 is three quarters of the range up to 65535, so pixel 1500 of 2000. The right monitor
    // begins at 1000, which leaves 500 on it.
    EXPECT_EQ(pointer->send({49151, 0, to | PointerInput::RightDown}), host::Error::None);
    EXPECT_THAT(desktop.takeEvents(),
                ElementsAre(R"(PointerMotionAbsolute["/R",500.0,0.0])", "PointerButton[273,true]"));
    pointer->send({-3, 4, PointerInput::Move | PointerInput::ExtraUp, 2});
    // 240 is two notches of 120, and each becomes an event of its own. The vertical axis changes
    // its sign, the horizontal one keeps it.
    pointer->send({0, 0, PointerInput::Wheel, 240});
    pointer->send({0, 0, PointerInput::HorizontalWheel, 120});
    EXPECT_THAT(desktop.takeEvents(),
                ElementsAre("PointerMotionRelative[-3.0,4.0]", "PointerButton[276,false]",
                            "PointerAxisDiscrete[0,-1]", "PointerAxisDiscrete[0,-1]",
                            "PointerAxisDiscrete[1,1]"));

    const int sessions = desktop.sessions;
    desktop.hasEndedSession = true;
    // The first try is answered with "Gone". That the send still succeeds, and is noted once,
    // shows that it was repeated in a new session.
    EXPECT_EQ(pointer->send({0, 0, to}), host::Error::None);
    EXPECT_THAT(desktop.takeEvents(), ElementsAre(R"(PointerMotionAbsolute["/L",0.0,0.0])"));
    EXPECT_GT(desktop.sessions, sessions);

    desktop.narrow(500);
    EXPECT_EQ(host::waitUntil(host::Wait{10s},
                              [&](auto) {
                                  // 19660 of 65535 is pixel 600 of 2000. The left monitor now ends
                                  // at 500 and the right one begins at 1000. Until the sink has
                                  // heard of that, it still sends a motion, so this is tried
                                  // again.
                                  pointer->send({19660, 0, to});
                                  return desktop.takeEvents().empty();
                              }),
              host::Error::None);  // there is nothing at 600

    const auto keyboard = host::makeKeyboard();
    keyboard->send({.key = 'A', .down = true});
    EXPECT_TRUE(keyboard->isDown('A'));
    keyboard->send({.key = 'A'});
    EXPECT_FALSE(keyboard->isDown('A'));
    // One call gives both press and release. For Latin-1 the keysym equals the code of the
    // character: 0xE4 is 228.
    keyboard->send({.character = u'\u00E4', .down = true});
    EXPECT_THAT(desktop.takeEvents(),
                ElementsAre("KeyboardKeycode[30,true]", "KeyboardKeycode[30,false]",
                            "KeyboardKeysym[228,true]", "KeyboardKeysym[228,false]"));
    constexpr uint8_t seven = 103;  // on the keypad
    keyboard->send({.key = seven, .down = true});
    // 55 is the digit 7 itself, which doesn't depend on Num Lock as the key's code would.
    keyboard->send({.key = seven});
    EXPECT_THAT(desktop.takeEvents(),
                ElementsAre("KeyboardKeysym[55,true]", "KeyboardKeysym[55,false]"));
}

TEST(WaylandDesktop, ShowsItselfToWhomItLikes) {
    host::TestXServer x(100, 50);
    // Outlives the desktops: the same screen has to notice that one has gone and another answers
    // on a new bus.
    std::unique_ptr<host::Screen> screen;
    // The grabs are scaled down to this one pixel, so a part of a single colour gives just that.
    uint32_t pixel = 0;
    const auto grab = [&](const host::Rect& part = {0, 0, 100, 50}) {
        return screen->grab(part, {reinterpret_cast<uint8_t*>(&pixel), 1, 1, 4}, true);
    };
    {
        WaylandDesktop desktop(gnome);
        screen = host::makeWaylandScreen();
        EXPECT_EQ(screen->displays().size(), 2);
        EXPECT_EQ(screen->probe().first, 0);
        desktop.narrow(800);
        // The signal arrives some time after narrow() returns, so the screen is asked until it
        // knows.
        EXPECT_EQ(host::waitUntil(host::Wait{10s},
                                  [&](auto) { return screen->displays()[0].area.width == 800; }),
                  host::Error::None);
        desktop.refuses = true;
        EXPECT_EQ(grab(), host::Error::NotAllowed);
    }
    {
        WaylandDesktop desktop(kde);
        EXPECT_EQ(screen->displays().size(), 1);
        // It counts in larger pixels than the server for X.
        EXPECT_EQ(grab({0, 0, 50, 50}), host::Error::None);
        EXPECT_EQ(pixel, 0xFF00FF00);
        EXPECT_EQ(grab({50, 25, 50, 25}), host::Error::None);
        EXPECT_EQ(pixel, 0xFF0000FF);
        EXPECT_EQ(screen->probe().first, 0);
        desktop.lock();
        EXPECT_EQ(grab(), host::Error::TimedOut);
        desktop.refuses = true;
        EXPECT_NE(screen->probe().first, 0);
        // Still locked, but the refusal goes before the lock's TimedOut.
        EXPECT_EQ(grab(), host::Error::NotAllowed);
    }
    // Others have only their server for X, which also a locked one shows.
    WaylandDesktop desktop({});
    desktop.lock();
    EXPECT_NE(screen->probe().first, 0);
    EXPECT_EQ(grab(), host::Error::None);
    // Only the colour counts, not the fourth byte.
    EXPECT_EQ(pixel & 0xFFFFFF, 0);
}

TEST(SessionBus, ReadsOnlyWhatMakesSense) {
    const WaylandDesktop desktop({});
    const host::SessionBus bus;
    sd_bus_message* message = nullptr;
    sd_bus_message_new_signal(bus.get(), &message, "/", "a.b", "c");
    char* text = nullptr;
    sd_bus_message_append(message, "i", 1);
    // Reserves the byte and fills it in afterwards, since 0xFF is no valid UTF-8 and an ordinary
    // append would refuse it.
    sd_bus_message_append_string_space(message, 1, &text);
    *text = '\xFF';
    // sd-bus reads only sealed messages.
    sd_bus_message_seal(message, 1, 0);
    // The number before the broken text is kept, and the text is left out.
    EXPECT_EQ(host::readValues(message), json::array({1}));
    sd_bus_message_unref(message);
}

// Qt would end the process.
TEST(WaylandDesktop, IsNoPlaceForWindowsWithoutItsServerForX) {
    const WaylandDesktop desktop(gnome);
    // GNOME's services answer here, yet the missing server for X decides.
    EXPECT_EQ(host::makeWaylandScreen()->probe().first, 1);
}

}  // namespace
