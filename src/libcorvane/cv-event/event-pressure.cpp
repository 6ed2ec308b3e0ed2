/*
 * Watches a file, FIFO, character device or socket for memory pressure and runs a callback, which
 * by default gives unused malloc() memory back to the system. What to watch comes from the
 * environment or else from the kernel's pressure files, and may need a trigger text written to it
 * first. That text waits in the source's write buffer, and a list in the loop holds sources whose
 * first write is due; until then a default trigger can still be changed. While text is left, the
 * descriptor is watched for room to write, and afterwards for pressure.
 */
#include "basic/cgroup/layout.h"
#include "basic/cgroup/placement.h"
#include "basic/collections/tile-pool.h"
#include "basic/files/file-kinds.h"
#include "basic/files/proc-descriptor.h"
#include "basic/log/log-records.h"
#include "basic/log/log.h"
#include "basic/net/socket-helpers.h"
#include "basic/numbers/number-parse.h"
#include "basic/system/system-facts.h"
#include "basic/text/binary-text.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/result.h"
#include "libcorvane/cv-event/event-source.h"

#include <linux/magic.h>
#include <malloc.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

// As a trigger this is "some 200000 2000000", in microseconds: report once tasks have stalled on
// memory for 200 ms within 2 s.
constexpr usec_t DEFAULT_THRESHOLD = 200 * USEC_PER_MSEC, DEFAULT_WINDOW = 2 * USEC_PER_SEC;

// Registers the descriptor, or changes its events if it is registered already. Calling it again
// after the last write is what switches a source from EPOLLOUT to its real events. EPOLLONESHOT is
// left out while text remains, since a wakeup for writing must not use up the one shot.
static int source_memory_pressure_register(cv_event_source *s, int enabled) {
    auto *pressure = as<PressureSource>(s);
    // As long as the trigger isn't written, wait for room to write it.
    const uint32_t events =
        pressure->write_buffer_size > 0
            ? uint32_t{EPOLLOUT}
            : pressure->events | (enabled == CV_EVENT_ONESHOT ? uint32_t{EPOLLONESHOT} : 0);
    TRY(epoll_watch(s->event, pressure->fd, pressure->registered, events, s));
    // TRY leaves before this on failure, so a source that epoll doesn't know isn't marked as
    // registered.
    pressure->registered = true;
    return 0;
}

static void source_memory_pressure_unregister(cv_event_source *s) {
    auto *pressure = as<PressureSource>(s);
    // After a fork the epoll instance is shared with the parent, so removing the descriptor there
    // would end the parent's watch.
    if (event_origin_changed(s->event) || !pressure->registered)
        return;
    epoll_forget(s, pressure->fd);
    pressure->registered = false;
}

// The flag makes adding and removing repeatable: a source is linked once at most, and taking out
// one that isn't linked does nothing.
static void source_memory_pressure_add_to_write_list(PressureSource *s) {
    if (s->in_write_list)
        return;
    s->in_write_list = true;
    list_prepend<&PressureSource::to_write>(s->event->pressure_to_write, s);
}

static void source_memory_pressure_remove_from_write_list(PressureSource *s) {
    if (!s->in_write_list)
        return;
    s->in_write_list = false;
    list_remove<&PressureSource::to_write>(s->event->pressure_to_write, s);
}

// 1 when some of the trigger is still to be written.
static int source_memory_pressure_write(PressureSource *s) {
    s->locked = true; // from now on the kernel may know it
    if (s->write_buffer_size == 0)
        return 0;
    const ssize_t written = write(s->fd, s->write_buffer, s->write_buffer_size);
    // EAGAIN and EINTR go on with the buffer untouched, and the source then waits for room. Any
    // other error turns the source off but isn't passed on, so the loop goes on without pressure
    // events.
    if (written < 0 && errno != EAGAIN && errno != EINTR) {
        log_debug_errno(errno,
                        "Writing memory pressure settings to kernel failed, disabling memory pressure event "
                        "source: %m");
        TRY(cv_event_source_set_enabled(s, CV_EVENT_OFF));
        return 0;
    }
    // The write may be partial: if 12 of 20 bytes go out, the other 8 move to the front for the
    // next EPOLLOUT.
    if (written > 0) {
        s->write_buffer_size -= static_cast<size_t>(written);
        memmove(s->write_buffer, s->write_buffer + written, s->write_buffer_size);
    }
    if (s->write_buffer_size == 0) {
        free(s->write_buffer);
        s->write_buffer = nullptr;
    }
    // Now for what is left to write, or for the pressure itself.
    TRY(source_memory_pressure_register(s, s->enabled));
    // After EAGAIN this is 0 although text is left, because nothing went out; the caller then goes
    // by the events it got.
    return s->write_buffer_size > 0 && written > 0;
}

