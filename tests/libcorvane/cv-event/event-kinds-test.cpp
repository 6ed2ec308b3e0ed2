/*
 * Real signals, child processes, inotify watches and a FIFO feed a cv_event loop here, and
 * callbacks note what reaches them. A case usually adds its sources, causes events, gives the loop
 * a limited number of turns and compares the notes, so a lost, repeated or misordered event
 * changes the text. Callbacks reach their notes through userdata, which therefore has to outlive
 * the source. Cases that block SIGCHLD or set environment variables do so inside run_in_child,
 * which keeps those settings away from the other tests.
 */
#include "libcorvane/cv-event/event-loop.h"

#include "basic/io/descriptor.h"
#include "basic/time/time-values.h"
#include "tests/support/counted-calls.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/isolated-case.h"
#include "tests/support/open-descriptors.h"
#include "tests/support/scratch-folder.h"

#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <sys/prctl.h>
#include <sys/signalfd.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// A turn in which nothing happens isn't a failure, only a negative result is. Tests can thus ask
// for more turns than they expect events, and the spare ones bring repeats to light. A failed
// ASSERT leaves this function only, not the test that called it.
void run(cv_event *loop, int n, usec_t timeout = 100 * USEC_PER_MSEC) {
    for (int i = 0; i < n; i++)
        ASSERT_GE(cv_event_run(loop, timeout), 0);
}

OwnedEvent new_loop() {
    OwnedEvent loop;
    EXPECT_EQ(cv_event_new(Out(loop)), 0);
    return loop;
}

// Number and space are appended per call, so the text holds both order and count: SIGUSR2 before
// SIGUSR1 reads "12 10 ".
int note_signal(cv_event_source *, const signalfd_siginfo *info, void *userdata) {
    *static_cast<std::string *>(userdata) += std::to_string(info->ssi_signo) + " ";
    return 0;
}

bool is_blocked(int signal) {
    sigset_t set;
    // With a null set the mask isn't changed, only read, and the first argument has no effect.
    pthread_sigmask(SIG_SETMASK, nullptr, &set);
    return sigismember(&set, signal) > 0;
}

TEST(SignalSources, BlockedReadAndUnblocked) {
    const OwnedEvent loop = new_loop();
    std::string seen;
    OwnedEventSource first, second;
    // SIGUSR1 is neither blocked yet nor is blocking asked for, hence -EBUSY. The 65 below is
    // beyond the highest Linux signal, 64.
    EXPECT_EQ(cv_event_add_signal(loop.get(), nullptr, SIGUSR1, note_signal, &seen), -EBUSY);
    EXPECT_EQ(cv_event_add_signal(loop.get(), nullptr, 65, note_signal, &seen), -EINVAL);
    ASSERT_EQ(
        cv_event_add_signal(loop.get(), Out(first), SIGUSR1 | CV_EVENT_SIGNAL_BLOCK, note_signal, &seen), 0);
    ASSERT_EQ(
        cv_event_add_signal(loop.get(), Out(second), SIGUSR2 | CV_EVENT_SIGNAL_BLOCK, note_signal, &seen), 0);
    // By now the signal is blocked, so this -EBUSY comes from the source that already has it.
    EXPECT_EQ(cv_event_add_signal(loop.get(), nullptr, SIGUSR1, note_signal, &seen), -EBUSY);
    // Lower values go first: SIGUSR2 at -10 is told before SIGUSR1 at 10, although it is raised
    // later.
    ASSERT_EQ(cv_event_source_set_priority(first.get(), 10), 0);
    ASSERT_EQ(cv_event_source_set_priority(second.get(), -10), 0);
    raise(SIGUSR1);
    raise(SIGUSR2);
    // Two signals, three turns: the last must add nothing. With a timeout of 0 a turn takes only
    // what is there already.
    run(loop.get(), 3, 0);
    EXPECT_EQ(seen, "12 10 ");

    // What arrives while the source is off stays in the kernel.
    ASSERT_EQ(cv_event_source_set_enabled(first.get(), CV_EVENT_OFF), 0);
    raise(SIGUSR1);
    run(loop.get(), 2, 0);
    EXPECT_EQ(seen, "12 10 ");
    ASSERT_EQ(cv_event_source_set_enabled(first.get(), CV_EVENT_ON), 0);
    run(loop.get(), 2, 0);
    EXPECT_EQ(seen, "12 10 10 ");
    // Freeing the source has to take back the blocking that CV_EVENT_SIGNAL_BLOCK brought about.
    first.reset();
    EXPECT_FALSE(is_blocked(SIGUSR1));

    // The result tells a change, 1, from none, 0. After that SIGTERM ends cv_event_loop with exit
    // code 0 instead of killing the process.
    EXPECT_EQ(cv_event_set_signal_exit(loop.get(), true), 1);
    EXPECT_EQ(cv_event_set_signal_exit(loop.get(), true), 0);
    raise(SIGTERM);
    EXPECT_EQ(cv_event_loop(loop.get()), 0);
}

