/*
 * Brings signals and the state changes of child processes into the loop. Signals are read from
 * signalfd descriptors, one for each priority in use, and each has a current source whose callback
 * must be over before the next signal of that priority is read. A child is watched through its
 * pidfd if only its end is wanted, and otherwise by SIGCHLD, after which process_child() asks with
 * waitid(). Both halves share the signal descriptors, so a signal is taken out of them once no
 * online source needs it.
 */
#include "basic/log/log.h"
#include "basic/process/process-reference.h"
#include "basic/process/signal-names.h"
#include "basic/text/environment-block.h"
#include "fundamental/error-classes.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-source.h"

#include <bit>
#include <pthread.h>
#include <sys/epoll.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

// One more than the highest number, 64, so that an array can be indexed by the signal itself; slot
// 0 stays unused.
constexpr int SIGNALS = 65;

static bool signal_is_valid(int signal) { return signal > 0 && signal < SIGNALS; }
// Signal 1 is bit 0, as in the kernel's signal sets: SIGINT (2) gives 0x2, and 64 gives the top
// bit. The signal must be valid, since 0 would shift by -1.
static uint64_t bit_of(int signal) { return uint64_t{1} << (signal - 1); }

// The array is made by the first cv_event_add_signal(), so a loop that watches just children may
// have none.
static SignalSource *source_of_signal(const cv_event *e, int signal) {
    return e->signal_sources ? e->signal_sources[signal] : nullptr;
}

static SignalData *signal_data_of(const cv_event *e, int64_t priority) {
    return hashmap_get<SignalData>(e->signal_data, &priority);
}

static void free_signal_data(cv_event *e, SignalData *d) {
    // The map's key lies inside d, so the entry has to go before d is freed.
    hashmap_remove(e->signal_data, &d->priority);
    epoll_close(e, d->fd);
    free(d);
}

// Changes what a descriptor reads, or makes one.
static int read_signals(int fd, uint64_t signals) {
    // With -1 the kernel makes a new descriptor, otherwise it replaces the set of fd and returns
    // fd. The size is that of the kernel's 64-bit set; the sigset_t of libc is larger and would be
    // refused.
    const long r = syscall(SYS_signalfd4, fd, &signals, sizeof(signals), SFD_NONBLOCK | SFD_CLOEXEC);
    return r < 0 ? -errno : static_cast<int>(r);
}

// Makes sure that the signal is read at the priority of its source, or at the normal one if it has
// no source, as when SIGCHLD is needed for children alone. Asking again for a signal that is
// already read changes nothing. d->signals is updated last, so after a failure it still says what
// the descriptor reads.
int event_make_signal_data(cv_event *e, int signal, SignalData **ret) {
    if (event_origin_changed(e))
        return -ECHILD;
    const SignalSource *source = source_of_signal(e, signal);
    const int64_t priority = source ? source->priority : CV_EVENT_PRIORITY_NORMAL;

    SignalData *d = signal_data_of(e, priority);
    if (d) {
        TRY(read_signals(d->fd, d->signals | bit_of(signal)));
    } else {
        OwnedBlock<SignalData> made(
            TRY_NEW(make_object(SignalData{.wakeup = WAKEUP_SIGNAL_DATA, .priority = priority})));
        // The key points into the new block. If a later step fails, the entry must be removed
        // before the block is freed on return.
        TRY(hashmap_ensure_put(&e->signal_data, &uint64_hash_ops, &made->priority, made.get()));
        int fd = read_signals(-1, bit_of(signal));
        if (fd >= 0)
            fd = epoll_adopt(e, fd, made.get());
        if (fd < 0) {
            hashmap_remove(e->signal_data, &made->priority);
            return fd;
        }
        d = made.release();
        d->fd = fd;
    }
    d->signals |= bit_of(signal);
    if (ret)
        *ret = d;
    return 0;
}

// Stops reading the signal at this one priority. With its last signal d itself is freed, so
// callers must not touch it afterwards.
void event_unmask_signal_data(cv_event *e, SignalData *d, int signal) {
    if (!(d->signals & bit_of(signal)))
        return;
    d->signals &= ~bit_of(signal);
    if (d->signals == 0) {
        free_signal_data(e, d);
        return;
    }
    // After a fork the descriptor is shared with the parent, and a new set would take the signal
    // away from the parent, too. So only the record in memory changes.
    const int r = event_origin_changed(e) ? 0 : read_signals(d->fd, d->signals);
    if (r < 0)
        log_debug_errno(r, "Failed to unset signal bit, ignoring: %m");
}

