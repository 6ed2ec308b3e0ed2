// Timers ask for their next time again and again: that may cost microseconds, also when the time is decades
// away. One conversion of a time by the C library stands beside it as the measure.
#include "shared/config/calendar-events.h"

#include <benchmark/benchmark.h>
#include <string>
#include <time.h>

namespace {

constexpr usec_t start = 1735689600 * USEC_PER_SEC; // 2025 begins

void find_next(benchmark::State &state, const char *text) {
    OwnedCalendarSpec spec;
    if (calendar_spec_from_string(text, Out(spec)) < 0)
        state.SkipWithError("the event isn't valid");
    usec_t next = 0;
    for (auto _ : state)
        if (calendar_spec_next_usec(spec.get(), start, &next) < 0 || next <= start)
            state.SkipWithError("there is no next time");
}

void convert_once(benchmark::State &state) {
    const time_t seconds = start / USEC_PER_SEC;
    for (auto _ : state) {
        struct tm tm;
        localtime_r(&seconds, &tm);
        benchmark::DoNotOptimize(mktime(&tm));
    }
}

} // namespace

int main(int argc, char **argv) {
    benchmark::Initialize(&argc, argv);
    static constexpr struct {
        const char *name, *event;
    } events[] = {
        {"next quarter of an hour", "*:0/15"},
        {"next Monday", "Mon 08:00"},
        {"next 29 February on a Monday", "Mon *-02-29"}, // 2044
        {"last second of 2199", "2199-12-31 23:59:59"},
    };
    for (const auto &[name, event] : events) {
        benchmark::RegisterBenchmark((std::string(name) + "/ours").c_str(), find_next, event);
        benchmark::RegisterBenchmark((std::string(name) + "/one conversion").c_str(), convert_once);
    }
    benchmark::RunSpecifiedBenchmarks();
}
