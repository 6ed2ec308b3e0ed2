/*
 * Reads facts about processes, largely from text files in /proc, and reads or changes a few
 * settings of the calling process. Functions that take a PID often answer for the caller by a
 * system call; for others they name the file with ProcPath, read it and let or_gone() turn a
 * missing file into "no such process". Single values go through get_status_field(), while command
 * lines and environments have readers with limits of their own. No answer is kept between calls,
 * so a PID may have passed to another process from one call to the next. Tables near the end give
 * names to scheduling and exit codes.
 */
#include "basic/process/process-facts.h"

#include "basic/files/directory-entries.h"
#include "basic/files/environment-files.h"
#include "basic/files/file-kinds.h"
#include "basic/files/file-reading.h"
#include "basic/files/file-writing.h"
#include "basic/files/line-reading.h"
#include "basic/files/link-targets.h"
#include "basic/files/proc-descriptor.h"
#include "basic/io/streams.h"
#include "basic/log/log.h"
#include "basic/numbers/number-parse.h"
#include "basic/process/process-identity.h"
#include "basic/system/build-identity.h"
#include "basic/system/host-names.h"
#include "basic/terminal/locale-names.h"
#include "basic/text/display-text.h"
#include "basic/text/name-table.h"
#include "basic/text/paths.h"
#include "basic/text/string-vector.h"
#include "basic/text/text-edit.h"
#include "basic/text/text-escape.h"
#include "fundamental/result.h"

#include <limits.h>
#include <sched.h>
#include <signal.h>
#include <sys/personality.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

// Bounds what a process can make its reader take in, as it chooses its environment itself.
constexpr size_t ENVIRONMENT_MAX = 5 * 1024 * 1024;

// PID 0 stands for the caller throughout, not for a process with that number.
static bool is_caller(pid_t pid) { return pid == 0 || pid == getpid_cached(); }

// Files below /proc are missing, or fail to be read, when their process is gone.
static int or_gone(int r) { return r == -ENOENT ? -ESRCH : r; }

// A name that doesn't fit fails the check, since a shortened path could lead to another file.
ProcPath::ProcPath(pid_t pid, const char *name) {
    const int length = pid == 0 ? snprintf(text, sizeof(text), "/proc/self/%s", name)
                                : snprintf(text, sizeof(text), "/proc/%i/%s", pid, name);
    check(length > 0 && static_cast<size_t>(length) < sizeof(text));
}

// The fields point into the buffer and are valid only as long as it is. For "7 (a) b) S 1" the
// search from the end finds the bracket behind "b", and the fields are " S 1".
int read_process_stat(pid_t pid, OwnedString *buffer, const char **ret_fields) {
    TRY(or_gone(read_full_virtual_file(ProcPath(pid, "stat"), Out(*buffer), nullptr)));
    // Names may hold brackets and line ends, and the kernel prints them as they are.
    const char *end_of_name = strrchr(buffer->get(), ')');
    if (!end_of_name)
        return -EIO;
    *ret_fields = end_of_name + 1;
    return 0;
}

// Whoever reads "stat" waits while the process is in execve(), and a hostile one decides how long that takes.
static int get_status_field(pid_t pid, const char *field, char **ret) {
    return or_gone(get_proc_field(ProcPath(pid, "status"), field, WHITESPACE, ret));
}

// Gives the kernel's letter for the state, such as 'S' or 'Z'. The caller is running, or it
// couldn't ask.
int get_process_state(pid_t pid) {
    check(pid >= 0);
    if (is_caller(pid))
        return 'R';
    OwnedString state;
    TRY(get_status_field(pid, "State", Out(state)));
    return *state.get() ? *state.get() : -EIO;
}

int pid_is_alive(pid_t pid) {
    if (pid < 0)
        return -ESRCH;
    if (pid <= 1 || is_caller(pid))
        return 1;
    const int state = get_process_state(pid);
    // A zombie has ended and only waits for its parent, so it counts as dead, as does a process
    // that is gone. Other errors are passed on.
    return state == -ESRCH ? 0 : state < 0 ? state : state != 'Z';
}

