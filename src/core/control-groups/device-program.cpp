/*
 * Limits which devices the processes of a control group may open: with a BPF program on the
 * unified hierarchy, with lines in the legacy devices files otherwise. bpf_devices_install runs
 * the whole path for a unit. It begins a program with bpf_devices_cgroup_init, lets the allow_list
 * functions turn paths and driver names into rules, and has bpf_devices_apply_policy finish and
 * attach the result. That order is binding, since the rules use registers that the beginning fills
 * and jump to an end that the last step writes. Each rule passes through allow, which picks the
 * program or the file.
 */
#include "core/control-groups/device-program.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/layout.h"
#include "basic/files/device-paths.h"
#include "basic/files/line-reading.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/text/paths.h"
#include "basic/text/text-edit.h"
#include "core/control-groups/cgroup-paths.h"
#include "fundamental/check.h"
#include "fundamental/result.h"
#include "shared/confinement/bpf-instructions.h"

#include <fnmatch.h>
#include <optional>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

// The program reads what somebody wants to open into registers, compares it with one rule after the other,
// and jumps to its end when one fits.

namespace {

using namespace bpf;
// Context and Scratch share r1. The kernel passes the request in r1, and the first rule that tests
// permissions overwrites it, so everything must be read from it before any rule. The other four
// registers must keep their values through all rules.
constexpr Register Context = r1, Scratch = r1, Type = r2, Access = r3, Major = r4, Minor = r5;

// A rule cannot know how many instructions will follow it, so its last jump carries this mark
// until bpf_devices_apply_policy puts in the distance.
constexpr int TO_THE_END = 4096; // becomes the distance once that is known

// A device, all devices of a driver, or all of a type.
struct Rule {
    char type; // 'b' or 'c'
    // An empty number fits every device. A minor needs a major beside it, because write_line reads
    // the major whenever a minor is set.
    std::optional<unsigned> major, minor;
    CGroupDevicePermissions permissions;
};

int extend(BPFProgram *program, const bpf_insn *instructions, size_t n) {
    const int r = bpf_program_add_instructions(program, instructions, n);
    return r < 0 ? log_error_errno(r, "Extending device control BPF program failed: %m") : r;
}
template <size_t n> int extend(BPFProgram *program, const bpf_insn (&instructions)[n]) {
    return extend(program, instructions, n);
}

// Appends one rule as a block of tests. A test that fails jumps just behind the block, where the
// next rule begins. Character device 1:3 with read permission takes three instructions for the
// permissions, three for type, major and minor, and the final jump: seven, which is all that block
// can hold.
int add_instructions(BPFProgram *program, const Rule &rule) {
    if (!program)
        return 0;
    const int tests = 1 + rule.major.has_value() + rule.minor.has_value();
    bpf_insn block[7];
    size_t n = 0;
    if (rule.permissions != _CGROUP_DEVICE_PERMISSIONS_ALL) {
        // Keeps those requested bits that the rule grants and compares them with the request. If
        // reading and writing are wanted but only reading is granted, the two differ and the rule
        // is skipped. With all permissions granted there is nothing to test.
        block[n++] = move32(Scratch, Access);
        block[n++] = and32(Scratch, rule.permissions);
        block[n++] = jump_unless(Scratch, Access, tests + 1); // it asks for more
    }
    // Each test has one instruction less to skip than the one before. With three tests, the type
    // skips 3 (major, minor and the final jump), the major 2 and the minor 1.
    int left = tests;
    block[n++] = jump_unless(Type, rule.type == 'c' ? BPF_DEVCG_DEV_CHAR : BPF_DEVCG_DEV_BLOCK, left--);
    if (rule.major)
        block[n++] = jump_unless(Major, static_cast<int32_t>(*rule.major), left--);
    if (rule.minor)
        block[n++] = jump_unless(Minor, static_cast<int32_t>(*rule.minor), left--);
    block[n++] = jump(TO_THE_END);
    return extend(program, block, n);
}

// Missing files and trees that somebody else manages are nothing unusual in containers.
int file_failure_level(int error) {
    return IN_SET(error, -ENOENT, -EROFS, -EINVAL, -EACCES, -EPERM) ? LOG_DEBUG : LOG_WARNING;
}

// The legacy form of a rule, with a star for each number that is not set: block devices of major 8
// begin with "b 8:*", followed by the permissions.
int write_line(const char *cgroup_path, const Rule &rule) {
    char line[64], numbers[32] = "*:*";
    if (rule.minor)
        snprintf(numbers, sizeof numbers, "%u:%u", *rule.major, *rule.minor);
    else if (rule.major)
        snprintf(numbers, sizeof numbers, "%u:*", *rule.major);
    snprintf(line, sizeof line, "%c %s %s", rule.type, numbers,
             cgroup_device_permissions_to_string(rule.permissions));
    const int r = cg_set_attribute("devices", cgroup_path, "devices.allow", line);
    if (r < 0)
        log_full_errno(file_failure_level(r), r, "Failed to set devices.allow on %s: %m", cgroup_path);
    return r;
}

// Refuses empty permissions and values above the full set before anything is written. An error
// from cg_all_unified counts as not unified, so the file is used then.
int allow(BPFProgram *program, const char *cgroup_path, const Rule &rule) {
    if (rule.permissions <= 0 || rule.permissions > _CGROUP_DEVICE_PERMISSIONS_ALL)
        return -EINVAL;
    return cg_all_unified() > 0 ? add_instructions(program, rule) : write_line(cgroup_path, rule);
}

// The drivers of one type that the pattern fits. 1 when there is any.
int allow_drivers(BPFProgram *program, const char *cgroup_path, const char *pattern, char type,
                  CGroupDevicePermissions permissions) {
    const OwnedStream f(fopen("/proc/devices", "re"));
    if (!f)
        return log_warning_errno(errno, "Cannot open /proc/devices to resolve %s: %m", pattern);
    // The file has one section for each type, and an empty line ends the first. in_section holds
    // only between the wanted heading and that line, so a driver of the other type with the same
    // name does not count.
    bool any = false, in_section = false;
    for (OwnedString line;;) {
        const int r = read_line(f.get(), LONG_LINE_MAX, Out(line));
        if (r < 0)
            return log_warning_errno(r, "Failed to read /proc/devices: %m");
        if (r == 0)
            return any;
        if (streq(line.get(), type == 'c' ? "Character devices:" : "Block devices:")) {
            in_section = true;
            continue;
        }
        if (is_empty(line.get()))
            in_section = false;
        if (!in_section)
            continue;
        // The line is cut in place: "136 pts" becomes the number "136" and the name "pts". Both
        // pointers lead into line, so they are of no use after the next read.
        char *number = strstrip(line.get()), *end = number + strcspn(number, WHITESPACE);
        if (!*end)
            continue;
        *end = 0;
        unsigned major;
        if (safe_atou(number, &major) < 0 || major == 0 || fnmatch(pattern, skip_whitespace(end + 1), 0) != 0)
            continue;
        // A pattern may fit several drivers, so the search goes on. The match counts whatever
        // allow returns.
        any = true;
        (void) allow(program, cgroup_path, {type, major, {}, permissions});
    }
}

} // namespace

