/*
 * Asks questions of an ExecContext that has been filled in by hand: whether it needs a mount
 * namespace, which system calls and directories it names, whether it may use the console, and how
 * it prints. Context prepares the record and releases it again, so a test only sets the fields it
 * is about. Some tests go further and act on real directories, a pseudo terminal or a device node,
 * and skip themselves where the machine doesn't allow that.
 */
#include "core/execution/execution-dump.h"
#include "core/execution/execution-queries.h"
#include "tests/support/written-text.h"

#include "basic/collections/key-hashing.h"
#include "basic/terminal/terminal-device.h"
#include "basic/text/string-vector.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/scratch-folder.h"

#include <filesystem>
#include <fstream>
#include <functional>
#include <gmock/gmock.h>
#include <string>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <termios.h>
#include <unistd.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// The destructor frees what the fields point to, so strings and arrays put into them must come
// from the heap, which is why the tests use strdup and malloc.
struct Context : ExecContext {
    Context() { exec_context_init(this); }
    ~Context() { exec_context_done(this); }
};

// Takes ownership of the array: the strings are copied into the result before the owner goes out
// of scope and frees them.
static std::vector<std::string> list(char **texts) {
    const OwnedStrings owned(texts);
    return {texts, texts + strv_length(texts)};
}
// Starts each case from a fresh context, changes one setting or two, and compares the answer with
// the table.
TEST(ExecQueries, FindWhoNeedsAMountNamespace) {
    struct Case {
        const char *name;
        bool needed;
        void (*set)(ExecContext &c);
    };
    // Some neighbouring cases differ only in a detail. A private network needs the namespace
    // unless private mounts are explicitly off, shared propagation does without it while private
    // propagation doesn't, and "/" as root directory counts as no root directory at all.
    for (const Case &t : std::initializer_list<Case>{
             {"nothing", false, [](ExecContext &) {}},
             {"network alone", true, [](ExecContext &c) { c.private_network = true; }},
             {"network without mounts", false,
              [](ExecContext &c) { c.private_network = true, c.private_mounts = 0; }},
             {"clock", false, [](ExecContext &c) { c.protect_clock = true; }},
             {"kernel logs", true, [](ExecContext &c) { c.protect_kernel_logs = true; }},
             {"shared mounts", false, [](ExecContext &c) { c.mount_propagation_flag = MS_SHARED; }},
             {"private mounts", true, [](ExecContext &c) { c.mount_propagation_flag = MS_PRIVATE; }},
             {"the host's root", false, [](ExecContext &c) { c.root_directory = strdup("/"); }},
             {"another root", true, [](ExecContext &c) { c.root_directory = strdup("/srv/x"); }},
             {"hidden paths", true, [](ExecContext &c) { (void) strv_extend(&c.inaccessible_paths, "/x"); }},
         }) {
        Context c;
        t.set(c);
        // With both other arguments null, the context alone decides.
        EXPECT_EQ(exec_needs_mount_namespace(&c, nullptr, nullptr), t.needed) << t.name;
    }
}

TEST(ExecQueries, NameFilteredSystemCalls) {
    Context c;
    // Keys are the call's number plus one, because number 0, which is read on x86-64, would
    // otherwise be a null pointer. The value is the error to return, or -1 if the entry names
    // none.
    ASSERT_EQ(
        hashmap_ensure_put(&c.syscall_filter, nullptr, number_pointer(SYS_write + 1), number_pointer(EPERM)),
        1);
    ASSERT_EQ(
        hashmap_ensure_put(&c.syscall_filter, nullptr, number_pointer(SYS_read + 1), number_pointer(-1)), 1);
    // The list comes out sorted by name, although write was put in first.
    EXPECT_THAT(list(exec_context_get_syscall_filter(&c)), ElementsAre("read", "write:EPERM"));
    // In an allow list, an entry with an error of its own is an exception that stays forbidden, so
    // write disappears from the list.
    c.syscall_allow_list = true;
    EXPECT_THAT(list(exec_context_get_syscall_filter(&c)), ElementsAre("read"));
    // Without a log filter the result is an empty list.
    EXPECT_THAT(list(exec_context_get_syscall_log(&c)), ElementsAre());
}