int pid_is_unwaited(pid_t pid) {
    if (pid < 0)
        return -ESRCH;
    if (pid <= 1 || is_caller(pid))
        return 1;
    // Signal 0 only asks. Being refused with EPERM also proves that the process exists, and
    // zombies count here, unlike in pid_is_alive().
    return kill(pid, 0) >= 0 || errno != ESRCH;
}

// -EADDRNOTAVAIL tells that there is no parent to name, which differs from -ESRCH for a process
// that is gone. The output may be null.
int get_process_ppid(pid_t pid, pid_t *ret) {
    check(pid >= 0);
    unsigned long parent;
    if (is_caller(pid))
        parent = static_cast<unsigned long>(getppid());
    else {
        if (pid == 1)
            return -EADDRNOTAVAIL;
        OwnedString text;
        TRY(get_status_field(pid, "PPid", Out(text)));
        TRY(safe_atollu(text.get(), &parent));
        if (parent == 0)
            return -EADDRNOTAVAIL; // it lives outside of this PID namespace
        // Checked before the conversion to pid_t, which would turn a larger number into a wrong or
        // negative PID.
        if (parent > INT_MAX)
            return -ERANGE;
    }
    if (ret)
        *ret = static_cast<pid_t>(parent);
    return 0;
}

int pid_is_my_child(pid_t pid) {
    if (pid < 0)
        return -ESRCH;
    if (pid <= 1)
        return 0;
    pid_t parent;
    TRY(get_process_ppid(pid, &parent));
    return parent == getpid_cached();
}

// Asks "status" first, and reads the flags in "stat" only where that has no such field. PID 1 and
// the caller are ordinary processes without asking.
int pid_is_kernel_thread(pid_t pid) {
    if (pid < 0)
        return -EINVAL;
    if (pid <= 1 || is_caller(pid))
        return 0;
    OwnedString answer, stat;
    if (get_status_field(pid, "Kthread", Out(answer)) >= 0) // older kernels don't tell it there
        return streq(answer.get(), "1");
    const char *fields;
    const int r = read_process_stat(pid, &stat, &fields);
    TRY(r == -EIO ? -EINVAL : r);

    // Behind state, parent, process group, session, terminal and its process group.
    constexpr unsigned long kernel_thread = 0x00200000;
    unsigned long flags;
    // Six fields are skipped and the seventh is read: " S 2 0 0 0 -1 2129984" gives 0x208040,
    // which has the bit, so the answer is 1.
    if (sscanf(fields, " %*s %*s %*s %*s %*s %*s %lu", &flags) != 1)
        return -EINVAL;
    return (flags & kernel_thread) != 0;
}

int pid_from_same_root_fs(pid_t pid) {
    if (pid < 0)
        return 0;
    if (is_caller(pid))
        return 1;
    return inode_same_at(AT_FDCWD, ProcPath(pid, "root"), AT_FDCWD, "/proc/1/root", 0);
}

int pid_get_comm(pid_t pid, char **ret) {
    check(pid >= 0 && ret);
    OwnedString name;
    if (is_caller(pid)) {
        // The kernel writes at most 16 bytes with the final NUL, so the zeroed 17th ends the text
        // in any case.
        name.reset(allocate_zeroed<char>(17));
        if (!name)
            return -ENOMEM;
        if (prctl(PR_GET_NAME, name.get()) < 0)
            return -errno;
    } else
        TRY(or_gone(read_one_line_file(ProcPath(pid, "comm"), Out(name))));

    // Processes choose their names and may put control characters into them, so the name is
    // escaped for both ways of getting it.
    constexpr size_t escaped_size = 128;
    OwnedString escaped(allocate<char>(escaped_size));
    if (!escaped)
        return -ENOMEM;
    cellescape(escaped.get(), escaped_size, name.get());
    *ret = escaped.release();
    return 0;
}

