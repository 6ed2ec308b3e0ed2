/*
 * Serves inotify sources from shared kernel instances: sources of one priority share an
 * InotifyData with its descriptor and buffer, and those among them that look at the same file
 * share an InodeData with one kernel watch. event_inotify_data_read fills the buffer,
 * process_inotify marks the sources that want the first event as pending, and the call hook hands
 * them that event straight from the buffer. Once it has been handed out and no source is pending,
 * it is dropped and the next one gets its turn. The counters n_pending, n_held and n_busy decide
 * when an event may go, when epoll is muted and when an instance may be freed.
 */
#include "basic/files/watch-events.h"
#include "basic/io/transfer-loops.h"
#include "basic/log/log.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-source.h"

#include <algorithm>
#include <iterator>
#include <sys/epoll.h>
#include <utility>

// Say how a source looks at its file, not what it wants to hear.
constexpr uint32_t SOURCE_ONLY_FLAGS = IN_ONESHOT | IN_DONT_FOLLOW | IN_ONLYDIR | IN_EXCL_UNLINK;

// Moves the remaining bytes to the front, so that the first event starts where the buffer does:
// with 48 bytes filled and 16 dropped, 32 move up. The new first event hasn't been given to a
// callback yet, so handed_out starts anew.
static void event_inotify_data_drop(cv_event *e, InotifyData *d, size_t size) {
    check(size <= d->filled);
    memmove(d->buffer, d->buffer + size, d->filled - size);
    d->filled -= size;
    d->handed_out = false;
    if (d->filled == 0)
        list_remove<&InotifyData::buffered>(e->buffered_inotify, d);
}

// The kernel takes many milliseconds to close an instance that has watched something. So the loop keeps it
// for the next who needs one; two, as many sources change their priority at once.
static void retire_instance(cv_event *e, int fd) {
    // A spare instance stays open, so nothing else would take it out of epoll, which would go on
    // reporting it with a pointer to the freed record.
    epoll_forget(e, fd);
    int *const free_place = std::find(e->spare_inotify_fds, std::end(e->spare_inotify_fds), -EBADF);
    if (free_place != std::end(e->spare_inotify_fds) && !event_origin_changed(e))
        *free_place = fd;
    else
        safe_close(fd);
}

static int take_instance(cv_event *e) {
    // A spare can still hold events of its former watches, whose numbers mean nothing to the next
    // user, so it is emptied first.
    for (int &spare : e->spare_inotify_fds)
        if (spare >= 0) {
            (void) flush_fd(spare);
            return std::exchange(spare, -EBADF);
        }
    return inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
}

// Needs an instance without inodes and watches. Its key in the loop's table points into the record
// itself, so the entry goes before the memory does.
static void event_free_inotify_data(cv_event *e, InotifyData *d) {
    check(!d->inodes && hashmap_isempty(d->watches));
    if (d->filled > 0)
        event_inotify_data_drop(e, d, d->filled);
    hashmap_free(d->watches);
    hashmap_remove(e->inotify_data, &d->priority);
    retire_instance(e, d->fd);
    free(d);
}

// An instance with a callback running is kept, as the event in use lies in its buffer; the call
// hook asks again afterwards.
static void event_gc_inotify_data(cv_event *e, InotifyData *d) {
    if (!d->inodes && d->n_busy == 0)
        event_free_inotify_data(e, d);
}

// Gives 0 for a known instance and 1 for a new one, which has no inodes yet. A caller that fails
// later must run event_gc_inotify_data, or an empty instance stays behind.
static int event_make_inotify_data(cv_event *e, int64_t priority, InotifyData **ret) {
    if (auto *known = hashmap_get<InotifyData>(e->inotify_data, &priority)) {
        *ret = known;
        return 0;
    }
    OwnedBlock<InotifyData> d(TRY_NEW(allocate_zeroed<InotifyData>()));
    d->wakeup = WAKEUP_INOTIFY_DATA;
    d->priority = priority;
    TRY(hashmap_ensure_put(&e->inotify_data, &uint64_hash_ops, &d->priority, d.get()));
    d->fd = take_instance(e);
    d->fd = d->fd < 0 ? -errno : epoll_adopt(e, d->fd, d.get());
    if (d->fd < 0) {
        hashmap_remove(e->inotify_data, &d->priority);
        return d->fd;
    }
    *ret = d.release();
    return 1;
}

