#include "host/thread.h"

#include <pthread.h>
#include <unistd.h>

#include <string>

namespace host {

void nameThread(std::string_view name) {
    pthread_setname_np(pthread_self(), std::string(name.substr(0, 15)).c_str());
}

uint32_t threadId() {
    return static_cast<uint32_t>(gettid());
}

}  // namespace host
