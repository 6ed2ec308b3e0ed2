/*
 * Prints trees of control groups with their processes to standard output, from two sources. For
 * the kernel's view it walks the cgroup directories: each group shows its own processes and then
 * its subgroups, which come back to the same function with a longer prefix. For the service
 * manager's view it gets one flat list by a bus call, sorts it by group and cuts it into ever
 * smaller runs, one per subgroup. The functions between them find the path at which a tree should
 * begin. Widths shrink with the depth so that lines still fit the terminal.
 */
#include "shared/bus/process-trees.h"

#include "basic/cgroup/attributes.h"
#include "basic/cgroup/group-names.h"
#include "basic/cgroup/layout.h"
#include "basic/cgroup/members.h"
#include "basic/cgroup/placement.h"
#include "basic/files/environment-files.h"
#include "basic/files/extended-attributes.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/process/process-facts.h"
#include "basic/system/host-names.h"
#include "basic/terminal/display-glyphs.h"
#include "basic/terminal/terminal-output.h"
#include "basic/text/display-text.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "basic/units/unit-names.h"
#include "fundamental/result.h"
#include "shared/bus/bus-connecting.h"
#include "shared/bus/bus-locators.h"

#include <algorithm>
#include <span>
#include <stdio.h>

// What a command gets when the prefix and the PID leave too little room.
constexpr size_t COMMAND_COLUMNS_MIN = 20;

// ---- Lines ----

static int number_width(pid_t pid) { return snprintf(nullptr, 0, "%i", pid); }

static const char *branch(bool more) { return special_glyph(more ? GLYPH_TREE_FORK : GLYPH_TREE_LAST); }
// Lines below an entry repeat its column: a bar if siblings follow further down, a gap if it was
// the last.
static OwnedString prefix_below(const char *prefix, bool more) {
    return strjoin(prefix, special_glyph(more ? GLYPH_TREE_BAR : GLYPH_TREE_GAP));
}

static void print_process(const char *prefix, const char *mark, int width, pid_t pid, const char *command) {
    printf("%s%s%s%*i %s%s\n", prefix, mark, if_colored(ansi_grey()), width, pid, command,
           if_colored(ANSI_NORMAL));
}

// ---- As the kernel has them ----

namespace {

struct PidList {
    OwnedBlock<pid_t> pids;
    size_t count = 0;

    int add(pid_t pid) { return greedy_append(*InOut(pids), count, pid) ? 0 : -ENOMEM; }
    // The kernel promises neither order nor uniqueness for cgroup.procs. Read as 7, 3, 7, the list
    // becomes 3, 7 with a count of 2.
    void sort_and_drop_duplicates() {
        std::sort(pids.get(), pids.get() + count);
        count = static_cast<size_t>(std::unique(pids.get(), pids.get() + count) - pids.get());
    }
};

enum class Kind { Members, Extra };

} // namespace

static void print_pids(PidList &list, const char *prefix, size_t n_columns, Kind kind, bool more,
                       OutputFlags flags) {
    if (list.count == 0)
        return;
    list.sort_and_drop_duplicates();
    // The list is sorted, so the last PID is the highest and has the most digits.
    const int width = number_width(list.pids[list.count - 1]);
    // Two columns for the mark in front and one for the space behind the number.
    const size_t before = static_cast<size_t>(width) + 3;
    // With 80 columns and a PID of five digits, 72 are left for the command. The comparison comes
    // first because the unsigned subtraction would wrap around on a narrow terminal.
    const size_t room = flags & OUTPUT_FULL_WIDTH ? SIZE_MAX
                        : n_columns > before      ? n_columns - before
                                                  : COMMAND_COLUMNS_MIN;
    const OwnedString bullet = strjoin(special_glyph(GLYPH_POINTER), " ");
    for (size_t i = 0; i < list.count; i++) {
        OwnedString command;
        (void) pid_get_cmdline(list.pids[i], room, PROCESS_CMDLINE_COMM_FALLBACK | PROCESS_CMDLINE_USE_LOCALE,
                               Out(command));
        // A member gets the closing branch only if it is the last one and no subgroup follows.
        // Processes from elsewhere are not part of the tree and get a bullet.
        print_process(prefix,
                      kind == Kind::Extra ? or_empty(bullet.get()) : branch(more || i + 1 < list.count),
                      width, list.pids[i], or_none(command.get()));
    }
}

