/*
 * Checks the locks by holding them on the test's thread and asking from a second thread whether
 * they can be had. Those questions don't block, so a lock that is held gives false instead of
 * hanging the test.
 */
#include "runtime/mutex.h"

#include <gtest/gtest.h>

#include <future>

#include "host/testing.h"

namespace {

// What another thread gets.
template <class Call>
auto elsewhere(Call call) {
    // A deferred call would run in get(), on the thread that already holds the lock, and would get
    // it again.
    return std::async(std::launch::async, call).get();
}

bool isFree(AMutex& mutex) {
    return elsewhere([&] { return CMutexLocker(mutex, 0).isLocked(); });
}

TEST(Mutex, SameThreadMayLockAgain) {
    const host::TestHost machine;
    CMutex plain;
    CMutex named("ks_scoped_system_id");
    for (CMutex* mutex : {&plain, &named}) {
        {
            const CMutexLocker outer(*mutex);
            {
                const CMutexLocker inner(*mutex, 0);
                EXPECT_TRUE(inner.isLocked());
            }
            EXPECT_FALSE(isFree(*mutex));
        }
        EXPECT_TRUE(isFree(*mutex));
    }
}

TEST(Mutex, NameMakesTwoObjectsOneMutex) {
    const host::TestHost machine;
    CMutex first("name");
    CMutex second("name");
    CMutex other("other name");
    const CMutexLocker locker(first);
    EXPECT_FALSE(isFree(second));
    EXPECT_TRUE(isFree(other));
}

TEST(Condition, WaitGivesTheMutexUp) {
    CMutex mutex;
    CCondition changed;
    bool set = false;
    const CMutexLocker locker(mutex);
    EXPECT_FALSE(changed.wait(mutex, 1));
    const auto setter = std::async(std::launch::async, [&] {
        const CMutexLocker inner(mutex);
        set = true;
        changed.notifyAll();
    });
    // The setter can't get in until wait() gives the mutex up. The flag decides, not the result,
    // since a wait may also end without a notification.
    while (!set)
        changed.wait(mutex);
    // wait() has taken the mutex again before it returned.
    EXPECT_FALSE(isFree(mutex));
}

TEST(RWMutex, ReadersShareAndAWriterIsAlone) {
    CRWMutex mutex;
    const auto gets = [&](bool write) {
        return elsewhere([&] { return CRWMutexLocker(mutex, write, false).isLocked(); });
    };
    {
        const CRWMutexLocker reader(mutex, false);
        EXPECT_TRUE(gets(false));
        EXPECT_FALSE(gets(true));
    }
    {
        // The two inner locks only raise the depth from 1 to 2 and back, so the writer still holds
        // the mutex below.
        const CRWMutexLocker writer(mutex, true);
        { const CRWMutexLocker again(mutex, true); }
        { const CRWMutexLocker reader(mutex, false); }
        EXPECT_FALSE(gets(false));
        EXPECT_FALSE(gets(true));
    }
    EXPECT_TRUE(gets(true));
}

}  // namespace
