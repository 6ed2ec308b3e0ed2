/*
 * Looks up labels in the SELinux policy's file database and sets them on existing inodes, or
 * leaves them with the kernel for the next inode or socket that is made. Nearly all calls pass
 * through usable(), which in lazy mode registers the hooks, opens the status page and loads the
 * database at first need. Each lookup first compares the policy's load number and reopens the
 * database if it changed. Calls that prepare a label must be followed by the matching clear, since
 * the label otherwise sticks to whatever is made later. Failures go through log_label_errno, which
 * turns them into 0 unless the policy is enforced.
 */
#include "shared/labels/selinux-labels.h"

#include "basic/files/label-hooks.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/time/time-values.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-inode.h"
#include "shared/labels/security-modules.h"

#include <malloc.h>
#include <selinux/avc.h>
#include <selinux/context.h>
#include <selinux/label.h>
#include <selinux/selinux.h>
#include <stddef.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

// -1 until the first question, then 0 or 1.
static int in_use = -1;
// UNUSED: nobody asked for labels, or they were finished. LAZY: asked for, but nothing is open
// yet. READY: set up, though the database may still be null if opening it failed while the policy
// wasn't enforced. Code that looks up labels therefore tests the database as well.
static enum { UNUSED, LAZY, READY } state;
static bool has_status_page;
static selabel_handle *database;
static int seen_policy_load;

bool mac_selinux_use() {
    // Programs that open the library only when they need it needn't do so on most machines.
    if (in_use < 0)
        in_use = access("/sys/fs/selinux", F_OK) >= 0 && is_selinux_enabled() > 0;
    return in_use;
}
void mac_selinux_retest() { in_use = -1; }

// What can't be told counts as enforcing.
bool mac_selinux_enforcing() {
    // security_getenforce() gives -1 on failure, which the comparison with 0 turns into true.
    return has_status_page ? selinux_status_getenforce() != 0 : security_getenforce() != 0;
}

// Only an enforced policy makes a missing label a failure.
#define log_label_errno(error, ...)                                                                          \
    ({                                                                                                       \
        const int macro_failure = (error);                                                                   \
        const bool macro_enforcing = mac_selinux_enforcing();                                                \
        const int macro_logged =                                                                             \
            log_full_errno(macro_enforcing ? LOG_ERR : LOG_WARNING, macro_failure, __VA_ARGS__);             \
        macro_enforcing ? macro_logged : 0;                                                                  \
    })

char *mac_selinux_free(char *label) {
    freecon(label);
    return nullptr;
}

// ---- The database of labels ----

static int open_database() {
    // The clock and the heap are only read when the debug message would be shown.
    const bool measure = log_get_max_level() >= LOG_DEBUG;
    const usec_t begin = measure ? now(CLOCK_MONOTONIC) : 0;
    const size_t heap = measure ? mallinfo2().uordblks : 0;
    selabel_handle *handle = selabel_open(SELABEL_CTX_FILE, nullptr, 0);
    if (!handle)
        return log_label_errno(errno, "Failed to initialize SELinux labeling handle: %m");
    if (measure) {
        const size_t heap_after = mallinfo2().uordblks;
        log_debug("Successfully loaded SELinux database in %s, size on heap is %zuK.",
                  timespan_text(now(CLOCK_MONOTONIC) - begin, 0).text,
                  heap_after > heap ? (heap_after - heap + 1023) / 1024 : 0);
    }
    // The old database is closed only once the new one is open, so a failed reload leaves the
    // previous labels in use.
    if (database)
        selabel_close(database);
    database = handle;
    return 0;
}

// The library gives 0 for the status page, 1 for its netlink fallback and a negative value for
// failure. Here 1 means go on, even without any status when privileges are lacking. 0 arises only
// from a logged failure while the policy isn't enforced.
static int open_status() {
    const int r = selinux_status_open(1);
    has_status_page = r == 0;
    if (r == 1)
        log_warning("selinux_status_open() failed to open the status page, using the netlink fallback.");
    if (r >= 0)
        return 1;
    if (!ERRNO_IS_PRIVILEGE(errno))
        return log_label_errno(errno, "Failed to open SELinux status page: %m");
    log_warning_errno(errno, "selinux_status_open() with netlink fallback failed, not checking for policy "
                             "reloads: %m");
    return 1;
}

static void close_status() {
    selinux_status_close();
    has_status_page = false;
}