// A source that rests must not hold up others of its priority, nor keep the loop awake.
TEST(SignalSources, ARestingSourceHoldsNobodyUp) {
    const OwnedEvent loop = new_loop();
    std::string seen;
    OwnedEventSource resting, other;
    ASSERT_EQ(
        cv_event_add_signal(loop.get(), Out(resting), SIGUSR1 | CV_EVENT_SIGNAL_BLOCK, note_signal, &seen),
        0);
    ASSERT_EQ(
        cv_event_add_signal(loop.get(), Out(other), SIGUSR2 | CV_EVENT_SIGNAL_BLOCK, note_signal, &seen), 0);
    // One callback in 300 ms: the first SIGUSR1 uses it up, and the second sends the source to
    // rest.
    ASSERT_EQ(cv_event_source_set_ratelimit(resting.get(), 300 * USEC_PER_MSEC, 1), 0);
    raise(SIGUSR1);
    run(loop.get(), 1);
    raise(SIGUSR1);
    run(loop.get(), 1);
    ASSERT_EQ(cv_event_source_is_ratelimited(resting.get()), 1);
    // Ordinary signals don't queue. This third SIGUSR1 counts separately only if the turn before
    // took the second one out of the kernel; otherwise the two would merge and the final text
    // would lack a 10.
    raise(SIGUSR1);
    raise(SIGUSR2);
    run(loop.get(), 1);
    EXPECT_EQ(seen, "10 12 ");
    // The resting source still has signals to tell. If they kept the loop awake, this turn would
    // end at once instead of lasting its 50 ms.
    const usec_t begin = now(CLOCK_MONOTONIC);
    run(loop.get(), 1, 50 * USEC_PER_MSEC);
    EXPECT_GE(now(CLOCK_MONOTONIC) - begin, 50 * USEC_PER_MSEC);
    // The first held-back signal comes when the rest is over. Lifting the limit afterwards lets
    // the other one follow without a further 300 ms.
    while (seen == "10 12 ")
        run(loop.get(), 1, USEC_INFINITY);
    ASSERT_EQ(cv_event_source_set_ratelimit(resting.get(), 0, 0), 0);
    run(loop.get(), 1);
    EXPECT_EQ(seen, "10 12 10 10 "); // nothing got lost meanwhile
}

// Real-time signals count like the others, and a forked child with copies of the descriptors disturbs nobody.
TEST(SignalSources, StayWatchedWhenTheOthersOfTheirPriorityGo) {
    const OwnedEvent loop = new_loop();
    std::string seen;
    OwnedEventSource realtime, other;
    const int signal = SIGRTMIN + 18;
    ASSERT_EQ(
        cv_event_add_signal(loop.get(), Out(realtime), signal | CV_EVENT_SIGNAL_BLOCK, note_signal, &seen),
        0);
    ASSERT_EQ(
        cv_event_add_signal(loop.get(), Out(other), SIGUSR1 | CV_EVENT_SIGNAL_BLOCK, note_signal, &seen), 0);
    // Both sources have the same priority; when this one goes, the real-time signal must still be
    // read.
    other.reset();
    raise(signal);
    run(loop.get(), 1);
    OwnedFdPair ends;
    ASSERT_EQ(pipe2(ends.fds, O_CLOEXEC), 0);
    // The fork comes before the change of priority, so the child holds copies of the descriptors
    // used until then. An epoll registration lives as long as any copy of its open file, so
    // closing a descriptor in the parent alone wouldn't end it.
    const pid_t child = fork();
    if (child == 0) {
        // The child must close its own write end, or its read would never see the end of the pipe.
        // It then waits there until the parent closes the other copy, and exits with 0 when read
        // returns 0.
        close(ends[1]);
        char none;
        _exit(read(ends[0], &none, 1) != 0);
    }
    ASSERT_EQ(cv_event_source_set_priority(realtime.get(), 5), 0);
    raise(signal);
    run(loop.get(), 2);
    EXPECT_EQ(seen, std::to_string(signal) + " " + std::to_string(signal) + " ");
    // This gives the child its end of file; waitpid would block forever if it came first.
    close(ends.release(1));
    waitpid(child, nullptr, 0);
}