// The arguments, each ended by NUL, or the name in brackets. 1: complete, 0: cut at the maximum size.
static int read_arguments(pid_t pid, size_t max_size, ProcessCmdlineFlags flags, OwnedString *ret,
                          size_t *ret_size) {
    int complete = TRY(or_gone(read_virtual_file(ProcPath(pid, "cmdline"), max_size, Out(*ret), ret_size)));
    if (*ret_size > 0)
        return complete;

    // Kernel threads and zombies have no command line.
    if (!(flags & PROCESS_CMDLINE_COMM_FALLBACK))
        return -ENOENT;
    OwnedString name;
    TRY(pid_get_comm(pid, Out(name)));
    *ret = TRY_NEW(strjoin("[", name.get(), "]"));
    *ret_size = strlen(ret->get());
    // The name is cut like a command line would be: with a maximum of 4, "[kthreadd]" becomes
    // "[kth" and counts as incomplete.
    if (*ret_size <= max_size)
        return 1;
    *ret_size = max_size;
    (*ret)[max_size] = '\0';
    return 0;
}

// Gives either a quoted command line or one for display, with arguments joined by spaces. When
// quoting, max_columns limits the bytes read, not the length of the result, and a cut isn't
// marked.
int pid_get_cmdline(pid_t pid, size_t max_columns, ProcessCmdlineFlags flags, char **ret) {
    check(pid >= 0 && ret);
    constexpr ProcessCmdlineFlags quote = PROCESS_CMDLINE_QUOTE | PROCESS_CMDLINE_QUOTE_POSIX;
    check(!(flags & quote) || !(flags & PROCESS_CMDLINE_USE_LOCALE));

    OwnedString text;
    size_t size;
    // The number of columns also limits the bytes, so text with multi-byte characters may be cut
    // before it fills its columns.
    const size_t max_size = max_columns < READ_VIRTUAL_BYTES_MAX ? max_columns : READ_VIRTUAL_BYTES_MAX;
    const bool complete = TRY(read_arguments(pid, max_size, flags, &text, &size));

    if (flags & quote) {
        const OwnedStrings arguments(strv_parse_nulstr_full(text.get(), size, true));
        if (!arguments)
            return -ENOMEM;
        char *quoted = quote_command_line(
            arguments.get(),
            SHELL_ESCAPE_EMPTY | flag_if(flags & PROCESS_CMDLINE_QUOTE_POSIX, SHELL_ESCAPE_POSIX));
        if (!quoted)
            return -ENOMEM;
        *ret = quoted;
        return 0;
    }

    // The last byte stays, as it is normally the NUL that ends the text: of the 6 bytes "ls", NUL,
    // "-l", NUL only the first NUL becomes a space, which gives "ls -l".
    for (size_t i = 0; i + 1 < size; i++)
        if (text[i] == '\0')
            text[i] = ' ';
    delete_trailing_chars(text.get(), WHITESPACE);
    const bool eight_bit = (flags & PROCESS_CMDLINE_USE_LOCALE) && !is_locale_utf8();
    // When reading stopped at the limit, the text may fit its columns and still lack its end, so
    // the ellipsis is forced.
    char *escaped = escape_non_printable_full(text.get(), max_columns,
                                              flag_if(eight_bit, XESCAPE_8_BIT) |
                                                  flag_if(!complete, XESCAPE_FORCE_ELLIPSIS));
    if (!escaped)
        return -ENOMEM;
    *ret = escaped;
    return 0;
}

// Keeps the arguments apart and uncut, so spaces within one survive. With the fallback, the name
// in brackets is the single argument.
int pid_get_cmdline_strv(pid_t pid, ProcessCmdlineFlags flags, char ***ret) {
    check(pid >= 0 && ret);
    check((flags & ~PROCESS_CMDLINE_COMM_FALLBACK) == 0);
    OwnedString text;
    size_t size;
    TRY(read_arguments(pid, SIZE_MAX, flags, &text, &size));
    strv arguments = strv_parse_nulstr_full(text.get(), size, true);
    if (!arguments)
        return -ENOMEM;
    *ret = arguments;
    return 0;
}

// The first of four ids is the real one.
static int get_status_id(pid_t pid, const char *field, unsigned *ret) {
    if (pid < 0)
        return -EINVAL;
    OwnedString id;
    TRY(get_status_field(pid, field, Out(id)));
    return safe_atou(id.get(), ret);
}

int pid_get_uid(pid_t pid, uid_t *ret) {
    check(ret);
    if (!is_caller(pid))
        return get_status_id(pid, "Uid", ret);
    *ret = getuid();
    return 0;
}