// Gives the clearing call the signature of a hook; neither argument matters, since the pending
// label isn't tied to a path.
static int clear_after_creation(int, const char *) {
    mac_selinux_create_file_clear();
    return 0;
}

static int register_hooks() {
    static constexpr LabelOps hooks{mac_selinux_create_file_prepare_at, clear_after_creation};
    static bool done; // they stay when labelling ends
    // Set only after success, so a failed registration is tried again at the next call.
    if (!done)
        TRY(label_ops_set(&hooks));
    done = true;
    return 0;
}

// 1: ready, or nobody asked for labels; 0: skipped, since the policy isn't enforced.
static int initialize(bool force) {
    // An unforced call in the UNUSED state succeeds without opening anything. This lets calls that
    // need no database, such as setting a label given by the caller, work without prior
    // initialization.
    if (state == READY || (state == UNUSED && !force))
        return 1;
    TRY(register_hooks());
    // The state is left as it was, so a later call tries again.
    if (TRY(open_status()) == 0)
        return 0;
    const int r = open_database();
    if (r < 0) {
        // Closing the page undoes the step before, and as the state isn't READY the next call
        // starts over.
        close_status();
        return r;
    }
    seen_policy_load = selinux_status_policyload();
    state = READY;
    return 1;
}

// Positive means that SELinux calls may be made, not that the database is there.
static int usable() { return mac_selinux_use() ? initialize(false) : 0; }

int mac_selinux_init() { return mac_selinux_use() ? initialize(true) : 0; }

int mac_selinux_init_lazy() {
    // A second call changes nothing, and a database that is already loaded isn't set back to LAZY.
    if (state != UNUSED)
        return 0;
    if (mac_selinux_use())
        TRY(register_hooks()); // the first file that is made opens the database
    state = LAZY;
    return 0;
}

// The hooks remain registered, but with a null database the preparing hook does nothing. The
// status page is closed only from READY, the one state in which it is left open.
void mac_selinux_finish() {
    if (database)
        selabel_close(database);
    database = nullptr;
    if (state == READY)
        close_status();
    state = UNUSED;
}

void mac_selinux_maybe_reload() {
    if (state == UNUSED)
        return;
    // Any difference counts as a reload, not just a higher number.
    const int load = selinux_status_policyload();
    if (load < 0)
        log_debug_errno(errno, "Failed to get SELinux policyload from status page: %m");
    else if (load != seen_policy_load) {
        log_debug("SELinux reload %d", load);
        (void) open_database();
        // Noted even if the database couldn't be opened; otherwise each lookup would try the same
        // failing load again.
        seen_policy_load = load;
    }
}

// 1 with the label, 0 when the policy has none for the path.
static int look_up(const char *path, mode_t mode, OwnedLabel &ret) {
    mac_selinux_maybe_reload();
    // The caller must have made sure that the database isn't null. The mode's file type takes part
    // in the match, so a folder and a file at the same path can get different labels.
    if (selabel_lookup_raw(database, Out(ret), path, static_cast<int>(mode)) >= 0)
        return 1;
    return errno == ENOENT ? 0 : -errno;
}

// ---- New files ----

static int make_absolute(int dir_fd, const char *path, OwnedString &ret) {
    // The policy matches whole paths. With dir_fd open on /run, "foo" becomes /run/foo, and a null
    // or empty path stands for /run itself. AT_FDCWD is no real descriptor, so the working
    // directory is asked for instead.
    if (path && path_is_absolute(path)) {
        ret = TRY_NEW(copy_text(path));
        return 0;
    }
    OwnedString base;
    if (dir_fd == AT_FDCWD)
        TRY(safe_getcwd(Out(base)));
    else
        TRY(fd_get_path(dir_fd, Out(base)));
    ret = is_empty(path) ? static_cast<OwnedString &&>(base) : TRY_NEW(path_join(base.get(), path));
    return 0;
}

// 1: the next inode that is made gets the label which the policy has for this path; 0: it has none.
static int label_next_inode(const char *path, mode_t mode) {
    OwnedLabel label;
    const int r = look_up(path, mode, label);
    if (r == 0)
        return 0;
    if (r < 0)
        return log_label_errno(r, "Failed to determine SELinux security context for %s: %m", path);
    // The setting belongs to the calling thread and lasts until it is cleared. The kernel has its
    // own copy, so the label may be freed on return.
    if (setfscreatecon_raw(label.get()) < 0)
        return log_label_errno(errno, "Failed to set SELinux security context %s for %s: %m", label.get(),
                               path);
    return 1;
}