// Both wait for their callbacks when they come to share a priority.
TEST(SignalSources, KeepTheirQueuesWhenPrioritiesChange) {
    const OwnedEvent loop = new_loop();
    std::string seen, expected;
    OwnedEventSource sources[2], urgent; // which never comes, but makes the loop look for it each time
    ASSERT_EQ(
        cv_event_add_signal(loop.get(), Out(urgent), SIGUSR1 | CV_EVENT_SIGNAL_BLOCK, note_signal, &seen), 0);
    ASSERT_EQ(cv_event_source_set_priority(urgent.get(), -1), 0);
    for (int i = 0; i < 2; i++) {
        // The first source gets SIGRTMIN + 5 at priority 0, the second SIGRTMIN + 4 at priority 1.
        // The less urgent source thus has the signal that the kernel gives out first.
        const int signal = SIGRTMIN + 5 - i; // the kernel hands out lower ones first
        ASSERT_EQ(cv_event_add_signal(loop.get(), Out(sources[i]), signal | CV_EVENT_SIGNAL_BLOCK,
                                      note_signal, &seen),
                  0);
        ASSERT_EQ(cv_event_source_set_priority(sources[i].get(), i), 0);
        // Real-time signals queue, unlike ordinary ones, so ten raises have to give ten callbacks.
        for (int n = 0; n < 10; n++) {
            raise(signal);
            expected += std::to_string(signal) + " ";
        }
    }
    // The turn is taken apart so that the priority can change between reading and dispatching.
    // Prepare returns 0 as nothing waits yet, wait collects signals, and only dispatch calls back.
    ASSERT_EQ(cv_event_prepare(loop.get()), 0);
    ASSERT_EQ(cv_event_wait(loop.get(), 0), 1);
    ASSERT_EQ(cv_event_source_set_priority(sources[1].get(), 0), 0);
    ASSERT_EQ(cv_event_dispatch(loop.get()), 1);
    while (cv_event_run(loop.get(), 0) > 0)
        ;
    // Once the sources share a priority their callbacks may mix, so only the length is compared.
    // With SIGRTMIN at 34 both numbers have two digits, and 20 signals make 60 characters.
    EXPECT_EQ(seen.size(), expected.size()) << seen;
}

// What was read from the kernel isn't told again, so it must have its place already.
TEST(SignalSources, ArriveWhenMemoryIsShort) {
    // A round in which the setup fails is passed over before any signal is raised, so nothing
    // stays pending for the next one. Where the setup succeeds, every signal must arrive, even if
    // an allocation fails during the turns.
    for (FailingAllocation nth; nth.again();) {
        OwnedEvent loop;
        std::string seen;
        std::vector<OwnedEventSource> sources(30);
        bool complete = cv_event_new(Out(loop)) >= 0;
        // Source i has priority i, so the callbacks come in the order of the signal numbers. With
        // SIGRTMIN at 34 the thirty sources reach 63, still within the limit of 64.
        for (size_t i = 0; complete && i < sources.size(); i++)
            complete = cv_event_add_signal(loop.get(), Out(sources[i]),
                                           (SIGRTMIN + static_cast<int>(i)) | CV_EVENT_SIGNAL_BLOCK,
                                           note_signal, &seen) >= 0 &&
                       cv_event_source_set_priority(sources[i].get(), static_cast<int64_t>(i)) >= 0;
        if (!complete)
            continue;
        std::string expected;
        for (size_t i = 0; i < sources.size(); i++) {
            raise(SIGRTMIN + static_cast<int>(i));
            expected += std::to_string(SIGRTMIN + i) + " ";
        }
        // One turn more than there are signals, 31 for 30. The results are ignored because a turn
        // itself may report the shortage; what counts is that the signals come through in the end.
        for (size_t i = 0; i <= sources.size(); i++)
            (void) cv_event_run(loop.get(), 0);
        EXPECT_EQ(seen, expected);
    }
}

pid_t start_idle_child() {
    const pid_t child = fork();
    if (child == 0) {
        // The kernel kills the child when its parent dies, so an aborted test leaves no idle
        // process behind.
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        // A signal with a handler makes pause return, hence the loop.
        for (;;)
            pause();
    }
    return child;
}

class ChildSources : public testing::TestWithParam<const char *> {};

