// Watches on a path: on itself, and on every directory above it in case the rest isn't there yet or moves
// away.
#include "core/manager/event-order.h"
#include "core/unit-types/path.h"

#include "basic/files/file-identity.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/served-file-systems.h"
#include "basic/files/watch-events.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/background-work.h"
#include "core/manager/manager.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <algorithm>
#include <initializer_list>
#include <span>
#include <sys/epoll.h>
#include <sys/inotify.h>

static constexpr NameTable<PathType, _PATH_TYPE_MAX> types{{
    {PATH_EXISTS, "PathExists"},
    {PATH_EXISTS_GLOB, "PathExistsGlob"},
    {PATH_DIRECTORY_NOT_EMPTY, "DirectoryNotEmpty"},
    {PATH_CHANGED, "PathChanged"},
    {PATH_MODIFIED, "PathModified"},
}};
DEFINE_NAMES(path_type, PathType, types);

// IN_DELETE_SELF waits until nobody has the file open any longer, while IN_ATTRIB comes as soon as
// its link count drops, so a deleted file that is still in use is noticed too.
static constexpr uint32_t GONE = IN_DELETE_SELF | IN_MOVE_SELF | IN_ATTRIB;
static constexpr uint32_t ARRIVED = IN_CREATE | IN_MOVED_TO;
static constexpr uint32_t CHANGED = GONE | ARRIVED | IN_CLOSE_WRITE | IN_DELETE | IN_MOVED_FROM;
// Indexed by the PathType value itself, so the order must follow the enum. CHANGED reports a
// written file when it is closed, the last entry with IN_MODIFY already at the write.
static constexpr uint32_t masks[_PATH_TYPE_MAX] = {GONE, GONE, GONE | ARRIVED, CHANGED, CHANGED | IN_MODIFY};

// Looking through a folder takes long when others fill it, and each file there is news.
static constexpr usec_t TURN = 2 * USEC_PER_SEC;
static constexpr unsigned SHARE = 100 * USEC_PER_MSEC;

static ssize_t read_events(const PathSpec *s, std::span<InotifyEventBuffer> buffer) {
    return read(s->inotify_fd, buffer.data(), buffer.size_bytes());
}

static void remove_watches(const PathSpec *s, std::span<const int> old, std::span<const int> still_needed) {
    // Adding the same inode to one inotify descriptor again gives the same number, so an old
    // number among the new ones is a live watch that must stay. With {1, 2, 3} before and {1, 2,
    // 4} now, 3 goes.
    for (const int watch : old)
        if (std::ranges::find(still_needed, watch) == still_needed.end())
            (void) inotify_rm_watch(s->inotify_fd, watch);
}

void path_spec_unwatch(PathSpec *s) {
    if (s->event_source)
        (void) cv_event_source_set_enabled(s->event_source, CV_EVENT_OFF);
    remove_watches(s, {s->watches, s->n_watches}, {});
    s->n_watches = 0;
    s->primary_wd = 0;
    // Removing a watch queues an event of its own, so the queue is emptied last. Otherwise the
    // next path_spec_watch, on the same descriptor, would wake at once for old news.
    for (InotifyEventBuffer old[16]; s->inotify_fd >= 0 && read_events(s, old) > 0;)
        ;
}

void path_spec_close(PathSpec *s) {
    s->event_source = cv_event_source_disable_unref(s->event_source);
    s->inotify_fd = asynchronous_close(s->inotify_fd);
    s->n_watches = 0;
}

void path_spec_done(PathSpec *s) {
    path_spec_close(s);
    free(s->watches);
    free(s->path);
}

void path_free_specs(Path *p) {
    while (PathSpec *s = p->specs) {
        list_remove<&PathSpec::spec>(p->specs, s);
        path_spec_done(s);
        free(s);
    }
}

// The name itself, which may be a link, and then what the link leads to. The result is the latter's watch.
// The target stays empty on a user's disk, where process 1 may not go.
static int watch_name_and_target(PathSpec *s, const char *name, uint32_t mask, OwnedFd &ret_target) {
    // A plain file or folder is done after the first round. For a link /a to /b the second round
    // adds /b; both numbers are kept, and that of /b is returned.
    for (const ChaseFlags how : {CHASE_NOFOLLOW_FINAL, ChaseFlags{}}) {
        struct stat status;
        // Watched through the descriptor just opened, so both steps concern the same inode even if
        // the name is replaced in between.
        const auto add = [&] {
            TRY(chase(name, nullptr, how | CHASE_TO_LOOK, nullptr, Out(ret_target)));
            return inotify_add_watch_and_warn(s->inotify_fd, ProcFdPath(ret_target.get()), mask);
        };
        const int watch = TRY(look_in_time(add, s->inotify_fd));
        TRY_NEW(greedy_append(s->watches, s->n_watches, watch));
        if (!ret_target || fd_stat_cached(ret_target.get(), &status) < 0 || !S_ISLNK(status.st_mode))
            return watch;
    }
    return -ELOOP;
}