// With the automatic policy and no list, *ret is left untouched. A strict policy without a list
// gets a program with no instructions, since it will refuse every request without looking at it.
int bpf_devices_cgroup_init(BPFProgram **ret, CGroupDevicePolicy policy, bool allow_list) {
    // access_type holds the type of the device in its lower 16 bits and the wanted access in the
    // upper 16. Reading a character device gives 0x00020002, which splits into Type 2 and Access
    // 2.
    static constexpr bpf_insn read_request[] = {
        load32(Type, Context, offsetof(bpf_cgroup_dev_ctx, access_type)),
        and32(Type, 0xFFFF),
        load32(Access, Context, offsetof(bpf_cgroup_dev_ctx, access_type)),
        shift_right32(Access, 16),
        load32(Major, Context, offsetof(bpf_cgroup_dev_ctx, major)),
        load32(Minor, Context, offsetof(bpf_cgroup_dev_ctx, minor)),
    };
    check(ret);
    if (policy == CGROUP_DEVICE_POLICY_AUTO && !allow_list)
        return 0;
    OwnedBPFProgram program;
    TRY(bpf_program_new(BPF_PROG_TYPE_CGROUP_DEVICE, "cv_devices", Out(program)));
    if (policy == CGROUP_DEVICE_POLICY_CLOSED || allow_list)
        TRY(extend(program.get(), read_request));
    *ret = program.release();
    return 0;
}

