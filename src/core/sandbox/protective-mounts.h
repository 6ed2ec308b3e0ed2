/*
 * Constant tables that pair paths with a way of mounting over them, one table for a setting or for
 * one value of a setting. There is no code here: the rows are data to be picked by setting and
 * turned into entries of a mount plan. Within a table, a row for a path below another row's path
 * refines it, either as an exception or because the outer mount doesn't reach it. Rows for paths
 * that a system may lack are marked as such.
 */
#pragma once
// What the protection settings put over the parts of the system that they name.
#include "core/sandbox/mount-plan.h"

#include <sys/mount.h>

// The tables fill these fields by position, so their order can't change without rewriting the
// rows. {"/usr", MOUNT_READ_ONLY} leaves ignore false, so a missing /usr isn't excused, while the
// third value in {"/boot", MOUNT_READ_ONLY, true} lets a system do without /boot.
struct ProtectiveMount {
    const char *path;
    MountMode mode;
    bool ignore = false; // not every system has it
    bool read_only = false;
    const char *options = nullptr;
    unsigned long flags = 0;
};

inline constexpr char SMALL_TMPFS[] = "mode=0755,size=4m,nr_inodes=1k";

inline constexpr ProtectiveMount protect_home_yes_mounts[] = {
    {"/home", MOUNT_INACCESSIBLE, true},
    {"/run/user", MOUNT_INACCESSIBLE, true},
    {"/root", MOUNT_INACCESSIBLE, true},
};
inline constexpr ProtectiveMount protect_home_read_only_mounts[] = {
    {"/home", MOUNT_READ_ONLY, true},
    {"/run/user", MOUNT_READ_ONLY, true},
    {"/root", MOUNT_READ_ONLY, true},
};
// The fourth value sets read_only, so these small file systems aren't there to be filled. /root
// has options of its own because SMALL_TMPFS would give it mode 0755 instead of 0700.
inline constexpr ProtectiveMount protect_home_tmpfs_mounts[] = {
    {"/home", MOUNT_TMPFS, true, true, SMALL_TMPFS, MS_NODEV | MS_STRICTATIME},
    {"/run/user", MOUNT_TMPFS, true, true, SMALL_TMPFS, MS_NODEV | MS_STRICTATIME},
    {"/root", MOUNT_TMPFS, true, true, "mode=0700,size=4m,nr_inodes=1k", MS_NODEV | MS_STRICTATIME},
};

inline constexpr ProtectiveMount protect_system_yes_mounts[] = {
    {"/usr", MOUNT_READ_ONLY},
    {"/boot", MOUNT_READ_ONLY, true},
    {"/efi", MOUNT_READ_ONLY, true},
};
// Repeats the rows of protect_system_yes_mounts and adds /etc. A path added to that table has to
// be added here as well, or "full" would protect less than "yes".
inline constexpr ProtectiveMount protect_system_full_mounts[] = {
    {"/usr", MOUNT_READ_ONLY},
    {"/boot", MOUNT_READ_ONLY, true},
    {"/efi", MOUNT_READ_ONLY, true},
    {"/etc", MOUNT_READ_ONLY},
};
// Other settings decide about the kernel's file systems and the home directories.
inline constexpr ProtectiveMount protect_system_strict_mounts[] = {
    {"/", MOUNT_READ_ONLY},
    {"/proc", MOUNT_READ_WRITE_IMPLICIT},
    {"/sys", MOUNT_READ_WRITE_IMPLICIT},
    {"/dev", MOUNT_READ_WRITE_IMPLICIT},
    {"/home", MOUNT_READ_WRITE_IMPLICIT, true},
    {"/run/user", MOUNT_READ_WRITE_IMPLICIT, true},
    {"/root", MOUNT_READ_WRITE_IMPLICIT, true},
};

inline constexpr ProtectiveMount protect_kernel_tunables_proc_mounts[] = {
    {"/proc/acpi", MOUNT_READ_ONLY, true},
    {"/proc/apm", MOUNT_READ_ONLY, true},
    {"/proc/asound", MOUNT_READ_ONLY, true},
    {"/proc/bus", MOUNT_READ_ONLY, true},
    {"/proc/fs", MOUNT_READ_ONLY, true},
    {"/proc/irq", MOUNT_READ_ONLY, true},
    {"/proc/kallsyms", MOUNT_INACCESSIBLE, true},
    {"/proc/kcore", MOUNT_INACCESSIBLE, true},
    {"/proc/latency_stats", MOUNT_READ_ONLY, true},
    {"/proc/mtrr", MOUNT_READ_ONLY, true},
    {"/proc/scsi", MOUNT_READ_ONLY, true},
    {"/proc/sys", MOUNT_READ_ONLY, true},
    {"/proc/sysrq-trigger", MOUNT_READ_ONLY, true},
    {"/proc/timer_stats", MOUNT_READ_ONLY, true},
};
// bpf, debug and tracing are usually file systems of their own below /sys, so they have rows of
// their own. The implicit read-write rows exempt their paths from the read-only row for /sys.
inline constexpr ProtectiveMount protect_kernel_tunables_sys_mounts[] = {
    {"/sys", MOUNT_READ_ONLY},
    {"/sys/fs/bpf", MOUNT_READ_ONLY, true},
    {"/sys/fs/cgroup", MOUNT_READ_WRITE_IMPLICIT}, // protected by a setting of its own
    {"/sys/fs/selinux", MOUNT_READ_WRITE_IMPLICIT, true},
    {"/sys/kernel/debug", MOUNT_READ_ONLY, true},
    {"/sys/kernel/tracing", MOUNT_READ_ONLY, true},
};
inline constexpr ProtectiveMount protect_kernel_modules_mounts[] = {
    {"/usr/lib/modules", MOUNT_INACCESSIBLE, true},
};
inline constexpr ProtectiveMount protect_kernel_logs_proc_mounts[] = {
    {"/proc/kmsg", MOUNT_INACCESSIBLE, true},
};
inline constexpr ProtectiveMount protect_kernel_logs_dev_mounts[] = {
    {"/dev/kmsg", MOUNT_INACCESSIBLE, true},
};
inline constexpr ProtectiveMount protect_hostname_mounts[] = {
    {"/proc/sys/kernel/hostname", MOUNT_READ_ONLY},
    {"/proc/sys/kernel/domainname", MOUNT_READ_ONLY},
};
inline constexpr ProtectiveMount protect_control_groups_mounts[] = {
    {"/sys/fs/cgroup", MOUNT_READ_ONLY},
};

// The row for /run spells out false twice just to reach the options and flags behind them.
inline constexpr ProtectiveMount apivfs_mounts[] = {
    {"/proc", MOUNT_PROCFS},
    {"/dev", MOUNT_BIND_DEV},
    {"/sys", MOUNT_BIND_SYSFS},
    {"/run", MOUNT_RUN, false, false, "mode=0755,size=20%,nr_inodes=800k",
     MS_NOSUID | MS_NODEV | MS_STRICTATIME},
};
