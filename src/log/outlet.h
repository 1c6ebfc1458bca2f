#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <string>

#include "host/descriptor.h"
#include "host/wait.h"
#include "log/config.h"
#include "log/line.h"

namespace tavlo {

// Where lines end up. One thread at a time calls.
class Sink {
public:
    virtual ~Sink() = default;
    virtual void write(Level level, std::string_view line) = 0;
    // No more lines for now: what was held back has to go out.
    virtual void flush() {}

    // For one with a thread of its own. From any thread: waits until its lines have gone out.
    virtual void wait(const host::Waiting&) {}
    // In a fork, where that thread is missing: takes no more lines.
    virtual void leaveToParent() {}
};

// One section of the configuration, or a Capture.
struct Outlet {
    std::shared_ptr<Sink> sink;
    std::array<Level, categoryCount> levels{};  // NONE: nothing of that category
    Style style;
    bool announcements = true;
    bool isConfigured = true;  // false for a Capture
    std::string file;          // the path of the one that it has opened

    bool takes(Category category, Level level) const {
        const Level least = levels[size_t(category)];
        return least != Level::NONE && level <= least;
    }
};

struct Rotation {
    uintmax_t size = 0;  // bytes that a file may reach, 0 for any
    size_t count = 5;    // older files that are kept
};

// To append to; errno tells why it can't be.
host::Descriptor openLogFile(const std::string& path);

// Appends to a file that other processes may append to as well, in whole lines.
std::shared_ptr<Sink> makeFileSink(std::string path, Rotation rotation);
std::shared_ptr<Sink> makeStreamSink(int stream);
std::shared_ptr<Sink> makeSyslogSink();
std::shared_ptr<Sink> makeSink(LineWriter writer);

}  // namespace tavlo