// Allows exactly one device, with both numbers set. stat follows symbolic links, so a link to a
// device stands for that device.
int bpf_devices_allow_list_device(BPFProgram *prog, const char *cgroup_path, const char *node,
                                  CGroupDevicePermissions permissions) {
    check(cgroup_path);
    check(node);
    mode_t mode;
    dev_t device;
    const int r = device_path_parse_major_minor(node, &mode, &device);
    if (r == -ENODEV) { // not a name made of numbers
        struct stat st;
        if (stat(node, &st) < 0)
            return log_warning_errno(errno, "Couldn't stat device %s: %m", node);
        if (!S_ISCHR(st.st_mode) && !S_ISBLK(st.st_mode))
            return log_warning_errno(ENODEV, "%s is not a device.", node);
        mode = st.st_mode;
        device = st.st_rdev;
    } else if (r < 0)
        return log_warning_errno(r, "Couldn't parse major/minor from device path '%s': %m", node);
    return allow(prog, cgroup_path, {S_ISCHR(mode) ? 'c' : 'b', major(device), minor(device), permissions});
}

// Tries three readings of the name in turn: a star, a major number, a pattern for driver names.
// "136" allows that major with any minor, while "5000" is not below 4096 and is therefore compared
// with driver names.
int bpf_devices_allow_list_major(BPFProgram *prog, const char *cgroup_path, const char *name, char type,
                                 CGroupDevicePermissions permissions) {
    static constexpr unsigned n_majors = 1u << 12;
    check(cgroup_path);
    check(name);
    check(IN_SET(type, 'b', 'c'));
    unsigned major;
    if (streq(name, "*"))
        return allow(prog, cgroup_path, {type, {}, {}, permissions});
    if (safe_atou(name, &major) >= 0 && major < n_majors)
        return allow(prog, cgroup_path, {type, major, {}, permissions});
    if (TRY(allow_drivers(prog, cgroup_path, name, type, permissions)) == 0) {
        log_debug("Device allow list pattern \"%s\" did not match anything.", name);
        return -ENOENT;
    }
    return 0;
}

// Devices that do no harm and that every program expects.
int bpf_devices_allow_list_static(BPFProgram *prog, const char *cgroup_path) {
    int result = 0;
    // Keeps the first error but lets the loop go on, so one missing node does not cost the others
    // their rules.
    const auto note = [&](int r) { result = result < 0 ? result : r < 0 ? r : 0; };
    for (const char *node : {"/dev/null", "/dev/zero", "/dev/full", "/dev/random", "/dev/urandom", "/dev/tty",
                             "/dev/ptmx", "/run/corvane/inaccessible/chr", "/run/corvane/inaccessible/blk"})
        note(bpf_devices_allow_list_device(prog, cgroup_path, node, _CGROUP_DEVICE_PERMISSIONS_ALL));
    note(bpf_devices_allow_list_major(prog, cgroup_path, "pts", 'c',
                                      CGROUP_DEVICE_READ | CGROUP_DEVICE_WRITE));
    return result;
}

