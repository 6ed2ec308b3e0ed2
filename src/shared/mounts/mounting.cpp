#include "shared/mounts/mounting.h"

#include "basic/files/file-identity.h"
#include "basic/files/mount-ids.h"
#include "basic/files/mount-points.h"
#include "basic/io/streams.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-files.h"
#include "shared/mounts/mount-table.h"
#include "shared/mounts/option-words.h"

#include <fcntl.h>
#include <linux/mount.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- Flags ----

struct FlagName {
    unsigned long flag;
    const char *name;
};
#define FLAG(name)                                                                                           \
    { name, #name }
static constexpr FlagName flag_names[] = {
    FLAG(MS_RDONLY),     FLAG(MS_NOSUID),     FLAG(MS_NODEV),     FLAG(MS_NOEXEC),      FLAG(MS_SYNCHRONOUS),
    FLAG(MS_REMOUNT),    FLAG(MS_MANDLOCK),   FLAG(MS_DIRSYNC),   FLAG(MS_NOSYMFOLLOW), FLAG(MS_NOATIME),
    FLAG(MS_NODIRATIME), FLAG(MS_BIND),       FLAG(MS_MOVE),      FLAG(MS_REC),         FLAG(MS_SILENT),
    FLAG(MS_POSIXACL),   FLAG(MS_UNBINDABLE), FLAG(MS_PRIVATE),   FLAG(MS_SLAVE),       FLAG(MS_SHARED),
    FLAG(MS_RELATIME),   FLAG(MS_KERNMOUNT),  FLAG(MS_I_VERSION), FLAG(MS_STRICTATIME), FLAG(MS_LAZYTIME),
};

int mount_flags_to_string(unsigned long flags, char **ret) {
    check(ret);
    OwnedString text;
    for (const FlagName &f : flag_names)
        if (flags & f.flag) {
            text = TRY_NEW(text ? strjoin(text.get(), "|", f.name) : strjoin(f.name));
            flags &= ~f.flag;
        }
    if (flags || !text) {
        char number[24];
        snprintf(number, sizeof number, "%lx", flags);
        text = TRY_NEW(text ? strjoin(text.get(), "|", number) : strjoin(number));
    }
    *ret = text.release();
    return 0;
}

int mount_option_mangle(const char *options, unsigned long mount_flags, unsigned long *ret_mount_flags,
                        char **ret_remaining_options) {
    check(ret_mount_flags && ret_remaining_options);
    const libmnt_optmap *map = mnt_get_builtin_optmap(MNT_LINUX_MAP);
    if (!map)
        return -EINVAL;
    OwnedString rest;
    std::string_view word;
    while (TRY(next_option_word(&options, &word, OptionQuotes::KeepCommas)) > 0) {
        if (word.empty())
            continue;
        const libmnt_optmap *known = map;
        while (known->name && word != known->name)
            known++;
        if (!known->name) {
            if (word.starts_with("x-") || word.starts_with("X-")) // those are for other programs
                continue;
            const OwnedString option = TRY_NEW(OwnedString(strndup(word.data(), word.size())));
            if (!strextend_with_separator(InOut(rest), ",", option.get()))
                return -ENOMEM;
        } else if (known->mask & MNT_INVERT)
            mount_flags &= ~static_cast<unsigned long>(known->id);
        else
            mount_flags |= static_cast<unsigned long>(known->id);
    }
    *ret_mount_flags = mount_flags;
    *ret_remaining_options = rest.release();
    return 0;
}

// ---- Mounting ----

static void log_mount(const char *what, const char *where, const char *type, unsigned long flags,
                      const char *shown_flags, const char *options) {
    if (flags & MS_REMOUNT && flags & MS_BIND)
        log_debug("Changing mount flags %s (%s \"%s\")...", where, shown_flags, options);
    else if (flags & MS_REMOUNT)
        log_debug("Remounting superblock %s (%s \"%s\")...", where, shown_flags, options);
    else if (flags & (MS_SHARED | MS_SLAVE | MS_PRIVATE | MS_UNBINDABLE))
        log_debug("Changing mount propagation %s (%s \"%s\")", where, shown_flags, options);
    else if (flags & MS_BIND)
        log_debug("Bind-mounting %s on %s (%s \"%s\")...", what, where, shown_flags, options);
    else if (flags & MS_MOVE)
        log_debug("Moving mount %s %s %s (%s \"%s\")...", what, special_glyph(GLYPH_RIGHT), where,
                  shown_flags, options);
    else
        log_debug("Mounting %s (%s) on %s (%s \"%s\")...", what, type, where, shown_flags, options);
}

int mount_verbose_full(int error_log_level, const char *what, const char *where, const char *type,
                       unsigned long flags, const char *options, bool follow_symlink) {
    OwnedString rest, flag_text;
    unsigned long all_flags;
    int r = mount_option_mangle(options, flags, &all_flags, Out(rest));
    if (r < 0)
        return log_full_errno(error_log_level, r, "Failed to mangle mount options %s: %m", or_empty(options));
    (void) mount_flags_to_string(all_flags, Out(flag_text));
    const char *shown_flags = flag_text ? flag_text.get() : "(null)", *shown_options = or_empty(rest.get());
    log_mount(or_none(what), where, or_none(type), all_flags, shown_flags, shown_options);
    r = !follow_symlink ? mount_nofollow(what, where, type, all_flags, rest.get())
        : mount(what, where, type, all_flags, rest.get()) < 0 ? -errno
                                                              : 0;
    if (r < 0)
        return log_full_errno(error_log_level, r, "Failed to mount %s (type %s) on %s (%s \"%s\"): %m",
                              or_none(what), or_none(type), where, shown_flags, shown_options);
    return 0;
}

int umount_verbose(int error_log_level, const char *what, int flags) {
    check(what);
    log_debug("Umounting %s...", what);
    if (umount2(what, flags) < 0)
        return log_full_errno(error_log_level, errno, "Failed to unmount %s: %m", what);
    return 0;
}

int repeat_unmount(const char *path, int flags) {
    check(path);
    for (bool any = false;; any = true)
        if (umount2(path, flags) < 0)
            return errno == EINVAL ? any : -errno;
}

static bool is_kept(const char *target, char *const *keep) {
    for (; keep && *keep; keep++)
        if (path_startswith(target, *keep) || path_startswith(*keep, target)) {
            log_debug("Not unmounting %s, referenced by keep list.", target);
            return true;
        }
    return false;
}

// How many of the mounts in the table can be unmounted. Those that lie in others mostly come after them.
static int unmount_what_is_free(FILE *mountinfo, const char *prefix, int flags, char *const *keep) {
    OwnedStrings targets;
    size_t n_targets = 0;
    TRY(for_each_mount(mountinfo, LOG_DEBUG, [&](libmnt_fs *fs) {
        const char *target = mnt_fs_get_target(fs);
        return !target || (prefix && !path_startswith(target, prefix)) || is_kept(target, keep)
                   ? 0
                   : strv_extend_with_size(InOut(targets), &n_targets, target);
    }));
    int n = 0;
    for (size_t i = n_targets; i-- > 0;)
        if (const char *target = targets.get()[i]; umount2(target, flags | UMOUNT_NOFOLLOW) >= 0)
            n++;
        else
            log_debug_errno(errno, "Failed to umount %s, ignoring: %m", target);
    return n;
}

int umount_recursive_full(const char *prefix, int flags, char *const *keep) {
    const OwnedStream mountinfo(fopen("/proc/self/mountinfo", "re"));
    if (!mountinfo)
        return log_debug_errno(errno, "Failed to open /proc/self/mountinfo: %m");
    int all = 0;
    while (const int n = TRY(unmount_what_is_free(mountinfo.get(), prefix, flags, keep))) {
        all += n;
        rewind(mountinfo.get());
    }
    return all;
}

// ---- Mount points ----

int make_mount_point(const char *path) {
    check(path);
    const int r = path_is_mount_point(path, nullptr, 0);
    if (r < 0)
        return log_debug_errno(r, "Failed to determine whether '%s' is a mount point: %m", path);
    if (r > 0)
        return 0;
    TRY(mount_verbose_full(LOG_DEBUG, path, path, nullptr, MS_BIND | MS_REC, nullptr, false));
    return 1;
}

int fd_make_mount_point(int fd) {
    check(fd >= 0);
    const int r = fd_is_mount_point(fd, nullptr, 0);
    if (r < 0)
        return log_debug_errno(r, "Failed to determine whether file descriptor is a mount point: %m");
    if (r > 0)
        return 0;
    char path[32];
    snprintf(path, sizeof path, "/proc/self/fd/%i", fd);
    TRY(mount_verbose_full(LOG_DEBUG, path, path, nullptr, MS_BIND | MS_REC, nullptr, true));
    return 1;
}

int make_mount_point_inode_from_stat(const struct stat *st, const char *dest, mode_t mode) {
    check(st && dest);
    if (S_ISDIR(st->st_mode))
        return mkdirat_label(AT_FDCWD, dest, mode);
    return mknod(dest, S_IFREG | (mode & ~0111u), 0) < 0 ? -errno : 0;
}

int make_mount_point_inode_from_path(const char *source, const char *dest, mode_t mode) {
    check(source);
    struct stat st;
    return stat(source, &st) < 0 ? -errno : make_mount_point_inode_from_stat(&st, dest, mode);
}

// Device nodes can't be made everywhere: another kind of node masks as well.
int mode_to_inaccessible_node(const char *runtime_dir, mode_t mode, char **ret) {
    check(ret);
    const char *name = S_ISLNK(mode) ? nullptr : inode_type_to_string(mode);
    if (!name)
        return -EINVAL;
    const auto node = [&](const char *kind) {
        return path_join(runtime_dir ?: "/run", "corvane/inaccessible", kind);
    };
    const auto is_missing = [](const OwnedString &path) {
        return access(path.get(), F_OK) < 0 && errno == ENOENT;
    };
    OwnedString path = TRY_NEW(node(name));
    if (S_ISBLK(mode) && is_missing(path))
        path = TRY_NEW(node("chr"));
    if ((S_ISBLK(mode) || S_ISCHR(mode)) && is_missing(path))
        path = TRY_NEW(node("sock"));
    *ret = path.release();
    return 0;
}

int trigger_automount_at(int dir_fd, const char *path) {
    const OwnedString inside = TRY_NEW(path_join(path, "a"));                    // any name will do
    [[maybe_unused]] const int found = faccessat(dir_fd, inside.get(), F_OK, 0); // to look is enough
    return 0;
}
