#include "capture/pixels/buffer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>

#include "log/log.h"

namespace nspw {

bool Buffer::allocate(uint32_t size) {
    const std::lock_guard lock(m_mutex);
    clear();
    if (size == 0)
        return true;
    // Unlike new, this leaves a large picture to the system to zero, page by page when it is used.
    auto* bytes = static_cast<uint8_t*>(std::calloc(size, 1));
    if (!bytes) {
        LOG(NSPW, FATAL_ERROR) << "Buffer out of memory";
        return false;
    }
    m_data.reset(bytes, std::free);
    m_size = size;
    return true;
}

void Buffer::borrow(uint8_t* data, uint32_t size) {
    const std::lock_guard lock(m_mutex);
    m_data = {std::shared_ptr<void>(), data};
    m_size = data ? size : 0;
}

void Buffer::assign(const Buffer& other, uint32_t offset) {
    const PairLock lock(m_mutex, other.m_mutex);
    if (offset >= other.m_size)
        return clear();
    m_data = {other.m_data, other.m_data.get() + offset};
    m_size = other.m_size - offset;
}

void Buffer::clear() {
    const std::lock_guard lock(m_mutex);
    m_data.reset();
    m_size = 0;
}

void Buffer::truncate(uint32_t size) {
    const std::lock_guard lock(m_mutex);
    m_size = std::min(m_size, size);
}

bool Buffer::fill(uint8_t byte) {
    const std::lock_guard lock(m_mutex);
    std::fill_n(m_data.get(), m_size, byte);
    return m_size > 0;
}

void Buffer::makeOwned() {
    const std::lock_guard lock(m_mutex);
    if (m_size == 0 || m_data.use_count() == 1)
        return;
    const auto shared = m_data;
    const auto size = m_size;
    if (allocate(size))
        std::memcpy(m_data.get(), shared.get(), size);
}

uint32_t Buffer::copyFrom(const Buffer& other) {
    const PairLock lock(m_mutex, other.m_mutex);
    const uint32_t length = std::min(m_size, other.m_size);
    if (length > 0)
        std::memmove(m_data.get(), other.m_data.get(), length);
    return length;
}

uint32_t Buffer::copyTo(void* target, uint32_t length) const {
    const std::lock_guard lock(m_mutex);
    if (!target || m_size == 0)
        return 0;
    if (length == 0 || length > m_size)
        length = m_size;
    std::memcpy(target, m_data.get(), length);
    return length;
}

PairLock::PairLock(std::recursive_mutex& one, std::recursive_mutex& other) {
    const auto [first, second] = std::minmax({&one, &other}, std::less<>());
    m_first = std::unique_lock(*first);
    if (second != first)
        m_second = std::unique_lock(*second);
}

}  // namespace nspw