// Finishes the program, attaches it and, if prog_installed is given, moves it there and leaves
// *prog NULL. On failure the former program stays in its place. The end is appended to the
// instructions, so a program may pass through here only once.
int bpf_devices_apply_policy(BPFProgram **prog, CGroupDevicePolicy policy, bool allow_list,
                             const char *cgroup_path, BPFProgram **prog_installed) {
    check(prog);
    if (BPFProgram *program = *prog) {
        const bool deny_everything = policy == CGROUP_DEVICE_POLICY_STRICT && !allow_list;
        if (deny_everything)
            program->n_instructions = 0; // also those of a list that failed halfway
        else {
            // Reached when no rule fitted: the result 0 refuses, and the jump skips the set(r0, 1)
            // that is added below, landing on leave().
            TRY(extend(program, {set(r0, 0), jump(1)}));
            // The distance field of an instruction is a signed 16-bit number, so a longer program
            // could overflow it.
            if (program->n_instructions > INT16_MAX)
                return log_error_errno(E2BIG, "Too many device rules for cgroup %s.",
                                       empty_to_root(cgroup_path));
            // The target is the first instruction added after this loop. In a program of 20, a
            // mark at index 9 becomes 20 - 9 - 1 = 10, counted from index 10, and so leads to
            // index 20. Nothing may be added in between.
            for (size_t i = 0; i < program->n_instructions; i++)
                if (bpf_insn &insn = program->instructions[i];
                    insn.code == (BPF_JMP | BPF_JA) && insn.off == TO_THE_END)
                    insn.off = static_cast<int16_t>(program->n_instructions - i - 1);
        }
        TRY(extend(program, {set(r0, !deny_everything), leave()}));

        OwnedString path;
        int r = cg_get_path(MANAGER_HIERARCHY, cgroup_path, nullptr, Out(path));
        if (r < 0)
            return log_error_errno(r, "Failed to determine cgroup path: %m");
        // BPF_F_ALLOW_MULTI lets the new program stand beside the one already attached. While both
        // are there, a request must pass both.
        r = bpf_program_cgroup_attach(program, BPF_CGROUP_DEVICE, path.get(), BPF_F_ALLOW_MULTI);
        if (r < 0)
            return log_error_errno(r, "Attaching device control BPF program to cgroup %s failed: %m",
                                   empty_to_root(cgroup_path));
    }
    // The old program goes only now, so that there is no moment without one.
    if (prog_installed) {
        // This also happens when *prog is NULL: a unit that no longer has device rules loses its
        // former program here.
        bpf_program_free(*prog_installed);
        *prog_installed = *prog;
        *prog = nullptr;
    }
    return 0;
}

// ---- The programs of units ----

static int allow_device(BPFProgram *program, const char *cgroup_path, const CGroupDeviceAllow *a) {
    // "char-pts" leads to the name "pts" and the type 'c', because startswith returns what follows
    // the prefix.
    if (path_startswith(a->path, "/dev/"))
        return bpf_devices_allow_list_device(program, cgroup_path, a->path, a->permissions);
    if (const char *name = startswith(a->path, "block-"))
        return bpf_devices_allow_list_major(program, cgroup_path, name, 'b', a->permissions);
    if (const char *name = startswith(a->path, "char-"))
        return bpf_devices_allow_list_major(program, cgroup_path, name, 'c', a->permissions);
    log_debug("Ignoring device '%s' while writing cgroup attribute.", a->path);
    return -EINVAL;
}

// Where the kernel has no program for it, the rules are lines in a file, which starts from all or from
// nothing.
static void reset_device_file(Unit *u, const CGroupContext *c) {
    // An "a" means all devices, so this has to come before the rules, which then give back single
    // ones. Only the automatic policy without a list starts from everything.
    const bool deny = c->device_allow || c->device_policy != CGROUP_DEVICE_POLICY_AUTO;
    const int r = cg_set_attribute("devices", u->cgroup_path, deny ? "devices.deny" : "devices.allow", "a");
    if (r < 0)
        log_unit_full_errno(u, file_failure_level(r), r, "Failed to reset devices.allow/devices.deny: %m");
}

