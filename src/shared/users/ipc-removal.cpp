/*
 * Walks five places in turn, three kernel lists of SysV objects and then the trees /dev/shm and
 * /dev/mqueue, and compares what it finds with an Owner. The same walk serves two purposes: with
 * rm it removes matches and goes on, without rm it stops at the first one. Results travel upwards
 * as 1 for a find, 0 for nothing and negative for a failure. A hurried caller sets a deadline,
 * which only the walks through files look at; when it passes, is_late tells that a second walk
 * over the files has to follow in the background.
 */
#include "shared/users/ipc-removal.h"

#include "basic/files/directory-entries.h"
#include "basic/files/directory-making.h"
#include "basic/files/file-opening.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/background-work.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"

#include <fcntl.h>
#include <mqueue.h>
#include <sys/ipc.h>
#include <sys/msg.h>
#include <sys/sem.h>
#include <sys/shm.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

// What to look for and how far to go, handed down by const reference to each step. It holds plain
// numbers and no pointers, so its bytes can be passed to background work as they are.
struct Owner {
    uid_t uid;
    gid_t gid;
    bool rm;        // otherwise the first find is the answer
    timespec until; // what was made or changed from then on belongs to somebody new
    usec_t deadline;
    // Mutable because the walks get the owner as const and still have to report back to
    // clean_ipc_soon.
    mutable bool is_late = false; // something is left to do

    // Once late, it stays late, so that the loops of all levels and of later stages end as well. A
    // deadline of 0 means that there is none.
    bool may_go_on() const {
        is_late = is_late || (deadline > 0 && now(CLOCK_MONOTONIC) > deadline);
        return !is_late;
    }

    // One matching id is enough: uid 1000 with an invalid gid finds whatever user 1000 owns, in
    // any group. An invalid id is skipped, so it can't match an object by accident.
    bool matches(uid_t u, gid_t g) const {
        return (uid_is_valid(uid) && u == uid) || (gid_is_valid(gid) && g == gid);
    }
    // Files also have to be older than until, where zero seconds mean no limit. The comparison is
    // strict: with until at 100 s and 500 ns, a change at 100 s and 499 ns matches, and one at 500
    // ns doesn't. The change time is used because an owner can't set it back as he can the
    // modification time.
    bool matches(const struct stat &file) const {
        const timespec &changed = file.st_ctim;
        return matches(file.st_uid, file.st_gid) &&
               (until.tv_sec == 0 || changed.tv_sec < until.tv_sec ||
                (changed.tv_sec == until.tv_sec && changed.tv_nsec < until.tv_nsec));
    }
};

// Turns nothing into a find but keeps a negative result, so that a later success doesn't hide an
// earlier failure.
static void found(int &result) {
    if (result == 0)
        result = 1;
}

// ---- Objects with numbers, which the kernel lists one a line ----

struct NumberedObject {
    int id;
    uid_t uid;
    gid_t gid;
    uid_t creator; // who may have given it to anybody
    gid_t creators_group;
    bool busy; // removing it has to wait for its users
};

// One row for each SysV list: where it is, how a line is read and how an object goes away. Both
// functions follow the C convention for failure: parse returns false, remove returns -1 and sets
// errno.
struct NumberedKind {
    const char *path, *name, *failed_name;
    bool (*parse)(const char *line, NumberedObject *ret);
    int (*remove)(int id);
};