static int read_members(const char *directory, OutputFlags flags, PidList &ret) {
    OwnedString path = TRY_NEW(path_join(directory, "cgroup.procs"));
    const OwnedStream f(fopen(path.get(), "re"));
    if (!f)
        return -errno;
    for (;;) {
        pid_t pid;
        const int r = cg_read_pid(f.get(), &pid);
        if (r == 0 || r == -EOPNOTSUPP) // a group of threads has no processes to list
            return 0;
        TRY(r);
        // A process counts as a kernel thread only on a clear yes. If the check fails, for example
        // because the process has just ended, it stays in the list.
        if ((flags & OUTPUT_KERNEL_THREADS) || pid_is_kernel_thread(pid) <= 0)
            TRY(ret.add(pid));
    }
}

static void show_members(const char *directory, const char *prefix, size_t n_columns, bool more,
                         OutputFlags flags) {
    PidList members;
    // A group whose members cannot be read shows none, and the tree goes on with its subgroups.
    if (read_members(directory, flags, members) >= 0)
        print_pids(members, prefix, n_columns, Kind::Members, more, flags);
}

static int show_attributes(int fd, const char *path, const char *prefix, bool more) {
    OwnedString names;
    const int r = listxattr_at_malloc(fd, nullptr, 0, Out(names));
    if (r < 0) {
        log_debug_errno(r, "Failed to enumerate xattrs on '%s', ignoring: %m", path);
        return 0;
    }
    for (const char *name : each_nulstr(names.get())) {
        // Attributes from other namespaces are left out.
        if (!startswith(name, "user.") && !startswith(name, "trusted."))
            continue;
        OwnedString value;
        const int length = getxattr_at_malloc(fd, nullptr, name, 0, Out(value));
        if (length < 0) {
            log_debug_errno(length, "Failed to read xattr '%s' off '%s', ignoring: %m", name, path);
            continue;
        }
        // A value is a run of bytes with a length and may contain NUL or control characters, so
        // its length is passed along and the text is escaped for the terminal.
        const OwnedString name_text = TRY_NEW(OwnedString(cescape(name))),
                          value_text =
                              TRY_NEW(OwnedString(cescape_length(value.get(), static_cast<size_t>(length))));
        printf("%s%s%s %s%s%s: %s\n", prefix, more ? special_glyph(GLYPH_TREE_BAR) : "  ",
               special_glyph(GLYPH_RIGHT), if_colored(ANSI_BLUE), name_text.get(), if_colored(ANSI_NORMAL),
               value_text.get());
    }
    return 0;
}

static int show_name(const char *path, const char *prefix, bool more, OutputFlags flags) {
    const OwnedFd fd(open(path, O_PATH | O_CLOEXEC));
    if (!fd)
        return log_debug_errno(errno, "Failed to open cgroup '%s', ignoring: %m", path);
    // A negative result is logged and then treated like 0: the name is printed without the mark
    // for delegation.
    const int delegated = cg_is_delegated_fd(fd.get());
    if (delegated < 0)
        log_debug_errno(delegated, "Failed to check if cgroup is delegated, ignoring: %m");

    OwnedString name;
    int r = path_extract_filename(path, Out(name));
    if (r < 0)
        return log_error_errno(r, "Failed to extract filename from cgroup path: %m");
    printf("%s%s", prefix, branch(more));
    if (delegated > 0)
        printf("%s%s%s %s%s%s", if_colored(ansi_underline()), cg_unescape(name.get()),
               if_colored(ANSI_NORMAL), if_colored(ANSI_HIGHLIGHT), special_glyph(GLYPH_ELLIPSIS),
               if_colored(ANSI_NORMAL));
    else
        printf("%s", cg_unescape(name.get()));

    if (flags & OUTPUT_CGROUP_ID) {
        uint64_t id;
        r = cg_path_get_cgroupid(path, &id);
        if (r < 0)
            log_debug_errno(r, "Failed to determine cgroup ID of %s, ignoring: %m", path);
        else
            printf(" %s(#%lu)%s", if_colored(ansi_grey()), id, if_colored(ANSI_NORMAL));
    }
    // Ends the line of the name, as attributes follow on lines of their own.
    putchar('\n');
    return flags & OUTPUT_CGROUP_XATTRS ? show_attributes(fd.get(), path, prefix, more) : 0;
}

