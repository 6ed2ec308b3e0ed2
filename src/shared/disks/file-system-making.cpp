#include "shared/disks/file-system-making.h"

#include "basic/files/directory-entries.h"
#include "basic/files/executable-search.h"
#include "basic/files/mount-points.h"
#include "basic/files/tree-walk.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/process/child-process.h"
#include "basic/text/environment-block.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/text/unicode-text.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "libcorvane/cv-id128/identifier.h"
#include "shared/disks/xfs-prototype.h"

#include <inttypes.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

// ---- Command lines ----

namespace {
struct Order {
    const char *program, *node, *fstype, *root;
    OwnedString label, id; // as the type holds them
    bool discard, quiet;
    OwnedString sector_size; // NULL: the program chooses
    XfsPrototype prototype;
};
} // namespace

// strv_new() leaves out what is NULL.
static const char *only_if(bool condition, const char *text) { return condition ? text : nullptr; }

static OwnedStrings ext_command(const Order &o) {
    return strv_new(o.program, "-L", o.label.get(), "-U", o.id.get(), "-I", "256", "-m", "0", "-E",
                    o.discard ? "discard,lazy_itable_init=1" : "nodiscard,lazy_itable_init=1", "-b", "4096",
                    "-T", "default", o.node, only_if(o.root, "-d"), o.root, only_if(o.quiet, "-q"));
}

static OwnedStrings btrfs_command(const Order &o) {
    return strv_new(o.program, "-L", o.label.get(), "-U", o.id.get(), o.node,
                    only_if(!o.discard, "--nodiscard"), only_if(o.root, "-r"), o.root,
                    only_if(o.quiet, "-q"));
}

static OwnedStrings f2fs_command(const Order &o) {
    return strv_new(o.program, "-g", "-f", "-l", o.label.get(), "-U", o.id.get(), "-t", o.discard ? "1" : "0",
                    o.node, only_if(o.quiet, "-q"), only_if(bool(o.sector_size), "-w"), o.sector_size.get());
}

static OwnedStrings xfs_command(const Order &o) {
    const OwnedString id = strjoin("uuid=", o.id.get()), files = o.root ? o.prototype.argument() : nullptr,
                      size = o.sector_size ? strjoin("size=", o.sector_size.get()) : nullptr;
    if (!id || (o.root && !files) || (o.sector_size && !size))
        return nullptr;
    return strv_new(o.program, "-L", o.label.get(), "-m", id.get(), "-m", "reflink=1", o.node,
                    only_if(!o.discard, "-K"), only_if(o.root, "-p"), files.get(), only_if(bool(size), "-s"),
                    size.get(), only_if(o.quiet, "-q"));
}

static OwnedStrings vfat_command(const Order &o) {
    return strv_new(o.program, "-i", o.id.get(), "-n", o.label.get(), "-F", "32", o.node,
                    only_if(bool(o.sector_size), "-S"), o.sector_size.get());
}

static OwnedStrings swap_command(const Order &o) {
    return strv_new(o.program, "-L", o.label.get(), "-U", o.id.get(), o.node);
}

static OwnedStrings squashfs_command(const Order &o) {
    return strv_new(o.program, o.root, o.node, "-noappend");
}

static OwnedStrings erofs_command(const Order &o) {
    return strv_new(o.program, "-U", o.id.get(), o.node, o.root, only_if(o.quiet, "--quiet"));
}

static OwnedStrings other_command(const Order &o) { return strv_new(o.program, o.node); }

// ---- Types ----

namespace {
struct Type {
    const char *name;
    OwnedStrings (*command)(const Order &order);
    size_t label_max = SIZE_MAX;   // bytes
    bool talks_when_quiet = false; // its output is thrown away then
    const char *program = nullptr; // where it isn't "mkfs." and the type
    bool has_label = true, has_id = true;
};
} // namespace