// Stops reading the signal at every priority, unless an online source still needs it. Whoever
// gives a signal up must first change what is asked here: the count of children, the source's slot
// or its state. The walk below may free the entry it stands on, which values() has to bear.
void event_gc_signal_data(cv_event *e, int signal) {
    if (signal == SIGCHLD && e->n_online_child_sources > 0)
        return;
    const SignalSource *source = source_of_signal(e, signal);
    if (source && event_source_is_online(source))
        return;

    // For children it is read at the priority that its source had when they came.
    for (auto *d : values<SignalData>(e->signal_data))
        event_unmask_signal_data(e, d, signal);
}

// The source gives its place up. After a change of priorities another one may be waiting for its callback,
// too; signals that were read meanwhile would be lost.
static void leave_to_next(const cv_event *e, SignalData *d, const cv_event_source *done) {
    d->current = nullptr;
    // Takes the set bits from the lowest up. With SIGINT (2) and SIGTERM (15) rest is 0x4002:
    // countr_zero() gives 1, so signal 2; clearing that bit leaves 0x4000, which gives 14, so
    // signal 15.
    for (uint64_t rest = d->signals; rest > 0 && !d->current; rest &= rest - 1) {
        SignalSource *next = source_of_signal(e, std::countr_zero(rest) + 1);
        // The source that leaves may still count as pending and online, so it is passed over by
        // name.
        if (next && next != done && next->pending && event_source_is_online(next))
            d->current = next;
    }
}

// Moves a source to the descriptor of another priority. The new one reads the signal before the
// old one stops, so there is no gap between them. The priority must really differ: with the same
// one, old and d would be one object, and the last step would take the signal out again.
int signal_source_set_priority(cv_event_source *s, int64_t priority) {
    const int signal = as<SignalSource>(s)->signal;
    SignalData *old = signal_data_of(s->event, s->priority);
    check(old);
    const int64_t old_priority = s->priority;
    // event_make_signal_data() finds the priority through the source, so it has to change before
    // the call and is put back if that fails.
    s->priority = priority;
    SignalData *d;
    const int r = event_make_signal_data(s->event, signal, &d);
    if (r < 0) {
        s->priority = old_priority;
        return r;
    }
    // Must come before the unmasking below, which may free old.
    if (old->current == s)
        leave_to_next(s->event, old, s);
    // A callback that is still due holds up the signals of its new priority, unless another source
    // already does.
    if (s->pending && event_source_is_online(s) && !d->current)
        d->current = s;
    event_unmask_signal_data(s->event, old, signal);
    return 0;
}

// The next signal of its priority can be read from now on.
void signal_source_not_pending(cv_event_source *s) {
    SignalData *d = signal_data_of(s->event, s->priority);
    if (d && d->current == s)
        leave_to_next(s->event, d, s);
}

// Runs while a source is being taken down, where no error can be returned, so failures are only
// logged.
static void unblock_signal(int signal) {
    sigset_t set;
    if (sigemptyset(&set) < 0)
        return (void) log_debug_errno(errno, "Failed to reset signal set, ignoring: %m");
    if (sigaddset(&set, signal) < 0)
        return (void) log_debug_errno(errno, "Failed to add signal %i to signal mask, ignoring: %m", signal);
    const int error = pthread_sigmask(SIG_UNBLOCK, &set, nullptr);
    if (error != 0)
        log_debug_errno(error, "Failed to unblock signal %i, ignoring: %m", signal);
}