int mac_selinux_create_file_prepare_at(int dir_fd, const char *path, mode_t mode) {
    if (TRY(usable()) == 0 || !database)
        return 0;
    OwnedString absolute;
    TRY(make_absolute(dir_fd, path, absolute));
    const int r = label_next_inode(absolute.get(), mode);
    // A label that was set and one that doesn't exist are both success to the caller, so 1 is
    // folded into 0.
    return r < 0 ? r : 0;
}

int mac_selinux_create_file_prepare_label(const char *path, const char *label) {
    if (!label || TRY(usable()) == 0)
        return 0;
    if (setfscreatecon_raw(label) < 0)
        return log_label_errno(errno, "Failed to set specified SELinux security context '%s' for '%s': %m",
                               label, or_none(path));
    return 0;
}

void mac_selinux_create_file_clear() {
    // Callers clear between making something and looking at errno, so the error of the creation
    // must survive.
    const int error = errno;
    if (usable() > 0 && mac_selinux_use())
        (void) setfscreatecon_raw(nullptr);
    errno = error;
}

// ---- New sockets ----

int mac_selinux_create_socket_prepare(const char *label) {
    check(label);
    if (TRY(usable()) == 0)
        return 0;
    if (setsockcreatecon(label) < 0)
        return log_label_errno(errno, "Failed to set SELinux security context %s for sockets: %m", label);
    return 0;
}

void mac_selinux_create_socket_clear() {
    const int error = errno;
    if (usable() > 0 && mac_selinux_use())
        (void) setsockcreatecon_raw(nullptr);
    errno = error;
}

// 1: the label for the socket's file is set, 0: there is none.
static int prepare_socket_file(const struct sockaddr *address, socklen_t length) {
    constexpr size_t head = offsetof(sockaddr_un, sun_path);
    const char *name = reinterpret_cast<const sockaddr_un *>(address)->sun_path;
    // An unnamed address ends before sun_path, and an abstract one starts with a zero byte.
    // Neither makes a file, so neither gets a label.
    if (usable() <= 0 || !database || address->sa_family != AF_UNIX || length <= head || !*name)
        return 0;
    // sun_path needn't end in a zero byte, so the length bounds the copy. With sun_path at offset
    // 2, "/run/a" and its zero byte give length 9, and at most 7 bytes are read.
    const OwnedString path(strndup(name, length - head));
    if (!path)
        return -ENOMEM;
    OwnedString absolute;
    TRY(make_absolute(AT_FDCWD, path.get(), absolute));
    return label_next_inode(absolute.get(), S_IFSOCK);
}

int mac_selinux_bind(int fd, const struct sockaddr *address, socklen_t length) {
    check(fd >= 0 && address && length >= sizeof(sa_family_t));
    const bool labelled = TRY(prepare_socket_file(address, length));
    // bind() makes the file itself, so the label has to be waiting before it. The error is saved
    // before the clearing call can overwrite errno; socket_address_listen relies on getting
    // -EADDRINUSE unchanged.
    const int r = bind(fd, address, length) < 0 ? -errno : 0;
    if (labelled)
        (void) setfscreatecon_raw(nullptr);
    return r;
}

// ---- Existing files ----

static bool has_label(int fd, const char *label) {
    OwnedLabel present;
    return getfilecon_raw(ProcFdPath(fd), Out(present)) >= 0 && streq(present.get(), label);
}

int mac_selinux_fix_full(int atfd, const char *inode_path, const char *label_path, LabelFixFlags flags) {
    if (TRY(usable()) == 0 || !database)
        return 0;
    LabelledInode inode;
    if (TRY(inode.open(atfd, inode_path, label_path, flags)) == 0)
        return 0;
    struct stat status;
    // The mode is read through the descriptor that is labelled below, so both concern the same
    // inode even if the path is changed meanwhile.
    if (fstat(inode.fd, &status) < 0)
        return -errno;
    OwnedLabel label;
    const int r = look_up(inode.path, status.st_mode, label);
    if (r == 0)
        return 0;
    if (r < 0)
        return log_label_errno(r, "Unable to lookup intended SELinux security context of %s: %m", inode.path);
    // The descriptor may be an O_PATH one, which the calls on descriptors refuse; its path below
    // /proc leads to the same inode.
    if (setfilecon_raw(ProcFdPath(inode.fd), label.get()) >= 0)
        return 0;
    // Saved first, because has_label() may change errno.
    const int error = errno;
    // Tolerated are file systems without labels, read-only ones if the caller asked for that, and
    // inodes that already bear the right label. The last covers a read-only file system even
    // without the flag.
    if (ERRNO_IS_NOT_SUPPORTED(error) || (error == EROFS && flags & LABEL_IGNORE_EROFS) ||
        has_label(inode.fd, label.get()))
        return 0;
    return log_label_errno(error, "Unable to fix SELinux security context of %s: %m", inode.path);
}

