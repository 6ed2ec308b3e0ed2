// Which files a reader reads: those in the machine's journal directories, or those that it is given.
#include "basic/files/directory-entries.h"
#include "basic/files/environment-files.h"
#include "basic/files/file-identity.h"
#include "basic/files/file-kinds.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/watch-events.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log-names.h"
#include "basic/log/log.h"
#include "basic/process/process-identity.h"
#include "basic/random/random-source.h"
#include "basic/system/host-names.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "basic/users/system-ids.h"
#include "fundamental/check.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "libcorvane/cv-journal/journal-reader.h"

#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <string.h>
#include <sys/inotify.h>
#include <unistd.h>

constexpr size_t DATA_THRESHOLD = 64 * 1024;
// Bounds the loop in follow_directory(): a directory that changes during every listing is read
// three times and then taken as it is, so that busy writers can't hold the reader up.
constexpr int LISTINGS_MAX = 3;
// Each way of opening refuses flags outside its own set with -EINVAL. CV_JOURNAL_ALL_NAMESPACES,
// for one, is fine for cv_journal_open() but not for a given directory.
constexpr int ALLOWED_FLAGS = CV_JOURNAL_LOCAL_ONLY | CV_JOURNAL_RUNTIME_ONLY | CV_JOURNAL_SYSTEM |
                              CV_JOURNAL_CURRENT_USER | CV_JOURNAL_ALL_NAMESPACES |
                              CV_JOURNAL_INCLUDE_DEFAULT_NAMESPACE,
              CONTAINER_FLAGS = CV_JOURNAL_LOCAL_ONLY | CV_JOURNAL_SYSTEM,
              DIRECTORY_FLAGS = CV_JOURNAL_OS_ROOT | CV_JOURNAL_SYSTEM | CV_JOURNAL_CURRENT_USER,
              DIRECTORY_FD_FLAGS = DIRECTORY_FLAGS | CV_JOURNAL_TAKE_DIRECTORY_FD;

// Below a root, the watch also tells when the directory itself is deleted, moved or unmounted, and
// when a file is moved out of it.
constexpr uint32_t WATCH_ROOT = IN_CREATE | IN_MOVED_TO | IN_MODIFY | IN_ATTRIB | IN_DELETE | IN_ONLYDIR,
                   WATCH_DIRECTORY = WATCH_ROOT | IN_DELETE_SELF | IN_MOVE_SELF | IN_UNMOUNT | IN_MOVED_FROM;

// ---- The process that a reader belongs to ----

// Process numbers come again; together with a number that a fork doesn't change they tell child and parent
// apart.
static uint64_t origin_id() {
    static constinit uint64_t of_process = 0;
    uint64_t id = __atomic_load_n(&of_process, __ATOMIC_RELAXED);
    if (id == 0) {
        // The lowest bit is set so that the number can't be 0, which means that none is drawn yet.
        // If two threads draw at once, one exchange succeeds and the other finds the winner's
        // number in id, so both go on with the same one.
        const uint64_t drawn = random_u64() | 1;
        id = __atomic_compare_exchange_n(&of_process, &id, drawn, false, __ATOMIC_RELAXED, __ATOMIC_RELAXED)
                 ? drawn
                 : id;
    }
    // A forked child inherits of_process but has another process number, so its result differs
    // from the one its parent stored in the reader.
    return id ^ static_cast<uint64_t>(getpid_cached());
}

// True in a child that holds its parent's reader. CHECK_READER then answers -ECHILD, and
// cv_journal_close() leaves the reader alone.
bool journal_origin_changed(const cv_journal *j) { return j->origin_id != origin_id(); }

// ---- Failures ----

static constexpr hash_ops error_hash_ops = {trivial_hash_func, trivial_compare_func, nullptr, free};