int bpf_devices_install(Unit *u) {
    check(u);
    const CGroupContext *c = unit_get_cgroup_context(u);
    const bool unified = cg_all_unified() > 0;
    if (!c || (!unified && unit_has_name(u, SPECIAL_ROOT_SLICE) && !unit_has_host_root_cgroup(u)))
        return 0;
    OwnedBPFProgram program;
    CGroupDevicePolicy policy = c->device_policy;
    if (unified) {
        const int r = bpf_devices_cgroup_init(Out(program), policy, c->device_allow);
        if (r < 0)
            return log_unit_warning_errno(u, r, "Failed to initialize device control bpf program: %m");
    } else
        reset_device_file(u, c);

    // Some of the harmless devices may be missing here: the others are allowed all the same.
    bool any =
        policy == CGROUP_DEVICE_POLICY_CLOSED || (policy == CGROUP_DEVICE_POLICY_AUTO && c->device_allow);
    if (any)
        (void) bpf_devices_allow_list_static(program.get(), u->cgroup_path);
    // Items without permissions are passed over, and one that fails does not stop the rest. A
    // single success is enough for the filter to count as matched.
    for (const CGroupDeviceAllow *a : each_in_list<&CGroupDeviceAllow::device_allow>(c->device_allow))
        if (a->permissions && allow_device(program.get(), u->cgroup_path, a) >= 0)
            any = true;
    // If a strict unit lists only a driver that does not exist, any stays false, and together with
    // the strict policy that makes bpf_devices_apply_policy refuse every device. Without a program
    // there is nothing to tighten.
    if (program && !any) {
        log_unit_warning_errno(u, ENODEV, "No devices matched by device filter.");
        policy = CGROUP_DEVICE_POLICY_STRICT; // nothing at all
    }

    const int r = bpf_devices_apply_policy(InOut(program), policy, any, u->cgroup_path,
                                           &u->programs.bpf_device_control_installed);
    if (r < 0) {
        static bool warned;
        log_full_errno(
            warned ? LOG_DEBUG : LOG_WARNING, r,
            "Unit %s configures device ACL, but the local system doesn't seem to support the BPF-based "
            "device controller.\nProceeding WITHOUT applying ACL (all devices will be accessible)!\n(This "
            "warning is only shown for the first loaded unit using device ACL.)",
            u->id);
        warned = true;
    }
    return r;
}

// Goes as far as loading a tiny program into the kernel, without attaching it. Lack of support
// gives 0; only an undetermined hierarchy gives an error.
static int probe_device_programs() {
    if (geteuid() != 0) {
        log_debug("Not enough privileges, BPF device control is not supported.");
        return 0;
    }
    int r = cg_unified_controller(MANAGER_HIERARCHY);
    if (r < 0)
        return log_error_errno(r, "Can't determine whether the unified hierarchy is used: %m");
    if (r == 0) {
        log_debug("Not running with unified cgroups, BPF device control is not supported.");
        return 0;
    }
    static constexpr bpf_insn trivial[] = {set(r0, 1), leave()};
    OwnedBPFProgram program;
    r = bpf_program_new(BPF_PROG_TYPE_CGROUP_DEVICE, "cv_devices", Out(program));
    if (r < 0)
        log_debug_errno(r,
                        "Can't allocate CGROUP DEVICE BPF program, BPF device control is not supported: %m");
    else if ((r = bpf_program_add_instructions(program.get(), trivial, 2)) < 0)
        log_debug_errno(
            r, "Can't add trivial instructions to CGROUP DEVICE BPF program, BPF device control is not "
               "supported: %m");
    else if ((r = bpf_program_load_kernel(program.get(), nullptr, 0)) < 0)
        log_debug_errno(
            r, "Can't load kernel CGROUP DEVICE BPF program, BPF device control is not supported: %m");
    return r >= 0;
}

// The answer is kept for the life of the process. An error leaves supported at -1, so the next
// call probes again.
int bpf_devices_supported() {
    static int supported = -1;
    if (supported < 0)
        supported = TRY(probe_device_programs());
    return supported;
}