TEST(ExecQueries, ListAndRemoveDirectories) {
    Context c;
    ASSERT_EQ(exec_directory_add(&c.directories[EXEC_DIRECTORY_STATE], "foo", "bar"), 1);
    ASSERT_EQ(exec_directory_add(&c.directories[EXEC_DIRECTORY_CONFIGURATION], "foo", nullptr), 1);
    ASSERT_EQ(exec_directory_add(&c.directories[EXEC_DIRECTORY_RUNTIME], "web", "link"), 1);
    char run[] = "/run", state[] = "/var/lib", configuration[] = "/etc";
    // The array is indexed by the kind of directory, so the null entries in the middle mean "no
    // prefix" and do not end it.
    char *prefix[] = {run, state, nullptr, nullptr, configuration, nullptr};
    char **found = nullptr;
    ASSERT_EQ(
        exec_context_get_clean_directories(&c, prefix, EXEC_CLEAN_STATE | EXEC_CLEAN_CONFIGURATION, &found),
        0);
    // The runtime directory is missing because the mask does not ask for it. State directories
    // come with their place below private and with their links, configuration directories with the
    // plain path only.
    EXPECT_THAT(list(found), ElementsAre("/var/lib/foo", "/var/lib/private/foo", "/var/lib/bar", "/etc/foo"));

    // Like /run, it has to be in memory: files on a disk are spared.
    char folder[] = "/dev/shm/runtime-XXXXXX";
    // mkdtemp writes the chosen name into its argument, so this has to be an array and not a
    // literal.
    ASSERT_TRUE(mkdtemp(folder));
    const std::filesystem::path base = folder;
    create_directories(base / "web/x");
    create_directories(base / "private/web");
    create_symlink("web", base / "link");
    c.dynamic_user = true; // but the directory isn't kept
    // The first call removes the public directory and its link but leaves the one below private
    // alone, since nothing is preserved yet.
    EXPECT_EQ(exec_context_destroy_runtime_directory(&c, folder), 0);
    // symlink_status looks at the link itself. Plain exists would follow it to the removed "web"
    // and report false even if the link were still there.
    EXPECT_FALSE(exists(symlink_status(base / "web")) || exists(symlink_status(base / "link")));
    EXPECT_TRUE(exists(base / "private/web"));
    // Together with the dynamic user, this setting makes the next call look below private as well.
    c.runtime_directory_preserve_mode = EXEC_PRESERVE_YES;
    EXPECT_EQ(exec_context_destroy_runtime_directory(&c, folder), 0);
    EXPECT_FALSE(exists(base / "private/web"));
    for (std::error_code error; exists(base);) // in which folders may still be disappearing
        remove_all(base, error);
}

TEST(ExecTerminal, KnowsWhoMayUseTheConsole) {
    Context c;
    EXPECT_FALSE(exec_context_may_touch_console(&c));
    c.std_output = EXEC_OUTPUT_JOURNAL_AND_CONSOLE;
    EXPECT_TRUE(exec_context_may_touch_console(&c));
    c.stdio_as_fds = true; // nobody knows which terminal they are
    EXPECT_EQ(exec_context_tty_path(&c), nullptr);
    // A terminal that can't be named counts as a possible console, so the answer errs towards yes.
    EXPECT_TRUE(exec_context_may_touch_console(&c));
}

// Spoils the terminal's mode, lets the reset repair it, and then repeats the reset with a hangup.
TEST(ExecTerminal, IsResetAndGetsItsSize) {
    const int lock = lock_dev_console();
    if (lock < 0)
        GTEST_SKIP() << "needs /dev/console";
    const OwnedFd held(lock); // which must not keep process 1 waiting
    const PseudoTerminal pty;
    const int program = pty.terminal();
    termios mode;
    ASSERT_EQ(tcgetattr(program, &mode), 0);
    // Without echo and line editing, this is the state a full-screen program leaves behind when it
    // dies.
    mode.c_lflag &= ~static_cast<tcflag_t>(ECHO | ICANON);
    ASSERT_EQ(tcsetattr(program, TCSANOW, &mode), 0);

    Context c;
    c.tty_reset = true;
    c.tty_rows = 33;
    c.tty_cols = 77;
    ExecParameters p = {};
    p.stdin_fd = program;
    exec_context_tty_reset(&c, &p);
    winsize size;
    ASSERT_EQ(ioctl(program, TIOCGWINSZ, &size), 0);
    EXPECT_EQ(size.ws_row, 33);
    EXPECT_EQ(size.ws_col, 77);
    ASSERT_EQ(tcgetattr(program, &mode), 0);
    // Both flags are back, so the reset covers the mode as well as the size.
    EXPECT_TRUE((mode.c_lflag & ECHO) && (mode.c_lflag & ICANON));

    c.tty_vhangup = true;
    // A new value tells the second reset from the first, which left 33 rows.
    c.tty_rows = 44;
    exec_context_tty_reset(&c, &p);
    // The hangup makes descriptors opened earlier useless, so the size is read through a new one.
    // O_NOCTTY keeps the terminal from becoming the test's controlling one.
    const OwnedFd next_login(open(pty.path().c_str(), O_RDWR | O_NOCTTY | O_CLOEXEC));
    ASSERT_EQ(ioctl(next_login.get(), TIOCGWINSZ, &size), 0);
    EXPECT_EQ(size.ws_row, 44);
}