// The reader goes on without what fails, and can tell later what it was.
static int journal_put_error(cv_journal *j, int r, const char *path) {
    if (r >= 0)
        return r;
    OwnedString copy;
    if (path)
        copy = TRY_NEW(OwnedString(strdup(path)));
    // The error is the key and the path its value, so the first path of each kind stays. After
    // -EACCES for one file, -EACCES for a second meets -EEXIST; the new copy is freed and that
    // counts as success.
    const int q =
        hashmap_ensure_put(&j->errors, &error_hash_ops, number_pointer(static_cast<intptr_t>(r)), copy.get());
    if (q > 0)
        (void) copy.release();
    return q == -EEXIST ? 0 : q < 0 ? q : 0;
}

// Gives back the error it was given, so callers can return its result directly. If the error can't
// be noted, the reason for that takes its place.
static int fail(cv_journal *j, int r, const char *path) {
    const int q = journal_put_error(j, r, path);
    return q < 0 ? q : r;
}

// ---- Names ----

static bool path_has_prefix(const cv_journal *j, const char *path, const char *prefix) {
    // Below a given root descriptor, paths belong to that root and tell nothing about this
    // machine's /run or /var.
    return j->root_fd < 0 && path_startswith(path, prefix);
}

namespace {

// "ID" or "ID.NAMESPACE", as directories with journals are called.
struct MachineDirectory {
    char id[CV_ID128_UUID_STRING_MAX] = "";
    // Points into the name given to the constructor, so that name must live as long as this
    // object.
    const char *name_space = nullptr;

    explicit MachineDirectory(const char *name) {
        const char *dot = strchr(name, '.');
        const size_t length = dot ? static_cast<size_t>(dot - name) : strlen(name);
        // Leaves room for the closing zero. A longer first part isn't copied at all, so it can't
        // be taken for the ID it begins with.
        if (length < sizeof id) {
            memcpy(id, name, length);
            id[length] = 0;
        }
        name_space = dot ? dot + 1 : nullptr;
    }
    bool has_namespace(const char *wanted) const {
        // Null asks for the default namespace, which is a name without a dot.
        return (wanted ? name_space && streq(name_space, wanted) : !name_space) && id128_is_valid(id);
    }
    bool is_valid() const {
        return id128_is_valid(id) && (!name_space || log_namespace_name_valid(name_space));
    }
    // Negative when the machine's ID can't be had or the name holds none, so callers must test for
    // > 0 and not just for true.
    int is_this_machine() const {
        cv_id128_t machine, found;
        TRY(cv_id128_get_machine(&machine));
        if (name_space && !log_namespace_name_valid(name_space))
            return 0;
        TRY(cv_id128_from_string(id, &found));
        return cv_id128_equal(machine, found);
    }
};

} // namespace

static bool is_journal_name(const char *name) {
    return endswith(name, ".journal") || endswith(name, ".journal~");
}

static bool file_has_type_prefix(const char *prefix, const char *name) {
    const char *rest = startswith(name, prefix);
    return rest && (*rest == '@' || streq(rest, ".journal") || streq(rest, ".journal~"));
}

static bool file_type_wanted(int flags, const char *name) {
    // Without either flag, the names make no difference.
    if (!(flags & (CV_JOURNAL_SYSTEM | CV_JOURNAL_CURRENT_USER)))
        return true;
    bool system = flags & CV_JOURNAL_SYSTEM;
    if (flags & CV_JOURNAL_CURRENT_USER) {
        // Six bytes for "user-" with its zero and ten for the digits: the largest 32-bit number,
        // 4294967295, just fits.
        char prefix[sizeof("user-") + 10];
        snprintf(prefix, sizeof prefix, "user-%u", getuid());
        if (file_has_type_prefix(prefix, name))
            return true;
        // Some users have their entries in the system journal; for them its files count as their
        // own.
        system = system || uid_for_system_journal(getuid());
    }
    return system && file_has_type_prefix("system", name);
}

// ---- Files ----

