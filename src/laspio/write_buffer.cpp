#include "laspio/write_buffer.h"

#include <limits>

#include "laspio/stream.h"
#include "log/log.h"

namespace laspio {

namespace {

constexpr size_t blockSize = 16384;  // a TLS record

}  // namespace

void WriteBuffer::append(SharedString string) {
    constexpr size_t worthSharing = 4096;
    if (string->size() < worthSharing) {
        append(std::string_view(*string));
        return;
    }
    closeLast();
    m_size += string->size();
    m_strings.push_back(std::move(string));
}

void WriteBuffer::append(std::string_view bytes) {
    // A peer that is always a little behind would let it grow for ever.
    if (m_last.size() + bytes.size() > blockSize)
        closeLast();
    m_last += bytes;
    m_size += bytes.size();
}

void WriteBuffer::closeLast() {
    if (!m_last.empty())
        m_strings.push_back(std::make_shared<const std::string>(std::exchange(m_last, {})));
}

int64_t WriteBuffer::writeTo(Stream& stream, uint64_t quota) {
    constexpr size_t longest = std::numeric_limits<int>::max();
    const size_t stringsBefore = stringCount();
    LOGF(LASPIO, DBG3, "There are %zu strings to write from the buffer.", stringsBefore);
    uint64_t written = 0;
    while (!isEmpty()) {
        if (written == quota) {
            LOGF(LASPIO, DBG3, "Exceeded quota, so breaking out.");
            break;
        }
        const std::string_view piece =
            std::string_view(first()).substr(m_offset, std::min(longest, quota - written));
        const int count = stream.write(piece.data(), int(piece.size()));
        if (count < 0 && written == 0) {
            LOGF(LASPIO, WARNING,
                 "failed to write to socket from buffer, returning %d to close socket", count);
            return count;
        }
        if (count < 0) {
            LOGF(LASPIO, WARNING, "failed to write to socket from buffer, returning %lu for now",
                 written);
            break;
        }
        drop(size_t(count));
        written += uint64_t(count);
        if (size_t(count) < piece.size())
            break;
    }
    if (written > 0)
        LOGF(LASPIO, DBG3, "successfully wrote %lu bytes in %zu strings, %zu strings remaining",
             written, stringsBefore - stringCount(), stringCount());
    return int64_t(written);
}

void WriteBuffer::drop(size_t count) {
    m_size -= count;
    m_offset += count;
    if (m_offset < first().size())
        return;
    m_offset = 0;
    if (m_strings.empty())
        m_last.clear();
    else
        m_strings.pop_front();
}

}  // namespace laspio
