/*
 * Runs event loops over real descriptors, clocks and child processes and checks which callbacks
 * run, in which order and with what result. The fixture gives each of its tests a new loop and a
 * descriptor that stays readable. Callbacks append a letter to one shared string, and turns()
 * clears it, runs the loop a number of times and returns it, so an expected text such as "dpipip"
 * is a whole schedule. The ownership tests build their loops themselves, because there the
 * callbacks, the caller or a forked child give them up. Callbacks without captures get what they
 * need through userdata or static variables.
 */
#include "libcorvane/cv-event/event-loop.h"

#include "basic/io/descriptor.h"
#include "basic/time/time-values.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <poll.h>
#include <random>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Notes the names of sources in the order in which they run.
std::string trace;
// Passed as userdata by address, so it has to outlive the last turn of its source. The loop sees
// result as the callback's return value: 0 goes on, a negative errno counts as a failure of the
// source.
struct Traced {
    const char *name;
    int result = 0;
};
int note(cv_event_source *, void *userdata) {
    const auto *traced = static_cast<Traced *>(userdata);
    trace += traced->name;
    return traced->result;
}
// Both adapters drop what the loop reports about the event, so that the three kinds of callback
// signature end in note().
int note_io(cv_event_source *s, int, uint32_t, void *userdata) { return note(s, userdata); }
int note_time(cv_event_source *s, uint64_t, void *userdata) { return note(s, userdata); }

class EventLoop : public testing::Test {
protected:
    OwnedEvent loop;
    // The counter starts at 1 and no callback reads it, so the descriptor stays readable and a
    // source on it has work in every turn in which it is on.
    OwnedFd readable{eventfd(1, EFD_CLOEXEC | EFD_NONBLOCK)};
    // The string is global and still holds the letters of the test before. A constructor can't use
    // ASSERT_EQ, which returns from the function, hence EXPECT_EQ.
    EventLoop() {
        trace.clear();
        EXPECT_EQ(cv_event_new(Out(loop)), 0);
    }
    // A turn runs at most one callback that notes itself, so fewer letters than n mean that some
    // turns found nothing to do. That isn't an error: the loop reports 0 for such a turn. With the
    // default timeout of 0 no turn waits.
    std::string turns(int n, uint64_t timeout = 0) {
        trace.clear();
        for (int i = 0; i < n; i++)
            EXPECT_GE(cv_event_run(loop.get(), timeout), 0);
        return trace;
    }
};

TEST_F(EventLoop, OneCallbackATurnTheMostUrgentFirst) {
    Traced io{"i"}, defer{"d"}, post{"p"}, first{"1"}, second{"2"};
    OwnedEventSource i, d, p;
    ASSERT_EQ(cv_event_add_io(loop.get(), Out(i), readable.get(), EPOLLIN, note_io, &io), 0);
    ASSERT_EQ(cv_event_add_defer(loop.get(), Out(d), note, &defer), 0);
    ASSERT_EQ(cv_event_add_post(loop.get(), Out(p), note, &post), 0);
    ASSERT_EQ(cv_event_source_set_priority(i.get(), 10), 0);
    ASSERT_EQ(cv_event_source_set_priority(p.get(), 5), 0);
    // The deferred source has priority 0 and runs first, but only once, as it is one-shot by
    // default. Each run of another source makes the post source ready, and its 5 beats the 10 of
    // the descriptor: d, p, then i and p in alternation. After p nothing has made p ready again,
    // so i gets its turn.
    EXPECT_EQ(turns(6), "dpipip");

    // A source that always has work keeps the less urgent ones waiting; post sources never run for each
    // other.
    ASSERT_EQ(cv_event_source_set_enabled(d.get(), CV_EVENT_ON), 0);
    EXPECT_EQ(turns(4), "dddd");
    ASSERT_EQ(cv_event_source_set_enabled(d.get(), CV_EVENT_OFF), 0);
    ASSERT_EQ(cv_event_source_set_enabled(i.get(), CV_EVENT_OFF), 0);
    // The last d had left the post source ready, so it runs once more. The three turns after it
    // are empty.
    EXPECT_EQ(turns(4), "p");

    // Added first but with the default priority 0, this one must run second. The other gets -5, so
    // "12" proves the order by priority and not by age.
    ASSERT_EQ(cv_event_add_exit(loop.get(), nullptr, note, &second), 0);
    ASSERT_EQ(cv_event_add_exit(loop.get(), Out(i), note, &first), 0);
    ASSERT_EQ(cv_event_source_set_priority(i.get(), -5), 0);
    trace.clear();
    ASSERT_EQ(cv_event_exit(loop.get(), 3), 0);
    EXPECT_EQ(cv_event_loop(loop.get()), 3);
    EXPECT_EQ(trace, "12");
    // A loop that has finished can't be started again. Its sources may still be switched off,
    // which cleanup code relies on, but no longer on.
    EXPECT_EQ(cv_event_loop(loop.get()), -EBUSY);
    EXPECT_EQ(cv_event_source_set_enabled(d.get(), CV_EVENT_ON), -ESTALE);
    EXPECT_EQ(cv_event_source_set_enabled(d.get(), CV_EVENT_OFF), 0);
}

