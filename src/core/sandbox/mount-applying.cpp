/*
 * Works through a list of planned mounts and then sets what may be written or executed there.
 * apply_mounts opens the mount table, has an Application go over the list until no path leads over
 * a link any more, makes the requested links and changes the flags last. try_to_mount takes an
 * entry through follow_symlink and apply_one_mount, whose result is 1 when something is mounted
 * now, 0 when there was nothing to mount and negative on failure. The state of an entry keeps a
 * finished one from being mounted again in the next round.
 */
#include "core/sandbox/mount-applying.h"

#include "basic/files/directory-making.h"
#include "basic/files/making-and-removing.h"
#include "basic/files/mount-ids.h"
#include "basic/files/proc-descriptor.h"
#include "basic/files/safe-lookup.h"
#include "basic/io/descriptor.h"
#include "basic/io/streams.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/sandbox/extension-mounts.h"
#include "core/sandbox/mount-access.h"
#include "core/sandbox/mount-pruning.h"
#include "core/sandbox/private-devices.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"
#include "shared/mounts/mounting.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

// Counted for an entry over all rounds, not for one walk: n_followed goes from 0 to 32 while links
// are followed, and the 33rd link ends in ELOOP.
static constexpr unsigned LINKS_MAX = 32;

// The kernel finds that out in one step.
static bool leads_over_no_link(const char *path) {
    open_how how = {};
    how.flags = O_PATH | O_CLOEXEC;
    how.resolve = RESOLVE_NO_SYMLINKS;
    // False doesn't prove that there is a link: the call also fails where the path is missing or
    // the kernel has no openat2. The caller then walks the path with chase, which settles it.
    return path_is_normalized(path) &&
           OwnedFd(static_cast<int>(syscall(SYS_openat2, AT_FDCWD, path, &how, sizeof how)));
}

int follow_symlink(const char *root, MountEntry *m) {
    check(m);
    const char *path = mount_entry_path(m);
    if (leads_over_no_link(path))
        return 1;
    OwnedString target;
    // What is there already may have other rights, wherever others make it lead. Nothing is put in its place.
    int r = IN_SET(m->mode, MOUNT_INACCESSIBLE, MOUNT_READ_ONLY, MOUNT_NOEXEC, MOUNT_READ_WRITE, MOUNT_EXEC,
                   MOUNT_READ_WRITE_IMPLICIT)
                ? 0
                : chase(path, root, CHASE_NONEXISTENT | CHASE_TO_WRITE, nullptr, nullptr);
    // This walk stops after one link and hands back the resulting path, while the one before gives
    // nothing but its error. Links are taken singly because the new path may change the order of
    // the mounts.
    if (r >= 0)
        r = chase(path, root, CHASE_STEP | CHASE_NONEXISTENT, Out(target), nullptr);
    if (r < 0)
        return log_debug_errno(r, "Failed to chase symlinks '%s': %m", path);
    if (r > 0)
        return 1;
    if (m->n_followed >= LINKS_MAX)
        return log_debug_errno(synthetic_errno(ELOOP), "Symlink loop on '%s'.", path);
    log_debug("Followed mount entry path symlink %s %s %s.", path, special_glyph(GLYPH_RIGHT), target.get());
    mount_entry_consume_prefix(m, target.release());
    m->n_followed++;
    return 0;
}

// ---- Binding ----

static int make_mount_point_like(const char *what, const char *where) {
    TRY(mkdirat_parents(AT_FDCWD, where, 0755));
    return make_mount_point_inode_from_path(what, where, 0755);
}

enum class MissingTarget { Fail, Make };

