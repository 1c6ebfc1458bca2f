#pragma once

#include <unistd.h>
#include <xcb/randr.h>

#include <cstdlib>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "host/desktop/screen.h"
#include "host/desktop/x11.h"
#include "host/process.h"
#include "host/wait.h"

namespace host {

// An X server for one test, named in DISPLAY, with a program on it that paints and listens.
class TestXServer {
public:
    TestXServer(int width, int height, int depth = 24) {
        const std::string display = ":" + std::to_string(100 + getpid() % 50000);
        const std::string size =
            std::to_string(width) + "x" + std::to_string(height) + "x" + std::to_string(depth);
        m_command = {"Xvfb", display, "-screen", "0", size, "-nolisten", "tcp"};
        setenv("DISPLAY", display.c_str(), 1);
        unsetenv("WAYLAND_DISPLAY");
        run();
    }
    ~TestXServer() {
        end();
        unsetenv("DISPLAY");
    }
    TestXServer(const TestXServer&) = delete;
    TestXServer& operator=(const TestXServer&) = delete;

    void end() {
        kill(m_process);
        [[maybe_unused]] const auto ended = waitFor(m_process, {});
    }
    // Again, after its end.
    void run() {
        const auto started = start(m_command);
        if (!started)
            throw std::runtime_error("can't start Xvfb: " + errorText(started.code()));
        m_process = *started;
        if (waitUntil(Wait{std::chrono::seconds(30)}, [this](auto) {
                usleep(20'000);
                return m_server.open();
            }))
            throw std::runtime_error("Xvfb doesn't answer");
    }

    // A window of that colour, which lies above the earlier ones and remembers clicks and keys.
    xcb_window_t paint(const Rect& area, uint32_t colour) {
        xcb_connection_t* const connection = m_server.connection();
        const xcb_window_t window = xcb_generate_id(connection);
        const uint32_t values[] = {colour, true,
                                   XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_KEY_PRESS};
        xcb_create_window(connection, XCB_COPY_FROM_PARENT, window, m_server.root(),
                          int16_t(area.x), int16_t(area.y), uint16_t(area.width),
                          uint16_t(area.height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                          XCB_COPY_FROM_PARENT,
                          XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK, values);
        xcb_map_window(connection, window);
        settle();
        return window;
    }

    void shrink(uint16_t width, uint16_t height) {
        const auto resources = m_server.reply<xcb_randr_get_screen_resources_current_reply_t>(
            xcb_randr_get_screen_resources_current(connection(), m_server.root()));
        // No smaller than what an output shows.
        xcb_randr_set_crtc_config(connection(),
                                  *xcb_randr_get_screen_resources_current_crtcs(resources.get()),
                                  XCB_CURRENT_TIME, resources->config_timestamp, 0, 0, XCB_NONE,
                                  XCB_RANDR_ROTATION_ROTATE_0, 0, nullptr);
        xcb_randr_set_screen_size(connection(), m_server.root(), width, height, 50, 25);
        settle();
    }

    std::optional<xcb_button_press_event_t> waitForClick() {
        return waitForEvent<xcb_button_press_event_t>(XCB_BUTTON_PRESS);
    }
    std::optional<xcb_key_press_event_t> waitForKey() {
        return waitForEvent<xcb_key_press_event_t>(XCB_KEY_PRESS);
    }

    // Returns when the server has done all that it was asked for.
    void settle() {
        std::free(
            xcb_get_input_focus_reply(connection(), xcb_get_input_focus(connection()), nullptr));
    }

    pid_t process() const { return m_process; }
    xcb_connection_t* connection() { return m_server.connection(); }
    x11::Server& server() { return m_server; }

private:
    template <class Event>
    std::optional<Event> waitForEvent(int type) {
        std::optional<Event> found;
        waitUntil(Wait{std::chrono::seconds(10)}, [&](auto) {
            const x11::Owned<xcb_generic_event_t> event{xcb_poll_for_event(connection())};
            if (event && (event->response_type & 0x7F) == type)
                found = *reinterpret_cast<Event*>(event.get());
            return found || (event == nullptr && usleep(5'000) != 0);
        });
        return found;
    }

    std::vector<std::string> m_command;
    pid_t m_process = 0;
    x11::Server m_server;
};

}  // namespace host