// The label is set through the first path; the second one only appears in messages, where a path
// below /proc would tell nothing.
static int apply(const char *where, const char *path, const char *label) {
    check(label);
    if (TRY(usable()) == 0)
        return 0;
    if (setfilecon(where, label) < 0)
        return log_label_errno(errno, "Failed to set SELinux security context %s on path %s: %m", label,
                               or_none(path));
    return 0;
}
int mac_selinux_apply(const char *path, const char *label) {
    check(path);
    return apply(path, path, label);
}
int mac_selinux_apply_fd(int fd, const char *path, const char *label) {
    check(fd >= 0);
    return apply(ProcFdPath(fd), path, label);
}

// ---- Processes ----

static int get_our_label(OwnedLabel &ret) {
    if (getcon_raw(Out(ret)) < 0)
        return -errno;
    // The call can succeed without giving a label, and the callers need one.
    return ret ? 0 : -EOPNOTSUPP;
}

static int get_file_label(const char *path, OwnedLabel &ret) {
    if (getfilecon_raw(path, Out(ret)) < 0)
        return -errno;
    return ret ? 0 : -EOPNOTSUPP;
}

static int label_of_new_process(const char *from, const char *exe_label, char **ret) {
    // 0 means that the loaded policy has no such class, so no transition can be computed.
    const security_class_t process = string_to_security_class("process");
    if (process == 0)
        return -ENOSYS;
    return security_compute_create_raw(from, exe_label, process, ret) < 0 ? -errno : 0;
}

// Where the labelling calls quietly do nothing, these queries have no answer to give, so 0 becomes
// an error.
static int needs_selinux() { return TRY(usable()) == 0 ? -EOPNOTSUPP : 0; }

int mac_selinux_get_our_label(char **ret) {
    check(ret);
    TRY(needs_selinux());
    OwnedLabel label;
    TRY(get_our_label(label));
    *ret = label.release();
    return 0;
}

int mac_selinux_get_create_label_from_exe(const char *exe, char **ret) {
    check(exe && ret);
    TRY(needs_selinux());
    OwnedLabel ours, file;
    TRY(get_our_label(ours));
    TRY(get_file_label(exe, file));
    // The policy decides from our label and that of the program's file which label a process
    // started from it gets.
    return label_of_new_process(ours.get(), file.get(), ret);
}

static void free_context(context_s_t *c) { context_free(c); }
using OwnedContext = Owned<context_s_t, free_context>;

int mac_selinux_get_child_mls_label(int socket_fd, const char *exe, const char *exec_label, char **ret) {
    check(socket_fd >= 0 && exe && ret);
    TRY(needs_selinux());
    OwnedLabel ours, peer, file;
    TRY(get_our_label(ours));
    if (getpeercon_raw(socket_fd, Out(peer)) < 0)
        return -errno;
    if (!peer)
        return -EOPNOTSUPP;
    // The file is only read when the caller gave no label to use in its place.
    if (!exec_label)
        TRY(get_file_label(exe, file));

    // Our label with the range of the other side.
    const OwnedContext context(context_new(ours.get())), peer_context(context_new(peer.get()));
    if (!context || !peer_context)
        return -ENOMEM;
    const char *range = context_range_get(peer_context.get());
    // If ours ends in foo_t:s0 and the peer's range is s0:c1, the result ends in foo_t:s0:c1;
    // user, role and type stay ours. -EINVAL stands in when the library left errno at 0, so that
    // failure never looks like success.
    if (!range || context_range_set(context.get(), range) != 0)
        return errno > 0 ? -errno : -EINVAL;
    // This text belongs to the context and is valid only as long as that lives, so it must not be
    // freed here.
    const char *label = TRY_NEW(context_str(context.get()));
    return label_of_new_process(label, exec_label ?: file.get(), ret);
}
