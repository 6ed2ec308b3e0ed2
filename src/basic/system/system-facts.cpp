/*
 * Answers questions about the running system from /proc, the control group tree and sysconf():
 * initrd or not, tasks, memory, processor time and pressure. The upper bounds for tasks and memory
 * are the lowest of what the kernel and the root control group allow, and the two scale functions
 * work on those results. A limit file that can't be read drops out of that comparison, while the
 * plain procfs readers return the error. Three answers are kept for later calls: the initrd state,
 * pressure support and the accounting mask.
 */
#include "basic/system/system-facts.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/group-names.h"
#include "basic/cgroup/layout.h"
#include "basic/cgroup/placement.h"
#include "basic/files/file-kinds.h"
#include "basic/files/file-reading.h"
#include "basic/files/file-writing.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/environment-block.h"
#include "basic/text/name-table.h"
#include "basic/text/text-edit.h"
#include "basic/text/word-split.h"
#include "fundamental/error-classes.h"
#include "fundamental/flags.h"
#include "fundamental/memory-blocks.h"
#include "fundamental/result.h"

#include <initializer_list>
#include <sys/utsname.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <linux/magic.h>

static constexpr NameTable<RuntimeScope, _RUNTIME_SCOPE_MAX> scopes{{
    {RUNTIME_SCOPE_SYSTEM, "system"},
    {RUNTIME_SCOPE_USER, "user"},
    {RUNTIME_SCOPE_GLOBAL, "global"},
}};
DEFINE_NAMES(runtime_scope, RuntimeScope, scopes);

static constexpr NameTable<RuntimeScope, _RUNTIME_SCOPE_MAX> scope_options{{
    {RUNTIME_SCOPE_SYSTEM, "--system"},
    {RUNTIME_SCOPE_USER, "--user"},
    {RUNTIME_SCOPE_GLOBAL, "--global"},
}};
const char *runtime_scope_cmdline_option_to_string(RuntimeScope scope) { return scope_options.name(scope); }

// -1 until the first call has looked. in_initrd_force() sets it and so skips the detection, or
// overrides what it found.
static int in_initrd_cached = -1;

// The variable wins over the file. An unset one, told by -ENXIO, passes quietly, and one that
// can't be parsed is logged; both then leave the answer to /etc/initrd-release.
static bool detect_initrd() {
    const int r = getenv_bool_secure("CORVANE_IN_INITRD");
    if (r >= 0)
        return r;
    if (r != -ENXIO)
        log_debug_errno(r, "Failed to parse $CORVANE_IN_INITRD, ignoring: %m");
    if (access("/etc/initrd-release", F_OK) >= 0)
        return true;
    if (errno != ENOENT)
        log_debug_errno(errno, "Failed to check if /etc/initrd-release exists, assuming it does not: %m");
    return false;
}

bool in_initrd(void) {
    if (in_initrd_cached < 0)
        in_initrd_cached = detect_initrd();
    return in_initrd_cached;
}

void in_initrd_force(bool value) { in_initrd_cached = value; }

bool session_id_valid(const char *id) { return !is_empty(id) && only_characters(id, LETTERS DIGITS); }

// Tasks

static int read_number(const char *path, uint64_t *ret) {
    OwnedString line;
    TRY(read_one_line_file(path, Out(line)));
    return safe_atollu(line.get(), ret);
}

int procfs_get_pid_max(uint64_t *ret) {
    check(ret);
    return read_number("/proc/sys/kernel/pid_max", ret);
}

int procfs_get_threads_max(uint64_t *ret) {
    check(ret);
    return read_number("/proc/sys/kernel/threads-max", ret);
}

// A limit of n needs PIDs up to n, so pid_max has to be at least n + 1: with pid_max at 32768, a
// limit of 32768 raises it to 32769. pid_max is never lowered here; for smaller limits threads-max
// does the work.
int procfs_tasks_set_limit(uint64_t limit) {
    if (limit == 0)
        return -EINVAL;
    limit = limit < 20 ? 20 : limit > TASKS_MAX ? TASKS_MAX : limit; // the bounds of threads-max

    uint64_t pid_max, threads_max;
    TRY(procfs_get_pid_max(&pid_max));
    if (limit > pid_max - 1) // 0 is no PID
        TRY(write_string_filef("/proc/sys/kernel/pid_max", WRITE_STRING_FILE_UNBUFFERED, "%lu", limit + 1));
    const int r =
        write_string_filef("/proc/sys/kernel/threads-max", WRITE_STRING_FILE_UNBUFFERED, "%lu", limit);
    if (r >= 0)
        return 0;
    // Without the right to write it may still be as wanted.
    TRY(procfs_get_threads_max(&threads_max));
    // What holds is the smaller of the two bounds. With threads-max 1000 and pid_max 32768, a wish
    // for 1000 is met already and gives 0; otherwise the error of the failed write goes back.
    return limit == (threads_max < pid_max - 1 ? threads_max : pid_max - 1) ? 0 : r;
}