// An inode is on the inodes_to_close list exactly while its descriptor is open, so the descriptor
// tells whether there is anything to unlink.
static void close_inode_fd(cv_event *e, InodeData *d) {
    if (d->fd < 0)
        return;
    list_remove<&InodeData::to_close>(e->inodes_to_close, d);
    d->fd = safe_close(d->fd);
}

void event_close_inode_data_fds(cv_event *e) {
    while (e->inodes_to_close)
        close_inode_fd(e, e->inodes_to_close);
}

static void keep_inode_fd(cv_event *e, InodeData *d, int fd) {
    d->fd = fd;
    list_prepend<&InodeData::to_close>(e->inodes_to_close, d);
}

static void event_free_inode_data(cv_event *e, InodeData *d) {
    check(!d->sources);
    close_inode_fd(e, d);
    if (d->watch >= 0) {
        // The kernel has dropped the watch itself when the file is gone.
        if (d->owner->fd >= 0 && !event_origin_changed(e) && inotify_rm_watch(d->owner->fd, d->watch) < 0 &&
            errno != EINVAL)
            log_debug_errno(errno, "Failed to remove watch descriptor %i from inotify, ignoring: %m",
                            d->watch);
        hashmap_remove(d->owner->watches, number_pointer(d->watch));
    }
    list_remove<&InodeData::on_instance>(d->owner->inodes, d);
    free(d);
}

static void event_gc_inode_data(cv_event *e, InodeData *d) {
    if (d->sources)
        return;
    // Read before the inode is freed, since its instance may have to go next.
    InotifyData *owner = d->owner;
    event_free_inode_data(e, d);
    event_gc_inotify_data(e, owner);
}

// The watch tells whether a file is known. Its number doesn't: a new file can have that of a deleted one.
static int event_make_inode_data(InotifyData *owner, int fd, uint32_t mask, InodeData **ret) {
    // These flags concern one source, but the watch is shared: IN_ONESHOT, for instance, would end
    // it for the others after one event.
    mask &= ~SOURCE_ONLY_FLAGS;
    check_return(mask != 0, -EINVAL);
    TRY(hashmap_ensure_allocated(&owner->watches, nullptr));
    // The kernel gives back the existing watch when the instance already has one for this file.
    // IN_MASK_ADD then widens its mask; without it, the sources already there would lose their
    // events.
    const int watch = TRY(inotify_add_watch_fd(owner->fd, fd, mask | IN_MASK_ADD));
    auto *d = hashmap_get<InodeData>(owner->watches, number_pointer(watch));
    if (!d) {
        d = make_object(InodeData{.fd = -EBADF, .watch = watch, .owner = owner});
        const int r = d ? hashmap_put(owner->watches, number_pointer(watch), d) : -ENOMEM;
        if (r < 0) {
            (void) inotify_rm_watch(owner->fd, watch);
            free(d);
            return r;
        }
        list_prepend<&InodeData::on_instance>(owner->inodes, d);
    }
    d->combined_mask |= mask;
    *ret = d;
    return 0;
}

// What all sources together want to hear. Only when each of them looks away from deleted files does the
// watch.
static uint32_t combined_mask(const InodeData *d) {
    uint32_t all = 0, common = IN_EXCL_UNLINK;
    for (const auto *source : each_in_list<&InotifySource::on_inode>(d->sources)) {
        all |= source->mask;
        common &= source->mask;
    }
    // One source with IN_MODIFY | IN_EXCL_UNLINK and one with IN_DELETE give IN_MODIFY |
    // IN_DELETE: the second lacks IN_EXCL_UNLINK, so common ends up as 0.
    return (all & ~SOURCE_ONLY_FLAGS) | common;
}

