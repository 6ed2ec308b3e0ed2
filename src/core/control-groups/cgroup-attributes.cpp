/*
 * Writes a unit's resource settings into the attribute files of its control group.
 * cgroup_context_apply is the way in: it works out the phase of the manager and the kind of
 * hierarchy, then runs the apply functions of the controllers in the mask. Those pick the value in
 * force, translate settings made for the other hierarchy where needed, and write one attribute
 * after the other; a failed write does not stop the rest. Old entries for devices are lifted
 * before new ones are written. Two small helpers set and remove extended attributes on the same
 * group.
 */
#include "core/control-groups/cgroup-attributes.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/files/device-paths.h"
#include "basic/files/file-reading.h"
#include "basic/files/safe-lookup.h"
#include "basic/system/system-facts.h"
#include "basic/text/paths.h"
#include "core/control-groups/bpf-resources.h"
#include "core/control-groups/cgroup-paths.h"
#include "core/control-groups/cgroup-realization.h"
#include "core/control-groups/cgroup-settings.h"
#include "fundamental/check.h"
#include "fundamental/error-classes.h"
#include "fundamental/result.h"
#include "shared/disks/block-devices.h"
#include "shared/files/btrfs-subvolumes.h"
#include "shared/machine/control-group-making.h"

#include <algorithm>
#include <fcntl.h>
#include <stdarg.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

// ---- Writing ----

// Missing files and trees that somebody else manages are nothing unusual in containers.
static int write_failure_level(int error) {
    // abs accepts errors of either sign. An error outside this set is unexpected and goes out as a
    // warning.
    return IN_SET(abs(error), ENOENT, EROFS, EACCES, EPERM) ? LOG_DEBUG : LOG_WARNING;
}

static int set_attribute_and_warn(Unit *u, const char *controller, const char *attribute, const char *value) {
    const int r = cg_set_attribute(controller, u->cgroup_path, attribute, value);
    // Values may end in a newline, so the message shows only the part before it and stays on one
    // line. The error still goes back to the caller.
    if (r < 0)
        log_unit_full_errno(u, write_failure_level(r), r,
                            "Failed to set '%s' attribute on '%s' to '%.*s': %m", attribute,
                            empty_to_root(u->cgroup_path), static_cast<int>(strcspn(value, NEWLINE)), value);
    return r;
}

