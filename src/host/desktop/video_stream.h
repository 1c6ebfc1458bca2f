#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

#include "host/desktop/screen.h"

struct pw_buffer;
struct spa_buffer;
struct spa_pod;

namespace host {

// Pictures that a Wayland desktop hands out by PipeWire. Its library is loaded with the first
// stream, so that programs which never have one do without it.
//
// One thread owns the stream and runs it. Others may look at its last picture under the lock.
class VideoStream {
public:
    // Null: the library is missing, or nobody answers.
    static std::unique_ptr<VideoStream> open(uint32_t node);
    static bool isAvailable();  // whether this machine has the library
    ~VideoStream();
    VideoStream(const VideoStream&) = delete;
    VideoStream& operator=(const VideoStream&) = delete;

    // Takes what has come, and waits for it at most that long. False: nothing will come any more.
    bool run(std::chrono::milliseconds limit);
    // Has the desktop draw a picture, though nothing has changed.
    void restart();

    // What follows is valid under this lock.
    std::mutex& mutex() { return m_mutex; }
    struct Picture {
        uint64_t number = 0;            // 0: there was none yet
        const uint8_t* rows = nullptr;  // B, G, R, X
        int width = 0;
        int height = 0;
        int stride = 0;
    };
    const Picture& picture() const { return m_picture; }
    // The pointer, where it shows in the picture. Its own picture stays when it has left.
    struct Pointer {
        uint64_t changes = 0;
        std::chrono::steady_clock::time_point lastChange = {};
        bool isVisible = false;
        int x = 0;
        int y = 0;
        Cursor cursor = {};
    };
    const Pointer& pointer() const { return m_pointer; }

    // What another program has laid into a buffer. One without a picture tells only of the pointer.
    static std::optional<Picture> pictureIn(const spa_buffer& buffer, int width, int height);
    static void readPointer(const spa_buffer& buffer, Pointer& pointer);

private:
    struct Connection;

    VideoStream();
    bool connect(uint32_t node);
    void onFormat(const spa_pod* format);
    void onBuffers();
    void onRemoved(const pw_buffer* buffer);

    std::mutex m_mutex;
    Picture m_picture;
    Pointer m_pointer;
    pw_buffer* m_shown = nullptr;  // holds the picture
    int m_width = 0;
    int m_height = 0;
    bool m_isOver = false;
    const std::unique_ptr<Connection> m_connection;
};

}  // namespace host
