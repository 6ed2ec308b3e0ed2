// Event loops: turns with one ready descriptor among idle ones, timers, and work that is put off to the next
// turn.
#include "libcorvane/cv-event/event-loop.h"

#include <benchmark/benchmark.h>
#include <event2/event.h>
#include <limits.h>
#include <malloc.h>
#include <memory>
#include <random>
#include <string.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <unistd.h>
#include <uv.h>
#include <vector>

namespace {

// Drives our event loop, libuv and libevent through classes with the same methods, so that the
// templates turn, timers and deferred measure each of them with the same code. The callbacks only
// count in called. run sets this to 0 and turns the loop without blocking until enough callbacks
// have run; it spins for as long as they are missing, so the caller has to arrange for that many.
// Sources refer to their loop and have to be destroyed before it.
constexpr int TIMERS = 100'000;
constexpr size_t MEMORY = 256 << 20;
constexpr unsigned LONGEST_DELAY = 10; // milliseconds

int called; // callbacks that ran

// Not an assert: the calls in its argument do real work, such as adding a source, and would vanish
// in a build without assertions.
void require(bool true_now) {
    if (!true_now)
        abort();
}

// Every loop has the same face: watch a descriptor, add, move and drop a timer, prepare and post deferred
// work, and run callbacks until so many have run.

class Ours {
public:
    static constexpr const char *name = "ours";
    using Source = OwnedEventSource;

    Source watch(int fd) {
        Source source;
        require(cv_event_add_io(
                    loop_.get(), Out(source), fd, EPOLLIN,
                    [](cv_event_source *, int, uint32_t, void *) { return ++called, 0; }, nullptr) >= 0);
        return source;
    }
    Source timer(unsigned milliseconds) {
        Source source;
        require(cv_event_add_time_relative(
                    loop_.get(), Out(source), CLOCK_MONOTONIC, milliseconds * USEC_PER_MSEC, 1,
                    [](cv_event_source *, uint64_t, void *) { return ++called, 0; }, nullptr) >= 0);
        return source;
    }
    void move(Source &timer, unsigned milliseconds) {
        cv_event_source_set_time_relative(timer.get(), milliseconds * USEC_PER_MSEC);
    }
    Source deferred() {
        Source source;
        require(cv_event_add_defer(
                    loop_.get(), Out(source), [](cv_event_source *, void *) { return ++called, 0; },
                    nullptr) >= 0);
        // Off from the start, so that it waits for post, which lets it run once.
        cv_event_source_set_enabled(source.get(), CV_EVENT_OFF);
        return source;
    }
    void post(Source &deferred) { cv_event_source_set_enabled(deferred.get(), CV_EVENT_ONESHOT); }
    void run(int callbacks) {
        for (called = 0; called < callbacks;)
            require(cv_event_run(loop_.get(), 0) >= 0);
    }

private:
    static cv_event *create() {
        cv_event *made;
        require(cv_event_new(&made) >= 0);
        return made;
    }
    OwnedEvent loop_{create()};
};

class Libuv {
public:
    static constexpr const char *name = "libuv";

    // A handle stays in memory until its loop has seen it closed.
    template <typename Handle> struct Closed {
        void operator()(Handle *handle) const {
            // Closing only begins here. The callback frees the handle in a later turn of the loop.
            uv_close(reinterpret_cast<uv_handle_t *>(handle),
                     [](uv_handle_t *closed) { delete reinterpret_cast<Handle *>(closed); });
        }
    };
    template <typename Handle> using Source = std::unique_ptr<Handle, Closed<Handle>>;

    Libuv() { require(uv_loop_init(&loop_) == 0); }
    Libuv(const Libuv &) = delete;
    // The sources are gone by now, but their handles may still wait to be closed. Running the loop
    // lets the callbacks free them; uv_loop_close would fail with a handle left.
    ~Libuv() {
        uv_run(&loop_, UV_RUN_DEFAULT);
        require(uv_loop_close(&loop_) == 0);
    }