// Connections set a timer before every turn, and defer work as long as there is any.
cv_event_source *timer_of_connection;
// The userdata belongs to the descriptor's source, so the timer comes through the static pointer,
// which must be set before the first turn. Time 0 is long past and makes the timer due at once.
// Firing switches a one-shot source off, so it has to be enabled again each time.
int prepare_connection(cv_event_source *, void *) {
    const int r = cv_event_source_set_time(timer_of_connection, 0);
    return r < 0 ? r : cv_event_source_set_enabled(timer_of_connection, CV_EVENT_ONESHOT);
}

TEST_F(EventLoop, EquallyUrgentSourcesTakeTurns) {
    Traced io{"i"}, defer{"d"}, time{"t"};
    OwnedEventSource i, d, t;
    ASSERT_EQ(cv_event_add_time(loop.get(), Out(t), CLOCK_MONOTONIC, 0, 0, note_time, &time), 0);
    ASSERT_EQ(cv_event_add_defer(loop.get(), Out(d), note, &defer), 0);
    ASSERT_EQ(cv_event_source_set_enabled(d.get(), CV_EVENT_ON), 0);
    ASSERT_EQ(cv_event_add_io(loop.get(), Out(i), readable.get(), EPOLLIN, note_io, &io), 0);
    timer_of_connection = t.get();
    // The timer is armed afresh before every turn. If that put it behind the others each time, it
    // would never run; if it put it in front, the others would starve.
    ASSERT_EQ(cv_event_source_set_prepare(i.get(), prepare_connection), 0);
    const std::string ran = turns(30);
    // An even split of 30 turns gives 10 to each. The bound of 6 leaves the exact order open but
    // catches a source that is passed over.
    for (const char name : {'i', 'd', 't'})
        EXPECT_GE(std::count(ran.begin(), ran.end(), name), 6) << ran;
}

