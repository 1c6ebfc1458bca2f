#include "log/outlet.h"

#include <fcntl.h>
#include <syslog.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "host/files.h"
#include "log/sink_thread.h"

namespace fs = std::filesystem;

namespace tavlo {

namespace {

// How many bytes went out. The C library's streams keep a lock while they write, for which the end
// of the process would wait.
size_t writeTo(int file, std::string_view text) {
    size_t written = 0;
    while (written < text.size()) {
        const ssize_t count = ::write(file, text.data() + written, text.size() - written);
        if (count < 0 && errno != EINTR)
            break;
        written += size_t(std::max<ssize_t>(count, 0));
    }
    return written;
}

class FileSink : public Sink {
public:
    FileSink(std::string path, Rotation rotation) : m_path(std::move(path)), m_rotation(rotation) {}

    void write(Level, std::string_view line) override {
        m_lines += line;
        m_lines += '\n';
        if (m_lines.size() >= 256 * 1024)
            flush();
    }

    void flush() override {
        if (m_lines.empty())
            return;
        open();
        if (m_rotation.size > 0 && isFull()) {
            rotate();
            open();
        }
        // What a full disk doesn't take waits for the next time.
        m_lines.erase(0, writeTo(m_file.get(), m_lines));
        if (m_lines.size() > 1024 * 1024)
            m_lines = "\nmessages were dropped\n";
    }

private:
    // Anew for every batch, as another process may have rotated the file or an administrator
    // deleted it. The old one serves on when the process has run out of descriptors.
    void open() {
        if (host::Descriptor file = openLogFile(m_path))
            m_file = std::move(file);
    }

    bool isFull() const {
        std::error_code error;
        const auto size = fs::file_size(m_path, error);
        return !error && size > 0 && size + m_lines.size() > m_rotation.size;
    }

    void rotate() {
        const auto lock = host::FileLock::take(m_path + ".lock", {std::chrono::milliseconds(0)});
        // Otherwise another process is doing it, or has just done it.
        if (!lock || !isFull())
            return;
        std::error_code error;
        const std::string next = m_path + ".new";
        fs::remove(next, error);  // of a process that was killed meanwhile
        const host::Descriptor file(
            ::open(next.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        if (!file)
            return;
        // Before it has the log's name, under which others would open it.
        host::copyAccess(m_file, file);
        if (m_rotation.count > 0)
            keepLast();
        fs::rename(next, m_path, error);
    }

    void keepLast() const {
        std::error_code error;
        size_t oldest = 1;  // what has that number goes, if there is such a file
        while (oldest < m_rotation.count && fs::exists(older(oldest), error))
            ++oldest;
        for (size_t i = oldest; i > 1; --i)
            fs::rename(older(i - 1), older(i), error);
        fs::remove(older(1), error);
        fs::create_hard_link(m_path, older(1), error);
        if (error)  // some file systems have no links
            fs::rename(m_path, older(1), error);
    }

    std::string older(size_t number) const { return m_path + "." + std::to_string(number); }

    std::string m_path;
    Rotation m_rotation;
    host::Descriptor m_file;
    std::string m_lines;
};

// Who watches a terminal finds at a glance what is wrong.
std::string_view colourOf(Level level) {
    switch (level) {
        case Level::FATAL_ERROR:
        case Level::ERROR:
            return "\033[31m";
        case Level::WARNING:
            return "\033[33m";
        default:
            return {};
    }
}

class StreamSink : public Sink {
public:
    explicit StreamSink(int stream) : m_stream(stream), m_hasColours(isatty(stream)) {}

    void write(Level level, std::string_view line) override {
        const std::string_view colour = m_hasColours ? colourOf(level) : "";
        m_lines += colour;
        m_lines += line;
        m_lines += colour.empty() ? "\n" : "\033[0m\n";
    }
    void flush() override {
        writeTo(m_stream, m_lines);
        m_lines.clear();
    }

private:
    const int m_stream;
    const bool m_hasColours;
    std::string m_lines;
};

class SyslogSink : public Sink {
public:
    void write(Level level, std::string_view line) override {
        constexpr int priorities[levelCount] = {LOG_INFO,   LOG_CRIT,  LOG_ERR,   LOG_WARNING,
                                                LOG_NOTICE, LOG_INFO,  LOG_DEBUG, LOG_DEBUG,
                                                LOG_DEBUG,  LOG_DEBUG, LOG_DEBUG};
        syslog(priorities[size_t(level)], "%.*s", int(line.size()), line.data());
    }
};

class WriterSink : public Sink {
public:
    explicit WriterSink(LineWriter writer) : m_writer(std::move(writer)) {}

    void write(Level, std::string_view line) override {
        try {
            m_writer(line);
        } catch (...) {
            // There is nobody left to tell.
        }
    }

private:
    LineWriter m_writer;
};

}  // namespace

host::Descriptor openLogFile(const std::string& path) {
    // Whoever has the file or its folder can have others wait for him, by a lease or a pipe.
    return host::Descriptor(open(
        path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOCTTY | O_NONBLOCK, 0666));
}
std::shared_ptr<Sink> makeFileSink(std::string path, Rotation rotation) {
    return std::make_shared<FileSink>(std::move(path), rotation);
}
std::shared_ptr<Sink> makeStreamSink(int stream) {
    return std::make_shared<SinkThread>(std::make_unique<StreamSink>(stream));
}
std::shared_ptr<Sink> makeSyslogSink() {
    return std::make_shared<SinkThread>(std::make_unique<SyslogSink>());
}
std::shared_ptr<Sink> makeSink(LineWriter writer) {
    return std::make_shared<SinkThread>(std::make_unique<WriterSink>(std::move(writer)));
}

}  // namespace tavlo