// The source must be in the inode's list before this runs, as the mask is computed from that list.
// Gives 0 when the kernel has the right mask already and 1 when it was replaced.
static int inode_data_realize_watch(InodeData *d) {
    const uint32_t mask = combined_mask(d);
    if (d->combined_mask == mask)
        return 0;
    TRY(inotify_add_watch_fd(d->owner->fd, d->fd, mask));
    d->combined_mask = mask;
    return 1;
}

static size_t first_event_size(const InotifyData *d) {
    return sizeof(inotify_event) + reinterpret_cast<const inotify_event *>(d->buffer)->len;
}

// Drops the first event when all that had to see it have done so, or don't want it any more.
static void drop_seen_event(cv_event *e, InotifyData *d) {
    // A freshly read event has no pending sources either; handed_out tells it from one that has
    // been given to a callback.
    if (d->n_pending == 0 && d->handed_out && d->filled > 0)
        event_inotify_data_drop(e, d, first_event_size(d));
}

// Runs after any of the instance's sources became pending, ceased to be, or began or ended its rest.
static void pending_sources_changed(cv_event *e, InotifyData *d) {
    // While all that wait are resting, nothing can be read: asking the kernel would only keep the loop awake.
    const bool muted = d->n_pending > 0 && d->n_held == d->n_pending;
    // The new state is stored only when epoll took the change, so a failed one is tried again next
    // time. A muted descriptor stays registered, with an empty event mask.
    if (muted != d->muted && !event_origin_changed(e) && d->fd >= 0 &&
        epoll_watch(e, d->fd, true, muted ? 0 : uint32_t{EPOLLIN}, d) >= 0)
        d->muted = muted;
}

void inotify_source_pending_changed(cv_event_source *s) {
    InodeData *inode = as<InotifySource>(s)->inode;
    if (!inode)
        return;
    InotifyData *d = inode->owner;
    if (s->pending) {
        d->n_pending++;
    } else {
        check(d->n_pending > 0);
        d->n_pending--;
        d->n_held -= s->ratelimited;
    }
    pending_sources_changed(s->event, d);
}

static void rest_changed(cv_event_source *s, bool rests) {
    InodeData *inode = as<InotifySource>(s)->inode;
    if (!inode || !s->pending)
        return;
    inode->owner->n_held += rests ? 1 : -1;
    pending_sources_changed(s->event, inode->owner);
}

const SourceKind inotify_kind = {
    .size = sizeof(InotifySource),
    .go_online =
        [](cv_event_source *s, int) {
            // event_source_online changes the flag after this hook, so here it still tells whether
            // the source was resting. In go_offline it is the new state.
            if (s->ratelimited)
                rest_changed(s, false);
            return 0;
        },
    .go_offline =
        [](cv_event_source *s, bool) {
            if (s->ratelimited)
                rest_changed(s, true);
        },
    .disconnect =
        [](cv_event_source *s) {
            auto *source = as<InotifySource>(s);
            InodeData *inode = source->inode;
            if (!inode)
                return;
            cv_event *e = s->event;
            InotifyData *d = inode->owner;
            list_remove<&InotifySource::on_inode>(inode->sources, source);
            // source_disconnect takes the source out of the pending queue after this hook, when
            // the inode is no longer known, so the counts are put right here.
            if (s->pending) {
                d->n_held -= s->ratelimited;
                d->n_pending--;
                pending_sources_changed(e, d);
            }
            source->inode = nullptr;
            event_gc_inode_data(e, inode);
        },
    .call =
        [](cv_event_source *s) {
            const auto *source = as<InotifySource>(s);
            cv_event *e = s->event;
            InotifyData *d = source->inode->owner;
            check(d->filled >= sizeof(inotify_event) && d->filled >= first_event_size(d));

            // The callback may free the last source of the instance, which holds the event.
            d->handed_out = true;
            d->n_busy++;
            const int r =
                source->callback(s, reinterpret_cast<const inotify_event *>(d->buffer), s->userdata);
            // The event can't be dropped before the callback is done with it, and the instance
            // can't be freed before n_busy is back to 0, so this order matters.
            d->n_busy--;
            drop_seen_event(e, d);
            event_gc_inotify_data(e, d);
            return r;
        },
};