static int show_subgroup(const char *path, const char *prefix, size_t n_columns, bool more,
                         OutputFlags flags) {
    TRY(show_name(path, prefix, more, flags));
    // The next level gets two columns less, 78 after 80, but at least 1, because 0 would make it
    // ask for the terminal width again. Its result is dropped on purpose: a group may vanish while
    // the tree is printed, and its siblings should still appear.
    const OwnedString below = TRY_NEW(prefix_below(prefix, more));
    (void) show_cgroup_by_path(path, below.get(), n_columns > 3 ? n_columns - 2 : 1, flags);
    return 0;
}

// Reads one subgroup ahead, since the branch of an entry depends on whether another follows. With
// subgroups a and b, reading a prints the group's own processes and holds a back, reading b prints
// a with a fork, and the end of the directory prints b as the last.
int show_cgroup_by_path(const char *path, const char *prefix, size_t n_columns, OutputFlags flags) {
    check(path);
    if (n_columns == 0)
        n_columns = columns();
    prefix = or_empty(prefix);
    OwnedString directory_path;
    TRY(cg_mangle_path(path, Out(directory_path)));
    const OwnedDirectory directory(opendir(directory_path.get()));
    if (!directory)
        return -errno;

    // Only the one after it tells whether a group is the last.
    OwnedString waiting;
    for (;;) {
        OwnedString name;
        if (TRY(cg_read_subgroup(directory.get(), Out(name))) == 0)
            break;
        OwnedString subgroup = TRY_NEW(path_join(directory_path.get(), name.get()));
        // Only a clear yes hides a group; if its state cannot be found out, it is shown.
        if (!(flags & OUTPUT_SHOW_ALL) && cg_is_empty_recursive(nullptr, subgroup.get()) > 0)
            continue;
        // Nothing is waiting when the first visible subgroup turns up, so this is the one moment
        // to print the group's own processes, with more to follow.
        if (waiting)
            TRY(show_subgroup(waiting.get(), prefix, n_columns, true, flags));
        else
            show_members(directory_path.get(), prefix, n_columns, true, flags);
        waiting = static_cast<OwnedString &&>(subgroup);
    }
    if (waiting)
        return show_subgroup(waiting.get(), prefix, n_columns, false, flags);
    // No subgroup was visible, so the group's own processes end the tree.
    show_members(directory_path.get(), prefix, n_columns, false, flags);
    return 0;
}

int show_cgroup(const char *controller, const char *path, const char *prefix, size_t n_columns,
                OutputFlags flags) {
    check(path);
    OwnedString directory;
    TRY(cg_get_path(controller, path, nullptr, Out(directory)));
    return show_cgroup_by_path(directory.get(), prefix, n_columns, flags);
}

// The tree already covers extra processes inside the path, so only those from other groups are
// listed behind it.
int show_cgroup_and_extra(const char *controller, const char *path, const char *prefix, size_t n_columns,
                          const pid_t extra_pids[], unsigned n_extra_pids, OutputFlags flags) {
    check(path);
    check(extra_pids || n_extra_pids == 0);
    TRY(show_cgroup(controller, path, prefix, n_columns, flags));
    PidList others;
    for (unsigned i = 0; i < n_extra_pids; i++) {
        OwnedString group;
        const int r = cg_pid_get_path(controller, extra_pids[i], Out(group));
        if (r == -ESRCH) // it has just ended
            continue;
        TRY(r);
        if (!path_startswith(group.get(), path))
            TRY(others.add(extra_pids[i]));
    }
    // A width of 0 has to be resolved here, because print_pids() takes the number as it is and
    // would fall back to the minimum.
    print_pids(others, or_empty(prefix), n_columns ? n_columns : columns(), Kind::Extra, false, flags);
    return 0;
}

// ---- Where trees begin ----

int show_cgroup_get_unit_path_and_warn(cv_bus *bus, const char *unit, char **ret) {
    check(bus && unit && ret);
    const OwnedString object(unit_dbus_path_from_name(unit));
    if (!object)
        return log_oom();
    BusError error;
    const int r =
        cv_bus_get_property_string(bus, bus_corvane_mgr->destination, object.get(),
                                   unit_dbus_interface_from_name(unit), "ControlGroup", &error, ret);
    return r < 0 ? log_error_errno(r, "Failed to query unit control group path: %s",
                                   BusErrorText(&error, r).text)
                 : 0;
}