void remove_file_real(cv_journal *j, JournalFile *f) {
    // Has to be asked before the removal, since the successor is found through the path of f,
    // which is no longer in the map afterwards.
    auto *next = static_cast<JournalFile *>(ordered_hashmap_next(j->files, f->path));
    hashmap_remove(j->files, f->path);
    log_debug("File %s removed.", f->path);
    if (j->current_file == f) {
        j->current_file = nullptr;
        j->current_field = 0;
    }
    if (j->unique_file == f) { // the enumeration goes on behind it
        j->unique_file = next;
        j->unique_offset = 0;
        // Without a successor unique_file becomes null, as it also is before an enumeration
        // begins; the flag keeps the two apart.
        j->unique_file_lost = !next;
    }
    if (j->fields_file == f) {
        j->fields_file = next;
        j->fields_offset = j->fields_bucket = 0;
        j->fields_file_lost = !next;
    }
    // Both calls need the file still open and its path intact, so closing comes last.
    leave_place(j, f);
    journal_file_unlink_newest_by_boot_id(j, f);
    journal_file_close(f);
    j->invalidate_counter++;
}

// In another system's tree, links lead to places in that tree.
static int open_place(const cv_journal *j, const char *path, int flags) {
    // O_NONBLOCK keeps open() from waiting when the name belongs to a pipe without a writer.
    // open_for_reading() takes it off again.
    flags |= O_RDONLY | O_CLOEXEC | O_NONBLOCK;
    // Expects a path that begins with the prefix, as add_root_directory() builds it. With the
    // prefix "/srv/tree", "/srv/tree/var/log/journal" is looked up as "/var/log/journal" inside
    // that tree.
    if (j->prefix)
        return chase_and_open(path + strlen(j->prefix), j->prefix, CHASE_PREFIX_ROOT, flags, nullptr);
    // openat() ignores its descriptor when the path is absolute, so the leading slashes have to
    // go.
    while (j->root_fd >= 0 && *path == '/')
        path++;
    if (j->flags & CV_JOURNAL_OS_ROOT)
        return chase_and_openat(j->root_fd, path, CHASE_AT_RESOLVE_IN_ROOT, flags, nullptr);
    const int fd = openat(j->root_fd >= 0 ? j->root_fd : AT_FDCWD, path, flags);
    return fd < 0 ? -errno : fd;
}

static int open_for_reading(const cv_journal *j, const char *path, OwnedFd &ret) {
    int r = open_place(j, path, 0);
    if (r < 0)
        return log_debug_errno(r, "Failed to open journal file %s: %m", path);
    ret.reset(r);
    r = fd_nonblock(ret.get(), false);
    return r < 0 ? log_debug_errno(r, "Failed to turn off O_NONBLOCK for %s: %m", path) : 0;
}

// The descriptor belongs to the file afterwards, and to the caller after a failure.
static int add_open_file(cv_journal *j, int fd, const char *path) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return log_debug_errno(errno, "Failed to fstat %s: %m", path ?: "fd");
    int r = stat_verify_regular(&status);
    if (r < 0)
        return log_debug_errno(r, "Refusing to open %s: %m", path ?: "fd");
    if (JournalFile *known = path ? hashmap_get<JournalFile>(j->files, path) : nullptr) {
        // Same name and same inode: the file is known, and 0 tells the caller that the new
        // descriptor wasn't taken. The generation marks the file as still there.
        if (stat_inode_same(&known->last_stat, &status)) {
            known->last_seen_generation = j->generation;
            (void) journal_file_read_tail_timestamp(j, known);
            return 0;
        }
        remove_file_real(j, known); // somebody put another one in its place
    }
    // Comes after the removal of a replaced file, so its successor finds room even when the reader
    // was full.
    if (hashmap_size(j->files) >= JOURNAL_FILES_MAX)
        return log_debug_errno(synthetic_errno(ETOOMANYREFS), "Too many open journal files, not adding %s.",
                               path ?: "fd");

    OwnedJournalFile f;
    r = journal_file_open(fd, path, O_RDONLY, {}, 0, 0, nullptr, j->mmap_cache, nullptr, Out(f));
    if (r < 0)
        return log_debug_errno(r, "Failed to open journal file %s: %m", path ?: "from fd");
    // The key is the path inside the file object. It must leave the map before the file is closed,
    // as remove_file_real() sees to.
    r = hashmap_put(j->files, f->path, f.get());
    if (r < 0) {
        // f is closed on return, but the descriptor is still the caller's.
        f->close_fd = false;
        return r;
    }
    f->last_seen_generation = j->generation;
    take_place(j, f.get());
    j->has_runtime_files = j->has_runtime_files || path_has_prefix(j, f->path, "/run");
    j->has_persistent_files = j->has_persistent_files || path_has_prefix(j, f->path, "/var");
    j->on_network = j->on_network || fd_is_network_fs(f->fd) > 0;
    (void) journal_file_read_tail_timestamp(j, f.get());
    j->invalidate_counter++;
    log_debug("File %s added.", f->path);
    (void) f.release();
    // 1 means that the file now owns the descriptor; see add_any_file().
    return 1;
}