const SourceKind signal_kind = {
    .size = sizeof(SignalSource),
    .go_online =
        [](cv_event_source *s, int) {
            SignalData *d;
            const int r = event_make_signal_data(s->event, as<SignalSource>(s)->signal, &d);
            if (r < 0) {
                // Takes back what may have been set up, unless another online source needs the
                // signal.
                event_gc_signal_data(s->event, as<SignalSource>(s)->signal);
                return r;
            }
            // SIGCHLD may have been read for children all the while, at the priority that this source had
            // before.
            for (auto *other : values<SignalData>(s->event->signal_data))
                if (other != d)
                    event_unmask_signal_data(s->event, other, as<SignalSource>(s)->signal);
            // A source can come back online with its callback still due. It takes the place again
            // if that is free.
            if (s->pending && !d->current)
                d->current = s;
            return 0;
        },
    .go_offline =
        [](cv_event_source *s, bool) {
            // A source that rests keeps its signal, but must not hold up the others of its priority.
            signal_source_not_pending(s);
            event_gc_signal_data(s->event, as<SignalSource>(s)->signal);
        },
    .disconnect =
        [](cv_event_source *s) {
            const auto *source = as<SignalSource>(s);
            // Without a signal the source was never entered anywhere, so there is nothing to undo.
            if (source->signal == 0)
                return;
            signal_source_not_pending(s);
            // The slot is emptied before the check for remaining users, or this source would still
            // count as one.
            if (source_of_signal(s->event, source->signal) == source)
                s->event->signal_sources[source->signal] = nullptr;
            event_gc_signal_data(s->event, source->signal);
            // Comes last, when the descriptors no longer ask for the signal on this source's
            // behalf.
            if (source->unblock)
                unblock_signal(source->signal);
        },
    .call =
        [](cv_event_source *s) {
            const auto *source = as<SignalSource>(s);
            return source->callback(s, &source->siginfo, s->userdata);
        },
};

static int signal_exit_callback(cv_event_source *s, const signalfd_siginfo *, void *userdata) {
    return generic_exit_callback(s, userdata);
}

// Adds the one source that a signal can have in a loop; a second gets -EBUSY. The signal must be
// blocked in the calling thread, either beforehand or by CV_EVENT_SIGNAL_BLOCK, a flag that is
// taken off before the number is checked.
int cv_event_add_signal(cv_event *e, cv_event_source **ret, int signal, cv_event_signal_handler callback,
                        void *userdata) {
    check_loop(e);
    check_not_finished(e);
    check_origin(e);
    const bool block = signal & CV_EVENT_SIGNAL_BLOCK;
    signal &= ~CV_EVENT_SIGNAL_BLOCK;
    check_return(signal_is_valid(signal), -EINVAL);
    // A signal that isn't blocked is delivered in the usual way, by its handler or default action,
    // instead of waiting to be read from the descriptor.
    if (!block && TRY(signal_is_blocked(signal)) == 0)
        return -EBUSY;
    if (!e->signal_sources) {
        e->signal_sources = allocate_zeroed<SignalSource *>(SIGNALS);
        if (!e->signal_sources)
            return -ENOMEM;
    }
    if (e->signal_sources[signal])
        return -EBUSY;

    NewSource s(source_new(e, !ret, SOURCE_SIGNAL));
    if (!s)
        return -ENOMEM;
    auto *source = as<SignalSource>(s.get());
    source->signal = signal;
    source->callback = callback ? callback : signal_exit_callback;
    s->userdata = userdata;
    s->enabled = CV_EVENT_ON;
    // Must be set before event_make_signal_data(), which looks here for the source's priority.
    e->signal_sources[signal] = source;

    if (block) {
        sigset_t set, old;
        sigemptyset(&set);
        sigaddset(&set, signal);
        const int error = pthread_sigmask(SIG_BLOCK, &set, &old);
        if (error != 0)
            return -error;
        // Remembers whether this call did the blocking: a signal that the thread had blocked
        // before stays blocked when the source goes.
        source->unblock = sigismember(&old, signal) == 0;
    }
    TRY(event_make_signal_data(e, signal, nullptr));
    (void) cv_event_source_set_description(s.get(), signal_to_string(signal));
    return hand_over(s, ret);
}

int cv_event_source_get_signal(cv_event_source *s) {
    check_return(s, -EINVAL);
    check_kind(s, SOURCE_SIGNAL);
    check_origin(s->event);
    return as<SignalSource>(s)->signal;
}