int procfs_tasks_get_current(uint64_t *ret) {
    check(ret);
    OwnedString line;
    TRY(read_one_line_file("/proc/loadavg", Out(line)));
    // From "0.20 0.18 0.12 1/80 11206" this keeps "80", the count of all tasks, by cutting at the
    // first character that isn't a digit.
    char *total = strchr(line.get(), '/'); // running/all
    if (!total)
        return -EINVAL;
    total++;
    total[strspn(total, DIGITS)] = '\0';
    return safe_atollu(total, ret);
}

static uint64_t root_group_tasks_max() {
    OwnedString root;
    int r = cg_get_root_path(Out(root));
    if (r < 0) {
        log_debug_errno(r, "Failed to determine cgroup root path, ignoring: %m");
        return TASKS_MAX;
    }
    uint64_t limit;
    r = cg_get_attribute_as_uint64("pids", root.get(), "pids.max", &limit);
    if (r < 0) {
        if (r != -ENODATA)
            log_debug_errno(r, "Failed to read pids.max attribute of root cgroup, ignoring: %m");
        return TASKS_MAX;
    }
    return limit > 0 ? limit : TASKS_MAX; // nobody starts anything just now, however much there may be
}

uint64_t system_tasks_max(void) {
    // These stand in when a file can't be read: TASKS_MAX bounds nothing, and 0 marks pid_max as
    // unknown, so that 1 isn't subtracted from it, which would wrap around.
    uint64_t threads_max = TASKS_MAX, pid_max = 0;
    int r = procfs_get_threads_max(&threads_max);
    if (r < 0)
        log_debug_errno(r, "Failed to read kernel.threads-max, ignoring: %m");
    r = procfs_get_pid_max(&pid_max);
    if (r < 0)
        log_debug_errno(r, "Failed to read kernel.pid_max, ignoring: %m");

    uint64_t max = TASKS_MAX;
    for (const uint64_t limit : {threads_max, pid_max > 0 ? pid_max - 1 : TASKS_MAX, root_group_tasks_max()})
        max = limit < max ? limit : max;
    return max;
}

// Gives value/max of the tasks, rounded down: 20 of 100 with 32767 tasks is 655340 / 100 = 6553. A
// value equal to max needs no product; elsewhere a product that overflows gives UINT64_MAX.
uint64_t system_tasks_max_scale(uint64_t value, uint64_t max) {
    check(max > 0);
    if (value == 0)
        return 0;
    const uint64_t all = system_tasks_max();
    check(all > 0);
    uint64_t product;
    return value == max ? all : multiply_fits(value, all, &product) ? product / max : UINT64_MAX;
}

// Memory

// The limit that the root control group has in a container; UINT64_MAX for none.
static uint64_t root_group_memory_max() {
    OwnedString root, value;
    int r = cg_get_root_path(Out(root));
    if (r < 0) {
        log_debug_errno(r, "Failed to determine root cgroup, ignoring cgroup memory limit: %m");
        return UINT64_MAX;
    }
    const int unified = cg_all_unified();
    if (unified < 0) {
        log_debug_errno(unified, "Failed to determine root unified mode, ignoring cgroup memory limit: %m");
        return UINT64_MAX;
    }
    const char *attribute = unified ? "memory.max" : "memory.limit_in_bytes";
    r = cg_get_attribute("memory", root.get(), attribute, Out(value));
    // The real root group of a unified hierarchy has no memory.max, so a missing file is as normal
    // as "max" and isn't logged.
    if (unified && (r == -ENOENT || (r >= 0 && streq(value.get(), "max"))))
        return UINT64_MAX;
    if (r < 0) {
        log_debug_errno(r, "Failed to read %s cgroup attribute, ignoring cgroup memory limit: %m", attribute);
        return UINT64_MAX;
    }
    uint64_t limit;
    r = safe_atollu(value.get(), &limit);
    if (r < 0) {
        log_debug_errno(r, "Failed to parse cgroup memory limit '%s', ignoring: %m", value.get());
        return UINT64_MAX;
    }
    return limit;
}