// Takes an open descriptor, or opens path itself when fd is negative. A descriptor of the caller's
// is never closed here.
static int add_any_file(cv_journal *j, int fd, const char *path) {
    OwnedFd opened;
    int r = 0;
    if (fd < 0) {
        r = open_for_reading(j, path, opened);
        fd = opened.get();
    }
    if (r >= 0)
        r = add_open_file(j, fd, path);
    if (r < 0)
        return fail(j, r, path);
    // Only a file that was added keeps the descriptor. After 0, for a known file, or after a
    // failure, opened closes it on return.
    if (r > 0)
        (void) opened.release();
    return 0;
}

void add_file_by_name(cv_journal *j, const char *prefix, const char *name) {
    // A failure to add one file stays in j->errors and doesn't stop the caller, who usually goes
    // through a whole directory.
    if (j->no_new_files || !is_journal_name(name) || !file_type_wanted(j->flags, name))
        return;
    if (const OwnedString path = path_join(prefix, name))
        (void) add_any_file(j, -EBADF, path.get());
}

JournalFile *find_file_by_name(const cv_journal *j, const char *prefix, const char *name) {
    const OwnedString path = path_join(prefix, name);
    return path ? hashmap_get<JournalFile>(j->files, path.get()) : nullptr;
}

// ---- Directories ----

static void stop_watching(cv_journal *j, Directory *d) {
    // Covers both 0, not watched yet, and negative values, so it can be called at any time.
    if (d->wd <= 0)
        return;
    hashmap_remove(j->directories_by_wd, number_pointer(d->wd));
    if (j->inotify_fd >= 0)
        (void) inotify_rm_watch(j->inotify_fd, d->wd);
    d->wd = -1;
}

void remove_directory(cv_journal *j, Directory *d) {
    stop_watching(j, d);
    // d->path is the key in the map and is freed after its removal.
    hashmap_remove(j->directories_by_path, d->path);
    log_debug(d->is_root ? "Root directory %s removed." : "Directory %s removed.", d->path);
    free(d->path);
    free(d);
}

void directory_watch(cv_journal *j, Directory *d, int fd, uint32_t mask) {
    if (j->inotify_fd < 0)
        return;
    const int wd = inotify_add_watch_fd(j->inotify_fd, fd, mask);
    // inotify gives the same number for an inode that it already watches, so an equal one means
    // that nothing changed.
    if (wd > 0 && wd == d->wd)
        return;
    stop_watching(j, d); // somebody mounted another one over it
    d->wd = wd;
    if (d->wd < 0) {
        log_debug_errno(d->wd, "Failed to watch journal directory '%s', ignoring: %m", d->path);
        return;
    }
    const int r = hashmap_put(j->directories_by_wd, number_pointer(d->wd), d);
    if (r >= 0)
        return;
    // The kernel gave the number of a watch that another Directory holds. Removing it would leave
    // that one blind, so here it stays, and d just goes without.
    if (r == -EEXIST) // the watch is the other one's
        log_debug_errno(r, "Directory '%s' already being watched under a different path, ignoring: %m",
                        d->path);
    else
        (void) inotify_rm_watch(j->inotify_fd, d->wd);
    log_debug_errno(r, "Failed to add watch for journal directory '%s' to hashmap, ignoring: %m", d->path);
    d->wd = -1;
}