// Makes the first write for the sources in the list. Each one is taken out before its write, so
// the list shrinks with every round, and text left over is finished through EPOLLOUT. One that is
// off is just taken out: it keeps its buffer, and going online registers it for EPOLLOUT.
int process_memory_pressure_writes(cv_event *e) {
    while (PressureSource *s = e->pressure_to_write) {
        source_memory_pressure_remove_from_write_list(s);
        if (s->enabled != CV_EVENT_OFF)
            TRY(source_memory_pressure_write(s));
    }
    return 0;
}

// While the source is pending, events add up, so that an EPOLLPRI isn't lost when another wakeup
// follows before the dispatch. Otherwise the old events are spent and are replaced.
void pressure_source_wake_up(cv_event_source *s, uint32_t revents) {
    auto *pressure = as<PressureSource>(s);
    pressure->revents = s->pending ? pressure->revents | revents : revents;
}

// Decides whether there is pressure to call back for: 0 if so, 1 if the wakeup was for writing or
// brought nothing, negative on an error. After EPOLLOUT alone it is 1 even when the whole trigger
// has gone out.
int source_memory_pressure_initiate_dispatch(cv_event_source *s) {
    auto *pressure = as<PressureSource>(s);
    const int r = pressure->write_buffer_size > 0 ? TRY(source_memory_pressure_write(pressure)) : 0;
    if (r > 0)
        return 1;
    // A hangup or error counts only without pressure: EPOLLIN together with EPOLLHUP still goes on
    // to the callback.
    if (!(pressure->revents & (EPOLLIN | EPOLLPRI)))
        return pressure->revents & (EPOLLHUP | EPOLLERR | EPOLLRDHUP) ? -EIO : 1;
    // A FIFO or socket stays readable until it is emptied, so what came is read and dropped. If
    // more than 4096 bytes are waiting, the rest wakes the source again. EPOLLPRI needs no such
    // read.
    if (pressure->revents & EPOLLIN) {
        char ignored[4096];
        if (read(pressure->fd, ignored, sizeof(ignored)) < 0 && errno != EAGAIN && errno != EINTR)
            return -errno;
    }
    return 0;
}

const SourceKind pressure_kind = {
    .size = sizeof(PressureSource),
    .go_online = [](cv_event_source *s, int enabled) { return source_memory_pressure_register(s, enabled); },
    .go_offline = [](cv_event_source *s, bool) { source_memory_pressure_unregister(s); },
    .disconnect =
        [](cv_event_source *s) {
            // The list links the sources themselves, so one that stayed in it would leave a
            // dangling pointer once it is freed.
            source_memory_pressure_remove_from_write_list(as<PressureSource>(s));
            source_memory_pressure_unregister(s);
        },
    .release =
        [](cv_event_source *s) {
            safe_close(as<PressureSource>(s)->fd);
            free(as<PressureSource>(s)->write_buffer);
        },
    .call = [](cv_event_source *s) { return as<PressureSource>(s)->callback(s, s->userdata); },
};

// What a source watches, and the trigger to write there.
struct Watched {
    // The fallback is tried when path doesn't exist. It stays null for a path from the
    // environment.
    OwnedString path, fallback;
    OwnedString trigger;
    // Kept apart from the text, since a trigger decoded from Base64 may hold NUL bytes and needn't
    // end in one.
    size_t trigger_size = 0;
    bool by_environment = false;
};

static int format_trigger(const char *type, usec_t threshold, usec_t window, char **ret, size_t *ret_size) {
    OwnedString text = TRY_NEW(format_text("%s %lu %lu", type, threshold, window));
    *ret_size = strlen(text.get()) + 1; // the kernel wants the NUL, too
    *ret = text.release();
    return 0;
}

// Tells "switched off", -EHOSTDOWN, from a path that can't be used, -EBADMSG. Without
// $MEMORY_PRESSURE_WRITE the trigger stays empty, and the source is then registered without any
// write.
static int watched_by_environment(const char *path, Watched *ret) {
    if (is_empty(path) || path_equal(path, "/dev/null"))
        return log_debug_errno(synthetic_errno(EHOSTDOWN),
                               "Memory pressure logic is explicitly disabled via $MEMORY_PRESSURE_WATCH.");
    if (!path_is_absolute(path) || !path_is_normalized(path))
        return log_debug_errno(synthetic_errno(EBADMSG), "$MEMORY_PRESSURE_WATCH set to invalid path: %s",
                               path);
    ret->path = TRY_NEW(copy_text(path));
    ret->by_environment = true;
    if (const char *encoded = secure_getenv("MEMORY_PRESSURE_WRITE")) {
        void *trigger;
        TRY(unbase64mem(encoded, &trigger, &ret->trigger_size));
        ret->trigger.reset(static_cast<char *>(trigger));
    }
    return 0;
}