// Rounds a group limit down to whole pages: 10000 bytes with pages of 4096 give 8192. A limit at
// or above the machine's memory changes nothing, which covers UINT64_MAX, too.
uint64_t physical_memory(void) {
    const long pages = sysconf(_SC_PHYS_PAGES);
    check(pages > 0);
    const uint64_t page = page_size();
    const uint64_t machine = static_cast<uint64_t>(pages) * page;
    const uint64_t limit = root_group_memory_max();
    return limit < machine ? limit / page * page : machine;
}

uint64_t physical_memory_scale(uint64_t value, uint64_t max) {
    check(max > 0);
    if (value == 0)
        return 0;
    const uint64_t all = physical_memory();
    if (value == max)
        return all;
    // Counting in pages keeps the first product small and the result a whole number of pages. For
    // 1 of 3 with 2097152 pages of 4096 bytes, the division leaves 699050 pages, which is
    // 2863308800 bytes. Overflow in either product gives UINT64_MAX.
    const uint64_t page = page_size(), pages = all / page;
    check(pages > 0);
    uint64_t share;
    return multiply_fits(value, pages, &share) && multiply_fits(share / max, page, &share) ? share
                                                                                           : UINT64_MAX;
}

// Takes the form that /proc/meminfo uses: "  16384 kB" gives 16777216. Whitespace before the unit
// is required, and nothing may follow it.
int convert_meminfo_value_to_uint64_bytes(const char *text, uint64_t *ret) {
    check(text);
    check(ret);
    text = skip_whitespace(text);
    const size_t digits = strspn(text, DIGITS);
    const char *unit = skip_whitespace(text + digits);
    if (digits == 0 || unit == text + digits || !streq(unit, "kB"))
        return -EINVAL;
    const OwnedString number = TRY_NEW(OwnedString(strndup(text, digits)));
    uint64_t kilobytes;
    TRY(safe_atollu_full(number.get(), 10, &kilobytes));
    if (kilobytes == UINT64_MAX)
        return -EINVAL;
    return multiply_fits(kilobytes, uint64_t{1024}, ret) ? 0 : -EOVERFLOW;
}

int procfs_memory_get(uint64_t *ret_total, uint64_t *ret_used) {
    const OwnedStream file(fopen("/proc/meminfo", "re"));
    if (!file)
        return -errno;
    // UINT64_MAX means not found yet. A converted value is a multiple of 1024, so it can't be
    // mistaken for that.
    uint64_t total = UINT64_MAX, available = UINT64_MAX;
    while (total == UINT64_MAX || available == UINT64_MAX) {
        OwnedString line;
        if (TRY(read_line(file.get(), LONG_LINE_MAX, Out(line))) == 0)
            return -EINVAL;
        if (const char *value = first_word(line.get(), "MemTotal:"))
            TRY(convert_meminfo_value_to_uint64_bytes(value, &total));
        else if ((value = first_word(line.get(), "MemAvailable:")))
            TRY(convert_meminfo_value_to_uint64_bytes(value, &available));
    }
    if (total < available)
        return -EINVAL;
    if (ret_total)
        *ret_total = total;
    if (ret_used)
        *ret_used = total - available;
    return 0;
}

// Processors

static uint64_t greatest_common_divisor(uint64_t a, uint64_t b) {
    while (b > 0) {
        const uint64_t rest = a % b;
        a = b;
        b = rest;
    }
    return a;
}

int procfs_cpu_get_usage(uint64_t *ret) {
    check(ret);
    OwnedString line;
    TRY(read_one_line_file("/proc/stat", Out(line)));
    const char *values = first_word(line.get(), "cpu");
    if (!values)
        return -EINVAL;
    // Time that guests used is part of the first two already.
    uint64_t user, nice, system, irq, softirq;
    // The two skipped fields are idle time and waiting for I/O. They don't count as conversions,
    // hence 5.
    if (sscanf(values, "%lu %lu %lu %*u %*u %lu %lu", &user, &nice, &system, &irq, &softirq) != 5)
        return -EINVAL;

    const long setting = sysconf(_SC_CLK_TCK);
    if (setting < 0)
        return -errno;
    check(setting > 0);
    const uint64_t ticks = static_cast<uint64_t>(setting);
    // Reducing the fraction first keeps the product smaller. With 100 ticks a second, a tick is
    // worth 10000000 over 1; with 1024 it is 1953125 over 2, so 3 ticks give 2929687.5, rounded up
    // to 2929688.
    const uint64_t divisor = greatest_common_divisor(NSEC_PER_SEC, ticks);
    const uint64_t scaled = (user + nice + system + irq + softirq) * (NSEC_PER_SEC / divisor);
    const uint64_t per = ticks / divisor;
    *ret = scaled / per + (scaled % per != 0);
    return 0;
}

