#include "agent/core/proxy_search.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include "agent/common/testing.h"

namespace {

// As long as it lives, threads want more than there is.
class ThreadShortage {
public:
    ThreadShortage() {
        pthread_getattr_default_np(&m_before);
        pthread_attr_t greedy = m_before;
        pthread_attr_setstacksize(&greedy, size_t(1) << 47);
        pthread_setattr_default_np(&greedy);
    }
    ~ThreadShortage() { pthread_setattr_default_np(&m_before); }

private:
    pthread_attr_t m_before;
};

TEST(ProxySearch, endsAlsoWhenItCantBegin) {
    const host::TestHost machine;
    harlen::TestAgent process(machine);
    harlen::ProxySearch search(process.connectionFactory());
    int ends = 0;
    signals::has_slots slots;
    search.eventFinished.connect(&slots, [&] { ++ends; });
    {
        const ThreadShortage shortage;
        search.start({"localhost:1"});
    }
    EXPECT_EQ(ends, 1);
}

}  // namespace