    Source<uv_poll_t> watch(int fd) {
        Source<uv_poll_t> source(new uv_poll_t);
        uv_poll_init(&loop_, source.get(), fd);
        uv_poll_start(source.get(), UV_READABLE, [](uv_poll_t *, int, int) { ++called; });
        return source;
    }
    Source<uv_timer_t> timer(unsigned milliseconds) {
        Source<uv_timer_t> source(new uv_timer_t);
        uv_timer_init(&loop_, source.get());
        move(source, milliseconds);
        return source;
    }
    void move(Source<uv_timer_t> &timer, unsigned milliseconds) {
        // Starting a timer that already runs sets it anew, so new and moved timers share this
        // call. The last 0 means that it doesn't repeat.
        uv_timer_start(
            timer.get(), [](uv_timer_t *) { ++called; }, milliseconds, 0);
    }
    Source<uv_idle_t> deferred() {
        Source<uv_idle_t> source(new uv_idle_t);
        uv_idle_init(&loop_, source.get());
        return source;
    }
    void post(Source<uv_idle_t> &deferred) {
        // An idle handle is called in each turn until it is stopped, so it stops itself to give
        // one callback for each post.
        uv_idle_start(deferred.get(), [](uv_idle_t *self) {
            ++called;
            uv_idle_stop(self);
        });
    }
    void run(int callbacks) {
        for (called = 0; called < callbacks;)
            uv_run(&loop_, UV_RUN_NOWAIT);
    }

private:
    uv_loop_t loop_;
};

class Libevent {
public:
    static constexpr const char *name = "libevent";
    struct Freed {
        void operator()(event *source) const { event_free(source); }
    };
    using Source = std::unique_ptr<event, Freed>;