int get_process_gid(pid_t pid, gid_t *ret) {
    check(ret);
    if (!is_caller(pid))
        return get_status_id(pid, "Gid", ret);
    *ret = getgid();
    return 0;
}

int get_process_capeff(pid_t pid, char **ret) {
    check(pid >= 0 && ret);
    return get_status_field(pid, "CapEff", ret);
}

// Reads the file even for the caller, because umask(2) tells the mask only by replacing it, which
// other threads would notice.
int get_process_umask(pid_t pid, mode_t *ret) {
    check(pid >= 0 && ret);
    OwnedString mask;
    TRY(get_status_field(pid, "Umask", Out(mask)));
    return parse_mode(mask.get(), ret);
}

int get_process_threads(pid_t pid) {
    if (pid < 0)
        return -EINVAL;
    OwnedString text;
    const int r = get_status_field(pid, "Threads", Out(text));
    // Without /proc, each process would seem to be gone. This tells the two cases apart.
    TRY(r == -ESRCH && proc_mounted() == 0 ? -ENOSYS : r);
    int threads;
    TRY(safe_atoi(text.get(), &threads));
    return threads < 0 ? -EINVAL : threads;
}

int get_process_exe(pid_t pid, char **ret) {
    check(pid >= 0);
    OwnedString path;
    TRY(or_gone(readlink_malloc(ProcPath(pid, "exe"), Out(path))));
    // The kernel appends this to the path of a removed program. Without it, the path may name no
    // file or a newer one. A file whose name really ends so loses it, too.
    if (char *deleted = endswith(path.get(), " (deleted)"))
        *deleted = '\0';
    if (ret)
        *ret = path.release();
    return 0;
}

int get_process_root(pid_t pid, char **ret) {
    check(pid >= 0);
    return or_gone(readlink_malloc(ProcPath(pid, "root"), ret));
}

int get_process_cwd(pid_t pid, char **ret) {
    check(pid >= 0);
    // The links in /proc are for other processes; for the caller the C library can tell.
    return is_caller(pid) ? safe_getcwd(ret) : or_gone(readlink_malloc(ProcPath(pid, "cwd"), ret));
}

static int open_environment(pid_t pid, OwnedStream *ret) {
    check(pid >= 0);
    return or_gone(
        xfopenat_full(AT_FDCWD, ProcPath(pid, "environ"), "re", 0, XFOPEN_NO_LOCKING, nullptr, Out(*ret)));
}

// Returns the environment as one text with a line for each variable. Line ends within values go
// through cescape_char(), so that they can't be taken for the end of a variable.
int get_process_environ(pid_t pid, char **ret) {
    check(ret);
    OwnedStream f;
    TRY(open_environment(pid, &f));
    OwnedString text;
    size_t length = 0;
    for (;;) {
        // Room for one more character in its longest form, four bytes, and for the final NUL: at
        // length 10 an escape may fill 10 to 13, and the NUL goes to 14.
        if (!greedy_realloc(*InOut(text), length + 5))
            return -ENOMEM;
        char c;
        if (TRY(safe_fgetc(f.get(), &c)) == 0)
            break;
        // The length is that of the escaped text, so an environment with much to escape reaches
        // the limit earlier.
        if (length >= ENVIRONMENT_MAX)
            return -ENOBUFS;
        if (c == '\0')
            text[length++] = '\n';
        else
            length += static_cast<size_t>(cescape_char(c, text.get() + length));
    }
    text[length] = '\0';
    *ret = text.release();
    return 0;
}

static int copy_value(const char *value, char **ret) {
    char *copy = strdup(value);
    if (!copy)
        return -ENOMEM;
    *ret = copy;
    return 1;
}