static int inotify_exit_callback(cv_event_source *s, const inotify_event *, void *userdata) {
    return generic_exit_callback(s, userdata);
}

// Takes the descriptor over in any case when it is donated.
static int event_add_inotify_fd_internal(cv_event *e, cv_event_source **ret, int fd, bool donate,
                                         uint32_t mask, cv_event_inotify_handler callback, void *userdata) {
    OwnedFd donated(donate ? fd : -EBADF);
    check_loop(e);
    check_return(fd >= 0, -EBADF);
    check_not_finished(e);
    check_origin(e);
    if (mask & IN_MASK_ADD)
        return -EINVAL;

    NewSource s(source_new(e, !ret, SOURCE_INOTIFY));
    if (!s)
        return -ENOMEM;
    auto *source = as<InotifySource>(s.get());
    source->callback = callback ? callback : inotify_exit_callback;
    source->mask = mask;
    s->userdata = userdata;
    // The kernel isn't told of IN_ONESHOT, so the source's own state does that job.
    s->enabled = mask & IN_ONESHOT ? CV_EVENT_ONESHOT : CV_EVENT_ON;

    InotifyData *d;
    InodeData *inode;
    TRY(event_make_inotify_data(e, s->priority, &d));
    int r = event_make_inode_data(d, fd, mask, &inode);
    if (r < 0) {
        event_gc_inotify_data(e, d);
        return r;
    }
    if (inode->fd < 0) {
        // The inode needs a descriptor of its own for later changes of mask or priority. Copies
        // start at 3, above the standard streams.
        const int kept = donate ? donated.release() : fcntl(fd, F_DUPFD_CLOEXEC, 3);
        if (kept < 0) {
            r = -errno;
            event_gc_inode_data(e, inode);
            return r;
        }
        keep_inode_fd(e, inode, kept);
    }
    list_prepend<&InotifySource::on_inode>(inode->sources, source);
    source->inode = inode;
    TRY(inode_data_realize_watch(inode));
    return hand_over(s, ret);
}

int cv_event_add_inotify_fd(cv_event *e, cv_event_source **ret, int fd, uint32_t mask,
                            cv_event_inotify_handler callback, void *userdata) {
    return event_add_inotify_fd_internal(e, ret, fd, false, mask, callback, userdata);
}

int cv_event_add_inotify(cv_event *e, cv_event_source **ret, const char *path, uint32_t mask,
                         cv_event_inotify_handler callback, void *userdata) {
    check_return(path, -EINVAL);
    // The flags about the path must take effect here, as they are stripped from the watch's mask.
    // O_PATH needs no read permission on the file itself.
    const int fd = open(path, O_PATH | O_CLOEXEC | (mask & IN_ONLYDIR ? O_DIRECTORY : 0) |
                                  (mask & IN_DONT_FOLLOW ? O_NOFOLLOW : 0));
    if (fd < 0)
        return -errno;
    OwnedEventSource s;
    TRY(event_add_inotify_fd_internal(e, Out(s), fd, true, mask, callback, userdata));
    (void) cv_event_source_set_description(s.get(), path);
    if (ret)
        *ret = s.release();
    else
        TRY(cv_event_source_set_floating(s.get(), true));
    return 0;
}

int cv_event_source_get_inotify_mask(cv_event_source *s, uint32_t *ret) {
    check_return(s, -EINVAL);
    check_return(ret, -EINVAL);
    check_kind(s, SOURCE_INOTIFY);
    check_origin(s->event);
    *ret = as<InotifySource>(s)->mask;
    return 0;
}