// Reads signals of one priority until one finds an online source, which becomes current, or until
// the queue is empty. While a source is current nothing is read, and later signals wait in the
// kernel.
int process_signal(cv_event *e, SignalData *d, uint32_t events) {
    check_return(events == EPOLLIN, -EIO);
    // SIGCHLD may be queued behind another signal of this priority and stay unread while that one
    // is current. So the children are looked at whenever a descriptor that covers SIGCHLD wakes
    // up.
    if (d->signals & bit_of(SIGCHLD))
        e->need_process_child = true;
    while (!d->current) {
        signalfd_siginfo info;
        const ssize_t length = read(d->fd, &info, sizeof(info));
        // EAGAIN is the normal end: the queue is empty.
        if (length < 0)
            return errno == EAGAIN || errno == EINTR ? 0 : -errno;
        if (length != sizeof(info))
            return -EIO;
        check(signal_is_valid(static_cast<int>(info.ssi_signo)));
        SignalSource *source = source_of_signal(e, static_cast<int>(info.ssi_signo));
        // A signal that nobody wants is dropped. So is one whose source is still pending, because
        // its siginfo belongs to a callback that hasn't run yet.
        if (!source || source->pending || source->enabled == CV_EVENT_OFF)
            continue;
        source->siginfo = info;
        source_set_pending(source, true);
        if (event_source_is_online(source)) // one that rests holds nobody up
            d->current = source;
    }
    return 0;
}

// Returns 1 for a new source and 0 if there was one. Having no callback, the source ends the loop,
// and its null userdata makes the exit code 0.
static int set_signal_exit(cv_event *e, int signal, cv_event_source **slot) {
    if (*slot)
        return 0;
    TRY(cv_event_add_signal(e, slot, signal | CV_EVENT_SIGNAL_BLOCK, nullptr, nullptr));
    check(cv_event_source_set_floating(*slot, true) >= 0); // it must not keep the loop alive
    return 1;
}

// A floating source belongs to the loop, so it is made an ordinary one before its reference is
// dropped.
static int drop_signal_exit(cv_event_source **slot) {
    if (!*slot)
        return 0;
    (void) cv_event_source_set_floating(*slot, false);
    *slot = cv_event_source_unref(*slot);
    return 1;
}

void event_drop_signal_exit(cv_event *e) {
    e->sigterm_source = cv_event_source_unref(e->sigterm_source);
    e->sigint_source = cv_event_source_unref(e->sigint_source);
}

// Returns 1 if anything changed and 0 if both signals were already as asked.
int cv_event_set_signal_exit(cv_event *e, int on) {
    check_loop(e);
    if (!on) {
        const int interrupt = drop_signal_exit(&e->sigint_source);
        return drop_signal_exit(&e->sigterm_source) | interrupt;
    }
    const int interrupt = TRY(set_signal_exit(e, SIGINT, &e->sigint_source));
    const int terminate = set_signal_exit(e, SIGTERM, &e->sigterm_source);
    // If SIGTERM fails, a SIGINT source made by this call is taken back, while one that existed
    // before stays.
    if (terminate < 0 && interrupt > 0)
        drop_signal_exit(&e->sigint_source);
    return terminate < 0 ? terminate : interrupt | terminate;
}

// Only the end of a child can be seen through its descriptor.
static bool watched_by_pidfd(const ChildSource *child) {
    // The options must be WEXITED alone. A child that is also watched for stops needs SIGCHLD even
    // if it has a pidfd.
    return child->pidfd >= 0 && child->options == WEXITED;
}

static bool means_end(int code) { return code == CLD_EXITED || code == CLD_KILLED || code == CLD_DUMPED; }

static int source_child_pidfd_register(cv_event_source *s, int enabled) {
    auto *child = as<ChildSource>(s);
    // A child that has been reaped has nothing more to report, so it stays out of epoll even if
    // its source is turned on again.
    if (watched_by_pidfd(child) && !child->waited)
        TRY(epoll_watch(s->event, child->pidfd, child->registered,
                        EPOLLIN | (enabled == CV_EVENT_ONESHOT ? uint32_t{EPOLLONESHOT} : 0), s));
    child->registered = !child->waited;
    return 0;
}

static void source_child_pidfd_unregister(cv_event_source *s) {
    auto *child = as<ChildSource>(s);
    if (event_origin_changed(s->event) || !child->registered)
        return;
    if (watched_by_pidfd(child))
        epoll_forget(s, child->pidfd);
    child->registered = false;
}

// Shared by adding a child and by going online. On a failure SIGCHLD is given up again, unless
// something online needs it.
static int start_watching(cv_event_source *s, int enabled) {
    if (watched_by_pidfd(as<ChildSource>(s)))
        return source_child_pidfd_register(s, enabled);
    const int r = event_make_signal_data(s->event, SIGCHLD, nullptr);
    if (r < 0) {
        event_gc_signal_data(s->event, SIGCHLD);
        return r;
    }
    // The child may have changed before SIGCHLD was read here, so it is looked at once without
    // waiting for a signal.
    s->event->need_process_child = true;
    return 0;
}

