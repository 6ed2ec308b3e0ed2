// Messages below the level: hot paths are full of them.
#define FMT_HEADER_ONLY
#include <benchmark/benchmark.h>
#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/spdlog.h>

#include "basic/log/log.h" // after the peer, which has a function named check

namespace {

// Made on the first call and then reused. The level is left at spdlog's default, info, so debug
// messages are dropped before they are formatted.
spdlog::logger &peer() {
    static const auto logger = [] {
        auto made = spdlog::stderr_logger_st("peer");
        made->set_pattern("%v");
        return made;
    }();
    return *logger;
}

template <typename Log> void run(benchmark::State &state, Log log) {
    int step = 0;
    for (auto _ : state) {
        // Makes the number opaque to the compiler, which could otherwise work out the loop ahead
        // of time.
        benchmark::DoNotOptimize(++step);
        log(step);
    }
}

void below_ours(benchmark::State &state) {
    // The arguments are the same as for the peer, so the difference lies in how each side finds
    // out that the message isn't wanted.
    run(state, [](int step) { log_debug("step %i of %s", step, "a job"); });
}
void below_spdlog(benchmark::State &state) {
    run(state, [](int step) { peer().debug("step {} of {}", step, "a job"); });
}

} // namespace

int main(int argc, char **argv) {
    benchmark::Initialize(&argc, argv);
    benchmark::RegisterBenchmark("below the level/ours", below_ours);
    benchmark::RegisterBenchmark("below the level/spdlog", below_spdlog);
    benchmark::RunSpecifiedBenchmarks();
}
