#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

namespace nspw {

// Bytes that one thread may fill while another copies them: every operation locks, those on two
// buffers lock both.
//
// To assign shares the bytes: what one buffer writes the other sees. They live as long as anyone
// uses them, unless they were the caller's.
class Buffer {
public:
    Buffer() = default;
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;

    // Takes new bytes, all zero. Too many are logged and leave the buffer empty.
    bool allocate(uint32_t size);
    // Uses the caller's bytes, which must outlive that.
    void borrow(uint8_t* data, uint32_t size);
    // `other` from one of its bytes on; nothing when it has no such byte.
    void assign(const Buffer& other, uint32_t offset = 0);
    void clear();

    void truncate(uint32_t size);  // never grows
    bool fill(uint8_t byte);       // false when there is none
    void makeOwned();              // goes on with a copy when others use the bytes, too

    // How many bytes were copied: as many as both have.
    uint32_t copyFrom(const Buffer& other);
    // A length of 0, or more than there is, means all.
    uint32_t copyTo(void* target, uint32_t length = 0) const;

    // Hold the mutex for as long as you use them.
    uint8_t* data() const { return m_data.get(); }
    uint32_t size() const { return m_size; }
    std::recursive_mutex& mutex() const { return m_mutex; }

private:
    std::shared_ptr<uint8_t[]> m_data;
    uint32_t m_size = 0;
    mutable std::recursive_mutex m_mutex;
};

// Locks both, in the order of their addresses: two threads that copy between the same two never
// wait for each other. The outermost operation on a pair takes it, before any lock on one of them.
class PairLock {
public:
    PairLock(std::recursive_mutex& one, std::recursive_mutex& other);

private:
    std::unique_lock<std::recursive_mutex> m_first, m_second;
};

}  // namespace nspw