// Fields with an asterisk are skipped and don't count, which leaves eight. The line "0 5 1600 4096
// 812 812 2 1000 100 1000 100" gives id 5, two attachments and therefore busy, uid 1000 and gid
// 100. The process ids are read only to get past them.
static bool parse_shm(const char *line, NumberedObject *ret) {
    unsigned attached, uid, gid, cuid, cgid;
    int cpid, lpid;
    if (sscanf(line, "%*i %i %*o %*u %i %i %u %u %u %u %u", &ret->id, &cpid, &lpid, &attached, &uid, &gid,
               &cuid, &cgid) != 8)
        return false;
    *ret = {ret->id, uid, gid, cuid, cgid, attached > 0};
    return true;
}
// Semaphores have no column for users that are attached, so they are never busy here.
static bool parse_sem(const char *line, NumberedObject *ret) {
    unsigned uid, gid, cuid, cgid;
    if (sscanf(line, "%*i %i %*o %*u %u %u %u %u", &ret->id, &uid, &gid, &cuid, &cgid) != 5)
        return false;
    *ret = {ret->id, uid, gid, cuid, cgid, false};
    return true;
}
// Skips two counters after the mode, and has two process ids before the owner, hence seven values.
static bool parse_msg(const char *line, NumberedObject *ret) {
    unsigned uid, gid, cuid, cgid;
    int cpid, lpid;
    if (sscanf(line, "%*i %i %*o %*u %*u %i %i %u %u %u %u", &ret->id, &cpid, &lpid, &uid, &gid, &cuid,
               &cgid) != 7)
        return false;
    *ret = {ret->id, uid, gid, cuid, cgid, false};
    return true;
}

static constexpr NumberedKind numbered_kinds[] = {
    {"/proc/sysvipc/shm", "SysV shared memory segment", "SysV shared memory segment", parse_shm,
     [](int id) { return shmctl(id, IPC_RMID, nullptr); }},
    {"/proc/sysvipc/sem", "SysV semaphore", "SysV semaphores object", parse_sem,
     [](int id) { return semctl(id, 0, IPC_RMID); }},
    {"/proc/sysvipc/msg", "SysV message queue", "SysV message queue", parse_msg,
     [](int id) { return msgctl(id, IPC_RMID, nullptr); }},
};

// The time limits of the owner play no part here: the lists are short work, and is_late stays as
// it was.
static int clean_numbered(const NumberedKind &kind, const Owner &owner) {
    const OwnedStream f(fopen(kind.path, "re"));
    // A kernel built without this kind of object has no such list, which means that there is
    // nothing to find.
    if (!f)
        return errno == ENOENT ? 0 : log_warning_errno(errno, "Failed to open %s: %m", kind.path);
    int result = 0;
    for (bool header = true;; header = false) {
        OwnedString line;
        const int r = read_line_full(f.get(), 1024 * 1024, ReadLineFlags(), Out(line));
        if (r < 0)
            return log_warning_errno(r, "Failed to read %s: %m", kind.path);
        if (r == 0)
            return result;
        NumberedObject object;
        // The first line holds the titles of the columns. Busy segments are passed over in both
        // modes, so a search doesn't report them either.
        if (header || !kind.parse(line.get(), &object) || object.busy ||
            !(owner.rm ? owner.matches(object.uid, object.gid)
                       : owner.matches(object.creator, object.creators_group)))
            continue;
        if (!owner.rm)
            return 1;
        if (kind.remove(object.id) >= 0) {
            log_debug("Removed %s %i.", kind.name, object.id);
            found(result);
        } else if (errno != EINVAL && errno != EIDRM) // otherwise somebody was faster
            result = log_warning_errno(errno, "Failed to remove %s %i: %m", kind.failed_name, object.id);
    }
}

// ---- Objects with names, which are files ----

// Every user can make folders there, and each level costs a descriptor.
static constexpr unsigned DEPTH_MAX = 256;

// Declared early because this function and clean_memory_directory call each other, once for each
// level of folders.
static int clean_shared_memory(DIR *directory, const char *shown, const Owner &owner, unsigned depth);