// SIGCHLD must be blocked before a child source is added, which is refused with -EBUSY otherwise.
// The variable is set here too, ahead of the loop that the caller makes next.
void prepare_child_sources(const char *with_pidfds) {
    setenv("CORVANE_PIDFD", with_pidfds, true);
    sigset_t set;
    sigemptyset(&set);
    sigaddset(&set, SIGCHLD);
    sigprocmask(SIG_BLOCK, &set, nullptr);
}

TEST_P(ChildSources, StopContinueAndExit) {
    run_in_child([] {
        setenv("CORVANE_PIDFD", GetParam(), true);
        sigset_t set;
        sigemptyset(&set);
        sigaddset(&set, SIGCHLD);
        const OwnedEvent loop = new_loop();
        const pid_t child = start_idle_child();
        // SIGCHLD isn't blocked yet, hence -EBUSY. The next two calls come after the blocking and
        // fail for their arguments: process 1, then no event to wait for.
        EXPECT_EQ(cv_event_add_child(loop.get(), nullptr, child, WEXITED, nullptr, nullptr), -EBUSY);
        sigprocmask(SIG_BLOCK, &set, nullptr);
        EXPECT_EQ(cv_event_add_child(loop.get(), nullptr, 1, WEXITED, nullptr, nullptr), -EINVAL);
        EXPECT_EQ(cv_event_add_child(loop.get(), nullptr, child, 0, nullptr, nullptr), -EINVAL);

        std::string seen;
        OwnedEventSource s;
        const auto callback = [](cv_event_source *, const siginfo_t *info, void *userdata) {
            *static_cast<std::string *>(userdata) += std::to_string(info->si_code) + " ";
            // Even a killed child still exists as a zombie here, so the loop may reap it only
            // after the callback; until then its number can't go to another process.
            EXPECT_EQ(kill(info->si_pid, 0), 0); // still there
            return 0;
        };
        ASSERT_EQ(cv_event_add_child(loop.get(), Out(s), child, WEXITED | WSTOPPED, callback, &seen), 0);
        EXPECT_EQ(cv_event_add_child(loop.get(), nullptr, child, WEXITED, callback, &seen), -EBUSY);
        // One source has to report both the stop and the end, so it must stay on after the first
        // callback.
        ASSERT_EQ(cv_event_source_set_enabled(s.get(), CV_EVENT_ON), 0);
        // The stop comes first, as nothing can follow the kill. SIGKILL also ends a stopped
        // process, so no SIGCONT is needed.
        for (const int signal : {SIGSTOP, SIGKILL}) {
            ASSERT_EQ(cv_event_source_send_child_signal(s.get(), signal, nullptr, 0), 0);
            for (const size_t before = seen.size(); seen.size() == before;)
                run(loop.get(), 1, USEC_INFINITY);
            // Two further turns would reveal a state that is told twice. The text should stay at
            // "5 2 ", for CLD_STOPPED and CLD_KILLED.
            run(loop.get(), 2, 20 * USEC_PER_MSEC);
        }
        EXPECT_EQ(seen, std::to_string(CLD_STOPPED) + " " + std::to_string(CLD_KILLED) + " ");
        EXPECT_EQ(cv_event_source_send_child_signal(s.get(), SIGKILL, nullptr, 0), -ESRCH);
        EXPECT_EQ(kill(child, 0), -1); // reaped
    });
}

// SIGCHLD is read for the child while its own source is off and moves.
TEST(SignalSources, AreReadAtOnePriorityOnly) {
    run_in_child([] {
        prepare_child_sources("0");
        const OwnedEvent loop = new_loop();
        std::string seen;
        OwnedEventSource child_signal, other;
        ASSERT_EQ(cv_event_add_signal(loop.get(), Out(child_signal), SIGCHLD, note_signal, &seen), 0);
        ASSERT_EQ(
            cv_event_add_signal(loop.get(), Out(other), SIGUSR1 | CV_EVENT_SIGNAL_BLOCK, note_signal, &seen),
            0);
        // Without pidfds this source needs SIGCHLD as well, so the signal has to be read even
        // while child_signal is off.
        ASSERT_EQ(cv_event_add_child(loop.get(), nullptr, start_idle_child(), WEXITED, nullptr, nullptr), 0);
        ASSERT_EQ(cv_event_source_set_enabled(child_signal.get(), CV_EVENT_OFF), 0);
        // The move happens while the source is off. If SIGCHLD were then read at the old priority
        // and the new one, a single raise could reach the wrong reader.
        ASSERT_EQ(cv_event_source_set_priority(child_signal.get(), 5), 0);
        ASSERT_EQ(cv_event_source_set_enabled(child_signal.get(), CV_EVENT_ON), 0);
        // No child ends here, the signal is raised by hand. SIGUSR1 follows to show that the
        // sources left at the old priority are still served; each number must appear once.
        for (const int signal : {SIGCHLD, SIGUSR1}) {
            raise(signal);
            run(loop.get(), 3);
        }
        EXPECT_EQ(seen, std::to_string(SIGCHLD) + " " + std::to_string(SIGUSR1) + " ");
    });
}

