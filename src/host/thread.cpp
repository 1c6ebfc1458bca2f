/*
 * Names and numbers the calling thread, and starts threads with a stack size of the caller's
 * choice through pthread attributes.
 */
#include "host/thread.h"

#include <unistd.h>

#include <algorithm>
#include <string>
#include <system_error>

namespace host {

void nameThread(std::string_view name) {
    pthread_setname_np(pthread_self(), std::string(name.substr(0, 15)).c_str());
}

uint32_t threadId() {
    return static_cast<uint32_t>(gettid());
}

void Thread::start(void* (*body)(void*), void* argument, size_t stackSize) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    if (stackSize != 0) {
        const size_t page = size_t(sysconf(_SC_PAGESIZE));
        const size_t least = size_t(sysconf(_SC_THREAD_STACK_MIN));
        // Rounds up to whole pages: 100000 bytes with pages of 4096 become 25 pages, 102400 bytes.
        pthread_attr_setstacksize(&attributes,
                                  (std::max(stackSize, least) + page - 1) / page * page);
    }
    pthread_t thread;
    const int error = pthread_create(&thread, &attributes, body, argument);
    pthread_attr_destroy(&attributes);
    // When this throws, m_thread stays empty and the constructor's unique_ptr still frees the
    // body.
    if (error != 0)
        throw std::system_error(error, std::generic_category(), "can't start a thread");
    m_thread = thread;
}

}  // namespace host
