// What a disk image says about the system in it. A child mounts it, so that nobody else ever sees the mounts,
// and hands the files over as they are: whatever they hold is read here.
#include "basic/files/environment-files.h"
#include "basic/files/line-reading.h"
#include "basic/files/regular-files.h"
#include "basic/files/release-files.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/text/string-vector.h"
#include "basic/users/user-identity.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "fundamental/text-basics.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/files/copying.h"
#include "shared/images/dissected-images.h"
#include "shared/machine/host-name.h"

#include <fcntl.h>
#include <initializer_list>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>
#include <utility>

constexpr size_t MACHINE_ID_LINE_MAX = 1 << 20;
constexpr uint64_t FILE_MAX = 4 << 20; // a small image may hold files of terabytes

namespace {

// The order is a contract between the two processes: the child writes the items and the parent
// reads them one after the other in this order. If the orders differed, the child could block on a
// full pipe while the parent waits for the end of another. SOURCES is indexed by it too.
enum Item {
    HOSTNAME,
    MACHINE_ID,
    MACHINE_INFO,
    OS_RELEASE,
    INITRD_RELEASE,
    SYSEXT_RELEASE,
    CONFEXT_RELEASE,
    INIT,
    ITEMS
};

// Where the files lie; for extensions, only what they are called.
constexpr const char *SOURCES[ITEMS][2] = {
    {"/etc/hostname"},
    {"/etc/machine-id"},
    {"/etc/machine-info"},
    {"/etc/os-release", "/usr/lib/os-release"},
    {"/etc/initrd-release", "/usr/lib/initrd-release"},
    {"sysext-release"},
    {"confext-release"},
    {"has-init-system"},
};

// The names are seen from the pipe: data goes in at "in", the end for writing, and comes out at
// "out", the end for reading.
struct Pipe {
    OwnedFd out, in;
    int open() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) < 0)
            return -errno;
        out.reset(ends[0]);
        in.reset(ends[1]);
        return 0;
    }
};

// Gathers what the parent reads, so that the image's record is changed only once the child is
// known to have succeeded. The initial -1 stays if no answer about the init system arrives.
struct SystemFacts {
    OwnedString hostname;
    cv_id128_t machine_id = {};
    OwnedStrings machine_info, os_release, initrd_release, sysext_release, confext_release;
    int has_init_system = -1;
};

} // namespace

// ---- In the child ----

static int open_source(Item item, const char *root, const char *image_name) {
    // The release file of an extension is looked up by the name of its image, so an image without
    // a name has none to offer.
    if (item == SYSEXT_RELEASE || item == CONFEXT_RELEASE) {
        OwnedFd found;
        const ImageClass kind = item == SYSEXT_RELEASE ? IMAGE_SYSEXT : IMAGE_CONFEXT;
        TRY(image_name ? open_extension_release(root, kind, image_name, false, nullptr, Out(found))
                       : -ENOENT);
        return reopen_regular(found.get());
    }
    // The first path that opens wins, so /etc/os-release goes before the copy in /usr/lib. If none
    // does, the error of the last one tried is returned. Items with a single path have null as
    // their second.
    int r = -ENOENT;
    for (const char *path : SOURCES[item])
        if (path && (r = open_regular(path, root, CHASE_PREFIX_ROOT, nullptr)) >= 0)
            break;
    return r;
}

// One candidate that resolves inside the image is enough. Other errors than a missing file are
// logged and count as not found, so the answer is always 0 or 1 and fits the single byte that is
// sent.
static char has_init_system(const char *root) {
    for (const char *path : {"/usr/lib/corvane/corvane", "/lib/corvane/corvane", "/sbin/init"}) {
        const int r = chase(path, root, CHASE_PREFIX_ROOT, nullptr, nullptr);
        if (r >= 0)
            return 1;
        if (r != -ENOENT)
            log_debug_errno(r, "Failed to resolve %s, ignoring: %m", path);
    }
    return 0;
}