// A source that stays on after its child's end leaves the loop in peace.
TEST_P(ChildSources, TheLoopGoesOnAfterTheExit) {
    run_in_child([] {
        prepare_child_sources(GetParam());
        const OwnedEvent loop = new_loop();
        OwnedEventSource s;
        int calls = 0;
        // The child may be gone before its source exists. That loses nothing, since an unreaped
        // process keeps its status.
        const pid_t child = fork();
        if (child == 0)
            _exit(7);
        ASSERT_EQ(cv_event_add_child(
                      loop.get(), Out(s), child, WEXITED,
                      [](cv_event_source *, const siginfo_t *info, void *userdata) {
                          EXPECT_EQ(info->si_status, 7);
                          ++*static_cast<int *>(userdata);
                          return 0;
                      },
                      &calls),
                  0);
        ASSERT_EQ(cv_event_source_set_enabled(s.get(), CV_EVENT_ON), 0);
        while (calls == 0)
            run(loop.get(), 1, USEC_INFINITY);
        // Three turns of 30 ms make 90. If one ends at once 60 remain, and the bound of 50 leaves
        // some room. A loop kept awake by the dead child would be through much sooner.
        const usec_t begin = now(CLOCK_MONOTONIC);
        run(loop.get(), 3, 30 * USEC_PER_MSEC); // one may end at once, with the signal of that end
        EXPECT_EQ(calls, 1);
        EXPECT_GE(now(CLOCK_MONOTONIC) - begin, 50 * USEC_PER_MSEC); // it slept

        // An owned process ends with its source.
        const pid_t other = start_idle_child();
        ASSERT_EQ(cv_event_add_child(loop.get(), Out(s), other, WEXITED, nullptr, nullptr), 0);
        ASSERT_EQ(cv_event_source_set_child_process_own(s.get(), true), 0);
        // Freeing the owning source must both kill and reap the child, so waitpid finds none left
        // and returns -1.
        s.reset();
        EXPECT_EQ(waitpid(other, nullptr, 0), -1);
    });
}

// However many end at once, and whatever else they did before.
TEST_P(ChildSources, NoEndIsMissed) {
    run_in_child([] {
        prepare_child_sources(GetParam());
        const auto before = open_descriptors();
        OwnedEvent loop = new_loop();
        // Only kills count, so the stop of the first child doesn't raise the number. The source is
        // armed anew each time, as a one-shot source would otherwise be off when the end follows
        // the stop.
        const auto note_end = [](cv_event_source *s, const siginfo_t *info, void *userdata) {
            *static_cast<int *>(userdata) += info->si_code == CLD_KILLED;
            return cv_event_source_set_enabled(s, CV_EVENT_ONESHOT);
        };
        // WNOWAIT waits for the end but leaves the zombie in place, so the loop still finds it and
        // does the reaping.
        const auto killed = [](pid_t child) {
            kill(child, SIGKILL);
            siginfo_t info;
            ASSERT_EQ(waitid(P_PID, static_cast<id_t>(child), &info, WEXITED | WNOWAIT), 0);
        };
        int ended = 0;
        pid_t children[40];
        OwnedEventSource sources[std::size(children)];
        for (size_t i = 0; i < std::size(children); i++) {
            children[i] = start_idle_child();
            ASSERT_EQ(cv_event_add_child(loop.get(), Out(sources[i]), children[i],
                                         i ? WEXITED : WEXITED | WSTOPPED, note_end, &ended),
                      0);
        }
        // This one's end comes while its stop still waits for the callback.
        kill(children[0], SIGSTOP);
        int r = 0;
        // Prepare and wait repeat without a dispatch until something is pending. The stop is then
        // noted but not yet told, which the next assertion checks.
        while (r == 0) {
            r = cv_event_prepare(loop.get());
            r = r == 0 ? cv_event_wait(loop.get(), USEC_INFINITY) : r;
        }
        ASSERT_EQ(cv_event_source_get_pending(sources[0].get()), 1);
        for (const pid_t child : children)
            killed(child);
        // The stop goes out first, with all 40 ends already there. The turns after it don't wait,
        // so whatever they miss stays missing in the count.
        ASSERT_EQ(cv_event_dispatch(loop.get()), 1);
        while (cv_event_run(loop.get(), 0) > 0)
            ;
        EXPECT_EQ(ended, static_cast<int>(std::size(children)));

        // Sources and loop may hold descriptors, so all must be gone before the comparison.
        for (auto &source : sources)
            source.reset();
        loop.reset();
        EXPECT_EQ(open_descriptors(), before);
    });
}

