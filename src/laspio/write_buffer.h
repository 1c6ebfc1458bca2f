#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>

namespace laspio {

class Stream;

// Its text never changes, so that whoever queues it may keep it.
using SharedString = std::shared_ptr<const std::string>;

// What waits to be sent. Small pieces go out together; large shared strings are never copied.
class WriteBuffer {
public:
    void append(SharedString string);
    void append(std::string_view bytes);

    size_t size() const { return m_size; }  // in bytes
    bool isEmpty() const { return m_size == 0; }

    // Writes as much as the stream takes, `quota` bytes at most. Returns their number, or -1 when
    // it failed before the first.
    int64_t writeTo(Stream& stream, uint64_t quota);

private:
    const std::string& first() const { return m_strings.empty() ? m_last : *m_strings.front(); }
    size_t stringCount() const { return m_strings.size() + !m_last.empty(); }
    void drop(size_t count);
    void closeLast();

    std::deque<SharedString> m_strings;
    std::string m_last;   // comes behind them and takes what is small
    size_t m_offset = 0;  // what the first one has lost already
    size_t m_size = 0;
};

}  // namespace laspio