static void stop_watching(cv_event_source *s) {
    if (watched_by_pidfd(as<ChildSource>(s)))
        source_child_pidfd_unregister(s);
    event_gc_signal_data(s->event, SIGCHLD); // the last child to go may not be the one that needed it
}

// The pidfd is preferred because it can't reach another process that got the same number later.
// ESRCH means that the child is gone already, which is as good as killed.
static void kill_child(const ChildSource *child) {
    if (child->pidfd >= 0) {
        if (syscall(SYS_pidfd_send_signal, child->pidfd, SIGKILL, nullptr, 0) >= 0 || errno == ESRCH)
            return;
        if (!ERRNO_IS_NOT_SUPPORTED(errno))
            log_debug_errno(errno,
                            "Failed to kill process %i via pidfd_send_signal(), re-trying via kill(): %m",
                            child->pid);
    }
    if (kill(child->pid, SIGKILL) < 0 && errno != ESRCH)
        log_debug_errno(errno, "Failed to kill process %i via kill(), ignoring: %m", child->pid);
}

// With flags 0 this blocks until the child has ended; with WNOHANG it returns at once. waited is
// set whatever the result, so nothing is tried again later with a number that may have passed to
// another process.
static void reap(ChildSource *child, int flags) {
    int r;
    do
        r = waitid(P_PID, static_cast<id_t>(child->pid), &child->siginfo, WEXITED | flags);
    while (r < 0 && errno == EINTR);
    child->waited = true;
}

const SourceKind child_kind = {
    .size = sizeof(ChildSource),
    .go_online =
        [](cv_event_source *s, int enabled) {
            TRY(start_watching(s, enabled));
            // A source that is online already isn't counted twice, for instance when only its way
            // of being enabled changes.
            if (!event_source_is_online(s))
                s->event->n_online_child_sources++;
            return 0;
        },
    .go_offline =
        [](cv_event_source *s, bool was_online) {
            // The count goes down before stop_watching(), whose check for remaining users of
            // SIGCHLD reads it.
            if (was_online)
                s->event->n_online_child_sources--;
            stop_watching(s);
        },
    .disconnect =
        [](cv_event_source *s) {
            auto *child = as<ChildSource>(s);
            if (event_origin_changed(s->event)) // a forked child never kills its parent's children
                child->process_owned = false;
            if (child->pid > 0) {
                if (event_source_is_online(s))
                    s->event->n_online_child_sources--;
                hashmap_remove(s->event->child_sources, number_pointer(child->pid));
            }
            stop_watching(s);
        },
    .release =
        [](cv_event_source *s) {
            auto *child = as<ChildSource>(s);
            // The order matters: without the kill, reap() would block for as long as the child
            // runs, and kill_child() still needs the pidfd that is closed last.
            if (child->process_owned && !child->exited)
                kill_child(child);
            if (child->process_owned && !child->waited)
                reap(child, 0);
            if (child->pidfd_owned)
                safe_close(child->pidfd);
        },
    .call =
        [](cv_event_source *s) {
            auto *child = as<ChildSource>(s);
            // Kept in a variable, because reap() writes child->siginfo anew.
            const bool ended = means_end(child->siginfo.si_code);
            const int r = child->callback(s, &child->siginfo, s->userdata);
            // Until here the process could be looked at. Its descriptor stays readable for ever.
            if (ended)
                reap(child, WNOHANG);
            // The callback may have detached the source from its loop, so event is checked again
            // before it is used.
            if (s->event && ended)
                source_child_pidfd_unregister(s);
            else if (s->event)
                s->event->need_process_child = true; // what came meanwhile has had its signal already
            return r;
        },
};

static int child_exit_callback(cv_event_source *s, const siginfo_t *, void *userdata) {
    return generic_exit_callback(s, userdata);
}