// A machine runs in a scope unit, which its record under /run names. The control group of that
// scope is where the machine's tree begins.
static int get_machine_root(const char *machine, OwnedString *ret) {
    // The name becomes part of a file name below, so it is checked first.
    if (!hostname_is_valid(machine, HostnameValidFlags{}))
        return log_error_errno(synthetic_errno(EINVAL), "Machine name is not valid: %s", machine);
    const OwnedString record = strjoin("/run/corvane/machines/", machine);
    if (!record)
        return log_oom();
    OwnedString scope;
    int r = parse_env_file(nullptr, record.get(), "SCOPE", InOut(scope));
    // Reading a record without SCOPE succeeds but leaves the text null. This makes it a failure
    // here, before the null could reach the check() on the unit name.
    if (r >= 0 && !scope)
        r = -ENODATA;
    if (r < 0)
        return log_error_errno(r, "Failed to load machine data: %m");
    OwnedBus bus;
    r = bus_connect_transport_corvane(BUS_TRANSPORT_LOCAL, nullptr, RUNTIME_SCOPE_SYSTEM, Out(bus));
    if (r < 0)
        return bus_log_connect_error(r, BUS_TRANSPORT_LOCAL);
    return show_cgroup_get_unit_path_and_warn(bus.get(), scope.get(), Out(*ret));
}

static int get_own_root(OwnedString *ret) {
    const int r = cg_get_root_path(Out(*ret));
    // This failure has a usual cause, which the message names.
    if (r == -ENOMEDIUM)
        return log_error_errno(r, "Failed to get root control group path.\n"
                                  "No cgroup filesystem mounted on /sys/fs/cgroup");
    return r < 0 ? log_error_errno(r, "Failed to get root control group path: %m") : 0;
}

int show_cgroup_get_path_and_warn(const char *machine, const char *prefix, char **ret) {
    check(ret);
    OwnedString root;
    TRY(machine ? get_machine_root(machine, &root) : get_own_root(&root));
    if (prefix) {
        // The new path is built before the assignment frees the old one it is made from.
        root = path_join(root.get(), prefix);
        if (!root)
            return log_oom();
    }
    *ret = root.release();
    return 0;
}

// ---- As the service manager knows them ----

namespace {

// One entry of the reply. It borrows its texts, so the message has to outlive every array of
// these.
struct UnitProcess {
    const char *group; // both texts belong to the answer
    pid_t pid;
    const char *command;

    // Groups stand before the groups below them.
    bool operator<(const UnitProcess &other) const {
        // Sorting by path and then by PID puts a group's own processes in front and keeps each
        // subgroup in one run. dump_group() and count_in() depend on this.
        const int r = path_compare(group, other.group);
        return r != 0 ? r < 0 : pid < other.pid;
    }
};
using UnitProcesses = std::span<const UnitProcess>;

} // namespace

// Here 0 columns mean no limit. With a PID of five digits, 80 columns leave 72, while 25 would
// leave 17, which is raised to 20.
static size_t command_room(unsigned n_columns, int width) {
    const size_t before = static_cast<size_t>(width) + 3;
    return n_columns == 0       ? SIZE_MAX
           : n_columns > before ? std::max(n_columns - before, COMMAND_COLUMNS_MIN)
                                : COMMAND_COLUMNS_MIN;
}

static int widest_pid(UnitProcesses processes) {
    pid_t highest = 0;
    for (const UnitProcess &process : processes)
        highest = std::max(highest, process.pid);
    return number_width(highest);
}

// Those at the front that lie in the group or below it.
static size_t count_in(UnitProcesses processes, const char *group) {
    size_t n = 0;
    while (n < processes.size() && path_startswith(processes[n].group, group))
        n++;
    return n;
}