static int bind(const char *what, const MountEntry *m, unsigned long recursive, MissingTarget missing) {
    const char *where = mount_entry_path(m);
    int r = mount_nofollow_verbose(LOG_DEBUG, what, where, nullptr, MS_BIND | recursive, nullptr);
    // ENOENT can mean that the mount point is missing. If making it fails, r keeps the ENOENT of
    // the first try and is returned below, after the warning.
    if (r == -ENOENT && missing == MissingTarget::Make) {
        const int made = make_mount_point_like(what, where);
        if (made >= 0 || made == -EEXIST) // another command may be faster
            r = mount_nofollow_verbose(LOG_DEBUG, what, where, nullptr, MS_BIND | recursive, nullptr);
        else
            log_warning_errno(made, "Failed to create destination mount point node '%s', ignoring: %m",
                              where);
    }
    if (r < 0)
        return log_error_errno(r, "Failed to mount %s to %s: %m", what, where);
    log_debug("Successfully mounted %s to %s", what, where);
    return 1;
}

// Unlike its target, the source is looked up from the host's root. With ignore, a missing one
// gives 0, and try_to_mount then marks the entry as skipped unless another setting answers for the
// place.
static int bind_source(MountEntry *m) {
    const char *source = mount_entry_source(m);
    OwnedString target;
    const int r = chase(source, nullptr, CHASE_TRAIL_SLASH | CHASE_TO_READ, Out(target), nullptr);
    if (IN_SET(r, -ENOENT, -ENOLINK) && m->ignore) {
        log_debug("Path %s does not exist, ignoring.", source);
        return 0;
    }
    if (r < 0)
        return log_debug_errno(r, "Failed to follow symlinks on %s: %m", source);
    log_debug("Followed source symlinks %s %s %s.", source, special_glyph(GLYPH_RIGHT), target.get());
    // source may point into the text freed here, so nothing below may use it.
    free(m->source_malloc);
    m->source_malloc = target.release();
    // Only MOUNT_BIND_RECURSIVE takes along what is mounted below the source.
    return bind(m->source_malloc, m, m->mode == MOUNT_BIND_RECURSIVE ? MS_REC : 0, MissingTarget::Make);
}

// Covers the path with an inaccessible node of the same file type. What was mounted there is
// detached first, so lstat sees what lies underneath, and it reports a link as a link instead of
// following it.
static int hide(const MountEntry *m) {
    const char *path = mount_entry_path(m);
    (void) repeat_unmount(path, MNT_DETACH | UMOUNT_NOFOLLOW);
    struct stat status;
    if (lstat(path, &status) < 0)
        return errno == ENOENT && m->ignore
                   ? 0
                   : log_debug_errno(errno, "Failed to lstat() %s to determine what to mount over it: %m",
                                     path);
    // For root the nodes are looked up in /run/, for user 1000 in /run/user/1000.
    const OwnedString runtime_dir =
        geteuid() == 0 ? copy_text("/run/") : format_text("/run/user/%u", geteuid());
    if (!runtime_dir)
        return log_oom_debug();
    OwnedString node;
    const int r = mode_to_inaccessible_node(runtime_dir.get(), status.st_mode, Out(node));
    if (r == -ENOMEM)
        return log_oom_debug();
    if (r < 0)
        return log_debug_errno(
            synthetic_errno(ELOOP),
            "File type not supported for inaccessible mounts. Note that symlinks are not allowed");
    return bind(node.get(), m, MS_REC, MissingTarget::Fail);
}

// Its flags can be changed then without those of its surroundings.
static int become_mount_point(const char *root, const MountEntry *m) {
    const char *path = mount_entry_path(m);
    const int r = path_is_mount_point(path, root, 0);
    if (r == -ENOENT && m->ignore)
        return 0;
    if (r < 0)
        return log_debug_errno(r, "Failed to determine whether %s is already a mount point: %m", path);
    // MS_REC brings along what is mounted below the path, which a plain bind onto itself would
    // hide. A path that is a mount point already needs no second one.
    return r > 0 ? 1 : bind(path, m, MS_REC, MissingTarget::Fail);
}