// Returns 1 with a copy, or 0 with null when the variable isn't set. For the caller that is the
// present environment; for others /proc shows the one that the program was started with, without
// later changes.
int getenv_for_pid(pid_t pid, const char *name, char **ret) {
    check(pid >= 0 && name && ret);
    if (is_caller(pid)) {
        if (const char *value = getenv(name))
            return copy_value(value, ret);
        *ret = nullptr;
        return 0;
    }

    OwnedStream f;
    TRY(open_environment(pid, &f));
    // Counts all entries read so far, so many short ones are bounded as well as long ones.
    for (size_t taken = 0; taken <= ENVIRONMENT_MAX;) {
        OwnedString entry;
        const int r = TRY(read_line_full(f.get(), LONG_LINE_MAX, READ_LINE_NUL_ONLY, Out(entry)));
        if (r == 0) {
            *ret = nullptr;
            return 0;
        }
        taken += static_cast<size_t>(r);
        const char *rest = startswith(entry.get(), name);
        // The name has to end at the "=": looking for "PATH", the entry "PATHS=x" leaves "S=x" and
        // doesn't match.
        if (rest && *rest == '=')
            return copy_value(rest + 1, ret);
    }
    return -ENOBUFS;
}

int container_get_leader(const char *machine, pid_t *ret) {
    check(machine && ret);
    if (streq(machine, ".host")) {
        *ret = 1;
        return 0;
    }
    // The name becomes part of a path below, so it is checked before; a slash in it would lead to
    // another directory.
    if (!hostname_is_valid(machine, HostnameValidFlags{}))
        return -EINVAL;
    const OwnedString path = TRY_NEW(strjoin("/run/corvane/machines/", machine));
    OwnedString leader, kind;
    const int r = parse_env_file(nullptr, path.get(), "LEADER", Out(leader), "CLASS", Out(kind));
    // No file means that no such machine is running, which callers can tell from a broken file,
    // -EIO.
    TRY(r == -ENOENT ? -EHOSTDOWN : r);
    if (!leader || !streq(kind.get(), "container"))
        return -EIO;
    pid_t pid;
    TRY(parse_pid(leader.get(), &pid));
    // PID 1 is the host's own first process, which can't be the leader of a container.
    if (pid <= 1)
        return -EIO;
    *ret = pid;
    return 0;
}

int proc_dir_open(DIR **ret) {
    check(ret);
    DIR *proc = opendir("/proc");
    if (!proc)
        return -errno;
    *ret = proc;
    return 0;
}

// Returns 1 for each process and 0 at the end. Entries that aren't numbers are passed over, and
// those of unknown type are tried, since not each file system tells types.
int proc_dir_read(DIR *proc, pid_t *ret) {
    check(proc && ret);
    while (const struct dirent *entry = readdir_no_dot(proc))
        if ((entry->d_type == DT_DIR || entry->d_type == DT_UNKNOWN) && parse_pid(entry->d_name, ret) >= 0)
            return 1;
    // Null stands for the end as well as for a failure, and only errno tells which.
    if (errno > 0)
        return -errno;
    *ret = 0;
    return 0;
}

bool oom_score_adjust_is_valid(int value) { return value >= OOM_SCORE_ADJ_MIN && value <= OOM_SCORE_ADJ_MAX; }

int get_oom_score_adjust(int *ret) {
    OwnedString text;
    TRY(read_full_virtual_file("/proc/self/oom_score_adj", Out(text), nullptr));
    delete_trailing_chars(text.get(), WHITESPACE);
    int value;
    // The kernel itself wrote this text, so a bad number is a broken assumption and not an error
    // to return.
    check(safe_atoi(text.get(), &value) >= 0 && oom_score_adjust_is_valid(value));
    if (ret)
        *ret = value;
    return 0;
}

int set_oom_score_adjust(int value) {
    // Sized for the longest int, 11 characters, and the NUL.
    char text[sizeof("-2147483648")];
    (void) snprintf(text, sizeof(text), "%i", value);
    return write_string_file("/proc/self/oom_score_adj", text,
                             WRITE_STRING_FILE_UNBUFFERED | WRITE_STRING_FILE_VERIFY_ON_FAILURE);
}