// Every value is a short line.
[[gnu::format(printf, 4, 5)]] static void set_attribute(Unit *u, const char *controller,
                                                        const char *attribute, const char *format, ...) {
    // vsnprintf cuts at 255 characters, so values have to stay below that. An io.max line with
    // four numbers of up to 20 digits still fits.
    char value[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(value, sizeof value, format, arguments);
    va_end(arguments);
    (void) set_attribute_and_warn(u, controller, attribute, value);
}

// Best effort: a failure is logged for debugging and does not reach the caller, so nothing may
// depend on the attribute being there.
void unit_set_xattr_graceful(Unit *u, const char *name, const void *data, size_t size) {
    check(u);
    check(name);
    if (!u->cgroup_path)
        return;
    const int r = cg_set_xattr(u->cgroup_path, name, data, size, 0);
    if (r < 0)
        log_unit_debug_errno(u, r, "Failed to set '%s' xattr on control group %s, ignoring: %m", name,
                             empty_to_root(u->cgroup_path));
}

void unit_remove_xattr_graceful(Unit *u, const char *name) {
    check(u);
    check(name);
    if (!u->cgroup_path)
        return;
    const int r = cg_remove_xattr(u->cgroup_path, name);
    // An attribute that was already absent is the wanted end state, so that error is not even
    // logged.
    if (r < 0 && !ERRNO_IS_XATTR_ABSENT(r))
        log_unit_debug_errno(u, r, "Failed to remove '%s' xattr flag on control group %s, ignoring: %m", name,
                             empty_to_root(u->cgroup_path));
}

// ---- Settings made for the other layout ----

#define log_translation(...)                                                                                 \
    do {                                                                                                     \
        warn_of_translation();                                                                               \
        log_debug("cgroup-compat: " __VA_ARGS__);                                                            \
    } while (false)

// The static flag makes this warning come once in the life of the process, while log_translation
// still writes a debug line for each translated value.
static void warn_of_translation() {
    static bool warned;
    if (!warned)
        log_warning(
            "cgroup compatibility translation between legacy and unified hierarchy settings activated. "
            "See cgroup-compat debug messages for details.");
    warned = true;
}

static uint64_t cpu_weight_to_shares(uint64_t weight) {
    // Multiplying before dividing keeps the precision, and the ratio to the default is preserved:
    // with defaults of 100 and 1024, weight 200 becomes 2048 shares. The clamp keeps extreme
    // weights inside the other scale.
    return std::clamp(weight * CGROUP_CPU_SHARES_DEFAULT / CGROUP_WEIGHT_DEFAULT, CGROUP_CPU_SHARES_MIN,
                      CGROUP_CPU_SHARES_MAX);
}
static uint64_t cpu_shares_to_weight(uint64_t shares) {
    // Reverse of cpu_weight_to_shares, also rounding down: with the same defaults 512 shares
    // become weight 50. Shares too small for a whole weight come out as 0 and are raised to the
    // minimum.
    return std::clamp(shares * CGROUP_WEIGHT_DEFAULT / CGROUP_CPU_SHARES_DEFAULT, CGROUP_WEIGHT_MIN,
                      CGROUP_WEIGHT_MAX);
}
static uint64_t io_weight_to_blkio(uint64_t weight) {
    // High weights can meet at the top of the blkio scale. With defaults of 100 and 500 and a top
    // of 1000, each weight from 200 up becomes 1000, so blkio_weight_to_io cannot restore them.
    return std::clamp(weight * CGROUP_BLKIO_WEIGHT_DEFAULT / CGROUP_WEIGHT_DEFAULT, CGROUP_BLKIO_WEIGHT_MIN,
                      CGROUP_BLKIO_WEIGHT_MAX);
}
static uint64_t blkio_weight_to_io(uint64_t weight) {
    return std::clamp(weight * CGROUP_WEIGHT_DEFAULT / CGROUP_BLKIO_WEIGHT_DEFAULT, CGROUP_WEIGHT_MIN,
                      CGROUP_WEIGHT_MAX);
}
// That scheduler's scale ends at 1000; up to the default both are the same.
static uint64_t io_weight_to_bfq(uint64_t weight) {
    // Above the default the rest of the scale is squeezed linearly, so top maps to top. With
    // defaults of 100 and tops of 10000 and 1000, weight 1000 becomes 100 + 900 * 900 / 9900 =
    // 181. There is no clamp, so weight must not exceed CGROUP_WEIGHT_MAX.
    return weight <= CGROUP_WEIGHT_DEFAULT
               ? weight
               : CGROUP_BFQ_WEIGHT_DEFAULT + (weight - CGROUP_WEIGHT_DEFAULT) *
                                                 (CGROUP_BFQ_WEIGHT_MAX - CGROUP_BFQ_WEIGHT_DEFAULT) /
                                                 (CGROUP_WEIGHT_MAX - CGROUP_WEIGHT_DEFAULT);
}

// The value of the phase, else the ordinary one, else the default. All bits set means unset on every scale.
static uint64_t in_force(bool startup, uint64_t startup_value, uint64_t value, uint64_t otherwise) {
    // Outside the startup phase startup_value is ignored even when it is set. With 300 for startup
    // and 200 otherwise, the result is 300 during startup and 200 after it.
    return startup && startup_value != UINT64_MAX ? startup_value : value != UINT64_MAX ? value : otherwise;
}

// ---- Processors ----

usec_t cgroup_cpu_adjust_period(usec_t period, usec_t quota, usec_t resolution, usec_t max_period) {
    // The quota is a divisor in the next step, so zero must not get through.
    check(quota > 0);
    // The third candidate is the shortest period in which the quota still amounts to one
    // resolution step: 5000 us per second at a resolution of 1000 us needs 1000 * 1000000 / 5000 =
    // 200000 us. max_period is applied last and wins over all three.
    return std::min(std::max({period, resolution, resolution * USEC_PER_SEC / quota}), max_period);
}

// The kernel takes only periods from 1 ms to 1 s, and quotas of 1 ms at least.
static usec_t cpu_period(Unit *u, const CGroupContext *c) {
    // Without a quota the period limits nothing, so the default is used whatever period is
    // configured, and no clamping is reported.
    if (c->cpu_quota_per_sec_usec == USEC_INFINITY)
        return CGROUP_CPU_QUOTA_DEFAULT_PERIOD_USEC;
    const usec_t wanted = c->cpu_quota_period_usec == USEC_INFINITY ? CGROUP_CPU_QUOTA_DEFAULT_PERIOD_USEC
                                                                    : c->cpu_quota_period_usec;
    const usec_t period =
        cgroup_cpu_adjust_period(wanted, c->cpu_quota_per_sec_usec, USEC_PER_MSEC, USEC_PER_SEC);
    if (period != wanted) {
        // Settings are applied again and again, so only the first clamp of a unit is a warning.
        // The flag is kept in the unit, and later clamps go to the debug log.
        log_unit_full(u, u->cpu_period_clamp_warned ? LOG_DEBUG : LOG_WARNING,
                      "Clamping CPU interval for cpu.max: period is now %s", timespan_text(period, 1).text);
        u->cpu_period_clamp_warned = true;
    }
    return period;
}
static usec_t cpu_quota(const CGroupContext *c, usec_t period) {
    constexpr usec_t highest = (1ull << 44) - 1; // that the kernel takes
    usec_t quota;
    // Callers must deal with USEC_INFINITY first, as both do. A product too big for 64 bits would
    // exceed the highest value even after the division, so that value is the right answer for it.
    if (__builtin_mul_overflow(c->cpu_quota_per_sec_usec, period, &quota))
        return highest;
    // 200000 us per second over a period of 100000 us gives 20000 us. The lower bound matters when
    // the period has hit its cap of 1 s: 500 us per second would then give 500 and is raised to
    // 1000.
    return std::clamp(quota / USEC_PER_SEC, USEC_PER_MSEC, highest);
}

static bool has_cpu_weight(const CGroupContext *c) {
    // Either value is enough to make weights win over shares in both hierarchies, even if only the
    // one for startup is set.
    return c->cpu_weight != CGROUP_WEIGHT_INVALID || c->startup_cpu_weight != CGROUP_WEIGHT_INVALID;
}

static void apply_unified_cpu(Unit *u, const CGroupContext *c, ManagerState state, bool startup) {
    // Shares are looked at only when no weight is set. With neither, the default is written and
    // replaces what an earlier configuration left behind.
    uint64_t weight = CGROUP_WEIGHT_DEFAULT;
    if (has_cpu_weight(c))
        weight = cgroup_context_cpu_weight(c, state);
    else if (c->cpu_shares != CGROUP_CPU_SHARES_INVALID ||
             c->startup_cpu_shares != CGROUP_CPU_SHARES_INVALID) {
        const uint64_t shares =
            in_force(startup, c->startup_cpu_shares, c->cpu_shares, CGROUP_CPU_SHARES_DEFAULT);
        weight = cpu_shares_to_weight(shares);
        log_translation("Applying [Startup]CPUShares=%lu as [Startup]CPUWeight=%lu on %s", shares, weight,
                        empty_to_root(u->cgroup_path));
    }

    const char *idle = weight == CGROUP_WEIGHT_IDLE ? "1" : "0";
    // cpu.idle goes first because the kernel refuses cpu.weight while a group is idle: a group
    // that leaves that state needs its 0 before its weight.
    const int r = cg_set_attribute("cpu", u->cgroup_path, "cpu.idle", idle);
    // A missing file matters only when idle was asked for, since the 0 would have changed nothing.
    if (r < 0 && (r != -ENOENT || weight == CGROUP_WEIGHT_IDLE)) // older kernels have no such file
        log_unit_full_errno(u, write_failure_level(r), r, "Failed to set '%s' attribute on '%s' to '%s': %m",
                            "cpu.idle", empty_to_root(u->cgroup_path), idle);
    // Idle is a state of its own and no point on the weight scale, so cpu.weight is left alone.
    if (weight != CGROUP_WEIGHT_IDLE)
        set_attribute(u, "cpu", "cpu.weight", "%lu\n", weight);

    // cpu.max takes quota and period in one line, so both change in a single write. A fifth of a
    // processor at a period of 100 ms is written as 20000 100000.
    const usec_t period = cpu_period(u, c);
    if (c->cpu_quota_per_sec_usec == USEC_INFINITY)
        set_attribute(u, "cpu", "cpu.max", "max %lu\n", period);
    else
        set_attribute(u, "cpu", "cpu.max", "%lu %lu\n", cpu_quota(c, period), period);
}

static void apply_legacy_cpu(Unit *u, const CGroupContext *c, ManagerState state, bool startup) {
    uint64_t shares = in_force(startup, c->startup_cpu_shares, c->cpu_shares, CGROUP_CPU_SHARES_DEFAULT);
    // Shares are the native setting here, yet a configured weight overrules them, so a unit
    // follows the same setting in either hierarchy.
    if (has_cpu_weight(c)) {
        const uint64_t weight = cgroup_context_cpu_weight(c, state);
        shares = cpu_weight_to_shares(weight);
        log_translation("Applying [Startup]CPUWeight=%lu as [Startup]CPUShares=%lu on %s", weight, shares,
                        empty_to_root(u->cgroup_path));
    }
    set_attribute(u, "cpu", "cpu.shares", "%lu\n", shares);
    // This hierarchy keeps period and quota in two files, and -1 stands for no quota.
    const usec_t period = cpu_period(u, c);
    set_attribute(u, "cpu", "cpu.cfs_period_us", "%lu\n", period);
    if (c->cpu_quota_per_sec_usec == USEC_INFINITY)
        set_attribute(u, "cpu", "cpu.cfs_quota_us", "-1\n");
    else
        set_attribute(u, "cpu", "cpu.cfs_quota_us", "%lu\n", cpu_quota(c, period));
}

static void apply_cpuset(Unit *u, const CPUSet &startup_set, const CPUSet &set, bool startup,
                         const char *attribute) {
    // The startup set counts only if it was configured, which its non-null set pointer shows. If
    // no string can be made, the attribute keeps its old value.
    const OwnedString ranges(cpu_set_to_range_string(startup && startup_set.set ? &startup_set : &set));
    if (!ranges)
        log_oom();
    else
        (void) set_attribute_and_warn(u, "cpuset", attribute, ranges.get());
}

// ---- Disks ----

// The whole disk behind a device node, or behind the file system of a file.
static int lookup_block_device(const char *path, dev_t *ret) {
    // Numbers in the path are tried first, then the file itself. *ret is written only on success,
    // and failures are logged here, so callers simply skip the device.
    mode_t mode;
    dev_t device, holder = 0;
    int r = device_path_parse_major_minor(path, &mode, &device);
    if (r == -ENODEV) { // not a name made of numbers
        struct stat st;
        r = chase_and_stat(path, nullptr, CHASE_TO_LOOK, nullptr, &st);
        if (r < 0)
            return log_warning_errno(r, "Couldn't stat device '%s': %m", path);
        // st_rdev is the device a node stands for, st_dev the one that holds the file. The latter
        // is kept for paths that turn out to be no block device node.
        mode = st.st_mode;
        device = st.st_rdev;
        holder = st.st_dev;
    } else if (r < 0)
        return log_warning_errno(r, "Failed to parse major/minor from path '%s': %m", path);

    // Refused before the fallback below, which would otherwise take the file system that holds the
    // node for the wanted device.
    if (S_ISCHR(mode))
        return log_warning_errno(ENOTBLK, "Device node '%s' is a character device, but block device needed.",
                                 path);
    if (!S_ISBLK(mode)) {
        device = holder;
        // Major 0 marks a file system without a block device number of its own, as btrfs has. The
        // btrfs lookup then has to name the device; -ENOTTY, the usual answer to an unknown ioctl,
        // and 0 both end as -ENODEV.
        if (major(holder) == 0) {
            r = btrfs_get_block_device_at(AT_FDCWD, path, &device);
            if (r == -ENOTTY || r == 0) {
                log_warning("'%s' is not a block device node, and file system block device cannot be "
                            "determined or is not local.",
                            path);
                return -ENODEV;
            }
            if (r < 0)
                return log_warning_errno(
                    r, "Failed to determine block device backing btrfs file system '%s': %m", path);
        }
    }
    // Each round replaces the device by the one it rests on, until there is none. The step to the
    // whole disk comes after that, because only the lowest device can be a partition of the real
    // disk. Its result is not checked, so a failure there does not fail the lookup.
    while (block_get_originating(device, &device) >= 0)
        ;
    (void) block_get_whole_disk(device, &device);
    *ret = device;
    return 0;
}

static int set_bfq_weight(Unit *u, const char *controller, dev_t device, uint64_t io_weight) {
    char attribute[32], value[64];
    snprintf(attribute, sizeof attribute, "%s.bfq.weight", controller);
    const uint64_t weight = io_weight_to_bfq(io_weight);
    // Device 0 stands for the general weight of the group, written without a device number. A
    // looked-up disk has a major above 0.
    const bool per_device = major(device) > 0;
    if (per_device)
        snprintf(value, sizeof value, "%u:%u %lu\n", major(device), minor(device), weight);
    else
        snprintf(value, sizeof value, "%lu\n", weight);

    const int r = cg_set_attribute(controller, u->cgroup_path, attribute, value);
    // Only the form with a device is turned into -EOPNOTSUPP, since there the syntax itself may be
    // what the kernel rejects. The warning comes once per process, whatever the unit.
    if (r == -EINVAL && per_device) {
        static bool warned;
        if (!warned)
            log_unit_warning(u, "Kernel version does not accept per-device setting in %s.", attribute);
        warned = true;
        return -EOPNOTSUPP;
    }
    // Weights up to the default pass through unchanged and need no message.
    if (r >= 0 && weight != io_weight)
        log_unit_debug(u, "%sIO%sWeight=%lu scaled to %s=%lu", streq(controller, "blkio") ? "Block" : "",
                       per_device ? "Device" : "", io_weight, attribute, weight);
    return r;
}

// The group keeps what was written for a device, also when the setting is gone.
static void lift_device_limits(Unit *u, const char *controller, const char *attribute, const char *no_limit) {
    // Reads the attribute back and answers each device line with no_limit, so a line for 8:0 in
    // io.latency is followed by writing "8:0 target=max". An unreadable file has nothing to lift
    // and is passed over silently, as it may simply not exist under the current scheduler.
    OwnedString file, text;
    if (cg_get_path(controller, u->cgroup_path, attribute, Out(file)) < 0 ||
        read_full_virtual_file(file.get(), Out(text), nullptr) < 0)
        return;
    char *rest = text.get();
    // strsep cuts the buffer in place. A line that does not start with two numbers, such as the
    // default line of io.weight, is left alone.
    while (const char *line = strsep(&rest, "\n"))
        if (unsigned major, minor; sscanf(line, "%u:%u ", &major, &minor) == 2)
            set_attribute(u, controller, attribute, "%u:%u %s\n", major, minor, no_limit);
}

static void apply_io_device_weight(Unit *u, const char *path, uint64_t weight) {
    dev_t device;
    if (lookup_block_device(path, &device) < 0)
        return;
    // Both files are tried, each on its own scale. The result of io.weight decides, and the one
    // from bfq counts only if io.weight is not supported.
    const int bfq = set_bfq_weight(u, "io", device, weight);
    char value[64];
    const int length = snprintf(value, sizeof value, "%u:%u %lu\n", major(device), minor(device), weight);
    int r = cg_set_attribute("io", u->cgroup_path, "io.weight", value);
    if (r == -EOPNOTSUPP) // the scheduler that is in use decides which file is there
        r = bfq;
    if (r < 0)
        log_unit_full_errno(u, write_failure_level(r), r,
                            "Failed to set 'io[.bfq].weight' attribute on '%s' to '%.*s': %m",
                            empty_to_root(u->cgroup_path), length - 1, value);
}

static void apply_io_device_limit(Unit *u, const char *path,
                                  const uint64_t limits[_CGROUP_IO_LIMIT_TYPE_MAX]) {
    dev_t device;
    if (lookup_block_device(path, &device) < 0)
        return;
    // 24 bytes hold the 20 digits of the largest 64-bit number. A limit equal to the default of
    // its kind becomes max, the kernel's word for no limit.
    char texts[_CGROUP_IO_LIMIT_TYPE_MAX][24];
    for (size_t i = 0; i < _CGROUP_IO_LIMIT_TYPE_MAX; i++)
        snprintf(texts[i], sizeof texts[i], limits[i] == cgroup_io_limit_defaults[i] ? "max" : "%lu",
                 limits[i]);
    // All four keys are named in one line, so nothing of an older limit on this disk survives.
    set_attribute(u, "io", "io.max", "%u:%u rbps=%s wbps=%s riops=%s wiops=%s\n", major(device),
                  minor(device), texts[CGROUP_IO_RBPS_MAX], texts[CGROUP_IO_WBPS_MAX],
                  texts[CGROUP_IO_RIOPS_MAX], texts[CGROUP_IO_WIOPS_MAX]);
}

static void apply_io_device_latency(Unit *u, const char *path, usec_t target) {
    dev_t device;
    if (lookup_block_device(path, &device) < 0)
        return;
    // The kernel has a word for no target, so infinity must not reach it as a number.
    if (target == USEC_INFINITY)
        set_attribute(u, "io", "io.latency", "%u:%u target=max\n", major(device), minor(device));
    else
        set_attribute(u, "io", "io.latency", "%u:%u target=%lu\n", major(device), minor(device), target);
}

static void apply_blkio_device_weight(Unit *u, const char *path, uint64_t weight) {
    dev_t device;
    // A failed lookup has been logged already; the caller goes on with its next device.
    if (lookup_block_device(path, &device) >= 0)
        set_attribute(u, "blkio", "blkio.weight_device", "%u:%u %lu\n", major(device), minor(device), weight);
}

static void apply_blkio_device_limit(Unit *u, const char *path, uint64_t rbps, uint64_t wbps) {
    dev_t device;
    if (lookup_block_device(path, &device) < 0)
        return;
    // Reading and writing have separate files here, so one limit can take effect although the
    // other fails.
    set_attribute(u, "blkio", "blkio.throttle.read_bps_device", "%u:%u %lu\n", major(device), minor(device),
                  rbps);
    set_attribute(u, "blkio", "blkio.throttle.write_bps_device", "%u:%u %lu\n", major(device), minor(device),
                  wbps);
}

static bool has_io_settings(const CGroupContext *c) {
    // Accounting alone counts as well: with just io_accounting set, the BlockIO settings of the
    // unit are ignored. The apply functions for io and blkio all ask this, so they agree on which
    // family of settings rules.
    return c->io_accounting || c->io_weight != CGROUP_WEIGHT_INVALID ||
           c->startup_io_weight != CGROUP_WEIGHT_INVALID || c->io_device_weights || c->io_device_latencies ||
           c->io_device_limits;
}
static bool has_blockio_settings(const CGroupContext *c) {
    // Consulted only when has_io_settings has said no, so it never overrules the newer settings.
    return c->blockio_accounting || c->blockio_weight != CGROUP_BLKIO_WEIGHT_INVALID ||
           c->startup_blockio_weight != CGROUP_BLKIO_WEIGHT_INVALID || c->blockio_device_weights ||
           c->blockio_device_bandwidths;
}

// Where a device is named twice the newest item counts. It comes first in the list, so it is written last.
static auto io_weights(const CGroupContext *c) {
    return each_in_list_backwards<&CGroupIODeviceWeight::device_weights>(c->io_device_weights);
}
static auto io_limits(const CGroupContext *c) {
    return each_in_list<&CGroupIODeviceLimit::device_limits>(c->io_device_limits);
}
static auto blockio_weights(const CGroupContext *c) {
    return each_in_list_backwards<&CGroupBlockIODeviceWeight::device_weights>(c->blockio_device_weights);
}
static auto blockio_bandwidths(const CGroupContext *c) {
    return each_in_list<&CGroupBlockIODeviceBandwidth::device_bandwidths>(c->blockio_device_bandwidths);
}

static void apply_io(Unit *u, const CGroupContext *c, bool startup) {
    // The two families are never mixed. If neither is configured both flags are false, and the
    // function still writes the default weight and lifts old device entries.
    const bool own = has_io_settings(c), translated = !own && has_blockio_settings(c);
    uint64_t weight = in_force(startup, c->startup_io_weight, c->io_weight, CGROUP_WEIGHT_DEFAULT);
    if (translated) {
        const uint64_t old =
            in_force(startup, c->startup_blockio_weight, c->blockio_weight, CGROUP_BLKIO_WEIGHT_DEFAULT);
        weight = blkio_weight_to_io(old);
        log_translation("Applying [Startup]BlockIOWeight=%lu as [Startup]IOWeight=%lu", old, weight);
    }
    (void) set_bfq_weight(u, "io", 0, weight);
    // The word default makes this the weight of all devices that have no line of their own.
    set_attribute(u, "io", "io.weight", "default %lu\n", weight);

    // Lifting has to come before the new entries, which it would otherwise wipe out. It also runs
    // when no device is configured any more, so that removed settings lose their effect.
    lift_device_limits(u, "io", "io.weight", "default");
    lift_device_limits(u, "io", "io.bfq.weight", "default");
    lift_device_limits(u, "io", "io.max", "rbps=max wbps=max riops=max wiops=max");
    lift_device_limits(u, "io", "io.latency", "target=max");
    if (own) {
        for (const CGroupIODeviceWeight *w : io_weights(c))
            apply_io_device_weight(u, w->path, w->weight);
        for (const CGroupIODeviceLimit *l : io_limits(c))
            apply_io_device_limit(u, l->path, l->limits);
        for (const CGroupIODeviceLatency *l :
             each_in_list_backwards<&CGroupIODeviceLatency::device_latencies>(c->io_device_latencies))
            apply_io_device_latency(u, l->path, l->target_usec);
    }
    if (!translated)
        return;
    for (const CGroupBlockIODeviceWeight *w : blockio_weights(c)) {
        // Device weights are scaled like the weight of the group, so they keep their relation to
        // it unless a clamp or rounding steps in.
        const uint64_t device_weight = blkio_weight_to_io(w->weight);
        log_translation("Applying BlockIODeviceWeight=%lu as IODeviceWeight=%lu for %s", w->weight,
                        device_weight, w->path);
        apply_io_device_weight(u, w->path, device_weight);
    }
    for (const CGroupBlockIODeviceBandwidth *b : blockio_bandwidths(c)) {
        uint64_t limits[_CGROUP_IO_LIMIT_TYPE_MAX];
        // The older settings only know bytes per second. Starting from the defaults makes the two
        // limits on operations come out as max in apply_io_device_limit.
        std::copy_n(cgroup_io_limit_defaults, _CGROUP_IO_LIMIT_TYPE_MAX, limits);
        limits[CGROUP_IO_RBPS_MAX] = b->rbps;
        limits[CGROUP_IO_WBPS_MAX] = b->wbps;
        log_translation("Applying BlockIO{Read|Write}Bandwidth=%lu %lu as IO{Read|Write}BandwidthMax= for %s",
                        b->rbps, b->wbps, b->path);
        apply_io_device_limit(u, b->path, limits);
    }
}

static void apply_blkio_weights(Unit *u, const CGroupContext *c, bool startup) {
    // Mirror image of apply_io: BlockIO settings are native here, and any IO setting takes their
    // place completely.
    const bool translated = has_io_settings(c);
    uint64_t weight =
        in_force(startup, c->startup_blockio_weight, c->blockio_weight, CGROUP_BLKIO_WEIGHT_DEFAULT);
    if (translated) {
        const uint64_t io_weight =
            in_force(startup, c->startup_io_weight, c->io_weight, CGROUP_WEIGHT_DEFAULT);
        weight = io_weight_to_blkio(io_weight);
        log_translation("Applying [Startup]IOWeight=%lu as [Startup]BlockIOWeight=%lu", io_weight, weight);
    }
    (void) set_bfq_weight(u, "blkio", 0, weight);
    set_attribute(u, "blkio", "blkio.weight", "%lu\n", weight);

    // In this hierarchy a weight of 0 removes the entry of a device, which then follows the weight
    // of the group.
    lift_device_limits(u, "blkio", "blkio.weight_device", "0");
    if (!translated)
        for (const CGroupBlockIODeviceWeight *w : blockio_weights(c))
            apply_blkio_device_weight(u, w->path, w->weight);
    else
        for (const CGroupIODeviceWeight *w : io_weights(c)) {
            const uint64_t device_weight = io_weight_to_blkio(w->weight);
            log_translation("Applying IODeviceWeight=%lu as BlockIODeviceWeight=%lu for %s", w->weight,
                            device_weight, w->path);
            apply_blkio_device_weight(u, w->path, device_weight);
        }
}

static void apply_blkio_limits(Unit *u, const CGroupContext *c) {
    // A rate of 0 removes a throttle, so earlier limits are gone before the list is written.
    // Limits are kept apart from weights because cgroup_context_apply also wants them for the root
    // group of the host, where it skips the weights.
    for (const char *attribute : {"blkio.throttle.read_bps_device", "blkio.throttle.write_bps_device"})
        lift_device_limits(u, "blkio", attribute, "0");
    if (!has_io_settings(c)) {
        for (const CGroupBlockIODeviceBandwidth *b : blockio_bandwidths(c))
            apply_blkio_device_limit(u, b->path, b->rbps, b->wbps);
        return;
    }
    // Only the two byte rates are carried over, as they are what the throttle files written here
    // can express.
    for (const CGroupIODeviceLimit *l : io_limits(c)) {
        log_translation("Applying IO{Read|Write}Bandwidth=%lu %lu as BlockIO{Read|Write}BandwidthMax= for %s",
                        l->limits[CGROUP_IO_RBPS_MAX], l->limits[CGROUP_IO_WBPS_MAX], l->path);
        apply_blkio_device_limit(u, l->path, l->limits[CGROUP_IO_RBPS_MAX], l->limits[CGROUP_IO_WBPS_MAX]);
    }
}

// ---- Memory ----

static void apply_memory_limit(Unit *u, const char *attribute, uint64_t bytes) {
    // The largest value means no limit and has to be written as a word.
    if (bytes == CGROUP_LIMIT_MAX)
        set_attribute(u, "memory", attribute, "max\n");
    else
        set_attribute(u, "memory", attribute, "%lu\n", bytes);
}

static void apply_unified_memory(Unit *u, const CGroupContext *c, bool startup) {
    // These values stand for a unit without any of the newer memory settings: memory_limit is then
    // the only limit, and the others are open.
    uint64_t high = CGROUP_LIMIT_MAX, max = c->memory_limit, swap_max = CGROUP_LIMIT_MAX,
             zswap_max = CGROUP_LIMIT_MAX;
    if (unit_has_unified_memory_config(u)) {
        // Startup limits have flags of their own, so having no limit during startup can be asked
        // for and still overrides the ordinary value. in_force could not express that, since it
        // takes all bits set for unset.
        high = startup && c->startup_memory_high_set ? c->startup_memory_high : c->memory_high;
        max = startup && c->startup_memory_max_set ? c->startup_memory_max : c->memory_max;
        swap_max =
            startup && c->startup_memory_swap_max_set ? c->startup_memory_swap_max : c->memory_swap_max;
        zswap_max =
            startup && c->startup_memory_zswap_max_set ? c->startup_memory_zswap_max : c->memory_zswap_max;
    } else if (max != CGROUP_LIMIT_MAX)
        log_translation("Applying MemoryLimit=%lu as MemoryMax=", max);
    // Protection is not read straight from the context like the limits: helpers work out the value
    // for the unit, and for memory.low the phase goes into it.
    apply_memory_limit(u, "memory.min", unit_get_ancestor_memory_min(u));
    apply_memory_limit(u, "memory.low", unit_get_memory_low_in_force(u, startup));
    apply_memory_limit(u, "memory.high", high);
    apply_memory_limit(u, "memory.max", max);
    apply_memory_limit(u, "memory.swap.max", swap_max);
    apply_memory_limit(u, "memory.zswap.max", zswap_max);
    (void) set_attribute_and_warn(u, "memory", "memory.oom.group", c->memory_oom_group ? "1" : "0");
}

static void apply_legacy_memory(Unit *u, const CGroupContext *c) {
    uint64_t limit = c->memory_limit;
    // One newer memory setting is enough to put memory_limit aside, even if memory_max itself is
    // unlimited.
    if (unit_has_unified_memory_config(u)) {
        limit = c->memory_max;
        if (limit != CGROUP_LIMIT_MAX)
            log_translation("Applying MemoryMax=%lu as MemoryLimit=", limit);
    }
    // -1 lifts the limit here, where the unified files use the word max.
    if (limit == CGROUP_LIMIT_MAX)
        set_attribute(u, "memory", "memory.limit_in_bytes", "-1\n");
    else
        set_attribute(u, "memory", "memory.limit_in_bytes", "%lu\n", limit);
}

// ---- Tasks ----

// Only the kernel itself limits the root group, by settings that hold for everybody: whoever never asked for
// a limit leaves them alone.
static void apply_host_tasks_max(Unit *u, const CGroupContext *c) {
    Manager *m = u->manager;
    const bool limited = cgroup_tasks_max_isset(&c->tasks_max);
    // The flag sits in the manager and outlives this call. Once a limit has been asked for, a
    // later call without one puts TASKS_MAX back; before that, such a call touches nothing.
    if (limited)
        m->pid_max_sysctl_changed = true;
    if (!m->pid_max_sysctl_changed)
        return;
    const int r = procfs_tasks_set_limit(limited ? cgroup_tasks_max_resolve(&c->tasks_max) : TASKS_MAX);
    if (r < 0)
        log_unit_full_errno(u, write_failure_level(r), r, "Failed to write to tasks limit sysctls: %m");
}

static void apply_tasks_max(Unit *u, const CGroupContext *c) {
    // An unset limit is written as max and not skipped, so that an earlier limit goes away.
    if (cgroup_tasks_max_isset(&c->tasks_max))
        set_attribute(u, "pids", "pids.max", "%lu\n", cgroup_tasks_max_resolve(&c->tasks_max));
    else
        set_attribute(u, "pids", "pids.max", "max\n");
}

// Touches only the attributes of controllers named in apply_mask. Unless the mask is empty, the
// unit needs a context and a control group path, or the check fails. Nothing is returned: failed
// writes end in the log, and the caller cannot tell from here whether a setting took hold.
void cgroup_context_apply(Unit *u, CGroupMask apply_mask, ManagerState state) {
    check(u);
    if (!apply_mask)
        return;
    const CGroupContext *c = unit_get_cgroup_context(u);
    check(c && u->cgroup_path);

    // The top of the manager's tree belongs to whoever made it: most files are missing there, or not ours.
    const bool local_root = unit_has_name(u, SPECIAL_ROOT_SLICE), host_root = unit_has_host_root_cgroup(u);
    // Startup values hold while the system comes up and also while it goes down.
    const bool startup = IN_SET(state, MANAGER_INITIALIZING, MANAGER_STARTING, MANAGER_STOPPING);
    // Only a positive answer counts, so an error is treated like the legacy hierarchy.
    const bool unified = cg_all_unified() > 0;

    // Both functions take the same arguments, so the hierarchy merely selects which one is called.
    if (apply_mask & CGROUP_MASK_CPU && !local_root)
        (unified ? apply_unified_cpu : apply_legacy_cpu)(u, c, state, startup);
    if (apply_mask & CGROUP_MASK_CPUSET && !local_root) {
        apply_cpuset(u, c->startup_allowed_cpus, c->allowed_cpus, startup, "cpuset.cpus");
        apply_cpuset(u, c->startup_allowed_memory_nodes, c->allowed_memory_nodes, startup, "cpuset.mems");
    }
    if (apply_mask & CGROUP_MASK_IO && !local_root)
        apply_io(u, c, startup);
    if (apply_mask & CGROUP_MASK_BLKIO) {
        // Weights are skipped for the root slice, but throttling is still applied where that slice
        // is the root of the host. A root slice inside a container gets neither.
        if (!local_root)
            apply_blkio_weights(u, c, startup);
        if (host_root || !local_root)
            apply_blkio_limits(u, c);
    }
    if (apply_mask & CGROUP_MASK_MEMORY && !local_root) {
        if (unified)
            apply_unified_memory(u, c, startup);
        else
            apply_legacy_memory(u, c);
    }
    if (apply_mask & CGROUP_MASK_PIDS) {
        // The host's root is limited through kernel-wide settings, other units through pids.max. A
        // root slice that is not the host's root matches neither condition and stays as its
        // creator set it up.
        if (host_root)
            apply_host_tasks_max(u, c);
        if (!local_root)
            apply_tasks_max(u, c);
    }
    // These last two calls run for any mask that is not empty and for the root slice too, once the
    // attribute files have been dealt with.
    unit_install_bpf(u, apply_mask);
    unit_modify_nft_set(u, true);
}
