#include "shared/labels/labelled-files.h"

#include "basic/files/environment-files.h"
#include "basic/files/file-writing.h"
#include "basic/files/label-hooks.h"
#include "basic/files/making-and-removing.h"
#include "basic/files/safe-lookup.h"
#include "basic/files/subvolumes.h"
#include "basic/files/temporary-files.h"
#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/text/paths.h"
#include "basic/users/user-identity.h"
#include "fundamental/result.h"
#include "shared/labels/selinux-labels.h"
#include "shared/labels/smack-labels.h"

#include <sys/stat.h>
#include <unistd.h>

// The label is set for whatever the thread makes next. So the second hook also runs when nothing was made.
template <typename Creation>
static int with_label(int dir_fd, const char *path, mode_t type, const Creation &create) {
    TRY(label_ops_pre(dir_fd, path, type));
    const int r = create(), labelled = label_ops_post(dir_fd, r >= 0 ? path : nullptr);
    return r >= 0 && labelled < 0 ? labelled : r;
}

int mac_init() {
    TRY(mac_selinux_init());
    return mac_smack_init();
}

int mac_init_lazy() {
    TRY(mac_selinux_init_lazy());
    return mac_smack_init();
}

int label_fix_full(int atfd, const char *inode_path, const char *label_path, LabelFixFlags flags) {
    if (atfd < 0 && atfd != AT_FDCWD)
        return -EBADF;
    if (!inode_path && atfd < 0)
        return -EINVAL;
    const int selinux = mac_selinux_fix_full(atfd, inode_path, label_path, flags),
              smack = mac_smack_fix_full(atfd, inode_path, label_path, flags);
    return selinux < 0 ? selinux : smack < 0 ? smack : 0;
}

static int result_of_call(int r) { return r < 0 ? -errno : 0; }

int mkdirat_label(int dir_fd, const char *path, mode_t mode) {
    return with_label(dir_fd, path, S_IFDIR, [&] { return mkdirat_errno_wrapper(dir_fd, path, mode); });
}

int mkdirat_safe_label(int dir_fd, const char *path, mode_t mode, uid_t uid, gid_t gid, MkdirFlags flags) {
    return mkdirat_safe_internal(dir_fd, path, mode, uid, gid, flags, mkdirat_label);
}

int mkdirat_parents_label(int dir_fd, const char *path, mode_t mode) {
    return mkdirat_parents_internal(dir_fd, path, mode, UID_INVALID, GID_INVALID, MkdirFlags{},
                                    mkdirat_label);
}

// Each folder is made in the one that was found, so that nobody can change the way to it meanwhile.
int mkdir_among_others(const char *path, mode_t mode) {
    if (chase(path, nullptr, CHASE_TO_LOOK, nullptr, nullptr) >= 0)
        return 0; // whoever's links lead there
    OwnedString name;
    const OwnedFd parent(TRY(make_parent_among_others(path, mode, Out(name))));
    const int r = mkdirat_label(parent.get(), name.get(), mode);
    return r == -EEXIST ? 0 : r;
}

int make_parent_among_others(const char *path, mode_t mode, char **ret_name) {
    constexpr ChaseFlags flags = CHASE_TO_WRITE | CHASE_NOFOLLOW_FINAL;
    const int parent = chase_and_open_parent(path, nullptr, flags, ret_name);
    if (parent != -ENOENT)
        return parent;
    OwnedString folder;
    TRY(path_extract_directory(path, Out(folder)));
    TRY(mkdir_among_others(folder.get(), mode));
    return chase_and_open_parent(path, nullptr, flags, ret_name);
}

int mkdir_parents_safe_label(const char *prefix, const char *path, mode_t mode, uid_t uid, gid_t gid,
                             MkdirFlags flags) {
    return mkdir_parents_internal(prefix, path, mode, uid, gid, flags, mkdirat_label);
}

int mkdir_p_label(const char *path, mode_t mode) {
    return mkdir_p_internal(nullptr, path, mode, UID_INVALID, GID_INVALID, MkdirFlags{}, mkdirat_label);
}

int btrfs_subvol_make_label(const char *path) {
    return with_label(AT_FDCWD, path, S_IFDIR, [&] { return btrfs_subvol_make(AT_FDCWD, path); });
}

int symlink_label(const char *old_path, const char *new_path) {
    return with_label(AT_FDCWD, new_path, S_IFLNK,
                      [&] { return result_of_call(symlink(old_path, new_path)); });
}

int symlink_atomic_full_label(const char *from, const char *to, bool make_relative) {
    return with_label(AT_FDCWD, to, S_IFLNK,
                      [&] { return symlinkat_atomic_full(from, AT_FDCWD, to, make_relative); });
}

int mknod_label(const char *path, mode_t mode, dev_t device) {
    return with_label(AT_FDCWD, path, mode, [&] { return result_of_call(mknod(path, mode, device)); });
}

int write_string_file_atomic_label_ts(const char *path, const char *line, const struct timespec *ts) {
    return with_label(AT_FDCWD, path, S_IFREG, [&] {
        return write_string_file_ts_at(
            AT_FDCWD, path, line,
            WRITE_STRING_FILE_CREATE | WRITE_STRING_FILE_VIA_TEMPORARY | WRITE_STRING_FILE_SYNC, ts);
    });
}

int write_env_file_label(int dir_fd, const char *path, char **headers, char **assignments) {
    return with_label(dir_fd, path, S_IFREG,
                      [&] { return write_env_file(dir_fd, path, headers, assignments); });
}

int write_vconsole_conf_label(char **assignments) {
    static constexpr char path[] = "/etc/vconsole.conf";
    return with_label(AT_FDCWD, path, S_IFREG,
                      [&] { return write_vconsole_conf(AT_FDCWD, path, assignments); });
}

int fopen_temporary_at_label(int dir_fd, const char *target, const char *path, FILE **ret_file,
                             char **ret_temp_path) {
    TRY(label_ops_pre(dir_fd, target, S_IFREG));
    const int r = fopen_temporary_at(dir_fd, path, ret_file, ret_temp_path);
    (void) label_ops_post(dir_fd, target); // the target itself may not be there yet
    return r;
}

int create_shutdown_run_nologin_or_warn(void) {
    const int r = write_string_file_atomic_label_ts("/run/nologin",
                                                    "System is going down. Unprivileged users are not "
                                                    "permitted to log in anymore. For technical details, "
                                                    "see pam_nologin(8).",
                                                    nullptr);
    return r < 0 ? log_error_errno(r, "Failed to create /run/nologin: %m") : r;
}