// From the root down, as far as there is anything. A directory with the next name in it only has to tell when
// it moves.
static int watch_components(PathSpec *s) {
    const size_t length = strlen(s->path);
    OwnedFd above;
    s->primary_wd = 0;
    // For /run/x the prefixes end at 1, 4 and 6, which gives /, /run and /run/x.
    for (size_t end = 1;; end += end > 1, end += strcspn(s->path + end, "/")) {
        const bool whole = end == length;
        OwnedFd here;
        const OwnedString prefix(TRY_NEW(strndup(s->path, end)));
        const int watch =
            watch_name_and_target(s, prefix.get(), whole ? masks[s->type] : GONE | ARRIVED, here);
        // Not there yet or out of reach: the deepest folder found is still watched for arrivals,
        // and primary_wd stays 0. Without an open folder above there is nothing to wait on.
        if (IN_SET(watch, -ENOENT, -EACCES, -EHOSTDOWN))
            return above ? 0
                         : log_error_errno(watch, "Failed to add watch on any of the components of %s: %m",
                                           s->path);
        TRY(watch);
        // Adding again replaces the mask under the same number. Arrivals had to be watched before
        // the next name was looked up, or its creation in between would be missed. Now the name
        // has its own watch, and other files coming here needn't wake the manager.
        if (above)
            (void) inotify_add_watch(s->inotify_fd, ProcFdPath(above.get()), IN_MOVE_SELF);
        if (whole) {
            s->primary_wd = watch;
            return 0;
        }
        if (here)
            above = static_cast<OwnedFd &&>(here);
    }
}

static int start_listening(PathSpec *s, cv_event_io_handler handler) {
    if (s->inotify_fd < 0)
        s->inotify_fd = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    if (s->inotify_fd < 0)
        return log_error_errno(errno, "Failed to allocate inotify fd: %m");
    // path_spec_unwatch leaves the descriptor and its source in place, merely switched off, for
    // use here.
    if (s->event_source)
        return cv_event_source_set_enabled(s->event_source, CV_EVENT_ON);
    const int r = add_event_source(EventOrder::Paths, "path", &s->event_source, cv_event_add_io,
                                   s->unit->manager->event, s->inotify_fd, EPOLLIN, handler, s);
    if (r < 0)
        return log_error_errno(r, "Failed to add inotify fd to event loop: %m");
    (void) cv_event_source_set_time_share(s->event_source, TURN, SHARE);
    return 0;
}

int path_spec_watch(PathSpec *s, cv_event_io_handler handler) {
    check(s && s->unit);
    check(handler);
    // With /a//b the folder /a would come up twice in a row, and watch_components would narrow the
    // mask it had just set there, so the arrival of b would go unnoticed.
    check(!strstr(s->path, "//"));
    TRY(start_listening(s, handler));
    // The old watches stay until the new ones are set, so no moment goes unwatched. Clearing
    // s->watches makes the new numbers go into an array of their own, while free_old keeps the old
    // one for the comparison.
    const std::span<const int> old(s->watches, s->n_watches);
    const Owned<int, ::free> free_old(s->watches);
    s->watches = nullptr;
    s->n_watches = 0;
    const int r = watch_components(s);
    remove_watches(s, old, {s->watches, s->n_watches});
    if (r < 0)
        path_spec_unwatch(s);
    return r;
}

// Gives 1 if the path itself changed, 0 if the caller must look for itself, or a negative error.
// Events that don't fit into the buffer stay queued for the next call.
int path_spec_fd_event(PathSpec *s, uint32_t events) {
    check(s);
    if (events != EPOLLIN)
        return log_error_errno(EINVAL, "Got invalid poll event on inotify.");
    InotifyEventBuffer buffer[16];
    const ssize_t n = read_events(s, buffer);
    if (n < 0)
        return IN_SET(errno, EAGAIN, EINTR) ? 0 : log_error_errno(errno, "Failed to read inotify event: %m");
    // For the other types an event just means asking the condition again. An overflow means that
    // events were lost, perhaps those of the path, so it counts as a change.
    if (IN_SET(s->type, PATH_CHANGED, PATH_MODIFIED) && s->primary_wd > 0)
        for (const inotify_event *event = nullptr;
             inotify_event_next(buffer, static_cast<size_t>(n), &event, LOG_WARNING) > 0;)
            if (event->wd == s->primary_wd || event->mask & IN_Q_OVERFLOW)
                return 1;
    return 0;
}