TEST_F(EventLoop, AOneShotDescriptorCanBeSwitchedOn) {
    Traced io{"i"};
    OwnedEventSource s;
    ASSERT_EQ(cv_event_add_io(loop.get(), Out(s), readable.get(), EPOLLIN, note_io, &io), 0);
    ASSERT_EQ(cv_event_source_set_enabled(s.get(), CV_EVENT_OFF), 0);
    ASSERT_EQ(cv_event_source_set_enabled(s.get(), CV_EVENT_ONESHOT), 0);
    ASSERT_EQ(cv_event_source_set_enabled(s.get(), CV_EVENT_ON), 0);
    // The source went from off through one-shot to on with no turn between. Three letters show
    // that nothing of the one-shot registration is left, for otherwise it would fall silent after
    // the first.
    EXPECT_EQ(turns(3), "iii");
    ASSERT_EQ(cv_event_source_set_enabled(s.get(), CV_EVENT_ONESHOT), 0);
    EXPECT_EQ(turns(3), "i");

    OwnedFdPair ends;
    ASSERT_EQ(pipe2(ends.fds, O_CLOEXEC), 0);
    // The one-shot run has switched the source off, so the descriptor is exchanged while nothing
    // is being watched. The new pipe is empty, and the next turn must not report what was known of
    // the old descriptor.
    EXPECT_EQ(cv_event_source_set_io_fd(s.get(), ends[0]), 0);
    EXPECT_EQ(cv_event_source_set_enabled(s.get(), CV_EVENT_ON), 0);
    EXPECT_EQ(turns(1), "");
    ASSERT_EQ(write(ends[1], "x", 1), 1);
    EXPECT_EQ(turns(1), "i");
    const OwnedFd file(open("/proc/self/exe", O_RDONLY | O_CLOEXEC)); // can't be watched
    // epoll refuses regular files with EPERM. The source must then keep its old descriptor: the
    // byte in the pipe is still unread, so the next turn runs it again.
    EXPECT_EQ(cv_event_source_set_io_fd(s.get(), file.get()), -EPERM);
    EXPECT_EQ(turns(1), "i");
    EXPECT_EQ(cv_event_add_io(loop.get(), nullptr, -1, EPOLLIN, nullptr, nullptr), -EBADF);
    EXPECT_EQ(cv_event_add_io(loop.get(), nullptr, 0, EPOLLONESHOT, nullptr, nullptr), -EINVAL);
}

// A callback may drop everything: its source, its descriptor and the loop.
TEST(EventLoopOwnership, CallbacksMayDropEverything) {
    const auto before = open_descriptors();
    // Plain pointers instead of owners, because the callback itself gives up the references and an
    // owner would do it a second time.
    struct Everything {
        cv_event *loop;
        cv_event_source *source;
        int fd;
    } all;
    ASSERT_EQ(cv_event_new(&all.loop), 0);
    all.fd = eventfd(1, EFD_CLOEXEC);
    ASSERT_EQ(cv_event_add_io(
                  all.loop, &all.source, all.fd, EPOLLIN,
                  [](cv_event_source *s, int fd, uint32_t, void *userdata) {
                      auto *all = static_cast<Everything *>(userdata);
                      // The loop has to hold references of its own while it calls back, or it
                      // would return into freed memory after these three lines.
                      cv_event_source_unref(s);
                      close(fd);
                      cv_event_unref(all->loop);
                      return 0;
                  },
                  &all),
              0);
    // Both pointers in the struct dangle after this call. The turn still counts as 1, and the
    // comparison of descriptors shows that the loop has closed its own as well.
    EXPECT_EQ(cv_event_run(all.loop, 0), 1);
    EXPECT_EQ(open_descriptors(), before);
}

TEST(EventLoopOwnership, FloatingSourcesDieWithTheirLoop) {
    static int destroyed;
    // Static because the destroy callbacks capture nothing, and reset here because the value would
    // survive when the test is repeated in one process.
    destroyed = 0;
    cv_event *loop;
    cv_event_source *own, *floating;
    ASSERT_EQ(cv_event_new(&loop), 0);
    // The callbacks would read through this null userdata, so this loop must never run.
    ASSERT_EQ(cv_event_add_defer(loop, &own, note, nullptr), 0);
    ASSERT_EQ(cv_event_add_defer(loop, &floating, note, nullptr), 0);
    for (cv_event_source *s : {own, floating})
        ASSERT_EQ(cv_event_source_set_destroy_callback(s, [](void *) { destroyed++; }), 0);
    // Floating turns the reference round: an ordinary source keeps its loop alive, a floating one
    // is kept by the loop. So the caller can drop it in the next line without destroying it.
    EXPECT_EQ(cv_event_source_set_floating(floating, true), 1);
    cv_event_source_unref(floating);
    cv_event_unref(loop); // the own source keeps it
    EXPECT_EQ(destroyed, 0);
    EXPECT_EQ(cv_event_get_state(cv_event_source_get_event(own)), CV_EVENT_INITIAL);
    // This was the last reference to the loop. First the source goes, then the loop, which takes
    // the floating source along: 2 in all.
    cv_event_source_unref(own);
    EXPECT_EQ(destroyed, 2);
}