static constexpr Type types[] = {
    {"ext2", ext_command, 16},
    {"ext3", ext_command, 16},
    {"ext4", ext_command, 16},
    {"btrfs", btrfs_command, SIZE_MAX, true},
    {"f2fs", f2fs_command},
    {"xfs", xfs_command, 12},
    {"vfat", vfat_command, 11, true},
    {"swap", swap_command, 15, true, "mkswap"},
    {"squashfs", squashfs_command, SIZE_MAX, true, "mksquashfs", false, false},
    {"erofs", erofs_command, SIZE_MAX, false, "mkfs.erofs", false},
};
static constexpr Type other_type = {nullptr, other_command, SIZE_MAX, false, nullptr, false, false};

static const Type &find_type(const char *name) {
    for (const Type &type : types)
        if (streq(type.name, name))
            return type;
    return other_type;
}

int mkfs_exists(const char *fstype) {
    check(fstype);
    if (streq_any(fstype, "auto", "swap")) // these aren't types of file systems
        return -EINVAL;
    const OwnedString program = TRY_NEW(strjoin("mkfs.", fstype));
    if (!filename_is_valid(program.get()))
        return -EINVAL;
    const int r = find_executable(program.get(), nullptr);
    return r == -ENOENT ? 0 : r < 0 ? r : 1;
}

bool mkfs_supports_root_option(const char *fstype) {
    return fstype_is_ro(fstype) || streq_any(fstype, "ext2", "ext3", "ext4", "btrfs", "vfat", "xfs");
}

int mkfs_options_from_env(const char *component, const char *fstype, char ***ret) {
    check(component && fstype && ret);
    const OwnedString name = TRY_NEW(strjoin("CORVANE_", component, "_MKFS_OPTIONS_", fstype));
    const char *options = getenv(ascii_strupper(name.get()));
    OwnedStrings words;
    if (options)
        TRY(strv_split(Out(words), options));
    *ret = words.release();
    return 0;
}

// ---- What has to be there ----

static int find_special_program(const char *name, char **ret) {
    const int r = find_executable(name, ret);
    if (r == -ENOENT)
        return log_error_errno(synthetic_errno(EPROTONOSUPPORT), "%s binary not available.", name);
    return r < 0 ? log_error_errno(r, "Failed to determine whether %s binary exists: %m", name) : 0;
}

static int find_program(const char *fstype, const char *root, char **ret) {
    const bool only_readable = fstype_is_ro(fstype);
    const char *special = find_type(fstype).program;
    if (only_readable && !root)
        return log_error_errno(synthetic_errno(EINVAL),
                               "Cannot generate read-only filesystem %s without a source tree.", fstype);
    if (root && streq(fstype, "swap"))
        return log_error_errno(synthetic_errno(EINVAL), "A swap filesystem can't be populated, refusing");
    if (special)
        return find_special_program(special, ret);
    if (only_readable)
        return log_error_errno(synthetic_errno(EOPNOTSUPP),
                               "Don't know how to create read-only file system '%s', refusing.", fstype);
    if (root && !mkfs_supports_root_option(fstype))
        return log_error_errno(synthetic_errno(EOPNOTSUPP),
                               "Populating with source tree is not supported for %s", fstype);
    const int r = mkfs_exists(fstype);
    if (r < 0)
        return log_error_errno(r, "Failed to determine whether mkfs binary for %s exists: %m", fstype);
    if (r == 0)
        return log_error_errno(synthetic_errno(EPROTONOSUPPORT), "mkfs binary for %s is not available.",
                               fstype);
    *ret = strjoin("mkfs.", fstype).release();
    return *ret ? 0 : log_oom();
}

// ---- Labels ----

static int shorten_label(const char *label, size_t max, char **ret) {
    size_t length = 0;
    while (label[length]) {
        const int size = TRY(utf8_encoded_valid_unichar(label + length, SIZE_MAX));
        if (length + static_cast<size_t>(size) > max)
            break;
        length += static_cast<size_t>(size);
    }
    *ret = TRY_NEW(strndup(label, length));
    return 0;
}