// A file that can't be opened is no failure: nothing is written, and the parent finds an empty
// pipe. Only trouble with the transfer itself ends the child's work.
static int hand_over(Item item, const char *root, const char *image_name, int to) {
    if (item == INIT) {
        const char answer = has_init_system(root);
        return write(to, &answer, 1) < 0 ? -errno : 0;
    }
    const OwnedFd source(open_source(item, root, image_name));
    if (!source) {
        log_debug_errno(source.get(), "Failed to read %s file of image, ignoring: %m", SOURCES[item][0]);
        return 0;
    }
    // A file longer than FILE_MAX is cut off there, and that counts as success, as does a parent
    // that closed its end early.
    const int r = copy_bytes(source.get(), to, FILE_MAX, {});
    return r == -EPIPE || r > 0 ? 0 : r; // the reader had enough, or should have
}

// SIGPIPE is ignored so that writing to a pipe the parent has closed gives EPIPE, which
// hand_over() accepts, instead of killing the child in the middle of the list.
static int run_child(DissectedImage *m, const char *root, DissectImageFlags extra_flags,
                     Pipe (&pipes)[ITEMS]) {
    (void) signal(SIGPIPE, SIG_IGN);
    const int r = dissected_image_mount(m, root, UID_INVALID, UID_INVALID, -EBADF,
                                        extra_flags | DISSECT_IMAGE_READ_ONLY |
                                            DISSECT_IMAGE_MOUNT_ROOT_ONLY | DISSECT_IMAGE_USR_NO_ROOT);
    if (r < 0)
        return log_debug_errno(r, "Failed to mount dissected image: %m");
    for (int i = 0; i < ITEMS; i++) {
        // As long as the child itself held an end for reading, a parent that stopped reading would
        // go unnoticed and the write could block forever.
        pipes[i].out.reset();
        TRY(hand_over(static_cast<Item>(i), root, m->image_name, pipes[i].in.get()));
        // Closing the end for writing is what tells the parent that the item is complete.
        pipes[i].in.reset();
    }
    return 0;
}

// ---- In the parent ----

static void read_machine_id(FILE *f, cv_id128_t *ret) {
    // Nothing that goes wrong here reaches the caller: an image that was never booted may well
    // have an empty or uninitialized id, and its other facts are still wanted.
    OwnedString line;
    const int length = read_line(f, MACHINE_ID_LINE_MAX, Out(line));
    if (length < 0)
        log_debug_errno(length, "Failed to read /etc/machine-id of image: %m");
    else if (strlen(line.get()) == CV_ID128_STRING_MAX - 1) {
        if (cv_id128_from_string(line.get(), ret) < 0)
            log_debug("Image contains invalid /etc/machine-id: %s", line.get());
    } else if (length == 0)
        log_debug("/etc/machine-id file of image is empty.");
    else if (streq(line.get(), "uninitialized"))
        log_debug("/etc/machine-id file of image is uninitialized (likely aborted first boot).");
    else
        log_debug("/etc/machine-id file of image has unexpected length %i.", length);
}

static void read_pairs(FILE *f, const char *name, const char *problem, OwnedStrings &ret) {
    const int r = load_env_file_pairs(f, name, Out(ret));
    if (r < 0)
        log_debug_errno(r, "Failed to read %s file of image: %m", problem);
}

static void read_item(Item item, FILE *f, SystemFacts &facts) {
    int r;
    switch (item) {
    case HOSTNAME:
        r = read_etc_hostname_stream(f, Out(facts.hostname));
        if (r < 0)
            log_debug_errno(r, "Failed to read /etc/hostname of image: %m");
        break;
    case MACHINE_ID:
        read_machine_id(f, &facts.machine_id);
        break;
    case MACHINE_INFO:
        r = load_env_file_pairs(f, "machine-info", Out(facts.machine_info));
        if (r < 0)
            log_debug_errno(r, "Failed to read /etc/machine-info of image: %m");
        break;
    case OS_RELEASE:
        return read_pairs(f, "os-release", "OS release", facts.os_release);
    case INITRD_RELEASE:
        return read_pairs(f, "initrd-release", "initrd release", facts.initrd_release);
    case SYSEXT_RELEASE:
        return read_pairs(f, "sysext-release", "sysext release", facts.sysext_release);
    case CONFEXT_RELEASE:
        return read_pairs(f, "confext-release", "confext release", facts.confext_release);
    default:
        // fgetc() returns EOF both for an error and for a pipe that ended without a byte. Only the
        // error sets errno, so clearing it first tells the two apart, and the plain end is logged
        // as EIO.
        errno = 0;
        r = fgetc(f);
        if (r == EOF)
            log_debug_errno(errno > 0 ? errno : EIO, "Failed to read has-init-system boolean: %m");
        else
            facts.has_init_system = r;
    }
}