// The result of one entry: 0 also for one that belongs to somebody else.
static int clean_memory_directory(int dir_fd, const char *shown, const char *name, const Owner &owner,
                                  bool is_owned, unsigned depth) {
    int result = 0;
    OwnedDirectory below;
    // Beyond the limit the folder is treated like one that can't be opened, with ELOOP as the
    // reason. O_NOFOLLOW matters because the entry may have been replaced by a link since its
    // status was read.
    if (depth < DEPTH_MAX)
        below.reset(xopendirat(dir_fd, name, O_NOFOLLOW | O_NOATIME));
    else
        errno = ELOOP;
    if (below) {
        // The descent happens whoever owns the folder, since files of the wanted user may lie in a
        // folder of somebody else. It also has to come before the removal, which works only on
        // empty folders.
        const int r = clean_shared_memory(below.get(), name, owner, depth + 1);
        if (r < 0 || (r > 0 && !owner.rm))
            result = r;
    } else if (errno != ENOENT)
        result = log_warning_errno(errno, "Failed to enter shared memory directory %s/%s: %m", shown, name);
    if (!is_owned || (result > 0 && !owner.rm))
        return result;
    // The folder itself is the find, even if nothing below it matched.
    if (!owner.rm)
        return 1;
    if (unlinkat(dir_fd, name, AT_REMOVEDIR) >= 0) {
        log_debug("Removed POSIX shared memory directory %s", name);
        found(result);
    } else if (errno != ENOENT)
        result =
            log_warning_errno(errno, "Failed to remove POSIX shared memory directory %s/%s: %m", shown, name);
    return result;
}

static int clean_memory_file(int dir_fd, const char *name, const Owner &owner) {
    if (!owner.rm)
        return 1;
    if (unlinkat(dir_fd, name, 0) >= 0) {
        log_debug("Removed POSIX shared memory segment %s", name);
        return 1;
    }
    return errno == ENOENT
               ? 0
               : log_warning_errno(errno, "Failed to remove POSIX shared memory segment %s: %m", name);
}

// The text in shown is for messages only. Access goes through the descriptor of the open folder,
// so renaming a parent can't lead the walk elsewhere.
static int clean_shared_memory(DIR *directory, const char *shown, const Owner &owner, unsigned depth) {
    int result = 0;
    // The end of a folder and a failure to read it both give null. Clearing errno before each step
    // lets the return below tell them apart, and keeps an ENOENT from an earlier entry from
    // looking like a failure to read.
    for (const dirent *entry; errno = 0, owner.may_go_on() && (entry = readdir_no_dot(directory));) {
        const char *name = entry->d_name;
        struct stat status;
        // A link is judged by its own owner and not by that of its target. An entry that vanished
        // in the meantime is no failure.
        if (fstatat(dirfd(directory), name, &status, AT_SYMLINK_NOFOLLOW) < 0) {
            if (errno != ENOENT)
                result = log_warning_errno(errno, "Failed to stat() POSIX shared memory segment %s/%s: %m",
                                           shown, name);
            continue;
        }
        // Has to be settled before the descent: removing entries changes the folder's own change
        // time, which could then lie after until and make an old folder look new.
        const bool is_owned = owner.matches(status);
        const int r = S_ISDIR(status.st_mode)
                          ? clean_memory_directory(dirfd(directory), shown, name, owner, is_owned, depth)
                      : is_owned ? clean_memory_file(dirfd(directory), name, owner)
                                 : 0;
        if (r > 0 && !owner.rm)
            return 1;
        if (r < 0)
            result = r;
        else if (r > 0)
            found(result);
    }
    return errno > 0 ? log_warning_errno(errno, "Failed to read /dev/shm: %m") : result;
}

static int clean_queue(const char *name, const Owner &owner) {
    if (!owner.rm)
        return 1;
    // The calls for queues want a leading slash: the file "jobs" in /dev/mqueue is the queue
    // "/jobs".
    const OwnedString path = strjoin("/", name);
    if (!path)
        return log_oom();
    if (mq_unlink(path.get()) >= 0) {
        log_debug("Removed POSIX message queue %s", path.get());
        return 1;
    }
    return errno == ENOENT
               ? 0
               : log_warning_errno(errno, "Failed to unlink POSIX message queue %s: %m", path.get());
}