TEST(EventLoopOwnership, AForkedChildChangesNothing) {
    OwnedEvent loop;
    OwnedEventSource source;
    const OwnedFd fd(eventfd(1, EFD_CLOEXEC));
    Traced io{"i"};
    ASSERT_EQ(cv_event_new(Out(loop)), 0);
    ASSERT_EQ(cv_event_add_io(loop.get(), Out(source), fd.get(), EPOLLIN, note_io, &io), 0);
    // An epoll instance is shared across fork, so a descriptor that the child removed would be
    // gone for the parent too. The child may only drop its memory; the turn of the parent after it
    // proves that the descriptor is still watched.
    run_in_child([&] {
        EXPECT_EQ(cv_event_run(loop.get(), 0), -ECHILD);
        EXPECT_EQ(cv_event_source_set_enabled(source.get(), CV_EVENT_OFF), -ECHILD);
        source.reset();
        loop.reset();
    });
    EXPECT_EQ(cv_event_run(loop.get(), 0), 1);
}

TEST(EventLoopOwnership, OneDefaultLoopForAThread) {
    // With a null pointer the call only asks whether the thread has a default loop and makes none.
    // That is why the run that follows still finds nothing and gives -ENOPKG.
    EXPECT_EQ(cv_event_default(nullptr), 0);
    EXPECT_EQ(cv_event_run(CV_EVENT_DEFAULT, 0), -ENOPKG);
    OwnedEvent first, second;
    // 1 means that the loop was made, 0 that an existing one got another reference.
    EXPECT_EQ(cv_event_default(Out(first)), 1);
    EXPECT_EQ(cv_event_default(Out(second)), 0);
    EXPECT_EQ(first.get(), second.get());
    EXPECT_EQ(cv_event_run(CV_EVENT_DEFAULT, 0), 0);
    // The child inherits the memory of the parent's default loop but can't use it, so asking there
    // has to make a new one: 1, not 0.
    run_in_child([] {
        OwnedEvent own;
        EXPECT_EQ(cv_event_default(Out(own)), 1);
        EXPECT_EQ(cv_event_run(CV_EVENT_DEFAULT, 0), 0);
    });
    // The thread forgets its default loop only with the last reference, so both owners must let go
    // before the final question.
    first.reset();
    second.reset();
    EXPECT_EQ(cv_event_default(nullptr), 0);
}

TEST_F(EventLoop, FailuresTurnSourcesOffOrEndTheLoop) {
    Traced bad{"b", -EIO};
    OwnedEventSource s;
    ASSERT_EQ(cv_event_add_io(loop.get(), Out(s), readable.get(), EPOLLIN, note_io, &bad), 0);
    // A failing callback only switches its source off: one letter in three turns, and the turns
    // themselves succeed. With exit_on_failure, the same error ends the loop and becomes its
    // result.
    EXPECT_EQ(turns(3), "b");
    ASSERT_EQ(cv_event_source_set_exit_on_failure(s.get(), true), 1);
    ASSERT_EQ(cv_event_source_set_enabled(s.get(), CV_EVENT_ON), 0);
    EXPECT_EQ(cv_event_loop(loop.get()), -EIO);
}

TEST_F(EventLoop, GoesOnWhenMemoryIsShort) {
    Traced io{"i"};
    OwnedEventSource s;
    ASSERT_EQ(cv_event_add_io(loop.get(), Out(s), readable.get(), EPOLLIN, note_io, &io), 0);
    EXPECT_EQ(turns(1), "i");
    // The first turn has already set the loop up for one source. A hundred more mean that whatever
    // is sized by their number must grow while allocations fail. They are exit sources, which
    // don't run before the loop is told to exit, so "i" stays the only letter.
    for (int i = 0; i < 100; i++)
        ASSERT_EQ(cv_event_add_exit(loop.get(), nullptr, note, &io), 0);
    for (FailingAllocation nth; nth.again();)
        EXPECT_EQ(turns(1), "i");
}

