#pragma once
// Which times an entry of the journal may have: anything above is a sign of damaged data.
#include "basic/time/time-units.h"

constexpr usec_t ENTRY_TIME_END = 1ull << 55;

constexpr bool valid_realtime(usec_t time) { return time > 0 && time < ENTRY_TIME_END; }
constexpr bool valid_monotonic(usec_t time) { return time < ENTRY_TIME_END; }