static int new_directory(cv_journal *j, const char *path, bool is_root, Directory **ret) {
    OwnedBlock<Directory> d(TRY_NEW(allocate_zeroed<Directory>()));
    OwnedString copy = TRY_NEW(OwnedString(strdup(path)));
    d->is_root = is_root;
    // Until the map has taken the entry, d and copy own their memory and free it on failure.
    // Afterwards the copy serves both as key and as d->path.
    if (hashmap_put(j->directories_by_path, copy.get(), d.get()) < 0)
        return -ENOMEM;
    d->path = copy.release();
    j->invalidate_counter++;
    log_debug(is_root ? "Root directory %s added." : "Directory %s added.", path);
    *ret = d.release();
    return 0;
}

static bool is_journal_subdirectory(const struct dirent *entry) {
    // Links and unknown types are let through, since the name decides here and directory_open()
    // fails on what is no directory.
    return (entry->d_type == DT_UNKNOWN || entry->d_type == DT_DIR || entry->d_type == DT_LNK) &&
           MachineDirectory(entry->d_name).is_valid();
}

static void directory_enumerate(cv_journal *j, const Directory *d, DIR *stream) {
    // readdir() returns null both at the end and on an error, and errno alone tells them apart.
    // The calls in the loop may set it, so it is cleared before each step.
    errno = 0;
    while (const struct dirent *entry = readdir_ensure_type(stream)) {
        if ((entry->d_type == DT_UNKNOWN || entry->d_type == DT_REG || entry->d_type == DT_LNK) &&
            is_journal_name(entry->d_name))
            add_file_by_name(j, d->path, entry->d_name);
        // Only roots are searched for further directories. Those are added as non-roots, so the
        // search goes one level deep.
        if (d->is_root && is_journal_subdirectory(entry))
            (void) add_directory(j, d->path, entry->d_name);
        errno = 0;
    }
    if (errno > 0)
        log_debug_errno(errno, "Failed to enumerate directory %s, ignoring: %m", d->path);
}

static int directory_open(const cv_journal *j, const char *path, OwnedDirectory &ret) {
    OwnedFd fd(TRY(open_place(j, path, O_DIRECTORY)));
    ret.reset(take_fdopendir(InOut(fd)));
    return ret ? 0 : -errno;
}

static usec_t time_of_change(DIR *stream) {
    struct stat status;
    // If the time can't be had, 0 comes back before and after the listing, which looks like no
    // change and ends the loop.
    return fstat(dirfd(stream), &status) < 0 ? 0 : timespec_load(&status.st_mtim);
}

static void follow_directory(cv_journal *j, Directory *d, DIR *stream, uint32_t mask) {
    // The watch is set before the first listing, so that a file which appears between the two is
    // reported and not missed.
    directory_watch(j, d, dirfd(stream), mask);
    // A file that gets another name meanwhile, as full ones do, may be missing from the list.
    for (int tries = 0; !j->no_new_files && tries < LISTINGS_MAX; tries++) {
        const usec_t before = time_of_change(stream);
        directory_enumerate(j, d, stream);
        if (time_of_change(stream) == before)
            break;
        // The next listing has to start from the top; files that are already known are just marked
        // as seen again.
        rewinddir(stream);
    }
    j->on_network = j->on_network || fd_is_network_fs(dirfd(stream)) > 0;
}

static int open_given_root(const cv_journal *j, OwnedDirectory &ret) {
    // The stream closes its descriptor at the end, so it gets a duplicate and root_fd stays open.
    OwnedFd fd(fcntl(j->root_fd, F_DUPFD_CLOEXEC, 3));
    if (!fd)
        return -errno;
    ret.reset(take_fdopendir(InOut(fd)));
    if (!ret)
        return -errno;
    // A duplicate shares its read position with the original, which an earlier listing may have
    // left at the end.
    rewinddir(ret.get());
    return 0;
}