// Each case runs with CORVANE_PIDFD at "1" and at "0"; the names tell the two apart in the
// results.
INSTANTIATE_TEST_SUITE_P(Pidfd, ChildSources, testing::Values("1", "0"), [](const auto &info) {
    return std::string(info.param) == "1" ? "With" : "Without";
});

struct Watcher {
    std::string seen;
    cv_event_source *drops = nullptr; // freed in the callback
    static int tell(cv_event_source *, const inotify_event *event, void *userdata) {
        auto *watcher = static_cast<Watcher *>(userdata);
        // Events about the watched object itself carry no name, so len is 0 and "*" stands in for
        // it.
        watcher->seen += (event->len ? std::string(event->name) : std::string("*")) + " ";
        // The result replaces the pointer, so a second event doesn't free the same source again.
        // Watchers with nothing to drop pass null here.
        watcher->drops = cv_event_source_unref(watcher->drops);
        return 0;
    }
};

TEST(InotifySources, ShareTheirWatch) {
    const ScratchFolder folder;
    const OwnedEvent loop = new_loop();
    Watcher created, deleted, off;
    OwnedEventSource c, d, o;
    const char *path = folder.path().c_str();
    // The path is a plain file, which IN_ONLYDIR rejects with -ENOTDIR.
    EXPECT_EQ(cv_event_add_inotify(loop.get(), nullptr, folder.file("f").c_str(), IN_ONLYDIR | IN_CREATE,
                                   nullptr, nullptr),
              -ENOTDIR);
    ASSERT_EQ(cv_event_add_inotify(loop.get(), Out(c), path, IN_CREATE, Watcher::tell, &created), 0);
    ASSERT_EQ(cv_event_add_inotify(loop.get(), Out(d), path, IN_CREATE | IN_DELETE, Watcher::tell, &deleted),
              0);
    // This source asks for everything but is off. Its wide mask must not leak to the others: the
    // first still hears only of "new", not of the deletion of "f".
    ASSERT_EQ(cv_event_add_inotify(loop.get(), Out(o), path, IN_ALL_EVENTS, Watcher::tell, &off), 0);
    ASSERT_EQ(cv_event_source_set_priority(c.get(), -1), 0); // possible before the first turn only
    ASSERT_EQ(cv_event_source_set_enabled(o.get(), CV_EVENT_OFF), 0);
    folder.file("new");
    unlink(folder.path("f").c_str());
    // Three callbacks are due, one for the first source and two for the second; the other turns
    // leave room for reading and for repeats.
    run(loop.get(), 6, 0);
    EXPECT_EQ(created.seen, "new ");
    EXPECT_EQ(deleted.seen, "new f ");
    EXPECT_EQ(off.seen, "");
    EXPECT_EQ(cv_event_source_set_priority(c.get(), 5), -EOPNOTSUPP);
}

TEST(InotifySources, AllOfOnePrioritySeeAnEventOnce) {
    const ScratchFolder folder;
    const OwnedEvent loop = new_loop();
    Watcher a, b, c;
    OwnedEventSource s[3];
    ASSERT_EQ(
        cv_event_add_inotify(loop.get(), Out(s[0]), folder.path().c_str(), IN_CREATE, Watcher::tell, &a), 0);
    ASSERT_EQ(
        cv_event_add_inotify(loop.get(), Out(s[1]), folder.path().c_str(), IN_CREATE, Watcher::tell, &b), 0);
    folder.file("1");
    folder.file("2");
    run(loop.get(), 8, 0);
    EXPECT_EQ(a.seen, "1 2 ");
    EXPECT_EQ(b.seen, "1 2 ");

    // Those that had it don't get it again when the last one is switched off before its turn.
    ASSERT_EQ(
        cv_event_add_inotify(loop.get(), Out(s[2]), folder.path().c_str(), IN_CREATE, Watcher::tell, &c), 0);
    folder.file("3");
    // Two turns serve two of the three sources. Which ones isn't fixed, so the loop below looks
    // for the one still pending and switches it off.
    run(loop.get(), 2, 0);
    for (auto &source : s)
        if (cv_event_source_get_pending(source.get()) > 0)
            cv_event_source_set_enabled(source.get(), CV_EVENT_OFF);
    folder.file("4");
    run(loop.get(), 8, 0);
    // Counts the watchers whose text contains the name, however often. A repeat within one text is
    // found by asking for "3 3 ".
    const auto count = [&](const char *name) {
        int n = 0;
        for (const Watcher *watcher : {&a, &b, &c})
            n += watcher->seen.find(name) != std::string::npos;
        return n;
    };
    EXPECT_EQ(count("3 "), 2);
    EXPECT_EQ(count("3 3 "), 0);
    EXPECT_EQ(count("4 "), 2);
}