static int make_fat_label(const char *label, size_t max, char **ret) {
    OwnedString text;
    TRY(utf8_to_ascii(label, '_', Out(text)));
    ascii_strupper(strshorten(text.get(), max));
    for (char *c = text.get(); *c; c++)
        if (strchr("*?.,;:/\\|+=<>[]\"", *c) || *c < ' ' || *c == 127)
            *c = '_';
    *ret = text.release();
    return 0;
}

static int make_label(const Type &type, const char *label, char **ret) {
    if (type.label_max == SIZE_MAX) {
        *ret = copy_text(label).release();
        return *ret ? 0 : log_oom();
    }
    const bool fat = type.command == vfat_command;
    const int r =
        fat ? make_fat_label(label, type.label_max, ret) : shorten_label(label, type.label_max, ret);
    return r < 0 ? log_error_errno(r, "Failed to determine %s label from string \"%s\": %m",
                                   fat ? "FAT" : "volume", label)
                 : 0;
}

// ---- Running programs ----

constexpr ForkFlags RUN = FORK_RESET_SIGNALS | FORK_CLOSE_ALL_FDS | FORK_DEATHSIG_SIGTERM | FORK_LOG |
                          FORK_WAIT | FORK_RLIMIT_NOFILE_SAFE;

[[noreturn]] static void execute_mkfs(const Order &o, char *const *command, bool hide_mounts) {
    // mkfs.btrfs looks at everything that is mounted.
    if (hide_mounts) {
        const int r = mount_nofollow("/dev/null", "/proc/self/mounts", nullptr, MS_BIND, nullptr);
        if (r < 0) {
            log_error_errno(r, "Failed to hide the mounts: %m");
            _exit(EXIT_FAILURE);
        }
    }
    constexpr const char *variable = "MKE2FS_DEVICE_SECTSIZE";
    if (o.sector_size && startswith(o.fstype, "ext") && setenv(variable, o.sector_size.get(), true) < 0) {
        log_error_errno(errno, "Failed to set %s=%s environment variable: %m", variable, o.sector_size.get());
        _exit(EXIT_FAILURE);
    }
    execvp(command[0], command);
    log_error_errno(errno, "Failed to execute %s: %m", command[0]);
    _exit(EXIT_FAILURE);
}

static int run_mkfs(const Order &o, const Type &type, char *const *command) {
    if (log_get_max_level() >= LOG_DEBUG) {
        const OwnedString line(quote_command_line(command, SHELL_ESCAPE_EMPTY));
        log_debug("Executing mkfs command: %s", or_empty(line.get()));
    }
    bool hide_mounts = false;
    if (type.command == btrfs_command) {
        struct stat status;
        if (stat(o.node, &status) < 0)
            return log_error_errno(errno, "Failed to stat '%s': %m", o.node);
        hide_mounts = S_ISBLK(status.st_mode);
    }
    const int stdio[] = {-EBADF, o.quiet && type.talks_when_quiet ? -EBADF : STDERR_FILENO, STDERR_FILENO};
    const ForkFlags flags = RUN | FORK_REARRANGE_STDIO | FORK_REOPEN_LOG |
                            (hide_mounts ? FORK_NEW_MOUNTNS | FORK_MOUNTNS_SLAVE : ForkFlags{});
    if (TRY(safe_fork_full("(mkfs)", stdio, nullptr, 0, flags, nullptr)) == 0)
        execute_mkfs(o, command, hide_mounts);
    return 0;
}