// A null path stands for the directory behind root_fd.
int add_root_directory(cv_journal *j, const char *path, bool may_be_missing) {
    OwnedDirectory stream;
    OwnedString prefixed;
    int r;
    if (path) {
        log_debug("Considering root directory '%s'.", path);
        // Tested before the prefix is put in front, as the path would no longer begin with /run
        // afterwards. With CV_JOURNAL_RUNTIME_ONLY this sorts out the /var paths of
        // add_search_paths(), and no error is noted for them.
        if (j->flags & CV_JOURNAL_RUNTIME_ONLY && !path_has_prefix(j, path, "/run"))
            return -EINVAL;
        if (j->prefix) {
            prefixed = strjoin(j->prefix, path);
            if (!prefixed)
                return fail(j, -ENOMEM, path);
            // path now points into prefixed, which therefore has to live until the function ends.
            path = prefixed.get();
        }
        r = directory_open(j, path, stream);
        if (r == -ENOENT && may_be_missing)
            return 0;
        if (r < 0)
            log_debug_errno(r, "Failed to open root directory %s: %m", path);
    } else
        r = open_given_root(j, stream);
    if (r < 0)
        return fail(j, r, path);

    // The directory of a descriptor has no path here, so "." is its key.
    const char *key = path ?: ".";
    auto *d = hashmap_get<Directory>(j->directories_by_path, key);
    if (!d) {
        r = new_directory(j, key, true, &d);
        if (r < 0)
            return fail(j, r, path);
    } else if (!d->is_root)
        return 0;
    follow_directory(j, d, stream.get(), WATCH_ROOT);
    return 0;
}

static bool is_directory_wanted(const cv_journal *j, const char *path, const char *dirname) {
    const MachineDirectory name(dirname ?: "");
    // Local directories are those with this machine's ID and whatever lies below /run. A machine
    // ID that can't be had counts as not local.
    if (j->flags & CV_JOURNAL_LOCAL_ONLY && !(dirname && name.is_this_machine() > 0) &&
        !path_has_prefix(j, path, "/run"))
        return false;
    // A directory given without a name of its own isn't asked for its namespace. For the namespace
    // "web", "ID.web" is wanted, and plain "ID" only with CV_JOURNAL_INCLUDE_DEFAULT_NAMESPACE;
    // when no namespace was chosen, plain "ID" is the one.
    return !dirname || j->flags & CV_JOURNAL_ALL_NAMESPACES || name.has_namespace(j->name_space) ||
           (j->flags & CV_JOURNAL_INCLUDE_DEFAULT_NAMESPACE && name.has_namespace(nullptr));
}

int add_directory(cv_journal *j, const char *prefix, const char *dirname) {
    const OwnedString path = dirname ? path_join(prefix, dirname) : OwnedString(strdup(prefix));
    if (!path)
        return fail(j, -ENOMEM, prefix);
    log_debug("Considering directory '%s'.", path.get());
    if (!is_directory_wanted(j, path.get(), dirname))
        return 0;
    OwnedDirectory stream;
    int r = directory_open(j, path.get(), stream);
    if (r < 0) {
        log_debug_errno(r, "Failed to open directory '%s': %m", path.get());
        return fail(j, r, path.get());
    }
    // A directory that is known already is marked and listed again, which finds files that came
    // since. One that is known as a root is left as it is.
    auto *d = hashmap_get<Directory>(j->directories_by_path, path.get());
    if (!d) {
        r = new_directory(j, path.get(), false, &d);
        if (r < 0)
            return fail(j, r, path.get());
    } else if (d->is_root)
        return 0;
    d->last_seen_generation = j->generation;
    follow_directory(j, d, stream.get(), WATCH_DIRECTORY);
    return 0;
}

int add_search_paths(cv_journal *j) {
    (void) add_root_directory(j, "/run/log/journal", true);
    (void) add_root_directory(j, "/var/log/journal", true);
    // "remote" is no machine ID, so the search below /var/log/journal doesn't enter it, and it
    // needs to be a root of its own.
    if (!(j->flags & CV_JOURNAL_LOCAL_ONLY))
        (void) add_root_directory(j, "/var/log/journal/remote", true);
    // Missing or unreadable directories don't make opening fail. The reader may be left without
    // files, and j->errors tells why.
    return 0;
}