// With the unified hierarchy the process's own cgroup is watched, and the system-wide file is the
// fallback. Otherwise the system-wide file is all there is.
static int watched_by_default(Watched *ret) {
    constexpr char system_wide[] = "/proc/pressure/memory";
    if (TRY(is_pressure_supported()) == 0)
        return -EOPNOTSUPP;
    if (TRY(cg_all_unified()) > 0) {
        OwnedString group;
        TRY(cg_pid_get_path("_corvane", 0, Out(group)));
        ret->path = TRY_NEW(path_join("/sys/fs/cgroup", group.get(), "memory.pressure"));
        ret->fallback = TRY_NEW(copy_text(system_wide));
    } else {
        ret->path = TRY_NEW(copy_text(system_wide));
    }
    return format_trigger("some", DEFAULT_THRESHOLD, DEFAULT_WINDOW, Out(ret->trigger), &ret->trigger_size);
}

// O_PATH gets hold of the object without opening it for reading, so its type can be checked first.
// A default file that doesn't exist means that the feature is lacking, hence -EOPNOTSUPP; a path
// from the environment keeps its -ENOENT.
static int open_watched(const Watched &watched, OwnedFd *ret) {
    ret->reset(open(watched.path.get(), O_PATH | O_CLOEXEC));
    if (!*ret && errno == ENOENT && watched.fallback)
        ret->reset(open(watched.fallback.get(), O_PATH | O_CLOEXEC));
    if (*ret)
        return 0;
    return errno == ENOENT && !watched.by_environment ? -EOPNOTSUPP : -errno;
}