// The processes are all those of a group and of the groups below it.
static int dump_group(UnitProcesses processes, const char *group, const char *prefix, unsigned n_columns) {
    size_t n_own = 0;
    while (n_own < processes.size() && path_equal(processes[n_own].group, group))
        n_own++;
    const UnitProcesses own = processes.first(n_own);
    const int width = widest_pid(own);
    // Compared with the last of all processes, not of the group's own: if subgroups follow, even
    // the last process here gets a fork.
    for (const UnitProcess &process : own) {
        const OwnedString command =
            TRY_NEW(OwnedString(ellipsize(process.command, command_room(n_columns, width), 100)));
        print_process(prefix, branch(&process != &processes.back()), width, process.pid, command.get());
    }

    // Two columns less per level but never under 20, so 80 becomes 78 and 10 becomes 20. A limited
    // width can therefore never reach 0, which stands for no limit.
    const unsigned n_columns_below = n_columns == 0 ? 0 : std::max(n_columns, 22u) - 2;
    for (UnitProcesses rest = processes.subspan(n_own); !rest.empty();) {
        // The remainder behind the group, such as "a/x", is cut at the first slash. So a gets its
        // line even if all its processes are in groups further down.
        const char *name = path_startswith(rest[0].group, group);
        const OwnedString last = TRY_NEW(OwnedString(strndup(name, strcspn(name, "/")))),
                          child = TRY_NEW(path_join(group, last.get()));
        // The first entry lies in the child by construction, so n is at least 1 and the loop comes
        // to an end.
        const size_t n = count_in(rest, child.get());
        const bool more = n < rest.size();
        printf("%s%s%s\n", prefix, branch(more), last.get());
        const OwnedString below = TRY_NEW(prefix_below(prefix, more));
        TRY(dump_group(rest.first(n), child.get(), below.get(), n_columns_below));
        rest = rest.subspan(n);
    }
    return 0;
}

// These processes come from various groups, so they are listed flat and without branches.
static int dump_others(UnitProcesses processes, const char *prefix, unsigned n_columns) {
    const int width = widest_pid(processes);
    for (const UnitProcess &process : processes) {
        const OwnedString command =
            TRY_NEW(OwnedString(ellipsize(process.command, command_room(n_columns, width), 100)));
        printf("%s%s %*i %s\n", prefix, special_glyph(GLYPH_POINTER), width, process.pid, command.get());
    }
    return 0;
}

static int read_processes(cv_bus_message *reply, OwnedBlock<UnitProcess> *ret, size_t *ret_count) {
    size_t count = 0;
    TRY(cv_bus_message_enter_container(reply, 'a', "(sus)"));
    for (;;) {
        const char *group, *command;
        uint32_t pid;
        if (TRY(cv_bus_message_read(reply, "(sus)", &group, &pid, &command)) == 0)
            break;
        // An empty path stands for the root group, as it does for the path given by the caller.
        group = empty_to_root(group);
        // PIDs arrive unsigned and are cast to pid_t below, so the upper bound keeps them from
        // turning negative. An entry that fails here is logged and left out, and the others are
        // still shown.
        if (!path_is_absolute(group) || !path_is_valid(group) || pid == 0 || pid > INT32_MAX) {
            log_warning_errno(synthetic_errno(EINVAL),
                              "Invalid process description in GetUnitProcesses reply: cgroup=\"%s\" pid=%u "
                              "command=\"%s\", ignoring: %m",
                              group, pid, command);
            continue;
        }
        if (!greedy_append(*InOut(*ret), count, UnitProcess{group, static_cast<pid_t>(pid), command}))
            return -ENOMEM;
    }
    *ret_count = count;
    return cv_bus_message_exit_container(reply);
}

int unit_show_processes(cv_bus *bus, const char *unit, const char *cgroup_path, const char *prefix,
                        unsigned n_columns, OutputFlags flags, cv_bus_error *error) {
    check(bus && unit);
    // The meaning of 0 changes here: the caller passes it to ask for the terminal width, but from
    // this line on it stands for no limit.
    n_columns = flags & OUTPUT_FULL_WIDTH ? 0 : n_columns ? n_columns : columns();
    prefix = or_empty(prefix);
    cgroup_path = empty_to_root(cgroup_path);

    OwnedMessage reply;
    TRY(bus_call_method(bus, bus_corvane_mgr, "GetUnitProcesses", error, Out(reply), "s", unit));
    // The entries point into the reply, which is declared first and therefore lives longer.
    OwnedBlock<UnitProcess> block;
    size_t count = 0;
    TRY(read_processes(reply.get(), &block, &count));
    UnitProcess *const begin = block.get(), *const end = begin + count;

    // The tree first, whatever lies elsewhere behind it.
    UnitProcess *const others = std::partition(
        begin, end, [&](const UnitProcess &process) { return path_startswith(process.group, cgroup_path); });
    // Partitioning keeps no order inside the two halves, so each is sorted afterwards: the tree by
    // group, as dump_group() needs it, the others by PID alone.
    std::sort(begin, others);
    std::sort(others, end, [](const UnitProcess &a, const UnitProcess &b) { return a.pid < b.pid; });
    TRY(dump_group({begin, others}, cgroup_path, prefix, n_columns));
    return dump_others({others, end}, prefix, n_columns);
}