    Source watch(int fd) {
        // Without EV_PERSIST the event would be gone after its first callback, and the next run
        // would spin without end.
        Source source(event_new(loop_.get(), fd, EV_READ | EV_PERSIST, count, nullptr));
        event_add(source.get(), nullptr);
        return source;
    }
    Source timer(unsigned milliseconds) {
        Source source(event_new(loop_.get(), -1, 0, count, nullptr));
        move(source, milliseconds);
        return source;
    }
    void move(Source &timer, unsigned milliseconds) {
        // The whole delay goes into the microseconds: 10 ms become 10,000. This field has to stay
        // below a million, so delays must be shorter than a second.
        const timeval delay = {0, static_cast<suseconds_t>(milliseconds * USEC_PER_MSEC)};
        event_add(timer.get(), &delay);
    }
    Source deferred() { return Source(event_new(loop_.get(), -1, 0, count, nullptr)); }
    void post(Source &deferred) { event_active(deferred.get(), 0, 0); }
    void run(int callbacks) {
        for (called = 0; called < callbacks;)
            event_base_loop(loop_.get(), EVLOOP_ONCE | EVLOOP_NONBLOCK);
    }

private:
    static void count(int, short, void *) { ++called; }
    struct LoopFreed {
        void operator()(event_base *loop) const { event_base_free(loop); }
    };
    std::unique_ptr<event_base, LoopFreed> loop_{event_base_new()};
};

// ---- What is measured ----

template <typename Loop> void turn(benchmark::State &state, int n_descriptors) {
    std::vector<int> fds;
    for (int i = 0; i < n_descriptors; ++i) {
        // The descriptor in the middle starts with the count 1 and is readable, the others with 0:
        // it is number 0 of 1, or 50 of 100. No callback reads it, so it stays ready.
        fds.push_back(
            eventfd(i == n_descriptors / 2, EFD_CLOEXEC | EFD_NONBLOCK)); // this one is always readable
        require(fds.back() >= 0);
    }
    {
        Loop loop;
        // Declared after the loop and therefore destroyed before it. Both are gone when the
        // descriptors are closed below.
        std::vector<decltype(loop.watch(0))> sources;
        for (const int fd : fds)
            sources.push_back(loop.watch(fd));
        loop.run(1); // some register only now
        for (auto _ : state)
            loop.run(1);
    }
    for (const int fd : fds)
        close(fd);
}

enum class Step { Add, Move, Fire };

template <typename Loop> void timers(benchmark::State &state, Step measured) {
    std::minstd_rand random(1);
    // Gives 1 to 10 milliseconds. The seed is fixed, so all loops get the same delays.
    const auto delay = [&] { return 1 + static_cast<unsigned>(random()) % LONGEST_DELAY; };
    // All three steps run in each round, but the clock runs only during the measured one. Each
    // step thus finds the same state, whichever is measured.
    const auto measure = [&](Step step, auto action) {
        if (step == measured)
            state.ResumeTiming();
        action();
        if (step == measured)
            state.PauseTiming();
    };
    for (auto _ : state) {
        state.PauseTiming();
        {
            Loop loop;
            auto first = loop.deferred();
            loop.post(first);
            loop.run(1); // a loop knows the time from its first turn on
            std::vector<decltype(loop.timer(0))> all;
            all.reserve(TIMERS);
            measure(Step::Add, [&] {
                for (int i = 0; i < TIMERS; ++i)
                    all.push_back(loop.timer(delay()));
            });
            measure(Step::Move, [&] {
                for (auto &timer : all)
                    loop.move(timer, delay());
            });
            // Sleeps 20 ms, twice the longest delay, so that all timers are due. The loop hasn't
            // turned since they were added, so none has fired yet and run can count all 100,000.
            usleep(2 * LONGEST_DELAY * USEC_PER_MSEC);
            measure(Step::Fire, [&] { loop.run(TIMERS); });
        }
        // The loop and its timers were destroyed while the clock still stood.
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * TIMERS);
}

template <typename Loop> void deferred(benchmark::State &state, int n) {
    Loop loop;
    std::vector<decltype(loop.deferred())> work;
    for (int i = 0; i < n; ++i)
        work.push_back(loop.deferred());
    for (auto _ : state) {
        for (auto &item : work)
            loop.post(item);
        loop.run(n);
    }
    state.SetItemsProcessed(state.iterations() * n);
}

template <typename Loop> void register_all() {
    const auto add = [](const std::string &work, auto function, auto... arguments) {
        benchmark::RegisterBenchmark((work + "/" + Loop::name).c_str(), function, arguments...);
    };
    for (const int n : {1, 100, 10'000})
        add("one ready of/" + std::to_string(n), turn<Loop>, n);
    add("timers/add", timers<Loop>, Step::Add);
    add("timers/move", timers<Loop>, Step::Move);
    add("timers/fire", timers<Loop>, Step::Fire);
    for (const int n : {1, 100})
        add("deferred/" + std::to_string(n), deferred<Loop>, n);
}

} // namespace

int main(int argc, char **argv) {
    rlimit descriptors;
    getrlimit(RLIMIT_NOFILE, &descriptors);
    // 10,000 open descriptors are more than the common soft limit of 1024 allows.
    descriptors.rlim_cur = descriptors.rlim_max;
    setrlimit(RLIMIT_NOFILE, &descriptors);

    // All use the same memory, so that none is measured with the kernel's work of handing it out.
    mallopt(M_TRIM_THRESHOLD, INT_MAX);
    mallopt(M_MMAP_THRESHOLD, INT_MAX);
    // The kernel provides a page only when it is first written to, so memset touches them all.
    // Without DoNotOptimize the compiler could drop the whole block, as nobody reads it.
    void *const memory = memset(malloc(MEMORY), 1, MEMORY);
    benchmark::DoNotOptimize(memory);
    free(memory);

    benchmark::Initialize(&argc, argv);
    register_all<Ours>();
    register_all<Libuv>();
    register_all<Libevent>();
    benchmark::RunSpecifiedBenchmarks();
}