TEST(InotifySources, ACallbackMayFreeThemAll) {
    const ScratchFolder folder;
    const OwnedEvent loop = new_loop();
    Watcher a, b;
    // Raw pointers, because each callback frees the other source and an owning handle would free
    // it a second time.
    cv_event_source *first, *second;
    ASSERT_EQ(cv_event_add_inotify(loop.get(), &first, folder.path().c_str(), IN_CREATE, Watcher::tell, &a),
              0);
    ASSERT_EQ(cv_event_add_inotify(loop.get(), &second, folder.path().c_str(), IN_CREATE, Watcher::tell, &b),
              0);
    a.drops = second;
    b.drops = first;
    folder.file("x");
    run(loop.get(), 3, 0);
    // Whichever runs first frees the other before its turn, so "x " appears once.
    EXPECT_EQ((a.seen + b.seen), "x ");
    // The watcher that ran has already let go of its pointer; the other's still refers to the
    // surviving source, which is freed here.
    cv_event_source_unref(a.drops);
    cv_event_source_unref(b.drops);
}

// Closing an instance would stop the loop for many milliseconds.
TEST(InotifySources, TheNextOneGetsTheInstance) {
    const ScratchFolder folder;
    // Each round ends by freeing its source, so the next name meets a loop without one.
    const auto watch_in_turn = [&](std::initializer_list<const char *> names) {
        const OwnedEvent loop = new_loop();
        std::string seen;
        for (const char *name : names) {
            Watcher watcher;
            OwnedEventSource s;
            cv_event_add_inotify(loop.get(), Out(s), folder.path().c_str(), IN_CREATE, Watcher::tell,
                                 &watcher);
            cv_event_source_set_priority(s.get(), 7);
            folder.file(name);
            run(loop.get(), 2, 0);
            // This event is never read by its own source. The next one must not get it, though it
            // may take over the same instance.
            folder.file(std::string("unread-") + name);
            seen += watcher.seen;
        }
        return seen;
    };
    EXPECT_EQ(watch_in_turn({"a", "b", "c"}), "a b c ");
    const auto calls = count_system_calls([&] { watch_in_turn({"d", "e", "f"}); });
    if (calls.empty())
        GTEST_SKIP() << "tracing isn't allowed";
    // Three sources get by with two instances in all, where one of its own for each would need at
    // least three.
    EXPECT_EQ(calls.at(SYS_inotify_init1), 2);
}

TEST(InotifySources, ARestingSourceLetsTheLoopSleep) {
    const ScratchFolder folder;
    const OwnedEvent loop = new_loop();
    Watcher watcher;
    OwnedEventSource s;
    ASSERT_EQ(
        cv_event_add_inotify(loop.get(), Out(s), folder.path().c_str(), IN_CREATE, Watcher::tell, &watcher),
        0);
    // With one callback in 200 ms, "2" has to wait for the next interval, and "3" is still unread
    // when the test ends.
    ASSERT_EQ(cv_event_source_set_ratelimit(s.get(), 200 * USEC_PER_MSEC, 1), 0);
    for (const char *name : {"1", "2", "3"})
        folder.file(name);
    int turns = 0;
    const usec_t begin = now(CLOCK_MONOTONIC);
    while (watcher.seen != "1 2 ") {
        ASSERT_GE(cv_event_run(loop.get(), USEC_INFINITY), 0);
        turns++;
    }
    EXPECT_GE(now(CLOCK_MONOTONIC) - begin, 200 * USEC_PER_MSEC);
    // Turns have no time limit, so a loop that sleeps needs only a few. One woken by the unread
    // events over and over would go far beyond 20.
    EXPECT_LT(turns, 20);
}

