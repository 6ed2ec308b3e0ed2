/*
 * Simulates the clock, the high-resolution timers and the PPS sources that a module sees. Time is
 * a single number that stands still until run_clock or start_next_timer moves it, and the counter
 * values are computed from it. A started timer goes on a waiting list; start_next_timer takes the
 * earliest one off, moves the clock to its expiry and runs its callback on a new thread, which
 * puts the timer back if the callback asks for a restart. That thread and the test share the list,
 * the clock and the running timer under one lock.
 */
#include "platform/kernel/clocks.h"
#include "platform/kernel/host-core.h"
#include "platform/kernel/module-host.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

namespace module_host {
namespace {

// Real time at which the counter and the raw clock read 0. The clock starts one second later, when
// the counter stands at 25,000,000.
constexpr int64_t BOOT_TIME = 1'700'000'000 * NANOSECONDS_PER_SECOND;
constexpr int64_t COUNT_LENGTH = 40; // the counter runs at 25 MHz

std::mutex guard; // of the following
int64_t now = BOOT_TIME + NANOSECONDS_PER_SECOND;
std::vector<HighResolutionTimer *> waiting;
// Set from the moment a timer leaves the waiting list until its callback is over, else null. While
// it is set, the timer can't be cancelled.
HighResolutionTimer *running;

std::thread callback;

std::vector<std::unique_ptr<PpsDevice>> sources;
std::vector<int64_t> events;
bool switch_on_at_once;

HighResolutionTimer *next_timer() {
    // Of several timers with the same expiry, the first in the list wins. The caller holds the
    // guard.
    const auto next = std::min_element(waiting.begin(), waiting.end(),
                                       [](const auto *a, const auto *b) { return a->expires < b->expires; });
    return next == waiting.end() ? nullptr : *next;
}

void run_callback(HighResolutionTimer *timer) {
    // The callback runs like an interrupt, so a function that may sleep stops the machine. The
    // guard isn't held yet, because the callback itself calls timer functions that take it.
    enter_interrupt();
    const TimerRestart restart = timer->function(timer);
    std::lock_guard lock(guard);
    // Somebody may have started the timer anew in the meantime.
    if (restart == HRTIMER_RESTART && std::ranges::count(waiting, timer) == 0)
        waiting.push_back(timer);
    running = nullptr;
}

} // namespace

// Rounds down to whole counts: 100 ns after BOOT_TIME gives 2. Times before BOOT_TIME would wrap
// around to huge counts.
uint64_t counter_at(int64_t real_time) { return (uint64_t) (real_time - BOOT_TIME) / COUNT_LENGTH; }

void start_next_timer() {
    // The previous callback may still put its timer back on the list, and a std::thread that
    // hasn't been joined must not be assigned to.
    wait_for_timer();
    std::lock_guard lock(guard);
    HighResolutionTimer *timer = next_timer();
    if (!timer)
        stop_machine("no timer is waiting");
    std::erase(waiting, timer);
    // A timer that was set for a time already past runs now and doesn't turn the clock back.
    now = std::max(now, timer->expires);
    // Set before the lock is released, so that a cancel before the thread gets going sees a
    // running timer and not an idle one.
    running = timer;
    callback = std::thread(run_callback, timer);
}

void wait_for_timer() {
    if (callback.joinable())
        callback.join();
}

// Runs each timer due up to and including the end, one after the other, also those that restart
// themselves: a timer with a period of 1 s that is next due in 1 s fires three times in 3 s. A
// restarting callback has to move its expiry on, or the timer stays due for ever.
void run_clock(int64_t nanoseconds) {
    const int64_t end = ktime_get_real() + nanoseconds;
    const auto is_due = [&] {
        std::lock_guard lock(guard);
        const HighResolutionTimer *timer = next_timer();
        return timer && timer->expires <= end;
    };
    while (is_due()) {
        start_next_timer();
        wait_for_timer();
    }
    std::lock_guard lock(guard);
    now = end;
}

unsigned waiting_timers() {
    std::lock_guard lock(guard);
    return (unsigned) waiting.size();
}

void check_no_timer_in(const void *memory, size_t size) {
    std::lock_guard lock(guard);
    const auto inside = [&](const void *timer) {
        return timer >= memory && timer < (const char *) memory + size;
    };
    if (inside(running) || std::ranges::any_of(waiting, inside))
        stop_machine("memory freed with an active timer in it");
}

PpsDevice *pps_source(const std::string &name) {
    for (const auto &source : sources)
        if (name == source->source.name)
            return source.get();
    return nullptr;
}

std::vector<int64_t> take_pps_events() { return std::exchange(events, {}); }

void switch_sources_on_at_once(bool on) { switch_on_at_once = on; }

} // namespace module_host