static int read_items(Pipe (&pipes)[ITEMS], SystemFacts &facts) {
    for (int i = 0; i < ITEMS; i++) {
        // The parent's own copy of the end for writing has to go, or the stream would never come
        // to its end.
        pipes[i].in.reset();
        // On success the stream owns the descriptor, so the pipe must let go of it to avoid
        // closing it twice. On failure the pipe still has it.
        const OwnedStream stream(fdopen(pipes[i].out.get(), "r"));
        if (!stream)
            return -errno;
        (void) pipes[i].out.release();
        read_item(static_cast<Item>(i), stream.get(), facts);
    }
    return 0;
}

// Frees the former list first, so that the metadata can be acquired repeatedly. An item that
// wasn't found replaces it with null.
static void take(strv *field, OwnedStrings &found) {
    strv_free(*field);
    *field = found.release();
}

int dissected_image_acquire_metadata(DissectedImage *m, DissectImageFlags extra_flags) {
    check(m);
    // Blocked until the function returns, so that no SIGCHLD handler of the calling program runs
    // and collects the child before it is waited for here.
    sigset_t child_ended, before;
    sigemptyset(&child_ended);
    sigaddset(&child_ended, SIGCHLD);
    check(sigprocmask(SIG_BLOCK, &child_ended, &before) == 0);
    const OnExit unblock([&] { (void) sigprocmask(SIG_SETMASK, &before, nullptr); });

    Pipe pipes[ITEMS], error;
    for (Pipe &pipe : pipes)
        TRY(pipe.open());
    TRY(error.open());
    OwnedString root;
    TRY(mkdtemp_malloc("/tmp/dissect-XXXXXX", Out(root)));
    // The child mounts in a namespace of its own, so for this process the directory stays empty
    // and can be removed.
    const OnExit remove_root([&] { (void) rmdir(root.get()); });

    pid_t child = 0;
    if (TRY(safe_fork("(cv-dissect)",
                      FORK_RESET_SIGNALS | FORK_DEATHSIG_SIGTERM | FORK_NEW_MOUNTNS | FORK_MOUNTNS_SLAVE,
                      &child)) == 0) {
        error.out.reset();
        const int r = run_child(m, root.get(), extra_flags, pipes);
        if (r < 0)
            (void) !write(error.in.get(), &r, sizeof r);
        // _exit() skips the cleanups set up above, which belong to the parent.
        _exit(r < 0 ? EXIT_FAILURE : EXIT_SUCCESS);
    }
    // If reading fails, the child is ended and collected. Being declared last, this runs before
    // the directory is removed and the signal mask restored.
    OnExit end_child([&] { (void) sigkill_wait(child); });
    // Otherwise the read below would wait forever for a child that had no error to report.
    error.in.reset();
    SystemFacts facts;
    TRY(read_items(pipes, facts));
    end_child.dismiss();
    const int status = TRY(wait_for_terminate_and_check("(cv-dissect)", child, {}));
    int problem = 0;
    // Reading after the child's end can't deadlock, since a single int fits into the pipe. No
    // bytes mean no error, a whole int is the child's error code, and anything between is -EIO.
    const ssize_t n = read(error.out.get(), &problem, sizeof problem);
    if (n != 0)
        return n < 0 ? -errno : n == sizeof problem ? problem : -EIO;
    if (status != EXIT_SUCCESS)
        return -EPROTO;

    // From here on nothing can fail, so a caller that gets an error still has the old metadata.
    free(m->hostname);
    m->hostname = facts.hostname.release();
    m->machine_id = facts.machine_id;
    take(&m->machine_info, facts.machine_info);
    take(&m->os_release, facts.os_release);
    take(&m->initrd_release, facts.initrd_release);
    take(&m->sysext_release, facts.sysext_release);
    take(&m->confext_release, facts.confext_release);
    m->has_init_system = facts.has_init_system;
    return 0;
}
