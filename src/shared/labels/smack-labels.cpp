/*
 * Reads and writes Smack labels, which are extended attributes of inodes or, for processes, a file
 * below /proc. Unlike SELinux, nothing is prepared beforehand: the hook that initialization
 * registers mends the label after an inode has been made. Mending concerns only inodes whose label
 * path is below /dev, and picks the label by file type. Without Smack, calls that read or write
 * labels return 0 and leave everything as it is.
 */
#include "shared/labels/smack-labels.h"

#include "basic/files/extended-attributes.h"
#include "basic/files/file-writing.h"
#include "basic/files/label-hooks.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/labels/labelled-inode.h"
#include "shared/labels/security-modules.h"

#include <stdio.h>
#include <sys/stat.h>
#include <sys/xattr.h>

static constexpr NameTable<SmackAttr, _SMACK_ATTR_MAX> attributes{{
    {SMACK_ATTR_ACCESS, "security.SMACK64"},
    {SMACK_ATTR_EXEC, "security.SMACK64EXEC"},
    {SMACK_ATTR_MMAP, "security.SMACK64MMAP"},
    {SMACK_ATTR_TRANSMUTE, "security.SMACK64TRANSMUTE"},
    {SMACK_ATTR_IPIN, "security.SMACK64IPIN"},
    {SMACK_ATTR_IPOUT, "security.SMACK64IPOUT"},
}};
DEFINE_NAMES(smack_attr, SmackAttr, attributes);

int mac_smack_init() {
    static constexpr LabelOps hooks{
        nullptr, [](int dir_fd, const char *path) {
            // Without a path there is nothing to open by name, so the hook leaves the inode alone.
            return path ? mac_smack_fix_full(dir_fd, path, nullptr, LabelFixFlags()) : 0;
        }};
    static bool done;
    if (!done && mac_smack_use()) {
        TRY(label_ops_set(&hooks));
        // Reached only after success, so a failed registration can be repeated.
        done = true;
    }
    return 0;
}

int mac_smack_read(const char *path, SmackAttr attr, char **label) {
    check(path && label && smack_attr_to_string(attr));
    // Without Smack the result is 0 and *label isn't touched, so callers should set it to null
    // beforehand. Links are followed here.
    return mac_smack_use()
               ? getxattr_at_malloc(AT_FDCWD, path, smack_attr_to_string(attr), AT_SYMLINK_FOLLOW, label)
               : 0;
}

int mac_smack_read_fd(int fd, SmackAttr attr, char **label) {
    check(fd >= 0 && label && smack_attr_to_string(attr));
    return mac_smack_use() ? getxattr_at_malloc(fd, nullptr, smack_attr_to_string(attr), AT_EMPTY_PATH, label)
                           : 0;
}

int mac_smack_apply_fd(int fd, SmackAttr attr, const char *label) {
    const char *name = smack_attr_to_string(attr);
    check(fd >= 0 && name);
    if (!mac_smack_use())
        return 0;
    // Going through /proc lets this work with O_PATH descriptors too, such as the one from
    // mac_smack_apply_at.
    const ProcFdPath path(fd);
    // A null label removes the attribute. The value is stored without its closing zero byte.
    const int r = label ? setxattr(path, name, label, strlen(label), 0) : removexattr(path, name);
    return r < 0 ? -errno : 0;
}

int mac_smack_apply_at(int dir_fd, const char *path, SmackAttr attr, const char *label) {
    check(path);
    if (!mac_smack_use())
        return 0;
    // A link at the end of the path isn't followed; it is labelled itself.
    const OwnedFd fd(openat(dir_fd, path, O_PATH | O_CLOEXEC | O_NOFOLLOW));
    return fd ? mac_smack_apply_fd(fd.get(), attr, label) : -errno;
}

int mac_smack_apply_pid(pid_t pid, const char *label) {
    check(pid >= 0 && label);
    if (!mac_smack_use())
        return 0;
    // Process 0 means the caller. The buffer has 20 + 3 * 4 = 32 bytes, and a number of ten digits
    // needs 19 + 10 + 1 = 30.
    char path[sizeof("/proc//attr/current") + 3 * sizeof(pid_t)] = "/proc/self/attr/current";
    if (pid > 0)
        snprintf(path, sizeof(path), "/proc/%i/attr/current", pid);
    return write_string_file(path, label, WRITE_STRING_FILE_UNBUFFERED);
}

int mac_smack_copy(const char *dest, const char *src) {
    check(dest && src);
    OwnedString label;
    TRY(mac_smack_read(src, SMACK_ATTR_ACCESS, Out(label)));
    // The source's link is followed but the destination's is not. Without Smack the label is still
    // null here, which does no harm because this call then returns early.
    return mac_smack_apply_at(AT_FDCWD, dest, SMACK_ATTR_ACCESS, label.get());
}

static const char *label_below_dev(mode_t mode) {
    // A character device such as /dev/null gets "*" and a link "_". Block devices, sockets and
    // regular files give null, and fix() then leaves their label as it is.
    return S_ISDIR(mode) || S_ISCHR(mode) ? "*" : S_ISLNK(mode) ? "_" : nullptr;
}

static int fix(int fd, const char *path, LabelFixFlags flags) {
    struct stat status;
    if (fstat(fd, &status) < 0)
        return -errno;
    const char *label = label_below_dev(status.st_mode);
    if (!label)
        return 0;
    const int r = mac_smack_apply_fd(fd, SMACK_ATTR_ACCESS, label);
    // r is a negative errno, hence the changed sign for the test.
    if (r >= 0 || ERRNO_IS_NOT_SUPPORTED(-r) || (r == -EROFS && flags & LABEL_IGNORE_EROFS))
        return 0;
    OwnedString present;
    // A failed write doesn't matter if the right label is already there, for instance on a
    // read-only file system without the flag.
    if (mac_smack_read_fd(fd, SMACK_ATTR_ACCESS, Out(present)) >= 0 && streq(present.get(), label))
        return 0;
    return log_debug_errno(r, "Unable to fix SMACK label of %s: %m", path);
}

int mac_smack_fix_full(int atfd, const char *inode_path, const char *label_path, LabelFixFlags flags) {
    if (!mac_smack_use())
        return 0;
    LabelledInode inode;
    if (TRY(inode.open(atfd, inode_path, label_path, flags)) == 0)
        return 0;
    // The label path decides, not where the inode really lies, so something made elsewhere on
    // behalf of /dev can be labelled by passing its later path.
    return path_startswith(inode.path, "/dev") ? fix(inode.fd, inode.path, flags) : 0;
}

int renameat_and_apply_smack_floor_label(int fdf, const char *from, int fdt, const char *to) {
    check(from && to);
    return renameat(fdf, from, fdt, to) < 0 ? -errno : 0;
}
