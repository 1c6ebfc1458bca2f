#include "log/outlet.h"

#include <syslog.h>

#include <cstdio>
#include <filesystem>

#include "host/files.h"
#include "log/sink_thread.h"

namespace fs = std::filesystem;

namespace tavlo {

namespace {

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
        m_lines.erase(0, m_file ? fwrite(m_lines.data(), 1, m_lines.size(), m_file.get()) : 0);
        if (m_lines.size() > 1024 * 1024)
            m_lines = "\nmessages were dropped\n";
    }

private:
    struct Close {
        void operator()(FILE* file) const { fclose(file); }
    };

    // Anew for every batch, as another process may have rotated the file or an administrator
    // deleted it. The old one serves on when the process has run out of descriptors.
    void open() {
        if (FILE* file = fopen(m_path.c_str(), "ae")) {
            setvbuf(file, nullptr, _IONBF, 0);  // one write a batch, so that processes don't mix
            m_file.reset(file);
        }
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
        if (m_rotation.count == 0)
            fs::remove(m_path, error);
        size_t oldest = 1;  // what has that number goes, if there is such a file
        while (oldest < m_rotation.count && fs::exists(older(oldest), error))
            ++oldest;
        for (size_t i = oldest; i > 1; --i)
            fs::rename(older(i - 1), older(i), error);
        fs::rename(m_path, older(1), error);
    }

    std::string older(size_t number) const { return m_path + "." + std::to_string(number); }

    std::string m_path;
    Rotation m_rotation;
    std::unique_ptr<FILE, Close> m_file;
    std::string m_lines;
};

class StreamSink : public Sink {
public:
    explicit StreamSink(FILE* stream) : m_stream(stream) {}

    void write(Level, std::string_view line) override {
        m_lines += line;
        m_lines += '\n';
    }
    void flush() override {
        if (m_lines.empty())
            return;
        fwrite(m_lines.data(), 1, m_lines.size(), m_stream);
        fflush(m_stream);
        m_lines.clear();
    }

private:
    FILE* m_stream;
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

std::shared_ptr<Sink> makeFileSink(std::string path, Rotation rotation) {
    return std::make_shared<FileSink>(std::move(path), rotation);
}
std::shared_ptr<Sink> makeStreamSink(FILE* stream) {
    return std::make_shared<SinkThread>(std::make_unique<StreamSink>(stream));
}
std::shared_ptr<Sink> makeSyslogSink() {
    return std::make_shared<SinkThread>(std::make_unique<SyslogSink>());
}
std::shared_ptr<Sink> makeSink(LineWriter writer) {
    return std::make_shared<SinkThread>(std::make_unique<WriterSink>(std::move(writer)));
}

}  // namespace tavlo
