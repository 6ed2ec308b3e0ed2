#pragma once
// High-resolution timers, and the service that relates a device's clock to the system's.
#include <stdint.h>
#include <time.h>

constexpr int64_t NANOSECONDS_PER_SECOND = 1'000'000'000;

enum TimerRestart { HRTIMER_NORESTART, HRTIMER_RESTART };
enum TimerMode { HRTIMER_MODE_ABS = 0, HRTIMER_MODE_PINNED = 2, HRTIMER_MODE_HARD = 8 };

struct HighResolutionTimer {
    int64_t expires;
    TimerRestart (*function)(HighResolutionTimer *timer);
    int clock;
    int mode;
};

enum ClockSourceId { CSID_X86_ART = 6 };

struct ClockSnapshot {
    uint64_t counter;
    int64_t real, raw;
};

struct CounterValue {
    uint64_t counter;
    ClockSourceId source;
};

struct CrossTimestamp {
    int64_t device, system_real, system_raw;
};

extern "C" {
void hrtimer_setup(HighResolutionTimer *timer, TimerRestart (*function)(HighResolutionTimer *), int clock,
                   int mode);
void hrtimer_start_range_ns(HighResolutionTimer *timer, int64_t expires, uint64_t slack, int mode);
// 1: was waiting, 0: wasn't, -1: its callback is running and it can't be cancelled now.
int hrtimer_try_to_cancel(HighResolutionTimer *timer);
int hrtimer_cancel(HighResolutionTimer *timer); // waits for the callback
// Moves the expiry past the timer's current time by whole intervals; returns their number.
uint64_t hrtimer_forward_now(HighResolutionTimer *timer, int64_t interval);
int64_t ktime_get_real();
void ktime_get_snapshot(ClockSnapshot *snapshot);

// Asks for a device time with its counter value and converts it. The history reaches back to an earlier
// snapshot.
int get_device_system_crosststamp(int (*get_time)(int64_t *device_time, CounterValue *counter, void *context),
                                  void *context, const ClockSnapshot *history, CrossTimestamp *ret);
}