TEST_F(EventLoop, RestingSourcesComeBack) {
    static cv_event_source *woken;
    Traced io{"i"}, idle{"d"};
    OwnedEventSource s, d;
    ASSERT_EQ(cv_event_add_io(loop.get(), Out(s), readable.get(), EPOLLIN, note_io, &io), 0);
    ASSERT_EQ(cv_event_add_defer(loop.get(), Out(d), note, &idle), 0);
    // Uses up the deferred source, which is one-shot. It is off from here on until the callback
    // below wakes it.
    EXPECT_EQ(turns(1), "d");
    woken = d.get();

    // What the callback at the end of the rest makes ready must not be slept over.
    ASSERT_EQ(cv_event_source_set_ratelimit_expire_callback(s.get(),
                                                            [](cv_event_source *s, void *) {
                                                                trace += "!";
                                                                // The descriptor is still readable, so without this
                                                                // the source would run on after its rest and mix its
                                                                // letters into the trace.
                                                                cv_event_source_set_enabled(s, CV_EVENT_OFF);
                                                                return cv_event_source_set_enabled(
                                                                    woken, CV_EVENT_ON);
                                                            }),
              0);
    ASSERT_EQ(cv_event_source_set_ratelimit(s.get(), 100 * USEC_PER_MSEC, 3), 0);
    const usec_t begin = now(CLOCK_MONOTONIC);
    // Three runs are allowed in 100 ms, so the other three of the six turns stay empty.
    EXPECT_EQ(turns(6), "iii");
    EXPECT_EQ(cv_event_source_is_ratelimited(s.get()), 1);
    trace.clear();
    // Without a time limit only the end of the rest can wake the loop. If it slept over the source
    // that the callback has just switched on, the test would hang here instead of reaching the
    // second letter.
    while (trace.size() < 2)
        ASSERT_GE(cv_event_run(loop.get(), UINT64_MAX), 0);
    EXPECT_EQ(trace, "!d");
    EXPECT_GE(now(CLOCK_MONOTONIC) - begin, 100 * USEC_PER_MSEC);

    cv_event_source_set_enabled(woken, CV_EVENT_OFF);
    // Zeros take the limit away. Four letters, one more than the old limit allowed, show that no
    // count is left over.
    ASSERT_EQ(cv_event_source_set_ratelimit(s.get(), 0, 0), 0);
    EXPECT_EQ(cv_event_source_get_ratelimit(s.get(), nullptr, nullptr), -ENOEXEC);
    EXPECT_EQ(cv_event_source_set_enabled(s.get(), CV_EVENT_ON), 0);
    EXPECT_EQ(turns(4), "iiii");
}

TEST_F(EventLoop, WhoTakesLongerThanHisTurnLeavesTimeToOthers) {
    Traced io{"i"}, idle{"d"};
    // Sleeps 20 ms, longer than either of the two times given to set_time_share below.
    const cv_event_io_handler work = [](cv_event_source *s, int, uint32_t, void *userdata) {
        usleep(20000);
        return note(s, userdata);
    };
    OwnedEventSource s, d;
    ASSERT_EQ(cv_event_add_io(loop.get(), Out(s), readable.get(), EPOLLIN, work, &io), 0);
    ASSERT_EQ(cv_event_source_set_priority(s.get(), -1), 0);
    ASSERT_EQ(cv_event_source_set_time_share(s.get(), 10 * USEC_PER_MSEC, 3 * USEC_PER_MSEC), 0);
    ASSERT_EQ(cv_event_add_defer(loop.get(), Out(d), note, &idle), 0);
    ASSERT_EQ(cv_event_source_set_enabled(d.get(), CV_EVENT_ON), 0);
    const std::string ran = turns(30);
    // By priority alone the descriptor, at -1 and always readable, would win all 30 turns. Ten for
    // the other source can only come from the time share.
    EXPECT_GE(std::ranges::count(ran, 'd'), 10) << ran;
}