// ---- Opening and closing ----

static OwnedJournal journal_new(int flags, const char *path, const char *name_space) {
    OwnedJournal j(allocate_zeroed<cv_journal>());
    if (!j)
        return nullptr;
    // The memory is zeroed, and 0 would be a valid descriptor that cv_journal_close() must not
    // close.
    j->root_fd = j->inotify_fd = -EBADF;
    j->flags = flags;
    j->data_threshold = DATA_THRESHOLD;
    j->origin_id = origin_id();
    // With CV_JOURNAL_OS_ROOT the path is the root of another system and goes in front of the
    // usual places; otherwise it is the journal directory itself.
    char *&place = flags & CV_JOURNAL_OS_ROOT ? j->prefix : j->path;
    const bool copied =
        (!path || (place = strdup(path))) && (!name_space || (j->name_space = strdup(name_space)));
    if (!copied || !(j->files = ordered_hashmap_new(&path_hash_ops)) ||
        !(j->files_cache = _hashmap_iterated_cache_new(j->files)) ||
        !(j->directories_by_path = hashmap_new(&path_hash_ops)) || !(j->mmap_cache = mmap_cache_new()))
        return nullptr;
    return j;
}

void cv_journal_close(cv_journal *j) {
    // A forked child shares the descriptors and the inotify watches with its parent, and removing
    // a watch here would take it from the parent too.
    if (!j || journal_origin_changed(j))
        return;
    // The files leave the queues while newest_by_boot_id still exists, then the map goes, and the
    // files are closed after that.
    for (auto *f : values<JournalFile>(j->files))
        journal_file_unlink_newest_by_boot_id(j, f);
    hashmap_free(j->newest_by_boot_id);
    cv_journal_flush_matches(j);
    while (auto *f = hashmap_steal_first<JournalFile>(j->files))
        journal_file_close(f);
    // The cache was made from the map of files, so it goes before the map.
    iterated_cache_free(j->files_cache);
    hashmap_free(j->files);
    hashmap_free(j->places_left);
    // Each call takes its directory out of the map, which is what ends the loop. inotify_fd has to
    // be open still, for the watches.
    while (auto *d = hashmap_first<Directory>(j->directories_by_path))
        remove_directory(j, d);
    hashmap_free(j->directories_by_path);
    hashmap_free(j->directories_by_wd);
    if (j->flags & CV_JOURNAL_TAKE_DIRECTORY_FD)
        safe_close(j->root_fd);
    safe_close(j->inotify_fd);
    // May be null when journal_new() gave up halfway. The files used the cache, so they are closed
    // before it is let go.
    if (j->mmap_cache) {
        mmap_cache_stats_log_debug(j->mmap_cache);
        mmap_cache_unref(j->mmap_cache);
    }
    hashmap_free(j->errors);
    for (char *text : {j->path, j->prefix, j->name_space, j->unique_field, j->fields_buffer})
        free(text);
    free(j);
}

int cv_journal_open(cv_journal **ret, int flags) { return cv_journal_open_namespace(ret, nullptr, flags); }

int cv_journal_open_namespace(cv_journal **ret, const char *name_space, int flags) {
    check_return(ret && (flags & ~ALLOWED_FLAGS) == 0, -EINVAL);
    OwnedJournal j = TRY_NEW(journal_new(flags, nullptr, name_space));
    TRY(add_search_paths(j.get()));
    *ret = j.release();
    return 0;
}

int cv_journal_open_directory(cv_journal **ret, const char *path, int flags) {
    check_return(ret && path && (flags & ~DIRECTORY_FLAGS) == 0, -EINVAL);
    OwnedJournal j = TRY_NEW(journal_new(flags, path, nullptr));
    TRY(flags & CV_JOURNAL_OS_ROOT ? add_search_paths(j.get()) : add_root_directory(j.get(), path, false));
    *ret = j.release();
    return 0;
}

