#pragma once

#include <cstddef>
#include <memory>
#include <string_view>

namespace laspio {

class Stream;

// What has been received and not been taken yet, 16 KiB at most.
class ReadBuffer {
public:
    static constexpr size_t capacity = 16384;

    std::string_view data() const { return {m_bytes.get() + m_start, m_end - m_start}; }
    bool isEmpty() const { return m_start == m_end; }
    void consume(size_t count);  // more than there is: all

    // What the stream's read() returns.
    int fillFrom(Stream& stream);

private:
    void moveToFront();

    // Not cleared: a quiet connection costs only the memory pages that it has used.
    const std::unique_ptr<char[]> m_bytes = std::make_unique_for_overwrite<char[]>(capacity);
    size_t m_start = 0, m_end = 0;
};

}  // namespace laspio