// Some other loop sleeps on the descriptor, so the clocks must be set even when what was ready has vanished
// meanwhile.
TEST_F(EventLoop, WakesTheLoopAroundIt) {
    static cv_event_source *vanishing;
    Traced io{"i"}, idle{"d"}, timer{"t"};
    OwnedEventSource s, d, t;
    ASSERT_EQ(cv_event_add_io(loop.get(), Out(s), readable.get(), EPOLLIN, note_io, &io), 0);
    ASSERT_EQ(cv_event_source_set_ratelimit(s.get(), 10 * USEC_PER_MSEC, 1), 0);
    ASSERT_EQ(cv_event_source_set_ratelimit_expire_callback(
                  s.get(),
                  [](cv_event_source *s, void *) {
                      // Runs when the rest is over and switches off both the deferred source and
                      // its own, so that the timer is all that remains to wake anybody.
                      cv_event_source_set_enabled(vanishing, CV_EVENT_OFF);
                      return cv_event_source_set_enabled(s, CV_EVENT_OFF);
                  }),
              0);
    while (cv_event_source_is_ratelimited(s.get()) == 0)
        turns(1);
    ASSERT_EQ(cv_event_add_defer(loop.get(), Out(d), note, &idle), 0);
    ASSERT_EQ(cv_event_source_set_priority(d.get(), 1), 0); // the kernel may know something more urgent
    vanishing = d.get();
    // Far enough ahead that it is still to come after the sleep of 30 ms, which only has to
    // outlast the rest of 10 ms.
    ASSERT_EQ(cv_event_add_time(loop.get(), Out(t), CLOCK_MONOTONIC,
                                now(CLOCK_MONOTONIC) + 400 * USEC_PER_MSEC, 1, note_time, &timer),
              0);
    usleep(30 * USEC_PER_MSEC);
    trace.clear();
    ASSERT_EQ(cv_event_prepare(loop.get()), 0);
    struct pollfd outside = {cv_event_get_fd(loop.get()), POLLIN, 0};
    // poll() stands for the outer loop and sees nothing but the descriptor. It returns 1 only if
    // the clock was set for the timer, due within 400 ms; 2 seconds leave room for a slow machine.
    ASSERT_EQ(poll(&outside, 1, 2000), 1);
    EXPECT_EQ(cv_event_wait(loop.get(), 0), 1);
    EXPECT_EQ(cv_event_dispatch(loop.get()), 1);
    EXPECT_EQ(trace, "t");
}

// The end of a rest comes while the loop waits for itself or for the loop around it.
TEST_F(EventLoop, ACallbackAtTheEndOfARest) {
    static cv_event_source *woken;
    Traced work{"w"};
    OwnedEventSource s, d;
    ASSERT_EQ(cv_event_add_io(loop.get(), Out(s), readable.get(), EPOLLIN, note_io, &work), 0);
    ASSERT_EQ(cv_event_add_defer(loop.get(), Out(d), note, &work), 0);
    ASSERT_EQ(cv_event_source_set_priority(d.get(), 1), 0);
    ASSERT_EQ(cv_event_source_set_ratelimit(s.get(), 10 * USEC_PER_MSEC, 1), 0);
    // Sets the callback and then uses up the one run allowed in 10 ms, until the source rests. The
    // source must be on, or the loop in here gets empty turns and fails. An ASSERT leaves only
    // this lambda, not the test.
    const auto rest = [&](cv_event_handler callback) {
        ASSERT_EQ(cv_event_source_set_ratelimit_expire_callback(s.get(), callback), 0);
        while (cv_event_source_is_ratelimited(s.get()) == 0)
            ASSERT_EQ(cv_event_run(loop.get(), 0), 1);
    };

    // Whoever polls the loop's descriptor must hear that there is work.
    woken = d.get();
    rest([](cv_event_source *s, void *) {
        cv_event_source_set_enabled(s, CV_EVENT_OFF);
        return cv_event_source_set_enabled(woken, CV_EVENT_ONESHOT);
    });
    cv_event_source_set_enabled(d.get(), CV_EVENT_ON);
    usleep(20 * USEC_PER_MSEC);
    // 1 tells the caller to dispatch at once without waiting. The sleep of 20 ms has outlasted the
    // rest, and its callback has left the deferred source on for one run.
    EXPECT_EQ(cv_event_prepare(loop.get()), 1);
    EXPECT_EQ(cv_event_dispatch(loop.get()), 1);

    // The callback before switched the source off. It has to be on again to reach its next rest,
    // and the deferred source must go so that nothing else is ready.
    ASSERT_EQ(cv_event_source_set_enabled(s.get(), CV_EVENT_ON), 0);
    d.reset();
    static OwnedEvent last;
    rest([](cv_event_source *s, void *) {
        cv_event_source_unref(s);
        last.reset();
        return 0;
    });
    ASSERT_EQ(cv_event_prepare(loop.get()), 0);
    // From here the callback holds the only references to loop and source. Dropping them destroys
    // the loop in the middle of cv_event_wait(), which must then return 0 without touching it
    // again.
    last.reset(loop.release());
    (void) s.release();
    EXPECT_EQ(cv_event_wait(last.get(), USEC_INFINITY), 0);
    EXPECT_FALSE(last);
}