int apply_one_mount(const char *root, MountEntry *m, const NamespaceParameters *p) {
    check(m && p);
    log_debug("Applying namespace mount on %s", mount_entry_path(m));
    switch (m->mode) {
    case MOUNT_INACCESSIBLE:
        return hide(m);
    case MOUNT_EXTENSION_DIRECTORY: {
        const int r = check_extension_directory(m, root);
        return r > 0 ? bind_source(m) : r;
    }
    case MOUNT_BIND:
    case MOUNT_BIND_RECURSIVE:
        return bind_source(m);
    case MOUNT_PRIVATE_TMP:
    case MOUNT_PRIVATE_TMP_READ_ONLY:
        return bind(mount_entry_source(m), m, MS_REC, MissingTarget::Make);
    case MOUNT_IMAGE:
        return mount_image(m, nullptr, p->mount_image_policy);
    case MOUNT_EXTENSION_IMAGE:
        return mount_image(m, root, p->extension_image_policy);
    case MOUNT_OVERLAY:
        return mount_overlay(m);
    case MOUNT_PRIVATE_DEV:
        return mount_private_dev(m, p->runtime_scope);
    case MOUNT_BIND_DEV:
        return mount_bind_dev(m);
    case MOUNT_PRIVATE_SYSFS:
        return mount_private_sysfs(m, p->runtime_scope);
    case MOUNT_BIND_SYSFS:
        return mount_bind_sysfs(m);
    case MOUNT_PROCFS:
        return mount_procfs(m, p->protect_proc, p->proc_subset, p->runtime_scope);
    case MOUNT_TMPFS:
    case MOUNT_EMPTY_DIR:
        return mount_tmpfs(m);
    case MOUNT_RUN:
        return mount_run(m);
    case MOUNT_MQUEUEFS:
        return mount_mqueuefs(m);
    case MOUNT_READ_ONLY:
    case MOUNT_READ_WRITE:
    case MOUNT_READ_WRITE_IMPLICIT:
    case MOUNT_EXEC:
    case MOUNT_NOEXEC:
        return become_mount_point(root, m);
    default:
        check_not_reached();
    }
}

// ---- All of it ----

// The host's files are still in sight, and links of the new root on the way must not lead to them.
static int make_link_below(const char *root, const char *target, const char *link) {
    // The parent is held open, so the link is made in the very directory that chase found below
    // root. Missing directories on the way are made, and the last part isn't followed because it
    // is the link itself.
    constexpr ChaseFlags flags = CHASE_PREFIX_ROOT | CHASE_PARENT | CHASE_MKDIR_0755 | CHASE_NOFOLLOW_FINAL;
    OwnedString found, name, text;
    OwnedFd parent;
    int r = chase(link, root, flags, Out(found), Out(parent));
    if (r < 0)
        return log_debug_errno(r, "Failed to create parent directory for symlink '%s': %m", link);
    TRY(path_extract_filename(found.get(), Out(name)));
    const OwnedString target_path = TRY_NEW(path_join(root, target)),
                      place = TRY_NEW(path_join(ProcFdPath(parent.get()), name.get()));
    // A relative text stays right when root becomes /. For root /r, target /var/lib/private/x and
    // link /var/lib/x, found is /r/var/lib/x and the text is private/x.
    TRY(path_make_relative_parent(found.get(), target_path.get(), Out(text)));
    r = symlink_idempotent(text.get(), place.get(), false);
    return r < 0 ? log_debug_errno(r, "Failed to create symlink from '%s' to '%s': %m", target, link) : 0;
}

int create_symlinks_from_tuples(const char *root, char **pairs) {
    for (const auto &[target, link] : each_pair(pairs))
        TRY(make_link_below(root, target, link));
    return 0;
}

namespace {
class Application {
public:
    Application(MountList *ml, const char *root, const NamespaceParameters *p) : ml_(ml), root_(root), p(p) {}

    int mount_all();
    int apply_answers(FILE *mountinfo) {
        return ::apply_answers(ml_, root_, p->mount_nosuid, mountinfo, &failed_);
    }
    const MountEntry *failed() const { return failed_; }

private:
    int try_to_mount(MountEntry *m);
    void repeat_mounts_below(const MountEntry *m);
    template <typename Step> int for_all(Step step);