using namespace module_host;

extern "C" {

void hrtimer_setup(HighResolutionTimer *timer, TimerRestart (*function)(HighResolutionTimer *), int clock,
                   int mode) {
    *timer = {0, function, clock, mode};
}

// The expiry is taken as absolute time whatever the mode. A timer that is already waiting just
// gets the new expiry and isn't listed twice.
void hrtimer_start_range_ns(HighResolutionTimer *timer, int64_t expires, uint64_t, int) {
    if (!timer->function)
        stop_machine("timer started that wasn't set up");
    std::lock_guard lock(guard);
    timer->expires = expires;
    if (std::ranges::count(waiting, timer) == 0)
        waiting.push_back(timer);
}

// Returns -1 while the callback runs, 1 if the timer was waiting and 0 if it was idle.
int hrtimer_try_to_cancel(HighResolutionTimer *timer) {
    std::lock_guard lock(guard);
    if (running == timer)
        return -1;
    return std::erase(waiting, timer) ? 1 : 0;
}

int hrtimer_cancel(HighResolutionTimer *timer) {
    int r;
    // A callback that restarts its timer lists it and clears the running timer under one hold of
    // the guard, so the next try takes it off again. Called from the timer's own callback, this
    // would wait in vain.
    wait_until([&] { return (r = hrtimer_try_to_cancel(timer)) >= 0; }, "waited for a timer's callback");
    return r;
}

uint64_t hrtimer_forward_now(HighResolutionTimer *timer, int64_t interval) {
    std::lock_guard lock(guard);
    if (timer->expires > now)
        return 0;
    // Moves the expiry to the first step after now. With expiry 100, interval 100 and now 350 this
    // gives 3 periods and expiry 400; a timer due exactly now moves by one period.
    const int64_t periods = (now - timer->expires) / interval + 1;
    timer->expires += periods * interval;
    return (uint64_t) periods;
}

int64_t ktime_get_real() {
    std::lock_guard lock(guard);
    return now;
}

void ktime_get_snapshot(ClockSnapshot *snapshot) {
    const int64_t real = ktime_get_real();
    *snapshot = {counter_at(real), real, real - BOOT_TIME};
}

int get_device_system_crosststamp(int (*get_time)(int64_t *, CounterValue *, void *), void *context,
                                  const ClockSnapshot *history, CrossTimestamp *ret) {
    int64_t device;
    CounterValue counter;
    if (const int r = get_time(&device, &counter, context); r < 0)
        return r;
    if (counter.source != CSID_X86_ART)
        return -ENODEV;
    // The device's reading has to lie between the earlier snapshot and the present, or it can't be
    // placed on this clock.
    if (counter.counter < history->counter || counter.counter > counter_at(ktime_get_real()))
        return -EINVAL;
    const int64_t raw = (int64_t) counter.counter * COUNT_LENGTH;
    *ret = {device, BOOT_TIME + raw, raw};
    return 0;
}

PpsDevice *pps_register_source(const PpsSource *source, int) {
    may_sleep("pps_register_source");
    if (const int r = ordered_failure("pps_register_source"); r < 0)
        return (PpsDevice *) (intptr_t) r;
    PpsDevice *pps = sources.emplace_back(new PpsDevice{*source, false}).get();
    track(pps, "pps-source");
    // The module's poll then runs before the module has got the returned pointer.
    if (switch_on_at_once)
        pps->source.poll(pps, true);
    return pps;
}

void pps_unregister_source(PpsDevice *pps) {
    may_sleep("pps_unregister_source");
    untrack(pps, "pps-source");
    std::erase_if(sources, [&](const auto &source) { return source.get() == pps; });
}

void pps_event(PpsDevice *, const PpsEventTime *time, int event, void *) {
    if (event != PPS_CAPTUREASSERT)
        stop_machine("event that no source here can see");
    // Seconds and nanoseconds become one number in the clock's unit: 5 s and 20 ns give
    // 5,000,000,020.
    events.push_back(time->real.tv_sec * NANOSECONDS_PER_SECOND + time->real.tv_nsec);
}

} // extern "C"