TEST_F(EventLoop, SwitchedOffAndOnDuringItsRest) {
    Traced work{"w"};
    OwnedEventSource defer, timer;
    ASSERT_EQ(cv_event_add_defer(loop.get(), Out(defer), note, &work), 0);
    ASSERT_EQ(cv_event_add_time(loop.get(), Out(timer), CLOCK_BOOTTIME, 0, 1, note_time, &work), 0);
    ASSERT_EQ(cv_event_source_set_enabled(timer.get(), CV_EVENT_OFF), 0);
    // One source at a time: the timer was switched off above, and the deferred source is off when
    // its pass ends. The timer's time 0 is long past, so it too has work whenever it is on.
    for (cv_event_source *s : {defer.get(), timer.get()}) {
        ASSERT_EQ(cv_event_source_set_enabled(s, CV_EVENT_ON), 0);
        ASSERT_EQ(cv_event_source_set_ratelimit(s, 50 * USEC_PER_MSEC, 2), 0);
        EXPECT_EQ(turns(5), "ww");
        ASSERT_EQ(cv_event_source_set_enabled(s, CV_EVENT_OFF), 0);
        EXPECT_EQ(turns(1), "");
        ASSERT_EQ(cv_event_source_set_enabled(s, CV_EVENT_ON), 0);
        // Switched on again during its rest, the source runs once the rest is over, hence turns
        // that may wait up to a second. How many letters follow depends on timing, so only the
        // first is compared.
        EXPECT_EQ(turns(3, USEC_PER_SEC).substr(0, 1), "w");

        // The end of its rest doesn't start what is off.
        turns(5);
        ASSERT_EQ(cv_event_source_set_enabled(s, CV_EVENT_OFF), 0);
        usleep(60 * USEC_PER_MSEC);
        EXPECT_EQ(turns(5), "");
    }
}

TEST_F(EventLoop, TimersFireOnceAndInTime) {
    constexpr int count = 1000;
    struct Timer {
        OwnedEventSource source;
        usec_t due = 0;
        int fired = 0;
    };
    static std::vector<Timer> timers;
    // Sized once, because the address of each element is the userdata of its timer and must not
    // move.
    timers = std::vector<Timer>(count);
    // A fixed seed gives the same choices and the same distances from begin in every run.
    std::mt19937 random(7);
    const usec_t begin = now(CLOCK_MONOTONIC);
    const auto later = [&] { return begin + random() % (200 * USEC_PER_MSEC); };
    const auto before = open_descriptors();
    for (Timer &timer : timers) {
        timer.due = later();
        ASSERT_EQ(cv_event_add_time(
                      loop.get(), Out(timer.source), CLOCK_MONOTONIC, timer.due, 1,
                      [](cv_event_source *, uint64_t due, void *userdata) {
                          auto *timer = static_cast<Timer *>(userdata);
                          EXPECT_EQ(due, timer->due);
                          EXPECT_GE(now(CLOCK_MONOTONIC), timer->due);
                          timer->fired++;
                          return 0;
                      },
                      &timer),
                  0);
    }
    EXPECT_EQ(open_descriptors().size(), before.size() + 1); // one for the clock

    int expected = 0;
    for (Timer &timer : timers) {
        // About a quarter each are dropped, switched off, moved or left alone. The continue
        // statements pass over the count below, so expected covers just the moved and the
        // untouched ones. The loop hasn't run yet, so none can have fired.
        switch (random() % 4) {
        case 0:
            timer.source.reset();
            continue;
        case 1:
            ASSERT_EQ(cv_event_source_set_enabled(timer.source.get(), CV_EVENT_OFF), 0);
            continue;
        case 2:
            timer.due = later();
            ASSERT_EQ(cv_event_source_set_time(timer.source.get(), timer.due), 0);
            break;
        }
        expected++;
    }
    // The latest timer is due just before 200 ms, and 30 ms are added for delays. Past that the
    // loop goes on as long as turns still find work, so late timers are counted too.
    for (int r = 1; r > 0 || now(CLOCK_MONOTONIC) < begin + 230 * USEC_PER_MSEC;) {
        r = cv_event_run(loop.get(), 20 * USEC_PER_MSEC);
        ASSERT_GE(r, 0);
    }
    int fired = 0;
    for (const Timer &timer : timers) {
        EXPECT_LE(timer.fired, 1);
        fired += timer.fired;
    }
    EXPECT_EQ(fired, expected);
    // The static vector outlives the test, and its sources would keep the loop alive with it.
    timers.clear();
}