int cv_journal_open_directory_fd(cv_journal **ret, int fd, int flags) {
    check_return(ret, -EINVAL);
    check_return(fd >= 0, -EBADF);
    check_return((flags & ~DIRECTORY_FD_FLAGS) == 0, -EINVAL);
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    if (!S_ISDIR(status.st_mode))
        return -EBADFD;
    // Without the flag, a failure further down closes the reader but leaves fd to the caller.
    OwnedJournal j = TRY_NEW(journal_new(flags & ~CV_JOURNAL_TAKE_DIRECTORY_FD, nullptr, nullptr));
    j->root_fd = fd;
    TRY(flags & CV_JOURNAL_OS_ROOT ? add_search_paths(j.get()) : add_root_directory(j.get(), nullptr, false));
    j->flags = flags; // from here on the reader may close it
    *ret = j.release();
    return 0;
}

int cv_journal_open_files(cv_journal **ret, const char **paths, int flags) {
    check_return(ret && flags == 0, -EINVAL);
    OwnedJournal j = TRY_NEW(journal_new(flags, nullptr, nullptr));
    // One file that can't be added makes the whole call fail, unlike files found in a directory. A
    // null list gives a reader without files.
    for (const char **path = paths; path && *path; path++)
        TRY(add_any_file(j.get(), -EBADF, *path));
    j->no_new_files = true;
    *ret = j.release();
    return 0;
}

int cv_journal_open_files_fd(cv_journal **ret, int fds[], unsigned n_fds, int flags) {
    check_return(ret, -EINVAL);
    check_return(n_fds > 0, -EBADF);
    check_return(flags == 0, -EINVAL);
    OwnedJournal j = TRY_NEW(journal_new(flags, nullptr, nullptr));
    // Has to be declared after j: on an early return it then runs first, and the files are closed
    // without their descriptors.
    OnExit give_back([&] { // the descriptors are the caller's until all is well
        for (auto *f : values<JournalFile>(j->files))
            f->close_fd = false;
    });
    for (unsigned i = 0; i < n_fds; i++) {
        struct stat status;
        if (fds[i] < 0)
            return -EBADF;
        if (fstat(fds[i], &status) < 0)
            return -errno;
        TRY(stat_verify_regular(&status));
        TRY(add_any_file(j.get(), fds[i], nullptr));
    }
    give_back.dismiss();
    j->no_new_files = j->no_inotify = true;
    *ret = j.release();
    return 0;
}

int cv_journal_open_container(cv_journal **ret, const char *machine, int flags) {
    check_return(ret && machine && (flags & ~CONTAINER_FLAGS) == 0 && hostname_is_valid(machine, {}),
                 -EINVAL);
    const OwnedString path = TRY_NEW(strjoin("/run/corvane/machines/", machine));
    OwnedString root, kind;
    const int r = parse_env_file(nullptr, path.get(), "ROOT", InOut(root), "CLASS", InOut(kind));
    // Without a state file, the machine isn't running.
    if (r == -ENOENT)
        return -EHOSTDOWN;
    TRY(r);
    if (!root)
        return -ENODATA;
    if (!kind || !streq(kind.get(), "container"))
        return -EIO;
    OwnedJournal j = TRY_NEW(journal_new(flags, nullptr, nullptr));
    // Set here because journal_new() fills prefix only with CV_JOURNAL_OS_ROOT, which isn't among
    // CONTAINER_FLAGS. The search paths are then looked up inside the container's root.
    j->prefix = root.release();
    TRY(add_search_paths(j.get()));
    *ret = j.release();
    return 0;
}

// ---- What there is ----

int cv_journal_has_runtime_files(cv_journal *j) {
    check_return(j, -EINVAL);
    // Set when such a file is added; remove_file_real() doesn't take it back.
    return j->has_runtime_files;
}

int cv_journal_has_persistent_files(cv_journal *j) {
    check_return(j, -EINVAL);
    return j->has_persistent_files;
}

void journal_print_header(cv_journal *j) {
    check(j);
    bool first = true;
    for (auto *f : values<JournalFile>(j->files)) {
        // The empty line goes between files, so there is none before the first or after the last.
        if (!first)
            putchar('\n');
        first = false;
        journal_file_print_header(f);
    }
}