// mkfs.vfat can't put files into a file system.
static int list_mcopy_arguments(const char *program, const char *node, const char *root, strv *ret) {
    const OwnedFd folder(open(root, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder)
        return log_error_errno(errno, "Failed to open directory '%s': %m", root);
    OwnedBlock<DirectoryEntries> entries;
    const int r = readdir_all(folder.get(), RECURSE_DIR_SORT | RECURSE_DIR_ENSURE_TYPE, Out(entries));
    if (r < 0)
        return log_error_errno(r, "Failed to read '%s' contents: %m", root);
    OwnedStrings command = strv_new(program, "-s", "-p", "-Q", "-m", "-i", node);
    if (!command)
        return log_oom();
    for (size_t i = 0; i < entries->n_entries; i++) {
        const struct dirent64 *entry = entries->entries[i];
        if (entry->d_type != DT_REG && entry->d_type != DT_DIR)
            log_debug("%s is not a file/directory which are the only file types supported by vfat, ignoring",
                      entry->d_name);
        else if (strv_take(InOut(command), path_join(root, entry->d_name)) < 0)
            return log_oom();
    }
    if (strv_extend(InOut(command), "::") < 0)
        return log_oom();
    *ret = command.release();
    return 0;
}

static int populate_vfat(const char *node, const char *root) {
    if (dir_is_empty_at(AT_FDCWD, root, false) > 0)
        return 0;
    OwnedString program;
    const int r = find_executable("mcopy", Out(program));
    if (r == -ENOENT)
        return log_error_errno(synthetic_errno(EPROTONOSUPPORT), "Could not find mcopy binary.");
    if (r < 0)
        return log_error_errno(r, "Failed to determine whether mcopy binary exists: %m");
    OwnedStrings command;
    TRY(list_mcopy_arguments(program.get(), node, root, Out(command)));
    const char *time = getenv("SOURCE_DATE_EPOCH");
    const OwnedString epoch = time ? strjoin("SOURCE_DATE_EPOCH=", time) : nullptr;
    const OwnedStrings environment = strv_new("MTOOLS_SKIP_CHECK=1", "TZ=UTC", epoch.get());
    if (!environment || (time && !epoch))
        return log_oom();
    if (TRY(safe_fork("(mcopy)", RUN | FORK_STDOUT_TO_STDERR, nullptr)) == 0) {
        execve(program.get(), command.get(), environment.get());
        log_error_errno(errno, "Failed to execute mcopy: %m");
        _exit(EXIT_FAILURE);
    }
    return 0;
}

// ---- All of it ----

static void report(const Order &o, const Type &type) {
    if (type.has_label)
        log_info("%s successfully formatted as %s (label \"%s\", uuid %s)", o.node, o.fstype, o.label.get(),
                 o.id.get());
    else if (type.has_id)
        log_info("%s successfully formatted as %s (uuid %s, no label)", o.node, o.fstype, o.id.get());
    else
        log_info("%s successfully formatted as %s (no label or uuid specified)", o.node, o.fstype);
}

int make_filesystem(const char *node, const char *fstype, const char *label, const char *root,
                    cv_id128_t uuid, bool discard, bool quiet, uint64_t sector_size,
                    char *const *extra_args) {
    check(node && fstype && label);
    const Type &type = find_type(fstype);
    const bool fat = type.command == vfat_command;
    OwnedString program;
    TRY(find_program(fstype, root, Out(program)));
    Order order = {.program = program.get(),
                   .node = node,
                   .fstype = fstype,
                   .root = root,
                   .discard = discard,
                   .quiet = quiet};
    TRY(make_label(type, label, Out(order.label)));
    order.id.reset(strndup(id128_uuid_text(uuid).text, fat ? 8 : SIZE_MAX));
    if (sector_size > 0)
        order.sector_size = format_text("%" PRIu64, sector_size);
    if (!order.id || (sector_size > 0 && !order.sector_size))
        return log_oom();
    if (root && type.command == xfs_command)
        TRY(order.prototype.describe(root));

    OwnedStrings command = type.command(order);
    if (!command || strv_extend_strv(InOut(command), extra_args, false) < 0)
        return log_oom();
    TRY(run_mkfs(order, type, command.get()));
    if (fat && root)
        TRY(populate_vfat(node, root));
    report(order, type);
    return 0;
}