// A new file can have the number of the one that it follows.
TEST(InotifySources, FollowAFileThatIsMadeAnew) {
    const ScratchFolder folder;
    const OwnedEvent loop = new_loop();
    struct Follower {
        cv_event *loop;
        std::string path;
        OwnedEventSource source, next;
        int ends = 0, changes = 0;
        static int tell(cv_event_source *, const inotify_event *event, void *userdata) {
            auto *self = static_cast<Follower *>(userdata);
            // Unlinking a file also changes its attributes, so this number grows along the way;
            // the test compares it with an earlier reading instead of a fixed one.
            self->changes += !!(event->mask & IN_ATTRIB);
            if (!(event->mask & IN_DELETE_SELF))
                return 0;
            self->ends++;
            // The file must exist again before it can be watched.
            close(creat(self->path.c_str(), 0600));
            // The source that is running moves into source and stays alive through its callback.
            // The one before it, whose file went a round earlier, is freed by this assignment.
            self->source = std::move(self->next);
            return cv_event_add_inotify(self->loop, Out(self->next), self->path.c_str(),
                                        IN_DELETE_SELF | IN_ATTRIB, tell, self);
        }
    } follower{.loop = loop.get(), .path = folder.file("file")};
    ASSERT_EQ(cv_event_add_inotify(loop.get(), Out(follower.next), follower.path.c_str(), IN_DELETE_SELF,
                                   Follower::tell, &follower),
              0);
    for (int i = 1; i <= 5; i++) {
        ASSERT_EQ(unlink(follower.path.c_str()), 0);
        run(loop.get(), 4, 0);
        // One end per deletion: neither the kernel's other events nor the older source may add to
        // it.
        ASSERT_EQ(follower.ends, i);
    }
    const int before = follower.changes;
    // The older source is still there but its file is gone. If it were taken for a watch on the
    // new file, this one change would count twice.
    chmod(follower.path.c_str(), 0644);
    run(loop.get(), 2, 0);
    EXPECT_EQ(follower.changes, before + 1);
}

TEST(PressureSources, WriteTheirTriggerAndHear) {
    const ScratchFolder folder;
    run_in_child([&] {
        const OwnedEvent loop = new_loop();
        // The path is passed through the environment, and the result is the bare error code. An
        // empty path and /dev/null both give -EHOSTDOWN; the other paths show how each unsuitable
        // kind is told apart.
        const auto add = [&](const char *path, const char *trigger = nullptr) {
            setenv("MEMORY_PRESSURE_WATCH", path, true);
            if (trigger)
                setenv("MEMORY_PRESSURE_WRITE", trigger, true);
            return cv_event_add_memory_pressure(loop.get(), nullptr, nullptr, nullptr);
        };
        EXPECT_EQ(add(""), -EHOSTDOWN);
        EXPECT_EQ(add("/dev/null"), -EHOSTDOWN);
        EXPECT_EQ(add("relative"), -EBADMSG);
        EXPECT_EQ(add(folder.file("plain").c_str()), -ENOTTY);
        EXPECT_EQ(add(folder.path().c_str()), -EISDIR);
        EXPECT_EQ(add(folder.path("missing").c_str()), -ENOENT);

        const std::string fifo = folder.path("fifo");
        // Opening a FIFO for both reading and writing works on Linux without a partner, so one
        // process can play both ends.
        ASSERT_EQ(mkfifo(fifo.c_str(), 0600), 0);
        setenv("MEMORY_PRESSURE_WATCH", fifo.c_str(), true);
        setenv("MEMORY_PRESSURE_WRITE", "aGVsbG8=", true);
        int calls = 0;
        OwnedEventSource s;
        ASSERT_EQ(cv_event_add_memory_pressure(
                      loop.get(), Out(s),
                      [](cv_event_source *, void *userdata) {
                          ++*static_cast<int *>(userdata);
                          return 0;
                      },
                      &calls),
                  0);
        // Path and trigger came from the environment here, and a later choice of type is refused.
        EXPECT_EQ(cv_event_source_set_memory_pressure_type(s.get(), "full"), -EBUSY);
        run(loop.get(), 2, 0); // what it wrote comes back through the FIFO
        EXPECT_EQ(calls, 1);
        // The first callback must leave the FIFO empty, or it would stay readable and each further
        // turn would call again.
        run(loop.get(), 2, 0);
        EXPECT_EQ(calls, 1);
    });
    EXPECT_EQ(cv_event_trim_memory(), 0);
}

} // namespace
