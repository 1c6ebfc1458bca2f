#pragma once

#include <cstdint>

#include "runtime/distinct_type.h"

// The program's time. Everything that stamps or times asks here, and everything that waits does so
// with host/wait.h; so a test that shifts the clocks (host/clock.h) moves timers, time-outs and
// stored times together.
namespace clocks {

struct secTag;
using Seconds = DistinctType<int64_t, secTag>;

constexpr int64_t aDay = 86400;

// Since 1970, UTC.
Seconds wallSeconds();
int64_t wallMilliseconds();
int64_t wallMicroseconds();

// Whether that happened less than so many seconds ago, by the wall clock. 0: it never did. A stored
// time that lies ahead comes from a clock that was wrong, and doesn't count.
bool isRecent(int64_t time, int64_t seconds);

// Since the machine started; never set back.
Seconds monotonicSeconds();
int64_t monotonicMilliseconds();
int64_t monotonicMicroseconds();

// Seconds that local standard time is ahead of UTC, also in summer, folded into ±43200.
int utcOffsetSeconds();

}  // namespace clocks