// Opens the object for real, and says which events of it mean pressure.
static int open_for_events(const OwnedFd &inode, bool writes, OwnedFd *ret, uint32_t *ret_events) {
    struct stat status;
    // Asks the descriptor and not the path, so what is checked here is the object that gets opened
    // below, even if the path is replaced meanwhile.
    if (fstat(inode.get(), &status) < 0)
        return -errno;
    switch (status.st_mode & S_IFMT) {
    case S_IFSOCK:
        ret->reset(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
        if (!*ret)
            return -errno;
        TRY(connect_unix_path(ret->get(), inode.get(), nullptr));
        *ret_events = EPOLLIN;
        return 0;
    case S_IFREG:
    case S_IFIFO:
    case S_IFCHR:
        ret->reset(
            TRY(fd_reopen(inode.get(), (writes ? O_RDWR : O_RDONLY) | O_CLOEXEC | O_NONBLOCK | O_NOCTTY)));
        *ret_events = EPOLLIN;
        if (S_ISREG(status.st_mode)) {
            // epoll refuses ordinary files on disk. The pressure files in proc and cgroup2 look
            // regular, too, but can be polled and report by EPOLLPRI.
            struct statfs filesystem;
            if (fstatfs(ret->get(), &filesystem) < 0)
                return -errno;
            if (!is_fs_type(&filesystem, PROC_SUPER_MAGIC) && !is_fs_type(&filesystem, CGROUP2_SUPER_MAGIC))
                return -ENOTTY;
            *ret_events = EPOLLPRI;
        }
        return 0;
    case S_IFDIR:
        return -EISDIR;
    default:
        return -EBADF;
    }
}

static int memory_pressure_callback(cv_event_source *, void *) {
    (void) cv_event_trim_memory();
    return 0;
}

int cv_event_add_memory_pressure(cv_event *e, cv_event_source **ret, cv_event_handler callback,
                                 void *userdata) {
    check_loop(e);
    check_not_finished(e);
    check_origin(e);

    Watched watched;
    // secure_getenv() gives null in a set-user-ID program, so there the defaults apply whatever
    // the environment says.
    const char *path = secure_getenv("MEMORY_PRESSURE_WATCH");
    TRY(path ? watched_by_environment(path, &watched) : watched_by_default(&watched));
    OwnedFd inode, fd;
    uint32_t events;
    TRY(open_watched(watched, &inode));
    TRY(open_for_events(inode, watched.trigger_size > 0, &fd, &events));

    // Up to here the locals own the descriptor and the trigger; the release() calls below pass
    // them to the source, whose kind frees them.
    NewSource s(source_new(e, !ret, SOURCE_MEMORY_PRESSURE));
    if (!s)
        return -ENOMEM;
    auto *pressure = as<PressureSource>(s.get());
    s->wakeup = WAKEUP_EVENT_SOURCE;
    s->userdata = userdata;
    s->enabled = CV_EVENT_ON;
    pressure->callback = callback ? callback : memory_pressure_callback;
    pressure->fd = fd.release();
    pressure->events = events;
    pressure->write_buffer = watched.trigger.release();
    pressure->write_buffer_size = watched.trigger_size;
    // Once locked, the setters below answer -EBUSY: from the start if the environment chose the
    // object, otherwise from the first write.
    pressure->locked = watched.by_environment;

    // With a trigger to write, the source is registered then, and until then the trigger can be changed.
    if (pressure->write_buffer_size > 0)
        source_memory_pressure_add_to_write_list(pressure);
    else
        TRY(source_memory_pressure_register(s.get(), CV_EVENT_ON));
    return hand_over(s, ret);
}

// The first word of the trigger: "some" or "full".
static int trigger_type_length(const PressureSource *s, size_t *ret) {
    // The search is bounded by the size, as the buffer needn't end in NUL. In "some 200000
    // 2000000" the blank is at offset 4, which passes; without a buffer the result is -EINVAL.
    const auto *blank = static_cast<const char *>(
        s->write_buffer ? memchr(s->write_buffer, ' ', s->write_buffer_size) : nullptr);
    if (!blank || blank - s->write_buffer != 4 ||
        (memcmp(s->write_buffer, "some", 4) != 0 && memcmp(s->write_buffer, "full", 4) != 0))
        return -EINVAL;
    *ret = 4;
    return 0;
}

// Returns 1 if the trigger changed and 0 if it had this type already.
int cv_event_source_set_memory_pressure_type(cv_event_source *s, const char *type) {
    check_return(s, -EINVAL);
    check_kind(s, SOURCE_MEMORY_PRESSURE);
    check_return(type, -EINVAL);
    check_origin(s->event);
    if (!streq_any(type, "some", "full"))
        return -EINVAL;
    auto *pressure = as<PressureSource>(s);
    if (pressure->locked)
        return -EBUSY;
    size_t length;
    TRY(trigger_type_length(pressure, &length));
    if (memcmp(pressure->write_buffer, type, length) == 0)
        return 0;
    memcpy(pressure->write_buffer, type, length); // both types are equally long
    return 1;
}

int cv_event_source_set_memory_pressure_period(cv_event_source *s, uint64_t threshold_usec,
                                               uint64_t window_usec) {
    check_return(s, -EINVAL);
    check_kind(s, SOURCE_MEMORY_PRESSURE);
    check_origin(s->event);
    // Neither 0 nor UINT64_MAX is a usable time. The threshold may equal the window, but not
    // exceed it.
    const auto out_of_range = [](uint64_t time) { return time == 0 || time == UINT64_MAX; };
    if (out_of_range(threshold_usec) || out_of_range(window_usec))
        return -ERANGE;
    if (threshold_usec > window_usec)
        return -EINVAL;
    auto *pressure = as<PressureSource>(s);
    if (pressure->locked)
        return -EBUSY;

    size_t length, size;
    TRY(trigger_type_length(pressure, &length));
    // The type is taken from the present trigger, so one set earlier survives a change of the
    // period.
    const char type[] = {pressure->write_buffer[0], pressure->write_buffer[1], pressure->write_buffer[2],
                         pressure->write_buffer[3], '\0'};
    OwnedString trigger;
    TRY(format_trigger(type, threshold_usec, window_usec, Out(trigger), &size));
    if (size == pressure->write_buffer_size && memcmp(trigger.get(), pressure->write_buffer, size) == 0)
        return 0;
    // The new text exists by now, so a failure to make it has left the old trigger in place.
    free(pressure->write_buffer);
    pressure->write_buffer = trigger.release();
    pressure->write_buffer_size = size;
    return 1;
}

int cv_event_trim_memory(void) {
    // Growth counts as 0, since the unsigned difference would wrap to a huge number.
    const auto shrunk = [](size_t before, size_t after) { return before > after ? before - after : 0; };
    log_debug("Memory pressure event, trimming malloc() memory.");

    const struct mallinfo2 before = mallinfo2();
    const usec_t begin = now(CLOCK_MONOTONIC);
    // The pools go first, so that malloc_trim() can return what they free.
    hashmap_trim_pools();
    const int released = malloc_trim(0);
    const usec_t taken = now(CLOCK_MONOTONIC) - begin;
    if (released)
        log_debug("Successfully trimmed some memory.");
    else
        log_debug("Couldn't trim any memory.");

    const struct mallinfo2 after = mallinfo2();
    // Mapped blocks (hblkhd) and the heap (arena) are compared apart, so growth in one doesn't
    // hide what the other gave back: 300 to 200 and 500 to 520 make 100.
    const size_t trimmed = shrunk(before.hblkhd, after.hblkhd) + shrunk(before.arena, after.arena);
    log_struct(LOG_DEBUG, "MESSAGE_ID=f9b0be465ad540d0850ad32172d57c21", "TRIMMED_BYTES=%zu", trimmed,
               "TRIMMED_USEC=%lu", taken,
               LOG_MESSAGE("Memory trimming took %s, returned %s to OS.", timespan_text(taken, 0).text,
                           format_bytes(trimmed).text));
    return 0;
}