// With pidfd_owned set, the descriptor is taken over even on failure: it is closed here as long as
// there is no source, and by the source's release afterwards.
static int add_child(cv_event *e, cv_event_source **ret, pid_t pid, int pidfd, bool pidfd_owned, int options,
                     cv_event_child_handler callback, void *userdata) {
    NewSource s(source_new(e, !ret, SOURCE_CHILD));
    if (!s) {
        if (pidfd_owned)
            safe_close(pidfd);
        return -ENOMEM;
    }
    auto *child = as<ChildSource>(s.get());
    s->wakeup = WAKEUP_EVENT_SOURCE;
    s->userdata = userdata;
    // One callback by default, which suits the end of a child. To follow several stops and
    // continuations, the owner has to switch it to CV_EVENT_ON.
    s->enabled = CV_EVENT_ONESHOT;
    child->callback = callback ? callback : child_exit_callback;
    child->options = options;
    child->pidfd = pidfd;
    child->pidfd_owned = pidfd_owned;
    TRY(hashmap_put(e->child_sources, number_pointer(pid), child));
    // Set after the map has taken the entry, since disconnect reads pid > 0 as the sign that map
    // and count have to be undone.
    child->pid = pid;
    e->n_online_child_sources++;
    TRY(start_watching(s.get(), CV_EVENT_ONESHOT));
    return hand_over(s, ret);
}

// SIGCHLD must be blocked even for a child with a pidfd. The question is skipped while another
// child source is online, as it was asked when the first of them was added.
static int prepare_for_children(cv_event *e) {
    if (e->n_online_child_sources == 0 && TRY(signal_is_blocked(SIGCHLD)) == 0)
        return -EBUSY;
    return hashmap_ensure_allocated(&e->child_sources, nullptr);
}

// The changes that can be asked for, at least one of them. Other waitid() flags are refused;
// look_at_child() adds the ones it needs itself.
constexpr int CHILD_OPTIONS = WEXITED | WSTOPPED | WCONTINUED;

int cv_event_add_child(cv_event *e, cv_event_source **ret, pid_t pid, int options,
                       cv_event_child_handler callback, void *userdata) {
    check_loop(e);
    check_return(pid > 1, -EINVAL);
    check_return(!(options & ~CHILD_OPTIONS), -EINVAL);
    check_return(options != 0, -EINVAL);
    check_not_finished(e);
    check_origin(e);
    TRY(prepare_for_children(e));
    if (hashmap_contains(e->child_sources, number_pointer(pid)))
        return -EBUSY;

    int pidfd = -EBADF;
    // If the kernel has no pidfd_open() or denies it, the child is watched by SIGCHLD instead. Any
    // other error, such as ESRCH for a process that doesn't exist, is returned.
    if (getenv_bool_secure("CORVANE_PIDFD") != 0) {
        pidfd = static_cast<int>(syscall(SYS_pidfd_open, pid, 0));
        if (pidfd < 0 && !ERRNO_IS_NOT_SUPPORTED(errno) && !ERRNO_IS_PRIVILEGE(errno))
            return -errno;
    }
    return add_child(e, ret, pid, pidfd < 0 ? -EBADF : pidfd, pidfd >= 0, options, callback, userdata);
}

// The number is looked up because the map and waitid() go by it. The descriptor remains the
// caller's and must stay open while the source uses it, unless
// cv_event_source_set_child_pidfd_own() hands it over.
int cv_event_add_child_pidfd(cv_event *e, cv_event_source **ret, int pidfd, int options,
                             cv_event_child_handler callback, void *userdata) {
    check_loop(e);
    check_return(pidfd >= 0, -EBADF);
    check_return(!(options & ~CHILD_OPTIONS), -EINVAL);
    check_return(options != 0, -EINVAL);
    check_not_finished(e);
    check_origin(e);
    TRY(prepare_for_children(e));
    pid_t pid;
    TRY(pidfd_get_pid(pidfd, &pid));
    if (hashmap_contains(e->child_sources, number_pointer(pid)))
        return -EBUSY;
    return add_child(e, ret, pid, pidfd, false, options, callback, userdata);
}

// Expands to several statements that can return from the calling function and evaluates s more
// than once. So it belongs at the top of a function, not under an if without braces.
#define check_child(s)                                                                                       \
    check_return(s, -EINVAL);                                                                                \
    check_kind(s, SOURCE_CHILD);                                                                             \
    check_origin((s)->event)

int cv_event_source_get_child_pid(cv_event_source *s, pid_t *ret) {
    check_return(s, -EINVAL);
    check_return(ret, -EINVAL);
    check_kind(s, SOURCE_CHILD);
    check_origin(s->event);
    *ret = as<ChildSource>(s)->pid;
    return 0;
}

