#include "laspio/read_buffer.h"

#include <algorithm>
#include <cstring>

#include "laspio/stream.h"
#include "log/log.h"

namespace laspio {

void ReadBuffer::consume(size_t count) {
    m_start += std::min(count, m_end - m_start);
    if (isEmpty())
        m_start = m_end = 0;
}

int ReadBuffer::fillFrom(Stream& stream) {
    // Moving what is left costs less often when it waits until the room is nearly used up.
    if (m_start > 0 && capacity - m_end < capacity * 15 / 100.0)
        moveToFront();
    const int count = stream.read(m_bytes.get() + m_end, int(capacity - m_end));
    m_end += size_t(std::max(count, 0));
    return count;
}

void ReadBuffer::moveToFront() {
    const size_t size = m_end - m_start;
    LOGF(LASPIO, DBG1,
         "Shifting data in read buffer to make space [dataStart=%zu, dataSize=%zu, available=%zu]",
         m_start, size, capacity - m_end);
    std::memmove(m_bytes.get(), m_bytes.get() + m_start, size);
    m_start = 0;
    m_end = size;
}

}  // namespace laspio