TEST_F(EventLoop, TimersThatTheCallerKeeps) {
    Traced timer{"t"};
    cv_event_source *s = nullptr;
    // Returns 1 when it makes the source and 0 when it finds one in s. Without force, a source
    // that is still armed keeps its time.
    const auto arm = [&](clockid_t clock, usec_t when, bool force) {
        return event_reset_time(loop.get(), &s, clock, when, 1, note_time, &timer, 0, "test", force);
    };
    EXPECT_EQ(arm(CLOCK_MONOTONIC, 0, false), 1);
    EXPECT_EQ(turns(2), "t"); // a time long past fires at once
    EXPECT_EQ(arm(CLOCK_MONOTONIC, USEC_INFINITY, false), 0);
    EXPECT_EQ(turns(1), "");
    // The source waits for USEC_INFINITY, so it counts as armed and the time 0 is ignored, as the
    // empty turn shows. Only the forced call further down makes it fire. The clock of an existing
    // source can't be changed even by force.
    EXPECT_EQ(arm(CLOCK_MONOTONIC, 0, false), 0); // it is armed already
    EXPECT_EQ(turns(1), "");
    EXPECT_EQ(arm(CLOCK_REALTIME, 0, true), -EINVAL);
    EXPECT_EQ(arm(CLOCK_MONOTONIC, 0, true), 0);
    EXPECT_EQ(turns(2), "t");
    EXPECT_EQ(cv_event_add_time(loop.get(), nullptr, CLOCK_PROCESS_CPUTIME_ID, 0, 0, nullptr, nullptr),
              -EOPNOTSUPP);
    // The relative time is added to the present, and the sum doesn't fit into 64 bits.
    EXPECT_EQ(
        cv_event_add_time_relative(loop.get(), nullptr, CLOCK_MONOTONIC, UINT64_MAX - 1, 0, nullptr, nullptr),
        -EOVERFLOW);
    cv_event_source_unref(s);

    // Every clock stands still during a turn, also when it is asked for late.
    triple_timestamp begin, end;
    triple_timestamp_now(&begin);
    EXPECT_EQ(cv_event_run(loop.get(), 0), 0);
    triple_timestamp_now(&end);
    // Twice the 10 ms allowed below, so a clock that is read only when asked for would come out
    // too late and fail.
    usleep(20 * USEC_PER_MSEC);
    for (const auto &[clock, earliest, latest] : {std::tuple{CLOCK_MONOTONIC, begin.monotonic, end.monotonic},
                                                  {CLOCK_REALTIME, begin.realtime, end.realtime},
                                                  {CLOCK_BOOTTIME, begin.boottime, end.boottime}}) {
        usec_t present;
        EXPECT_EQ(cv_event_now(loop.get(), clock, &present), 0);
        EXPECT_GE(present + 1, earliest) << clock;
        EXPECT_LE(present, latest + 10 * USEC_PER_MSEC) << clock;
    }
}

} // namespace