int cv_event_source_get_child_pidfd(cv_event_source *s) {
    check_child(s);
    return as<ChildSource>(s)->pidfd < 0 ? -EOPNOTSUPP : as<ChildSource>(s)->pidfd;
}

int cv_event_source_get_child_pidfd_own(cv_event_source *s) {
    check_child(s);
    return as<ChildSource>(s)->pidfd < 0 ? -EOPNOTSUPP : as<ChildSource>(s)->pidfd_owned;
}

int cv_event_source_set_child_pidfd_own(cv_event_source *s, int own) {
    check_child(s);
    if (as<ChildSource>(s)->pidfd < 0)
        return -EOPNOTSUPP;
    as<ChildSource>(s)->pidfd_owned = own;
    return 0;
}

int cv_event_source_get_child_process_own(cv_event_source *s) {
    check_child(s);
    return as<ChildSource>(s)->process_owned;
}

// When this is on, freeing the source kills a child that isn't known to have ended and waits for
// it.
int cv_event_source_set_child_process_own(cv_event_source *s, int own) {
    check_child(s);
    as<ChildSource>(s)->process_owned = own;
    return 0;
}

int cv_event_source_send_child_signal(cv_event_source *s, int signal, const siginfo_t *info, unsigned flags) {
    check_child(s);
    check_return(signal_is_valid(signal), -EINVAL);
    const auto *child = as<ChildSource>(s);
    if (child->exited) // somebody else may have the number by now
        return -ESRCH;

    siginfo_t copy; // the kernel may change what it is given
    if (info)
        copy = *info;
    if (child->pidfd >= 0) {
        if (syscall(SYS_pidfd_send_signal, child->pidfd, signal, info ? &copy : nullptr, 0) >= 0)
            return 0;
        // Falls back to the process number if the call is lacking or denied. Other errors are
        // final, ESRCH among them.
        if (!ERRNO_IS_NOT_SUPPORTED(errno) && !ERRNO_IS_PRIVILEGE(errno))
            return -errno;
    }
    if (flags != 0)
        return -EOPNOTSUPP;
    // kill() can't carry a siginfo, so a signal that has one is queued instead.
    const long r = info ? syscall(SYS_rt_sigqueueinfo, child->pid, signal, &copy) : kill(child->pid, signal);
    return r < 0 ? -errno : 0;
}

// Looks whether the child has anything new to say, without reaping it.
int look_at_child(ChildSource *child) {
    // While the source is pending, siginfo is still to be read by its callback and must not be
    // overwritten.
    if (child->pending || !event_source_is_online(child) || child->waited)
        return 0;
    // With WNOHANG, waitid() succeeds even if nothing has changed. Clearing the structure first
    // makes si_pid == 0 a reliable sign of that.
    child->siginfo = {};
    // WNOWAIT leaves an ended child as a zombie, so the callback can still inspect it; the
    // source's call step reaps it afterwards. Without WEXITED there is no end to keep, and
    // waitid() takes the stop or continuation at once.
    const int peek = child->options & WEXITED ? WNOWAIT : 0;
    if (waitid(P_PID, static_cast<id_t>(child->pid), &child->siginfo, WNOHANG | peek | child->options) < 0)
        return -errno;
    if (child->siginfo.si_pid == 0)
        return 0;
    if (means_end(child->siginfo.si_code)) {
        // From here on no signal is sent to the number any more, neither on request nor when the
        // source is freed.
        child->exited = true;
    } else if (peek) {
        // A stop or a continuation isn't needed any more: take it, or it is reported again. Leave what
        // followed.
        const int seen = child->siginfo.si_code == CLD_CONTINUED ? WCONTINUED : WSTOPPED;
        siginfo_t taken;
        (void) waitid(P_PID, static_cast<id_t>(child->pid), &taken, WNOHANG | seen);
    }
    source_set_pending(child, true);
    return 0;
}

// Several children that change at about the same time may leave a single SIGCHLD, since ordinary
// signals don't queue. So each child that depends on it is asked; those with a watched pidfd wake
// the loop themselves. The first error is returned after the walk.
int process_child(cv_event *e) {
    e->need_process_child = false;
    int result = 0;
    for (auto *child : values<ChildSource>(e->child_sources)) {
        const int r = watched_by_pidfd(child) ? 0 : look_at_child(child);
        if (result >= 0 && r < 0) // the others need a look all the same: their signal won't come again
            result = r;
    }
    return result;
}