// Returns 1 when the process has the wanted nice level, and 0 when it got the next best or kept
// its own. Lower numbers mean higher priority.
int setpriority_closest(int priority) {
    if (setpriority(PRIO_PROCESS, 0, priority) >= 0)
        return 1;
    const int refused = -errno;
    if (refused != -EACCES && refused != -EPERM)
        return refused;

    // -1 is a valid nice level, so only errno, cleared before, can tell a failure.
    errno = 0;
    const int current = getpriority(PRIO_PROCESS, 0);
    if (errno != 0)
        return -errno;
    if (priority == current)
        return 1;
    if (priority > current)
        return refused; // everybody may lower the priority, so something else is wrong

    struct rlimit limit;
    if (getrlimit(RLIMIT_NICE, &limit) < 0)
        return -errno;
    // The limit counts from 1 to 40 for the levels 19 to -20: a limit of 30 allows 20 - 30 = -10.
    // Clamping makes 0 count as 1 and an unlimited value as 40.
    const int lowest = 20 - static_cast<int>(limit.rlim_cur < 1    ? 1
                                             : limit.rlim_cur > 40 ? 40
                                                                   : limit.rlim_cur);
    // The process is already better off than its limit allows, and going to that level would make
    // it worse: at level 0 with a limit of 1, it would drop to 19.
    if (current < lowest) {
        log_debug("Cannot raise nice level, permissions and the resource limit do not allow it.");
        return 0;
    }
    if (setpriority(PRIO_PROCESS, 0, lowest) < 0)
        return -errno;
    log_debug("Cannot set requested nice level (%i), used next best (%i).", priority, lowest);
    return 0;
}

constexpr NameTable<int, SCHED_IDLE + 1> sched_policies{{
    {SCHED_OTHER, "other"},
    {SCHED_FIFO, "fifo"},
    {SCHED_RR, "rr"},
    {SCHED_BATCH, "batch"},
    {SCHED_IDLE, "idle"},
}};
DEFINE_NAMES_OR_NUMBERS(sched_policy, int, sched_policies, INT_MAX);

constexpr NameTable<int, 4> ioprio_classes{{{0, "none"}, {1, "realtime"}, {2, "best-effort"}, {3, "idle"}}};
DEFINE_NAMES_OR_NUMBERS(ioprio_class, int, ioprio_classes, 8);

int ioprio_parse_priority(const char *text, int *ret) {
    check(text && ret);
    int priority;
    TRY(safe_atoi(text, &priority));
    if (priority < 0 || priority > 7)
        return -EINVAL;
    *ret = priority;
    return 0;
}

constexpr NameTable<int, CLD_CONTINUED + 1> sigchld_codes{{
    {CLD_EXITED, "exited"},
    {CLD_KILLED, "killed"},
    {CLD_DUMPED, "dumped"},
    {CLD_TRAPPED, "trapped"},
    {CLD_STOPPED, "stopped"},
    {CLD_CONTINUED, "continued"},
}};
DEFINE_NAMES_WITH_GAPS(sigchld_code, int, sigchld_codes);

int safe_personality(unsigned long wanted) {
    // A personality may have its top bit set, and some C libraries return errors with errno 0.
    errno = 0;
    const int r = personality(wanted);
    if (r >= 0)
        return r;
    if (errno != 0)
        return -errno;
    // Here the result is itself the negative error number. Setting errno to match lets callers use
    // either.
    errno = -r;
    return r;
}

// The invalid value asks without changing anything. Only the low 16 bits name the personality, the
// others being flags: 0x0040008 counts as PER_LINUX32. Whatever else is set is reported as
// PER_LINUX.
int opinionated_personality(unsigned long *ret) {
    check(ret);
    const int current = TRY(safe_personality(PERSONALITY_INVALID));
    *ret = (current & 0xffff) == PER_LINUX32 ? PER_LINUX32 : PER_LINUX;
    return 0;
}

unsigned long personality_from_string(const char *name) {
    if (!name)
        return PERSONALITY_INVALID;
    switch (architecture_from_string(name)) {
    case ARCHITECTURE_X86_64:
        return PER_LINUX;
    case ARCHITECTURE_X86:
        return PER_LINUX32;
    default:
        return PERSONALITY_INVALID;
    }
}

// Compares the whole value, so a personality with flags has no name; opinionated_personality()
// removes them.
const char *personality_to_string(unsigned long value) {
    switch (value) {
    case PER_LINUX:
        return architecture_to_string(ARCHITECTURE_X86_64);
    case PER_LINUX32:
        return architecture_to_string(ARCHITECTURE_X86);
    default:
        return nullptr;
    }
}