    MountList *ml_;
    const char *root_;
    const NamespaceParameters *p;
    const MountEntry *failed_ = nullptr;
};
} // namespace

// Goes over the list until a step returns something other than 0. A positive result ends the round
// at once, because mount_all then passes the list to drop_unused_mounts and pointers into it may
// go stale.
template <typename Step> int Application::for_all(Step step) {
    for (MountEntry &m : *ml_) {
        const int r = step(&m);
        if (r < 0) {
            failed_ = &m;
            return r;
        }
        if (r > 0)
            return r;
    }
    return 0;
}

// Only after a link can something be mounted over places that had their turn before.
void Application::repeat_mounts_below(const MountEntry *m) {
    // Without a followed link the entry had its turn in the planned order, so nothing below it was
    // mounted too early.
    if (!mount_entry_mounts(m) || m->n_followed == 0)
        return;
    // path_startswith gives the rest of the path. For m at /a, the entry /a/b gives b and is
    // mounted again, while /a gives an empty rest and /ab none, so both keep their state.
    for (MountEntry &other : *ml_)
        if (&other > m && !is_empty(path_startswith(mount_entry_path(&other), mount_entry_path(m))))
            other.state = MOUNT_PENDING;
}

// 1: the path was a link, so that the order may have changed.
int Application::try_to_mount(MountEntry *m) {
    if (m->state != MOUNT_PENDING)
        return 0;
    // Extensions are mounted in the extension directory, outside root_, so links on their way are
    // the host's.
    const bool is_extension = m->mode == MOUNT_EXTENSION_IMAGE || m->mode == MOUNT_EXTENSION_DIRECTORY;
    if (TRY(follow_symlink(is_extension ? nullptr : root_, m)) == 0)
        return 1;
    int r = TRY(apply_one_mount(root_, m, p));
    if (r > 0) {
        add_answers_of_mode(m);
        repeat_mounts_below(m);
    } else if (m->write != Answer::NotAsked || m->execute != Answer::NotAsked)
        r = TRY(become_mount_point(root_, m)); // what other settings say about the place still counts
    // r may come from become_mount_point by now: an entry whose source is missing still counts as
    // applied when its place is a mount point.
    m->state = r > 0 ? MOUNT_APPLIED : MOUNT_SKIPPED;
    return 0;
}

// Comes to an end because each further round has used up one link of some entry, and
// follow_symlink fails at LINKS_MAX.
int Application::mount_all() {
    while (TRY(for_all([&](MountEntry *m) { return try_to_mount(m); })) > 0)
        drop_unused_mounts(ml_, root_);
    return 0;
}

int apply_mounts(MountList *ml, const char *root, const NamespaceParameters *p, char **error_path) {
    check(ml && root && p);
    if (ml->n_mounts == 0)
        return 0;
    // Opened before the first mount because /proc may be covered later. The kernel writes the text
    // on reading, so apply_answers still finds the mounts made in between.
    const OwnedStream mountinfo(fopen("/proc/self/mountinfo", "re"));
    if (!mountinfo) {
        const int r = log_debug_errno(errno, "Failed to open /proc/self/mountinfo: %m");
        if (error_path)
            *error_path = strdup("/proc/self/mountinfo");
        return r;
    }
    for (MountEntry &m : *ml)
        if (!mount_entry_mounts(&m)) // a plan made by hand has only modes
            add_answers_of_mode(&m);
    Application application(ml, root, p);
    int r = application.mount_all();
    // Links come after the mounts they lie in, and flags after both: where a place is read-only
    // already, neither a link nor a mount point can be made.
    if (r >= 0) {
        r = create_symlinks_from_tuples(root, p->symlinks);
        if (r < 0)
            return log_debug_errno(r, "Failed to set up symlinks inside mount namespace: %m");
        r = application.apply_answers(mountinfo.get());
    }
    if (application.failed())
        mount_entry_path_debug_string(root, application.failed(), error_path);
    return r < 0 ? r : 1;
}