// Shares its signature with clean_shared_memory so that clean_files can take either. Queues lie in
// one flat folder, so path and depth aren't needed.
static int clean_queues(DIR *directory, const char *, const Owner &owner, unsigned) {
    int result = 0;
    for (const dirent *entry; errno = 0, owner.may_go_on() && (entry = readdir_no_dot(directory));) {
        struct stat status;
        if (fstatat(dirfd(directory), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) < 0) {
            if (errno != ENOENT)
                result = log_warning_errno(errno, "Failed to stat() MQ segment %s: %m", entry->d_name);
            continue;
        }
        if (!owner.matches(status))
            continue;
        const int r = clean_queue(entry->d_name, owner);
        if (r > 0 && !owner.rm)
            return 1;
        if (r < 0)
            result = r;
        else if (r > 0)
            found(result);
    }
    return errno > 0 ? log_warning_errno(errno, "Failed to read /dev/mqueue: %m") : result;
}

static int clean_files(const char *path, const Owner &owner,
                       int (*clean)(DIR *, const char *, const Owner &, unsigned depth)) {
    const OwnedDirectory directory(opendir(path));
    if (!directory)
        return errno == ENOENT ? 0 : log_warning_errno(errno, "Failed to open %s: %m", path);
    return clean(directory.get(), path, owner, 0);
}

// ---- All of it ----

static int clean_all(const Owner &owner) {
    int result = 0;
    // A search goes on after a failure, because a later stage may still have the answer: a failure
    // in the first and a find in the fourth give 1.
    for (int stage = 0; stage < 5 && (owner.rm || result <= 0); stage++) {
        const int r = stage < 3    ? clean_numbered(numbered_kinds[stage], owner)
                      : stage == 3 ? clean_files("/dev/shm", owner, clean_shared_memory)
                                   : clean_files("/dev/mqueue", owner, clean_queues);
        if (result == 0 || (r > 0 && !owner.rm)) // a find is an answer whatever else failed
            result = r;
    }
    return result;
}

int clean_ipc_internal(uid_t uid, gid_t gid, bool rm) {
    // What root owns stays; there is always some of it.
    if (uid == 0 || gid == 0) {
        if (!rm)
            return 1;
        // Only root's half is dropped: uid 0 with gid 100 still removes what group 100 owns.
        if (uid == 0)
            uid = UID_INVALID;
        if (gid == 0)
            gid = GID_INVALID;
    }
    // Reached with uid 0 alone, for example. No object could match, so the walk is spared.
    if (!uid_is_valid(uid) && !gid_is_valid(gid))
        return 0;
    return clean_all({uid, gid, rm, {}, 0});
}

// Repeats only the stages that a deadline can cut short. Nobody waits for the results, but
// failures are still logged.
static void clean_files_of(const void *data) {
    const Owner &owner = *static_cast<const Owner *>(data);
    (void) clean_files("/dev/shm", owner, clean_shared_memory);
    (void) clean_files("/dev/mqueue", owner, clean_queues);
}

// The next run of a service counts on a clean place, so that what takes a moment is done at once. But there
// may be files without end, also those of others.
void clean_ipc_soon(uid_t uid, gid_t gid) {
    // Calls clean_all directly and so goes past the exemption for root in clean_ipc_internal.
    // Callers have to keep 0 out.
    Owner owner{uid, gid, true, {}, now(CLOCK_MONOTONIC) + 20 * USEC_PER_MSEC};
    (void) clean_all(owner);
    if (!owner.is_late)
        return;
    // Starts afresh without a deadline, which also resets is_late; otherwise the second walk would
    // end at once.
    owner = {uid, gid, true, {}, 0};
    // Linux stamps files from the coarse clock, which lags behind the fine one. With the fine one
    // here, a file made just afterwards could seem older than until and be removed from its new
    // owner.
    clock_gettime(CLOCK_REALTIME_COARSE, &owner.until);
    run_in_background(clean_files_of, &owner, sizeof owner);
}

int clean_ipc_by_uid(uid_t uid) { return clean_ipc_internal(uid, GID_INVALID, true); }
int clean_ipc_by_gid(gid_t gid) { return clean_ipc_internal(UID_INVALID, gid, true); }