// A mistyped path must not take /dev/null away from everybody. This is a node of the test's own.
TEST(ExecTerminal, OnlyTerminalsAreTakenBack) {
    const ScratchFolder folder;
    const std::string path = folder.path("null");
    // Device 1:3 is the null device. Making the node may succeed where opening it is still
    // forbidden, as on a file system mounted with nodev, hence the attempt to open it.
    if (mknod(path.c_str(), S_IFCHR | 0600, makedev(1, 3)) < 0 || access(path.c_str(), W_OK) < 0 ||
        !std::ofstream(path))
        GTEST_SKIP() << "needs a device node";
    // Set separately because mknod's mode passes through the umask and is only 0600 here.
    chmod(path.c_str(), 0666);
    Context c;
    c.tty_path = strdup(path.c_str());
    c.tty_reset = true;
    exec_context_revert_tty(&c);
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    // Taking a real terminal back would have changed the mode; this node has to keep 0666.
    EXPECT_EQ(status.st_mode & 0777, 0666u);
}

TEST(ExecDump, ShowsWhatWasSet) {
    Context c;
    // Prints the context anew on each call, so the same lambda shows it before and after the
    // changes.
    const auto dump = [&] { return written([&](FILE *f) { exec_context_dump(&c, f, "\t"); }); };
    const std::string fresh = dump();
    for (const char *line :
         {"\tUMask: 0022\n", "\tWorkingDirectory: /\n", "\tRuntimeDirectoryPreserve: no\n",
          "\tLogsDirectoryMode: 0755\n", "\tTimeoutCleanSec: infinity\n", "\tSystemCallErrorNumber: kill\n"})
        EXPECT_THAT(fresh, HasSubstr(line));
    // These settings have no line at all until somebody sets them.
    for (const char *name : {"Nice", "Limit", "CapabilityBoundingSet", "NUMA", "Syslog"})
        EXPECT_THAT(fresh, Not(HasSubstr(name)));

    // The first number is the soft limit and the second the hard one. LimitNOFILE therefore shows
    // 4096, and 1024 goes to the line with the suffix Soft.
    c.rlimit[RLIMIT_NOFILE] = static_cast<struct rlimit *>(malloc(sizeof(struct rlimit)));
    *c.rlimit[RLIMIT_NOFILE] = {1024, 4096};
    c.ioprio_set = true;
    // The class sits above bit 13 and the level below it: 3 is idle, and the level is 7.
    c.ioprio = 3 << 13 | 7;
    // The syslog lines depend on where output goes. Sending it to the journal brings them in, with
    // the defaults daemon and info.
    c.std_output = EXEC_OUTPUT_JOURNAL;
    const std::string set = dump();
    for (const char *lines :
         {"\tLimitNOFILE: 4096\n\tLimitNOFILESoft: 1024\n", "\tIOSchedulingClass: idle\n\tIOPriority: 7\n",
          "\tSyslogFacility: daemon\n\tSyslogLevel: info\n"})
        EXPECT_THAT(set, HasSubstr(lines));
}

TEST(ExecDump, ShowsCommandsAsAShellReadsThem) {
    ExecCommand c = {};
    ASSERT_EQ(exec_command_set(&c, "/bin/echo", "a b", "", nullptr), 0);
    const auto dump = [&] { return written([&](FILE *f) { exec_command_dump_list(&c, f, nullptr); }); };
    // The quotes keep "a b" together and make the empty argument visible.
    EXPECT_EQ(dump(), "Command Line: /bin/echo \"a b\" \"\"\n");
    // From here on the dump also has the process and its start. Lines about an exit stay away
    // until one is recorded.
    exec_status_start(&c.exec_status, 7);
    EXPECT_THAT(dump(), HasSubstr("\n\tPID: 7\n\tStart Timestamp: "));
    EXPECT_THAT(dump(), Not(HasSubstr("Exit")));
    // The command lives on the stack, so only its contents are released.
    exec_command_done(&c);
}