// An instance serves one priority, so a change means a move to another. The new watch is set up
// before the old one is let go; on failure the source stays where it was, with its old priority.
int inotify_source_set_priority(cv_event_source *s, int64_t priority) {
    auto *source = as<InotifySource>(s);
    InodeData *old = source->inode;
    // Once its descriptor is closed, the file can't be watched anew; and a pending event can't move either.
    if (!old || old->fd < 0 || s->pending)
        return -EOPNOTSUPP;

    InotifyData *d;
    InodeData *inode;
    TRY(event_make_inotify_data(s->event, priority, &d));
    int r = event_make_inode_data(d, old->fd, source->mask, &inode);
    if (r < 0) {
        event_gc_inotify_data(s->event, d);
        return r;
    }
    if (inode->fd < 0) {
        const int fd = fcntl(old->fd, F_DUPFD_CLOEXEC, 3);
        if (fd < 0) {
            r = -errno;
            event_gc_inode_data(s->event, inode);
            return r;
        }
        keep_inode_fd(s->event, inode, fd);
    }

    const auto move = [&](InodeData *from, InodeData *to) {
        list_remove<&InotifySource::on_inode>(from->sources, source);
        list_prepend<&InotifySource::on_inode>(to->sources, source);
        source->inode = to;
    };
    // The move comes before the new mask, which is computed from the list; a failure takes the
    // move back.
    move(old, inode);
    r = inode_data_realize_watch(inode);
    if (r < 0) {
        move(inode, old);
        event_gc_inode_data(s->event, inode);
        return r;
    }
    s->priority = priority;
    event_gc_inode_data(s->event, old);
    return 0;
}

int event_inotify_data_read(cv_event *e, InotifyData *d, uint32_t events) {
    if (events == 0)
        return 0;
    check_return(events == EPOLLIN, -EIO);
    // The buffer is refilled only when empty. Until then further events stay queued in the kernel,
    // and epoll reports them again.
    if (d->n_pending > 0 || d->filled > 0)
        return 0;
    const ssize_t length = read(d->fd, d->buffer, sizeof(d->buffer));
    if (length < 0)
        return errno == EAGAIN || errno == EINTR ? 0 : -errno;
    check(length > 0);
    d->filled = static_cast<size_t>(length);
    list_prepend<&InotifyData::buffered>(e->buffered_inotify, d);
    return 0;
}

// Marks the online sources of a file that want this event; the others miss it. The kernel sends
// IN_IGNORED, IN_UNMOUNT and IN_Q_OVERFLOW unasked, so they pass whatever the source's mask is. A
// source with IN_MODIFY passes over IN_CREATE | IN_ISDIR, as the two share no event bit.
static void offer(InodeData *inode, uint32_t mask) {
    for (InotifySource *source : each_in_list<&InotifySource::on_inode>(inode->sources)) {
        const bool wanted =
            (mask & (IN_IGNORED | IN_UNMOUNT | IN_Q_OVERFLOW)) || (source->mask & mask & IN_ALL_EVENTS);
        if (wanted && event_source_is_online(source))
            source_set_pending(source, true);
    }
}

// Finds the next event that any source wants.
static int process_inotify_data(cv_event *e, InotifyData *d) {
    if (d->n_pending > 0)
        return 0;
    drop_seen_event(e, d);
    while (d->filled > 0) {
        if (d->filled < sizeof(inotify_event) || d->filled < first_event_size(d))
            return -EIO;
        const auto *event = reinterpret_cast<const inotify_event *>(d->buffer);
        // An overflow belongs to no watch (its wd is -1), so the sources of each file on the
        // instance are told.
        if (event->mask & IN_Q_OVERFLOW) {
            for (InodeData *inode : each_in_list<&InodeData::on_instance>(d->inodes))
                offer(inode, event->mask);
        } else {
            auto *inode = hashmap_get<InodeData>(d->watches, number_pointer(event->wd));
            // The kernel has ended this watch, so -1 keeps event_free_inode_data from removing it
            // once more. The inode itself stays for its sources, which still get the event.
            if (inode && (event->mask & IN_IGNORED)) {
                hashmap_remove(d->watches, number_pointer(event->wd));
                inode->watch = -1;
            }
            if (inode)
                offer(inode, event->mask);
        }
        if (d->n_pending > 0)
            return 0;
        event_inotify_data_drop(e, d, first_event_size(d));
    }
    return 0;
}

// An instance leaves this list during the walk when its buffer runs empty. The first error ends
// the walk.
int process_inotify(cv_event *e) {
    for (InotifyData *d : each_in_list<&InotifyData::buffered>(e->buffered_inotify))
        TRY(process_inotify_data(e, d));
    return 0;
}