// Pressure

int is_pressure_supported(void) {
    // Kept per thread, so no locking is needed. An error that doesn't mean missing support is
    // returned without being kept, and the next call tries again.
    static thread_local int cached = -1;
    if (cached >= 0)
        return cached;
    for (const char *path : {"/proc/pressure/cpu", "/proc/pressure/io", "/proc/pressure/memory"}) {
        OwnedString nothing; // the files can be there and refuse to be read
        const int r = read_virtual_file(path, 0, Out(nothing), nullptr);
        if (r == -ENOENT || (r < 0 && ERRNO_IS_NOT_SUPPORTED(r)))
            return cached = 0;
        if (r < 0)
            return r;
    }
    return cached = 1;
}

// Takes fields such as "avg10=0.22 avg60=0.17 avg300=1.11 total=58761459" in any order. A repeated
// field or a missing one gives -EINVAL, while an unknown word is passed over.
static int parse_pressure(const char *text, ResourcePressure *ret) {
    struct Field {
        const char *prefix;
        uint64_t ResourcePressure::*value;
        int (*parse)(const char *text, uint64_t *ret);
        bool seen;
    } fields[] = {
        {"avg10=", &ResourcePressure::avg10, parse_loadavg_fixed_point, false},
        {"avg60=", &ResourcePressure::avg60, parse_loadavg_fixed_point, false},
        {"avg300=", &ResourcePressure::avg300, parse_loadavg_fixed_point, false},
        {"total=", &ResourcePressure::total, safe_atollu, false},
    };
    for (;;) {
        OwnedString word;
        if (TRY(extract_first_word(&text, Out(word))) == 0)
            break;
        for (Field &field : fields)
            if (const char *value = startswith(word.get(), field.prefix)) {
                if (field.seen)
                    return -EINVAL;
                field.seen = true;
                // Fields are stored as they are read, so a failure can leave ret half filled;
                // read_resource_pressure() therefore passes a local variable.
                TRY(field.parse(value, &(ret->*field.value)));
            }
    }
    for (const Field &field : fields)
        if (!field.seen)
            return -EINVAL;
    return 0;
}

int read_resource_pressure(const char *path, PressureType type, ResourcePressure *ret) {
    check(path);
    check(IN_SET(type, PRESSURE_TYPE_SOME, PRESSURE_TYPE_FULL));
    check(ret);
    const OwnedStream file(fopen(path, "re"));
    if (!file)
        return -errno;
    for (;;) {
        OwnedString line;
        // Some kernels write no "full" line for the processor, so a missing line has an error of
        // its own.
        if (TRY(read_line(file.get(), LONG_LINE_MAX, Out(line))) == 0)
            return -ENODATA;
        const char *values = first_word(line.get(), type == PRESSURE_TYPE_SOME ? "some" : "full");
        if (!values)
            continue;
        ResourcePressure pressure;
        TRY(parse_pressure(values, &pressure));
        *ret = pressure;
        return 0;
    }
}

// Control groups

bool is_cgroup_fs(const struct statfs *status) {
    return is_fs_type(status, CGROUP_SUPER_MAGIC) || is_fs_type(status, CGROUP2_SUPER_MAGIC);
}

bool fd_is_cgroup_fs(int fd) {
    struct statfs status;
    return fstatfs(fd, &status) >= 0 && is_cgroup_fs(&status);
}

// Without control groups there is nothing to account for, and the next call may find some.
CGroupMask get_cpu_accounting_mask(void) {
    static CGroupMask cached = CGROUP_MASK_ALL; // not known yet
    if (cached == CGROUP_MASK_ALL) {
        const int unified = cg_all_unified();
        if (unified < 0)
            return CGROUP_MASK_CPUACCT;
        struct utsname kernel;
        check(uname(&kernel) >= 0);
        // Since then all groups of the unified hierarchy count by themselves.
        const bool counts_always = strverscmp_improved(kernel.release, "4.15") >= 0;
        // A hierarchy that isn't unified needs the cpuacct controller, a unified one before 4.15
        // the cpu controller, and a later one none, which is the empty mask. None of these equals
        // CGROUP_MASK_ALL, so the mark for unknown stays unambiguous.
        cached = !unified ? CGROUP_MASK_CPUACCT : counts_always ? CGroupMask{} : CGROUP_MASK_CPU;
    }
    return cached;
}

// An empty mask means that no controller has to be turned on. The answer is false as well while
// the kind of hierarchy can't be determined.
bool cpu_accounting_is_cheap(void) { return get_cpu_accounting_mask() == 0; }
