/*
 * Checks the logger from the call to the place where a message arrives: the layout there, the
 * fallback when a place is missing or dies, and the behaviour when it is slow. The Log fixture
 * first sets target, level, facility and display to known values, because the logger keeps them
 * for the whole process. with_own_devices() adds an empty /run and a plain file as /dev/kmsg, so
 * that LogDaemon objects can take the places of the journal and syslog. Tests that need to be
 * process 1 or to mount something run in namespaces of their own.
 */
#include "basic/log/error-names.h"
#include "basic/log/log-context.h"
#include "basic/log/log.h"
#include "basic/process/process-identity.h"
#include "tests/support/captured-output.h"
#include "tests/support/fair-time.h"
#include "tests/support/isolated-case.h"
#include "tests/support/language.h"
#include "tests/support/log-daemon.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <atomic>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <memory>
#include <sstream>
#include <sys/mount.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

using testing::HasSubstr;

constexpr const char *journal_path = "/run/corvane/journal/socket", *syslog_path = "/dev/log";

// The beginning of syslog and kernel log records, for example "<30>name[12]: ". It contains the
// current process id, so it must be called in the process that logs.
const std::string head(int level) {
    return "<" + std::to_string(level) + ">" + program_invocation_short_name + "[" +
           std::to_string(getpid()) + "]: ";
}

// In a system of its own: no log daemon but the test's, and a file in place of the kernel log.
void with_own_devices(const std::function<void()> &body) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}, .writable = {"/dev"}}, [&] {
        (void) unlink("/dev/log");
        // Unlike /dev/log, which may be missing, the device has to be there and go away; otherwise
        // the test would write to the machine's kernel log.
        ASSERT_EQ(unlink("/dev/kmsg"), 0);
        const int kmsg = open("/dev/kmsg", O_CREAT | O_WRONLY | O_CLOEXEC, 0600);
        ASSERT_GE(kmsg, 0);
        close(kmsg);
        body();
    });
}

struct Log : testing::Test {
    // LOG_DAEMON is 24 as a number, so an error is later expected as <27>, a warning as <28> and
    // an information as <30>.
    void SetUp() override {
        log_set_target(LOG_TARGET_CONSOLE);
        log_set_max_level(LOG_INFO);
        log_set_facility(LOG_DAEMON);
        log_show_tid(false);
        log_show_location(false);
        ASSERT_EQ(log_open(), 0);
    }
};
using LogDeathTest = Log;

TEST_F(Log, ResultIsTheErrorEvenWhenTheMessageIsDropped) {
    // The result is negative whatever the sign of the error, and the mark that synthetic_errno()
    // adds is taken off. So callers can return it directly.
    constexpr struct {
        int level, error, result;
    } cases[] = {
        {LOG_ERR, -ENOENT, -ENOENT},
        {LOG_ERR, ENOENT, -ENOENT},
        {LOG_DEBUG, -ENOENT, -ENOENT},
        {LOG_ERR, 0, 0},
        {LOG_DEBUG, synthetic_errno(EINVAL), -EINVAL},
        {LOG_ERR, -synthetic_errno(EINVAL), -EINVAL},
    };
    for (const LogTarget target : {LOG_TARGET_NULL, LOG_TARGET_CONSOLE}) {
        log_set_target(target);
        (void) errors_of([&] {
            for (const auto &[level, error, result] : cases) {
                // A value that none of the cases uses. It must still be there afterwards, since
                // callers may look at errno after logging.
                errno = ELOOP;
                EXPECT_EQ(log_internal(level, error, "f", 1, "f", "x"), result) << level << " " << error;
                EXPECT_EQ(errno, ELOOP);
            }
        });
    }
    // An error of 0 here is a mistake of the caller. It is turned into -ESTRPIPE, so that a
    // failing function doesn't return success by accident.
    EXPECT_EQ(log_debug_errno(0, "a failure is never success"), -ESTRPIPE);
    EXPECT_EQ(log_debug_errno(-EPERM, "%m"), -EPERM);
}

TEST_F(Log, BelowTheLevelNothingIsEvaluated) {
    int evaluated = 0;
    log_set_max_level(LOG_INFO);
    // The arguments stand behind the check of the level, so the counter isn't raised for a message
    // that is dropped.
    log_debug("%i", ++evaluated);
    log_set_max_level(LOG_NULL);
    EXPECT_EQ(errors_of([&] { log_emergency("%i", ++evaluated); }), "");
    EXPECT_EQ(evaluated, 0);
}

TEST_F(Log, ConsoleLines) {
    log_set_max_level(LOG_DEBUG);
    const auto log = [](const char *text) {
        (void) log_internal(LOG_ERR, -ENOENT, "src/x", 12, "f", "%s", text);
    };
    // Each line of the text is printed on its own. Empty lines are left out, and so is a carriage
    // return at the end of a line.
    EXPECT_EQ(errors_of([&] { log("\n\nfirst\r\nsecond\n"); }), "first\nsecond\n");
    EXPECT_EQ(errors_of([&] { log("\n\r\n"); }), "");
    EXPECT_EQ(errors_of([] { (void) log_error_errno(-ENOENT, "Failed: %m"); }),
              "Failed: No such file or directory\n");
    EXPECT_EQ(errors_of([] { (void) log_error_errno(synthetic_errno(ENOENT), "Failed: %m"); }),
              "Failed: No such file or directory\n");
    // A long text is cut so that the whole output has 2048 bytes.
    EXPECT_EQ(errors_of([&] { log(std::string(5000, 'x').c_str()); }).size(), 2048u);
    {
        // A null prefix changes nothing, so "outer" stays in force. The name of an object takes
        // its place for a single message, and then "outer" is back.
        const LogPrefix outer("outer"), kept(nullptr);
        EXPECT_EQ(errors_of([&] { log("text"); }), "outer: text\n");
        EXPECT_EQ(errors_of([] {
                      (void) log_object_internal(LOG_INFO, 0, "f", 1, "f", "UNIT=", "a.service", nullptr,
                                                 nullptr, "up");
                  }),
                  "a.service: up\n");
        EXPECT_EQ(errors_of([&] { log("text"); }), "outer: text\n");
    }
    log_set_target(LOG_TARGET_CONSOLE_PREFIXED);
    log_show_tid(true);
    log_show_location(true);
    // 24 for the facility and 3 for the error make 27. With LOG_USER, which is 8, the same error
    // becomes 11.
    EXPECT_EQ(errors_of([&] { log("text"); }), "<27>(" + std::to_string(gettid()) + ") src/x:12: text\n");
    log_set_facility(LOG_USER);
    EXPECT_THAT(errors_of([&] { log("text"); }), HasSubstr("<11>"));
}

TEST_F(Log, ConsoleColours) {
    run_in_child([] {
        setenv("CORVANE_COLORS", "16", true);
        log_show_color(true);
        // The sequence that ends the colour comes before the newline, so the colour doesn't run
        // into the next line. Ordinary information has no colour, but its location has one.
        EXPECT_EQ(errors_of([] { log_error("red"); }), "\033[0;1;31mred\033[0m\n");
        EXPECT_EQ(errors_of([] { log_info("plain"); }), "plain\n");
        log_show_location(true);
        EXPECT_EQ(errors_of([] { (void) log_internal(LOG_INFO, 0, "f", 7, "f", "x"); }),
                  "\033[0;1;33mf:7\033[0m: x\n");
    });
}

TEST_F(Log, AComplaintFromInsideTheLoggerComesToAnEnd) {
    run_in_child([] {
        // The logger reads this variable itself while it prints. A complaint about the value would
        // be a message too and could lead back to the same place, so the point is that the call
        // returns and the text comes out. The debug level keeps such a complaint from being held
        // back.
        setenv("CORVANE_COLORS", "no such mode", true);
        log_set_max_level(LOG_DEBUG);
        log_show_color(true);
        EXPECT_THAT(errors_of([] { log_error("text"); }), HasSubstr("text"));
    });
}

TEST_F(Log, JournalRecord) {
    with_own_devices([] {
        LogDaemon journal(journal_path);
        ASSERT_EQ(log_set_target_and_open(LOG_TARGET_JOURNAL), 0);
        EXPECT_FALSE(log_on_console());
        (void) log_internal(LOG_INFO, 0, "src/x", 12, "f", "text");
        // Level and facility are separate fields here: 6 and 3 in place of the single number 30.
        EXPECT_EQ(journal.receive(), "PRIORITY=6\nSYSLOG_FACILITY=3\nTID=" + std::to_string(gettid()) +
                                         "\nCODE_FILE=src/x\nCODE_LINE=12\nCODE_FUNC=f\nSYSLOG_IDENTIFIER=" +
                                         program_invocation_short_name + "\nMESSAGE=text\n");

        (void) log_object_internal(LOG_ERR, -EINVAL, "", 0, nullptr, "UNIT=", "a.service",
                                   "JOB=", "two\nlines", "%m");
        const JournalRecord record(journal.receive());
        EXPECT_EQ(record["ERRNO"], "22");
        EXPECT_EQ(record["UNIT"], "a.service");
        EXPECT_EQ(record["JOB"], "two\nlines");
        EXPECT_EQ(record["MESSAGE"], "a.service: Invalid argument");
        EXPECT_EQ(record.count("CODE_FILE") + record.count("CODE_LINE") + record.count("CODE_FUNC"), 0u);

        (void) log_error_errno(synthetic_errno(EINVAL), "x");
        // A synthetic error comes from the program and not from a system call, so it isn't
        // recorded as ERRNO.
        EXPECT_EQ(JournalRecord(journal.receive()).count("ERRNO"), 0u);

        // One that is too large doesn't cost the connection.
        std::string large = "LARGE=" + std::string(20 << 20, 'x');
        char *fields[] = {large.data(), nullptr};
        LogFields pushed(log_context_new_strv(fields, false));
        log_error("large");
        // The field would otherwise go with the next message and make that too large as well.
        pushed.reset();
        log_error("small");
        EXPECT_EQ(JournalRecord(journal.receive())["MESSAGE"], "small");
    });
}

TEST_F(Log, SyslogRecord) {
    for (const int type : {SOCK_DGRAM, SOCK_STREAM})
        with_own_devices([&] {
            LogDaemon syslog(syslog_path, type);
            ASSERT_EQ(log_set_target_and_open(LOG_TARGET_SYSLOG), 0);
            const LogPrefix prefix("unit");
            log_warning("text");
            // Cuts "<28>" off the expected head, because the time stands between it and the name.
            const std::string record = syslog.receive(), ending = head(28).substr(4) + "unit: text";
            EXPECT_TRUE(record.starts_with("<28>")) << record;
            // "Jan  2 03:04:05 " lies between.
            EXPECT_EQ(record.substr(4 + 16), type == SOCK_STREAM ? ending + '\0' : ending);
        });
}

TEST_F(Log, SyslogRecordsNameTheMonthInEnglish) {
    // In this language the C library's own month names would not match the pattern below, which
    // wants a capital and two small letters.
    const Language japanese("ja_JP");
    if (!japanese)
        GTEST_SKIP() << "this machine can't make locales";
    with_own_devices([] {
        LogDaemon syslog(syslog_path, SOCK_DGRAM);
        ASSERT_EQ(log_set_target_and_open(LOG_TARGET_SYSLOG), 0);
        log_warning("text");
        EXPECT_THAT(syslog.receive(),
                    testing::MatchesRegex("<28>[A-Z][a-z][a-z] [ 1-3][0-9] ..:..:.. .*text"));
    });
}

// Where a message arrives: the journal, syslog, the kernel log or the console.
struct Places {
    std::unique_ptr<LogDaemon> journal, syslog;

    // Runs the log call once, then looks in all four places and joins the names of those that have
    // the message. A message that arrives twice gives "journal console ", for example, and so
    // doesn't pass for either.
    std::string find(const std::function<void()> &log) {
        // Messages of earlier calls would otherwise be found again, since the file keeps them.
        EXPECT_EQ(truncate("/dev/kmsg", 0), 0);
        std::string found;
        const std::string console = errors_of(log);
        if (journal && journal->receive(0).find("MESSAGE=hello") != std::string::npos)
            found += "journal ";
        if (syslog && syslog->receive(0).find("hello") != std::string::npos)
            found += "syslog ";
        if (text_of_file("/dev/kmsg").find("hello") != std::string::npos)
            found += "kmsg ";
        return found + (console == "hello\n" ? "console " : "");
    }
};

TEST_F(Log, EachTargetFallsBackToTheNext) {
    // The three strings are for a logger connected to living daemons, for one whose daemons have
    // just died, and for one opened anew without them.
    constexpr struct {
        LogTarget target;
        bool prohibit_ipc;
        const char *with_daemons, *when_they_die, *without;
    } cases[] = {
        {LOG_TARGET_CONSOLE, false, "console ", "console ", "console "},
        {LOG_TARGET_KMSG, false, "kmsg ", "kmsg ", "kmsg "},
        {LOG_TARGET_JOURNAL, false, "journal ", "console ", "console "},
        {LOG_TARGET_JOURNAL_OR_KMSG, false, "journal ", "kmsg ", "kmsg "},
        {LOG_TARGET_SYSLOG, false, "syslog ", "console ", "console "},
        {LOG_TARGET_SYSLOG_OR_KMSG, false, "syslog ", "kmsg ", "kmsg "},
        {LOG_TARGET_AUTO, false, "console ", "console ", "console "},
        {LOG_TARGET_NULL, false, "", "", ""},
        {LOG_TARGET_JOURNAL, true, "console ", "console ", "console "},
        {LOG_TARGET_SYSLOG_OR_KMSG, true, "kmsg ", "kmsg ", "kmsg "},
    };
    for (const auto &[target, prohibit_ipc, with_daemons, when_they_die, without] : cases)
        with_own_devices([&] {
            SCOPED_TRACE(std::string(log_target_to_string(target)) +
                         (prohibit_ipc ? " without sockets" : ""));
            const auto log = [] { log_error("hello"); };
            Places places{std::make_unique<LogDaemon>(journal_path),
                          std::make_unique<LogDaemon>(syslog_path)};
            log_set_prohibit_ipc(prohibit_ipc);
            EXPECT_EQ(log_set_target_and_open(target), 0);
            EXPECT_EQ(places.find(log), with_daemons);

            // Ends both daemons while the logger is still connected. The first message meets the
            // broken connection, and the second must find the fallback without it.
            places = {};
            EXPECT_EQ(places.find(log), when_they_die);
            EXPECT_EQ(places.find(log), when_they_die);
            // Falling back counts as success, so opening returns 0 even though neither daemon is
            // there.
            EXPECT_EQ(log_open(), 0);
            EXPECT_EQ(places.find(log), without);

            places.journal = std::make_unique<LogDaemon>(journal_path);
            places.syslog = std::make_unique<LogDaemon>(syslog_path);
            log_close();
            // The logger is closed now and has to open by itself at the next message, which then
            // reaches the new daemons.
            log_set_open_when_needed(true);
            EXPECT_EQ(places.find(log), with_daemons);
        });
}

TEST_F(Log, ThreadsLiveThroughTheEndOfTheLogDaemon) {
    with_own_devices([] {
        log_set_target(LOG_TARGET_JOURNAL);
        const std::string console = errors_of([] {
            // Read by eight threads while this one writes it, so it has to be atomic.
            std::atomic<bool> over = false;
            std::vector<std::thread> threads;
            for (int i = 0; i < 8; i++)
                threads.emplace_back([&] {
                    while (!over)
                        log_info("hello");
                });
            // Each round starts a daemon, connects to it and ends it again, while the threads go
            // on logging. So they meet the connection in every state, also while it is being
            // replaced.
            for (int i = 0; i < 5000; i++) {
                LogDaemon journal(journal_path);
                EXPECT_EQ(log_open(), 0);
                (void) journal.receive(0);
            }
            over = true;
            for (std::thread &thread : threads)
                thread.join();
        });
        // Threads that lose the connection may print their text on the console, but no check
        // inside the logger may fail.
        EXPECT_THAT(console, testing::Not(HasSubstr("Assertion")));
    });
}

// Another thread may write to the number that it has just read.
TEST_F(Log, NobodyElseGetsTheNumberOfALostConnection) {
    with_own_devices([] {
        auto daemon = std::make_unique<LogDaemon>(journal_path);
        // dup() gives the lowest free number. Closed again at once, it is the one that the
        // logger's connection gets next.
        const int next = dup(STDERR_FILENO);
        close(next);
        ASSERT_EQ(log_set_target_and_open(LOG_TARGET_JOURNAL), 0);
        daemon.reset();
        (void) errors_of([] { log_info("lost"); });
        const OwnedFd other(dup(STDERR_FILENO));
        // The connection is broken, but its number stays taken. If it were free, a thread that had
        // read it before could write its message into a stranger's file.
        EXPECT_NE(other.get(), next);
        daemon = std::make_unique<LogDaemon>(journal_path);
        ASSERT_EQ(log_open(), 0);
        log_info("found");
        EXPECT_THAT(daemon->receive(), HasSubstr("MESSAGE=found"));
        log_close();
        // Closing the logger gives the number back, so the lowest free one is the same as at the
        // beginning.
        EXPECT_EQ(OwnedFd(dup(STDERR_FILENO)).get(), next);
    });
}

TEST_F(Log, KernelLogRecords) {
    with_own_devices([] {
        ASSERT_EQ(log_set_target_and_open(LOG_TARGET_KMSG), 0);
        const LogPrefix prefix("unit");
        log_info("hello");
        const std::string expected = head(30) + "unit: hello\n";
        EXPECT_EQ(text_of_file("/dev/kmsg"), expected);

        // The kernel refuses more than 1024 bytes. Every piece has the whole head and whole characters.
        std::string text;
        // "abcä" has 5 bytes, so 360 rounds make 1800 bytes, which is too much for one record.
        while (text.size() < 1800)
            text += "abcä";
        log_info("%s", text.c_str());
        std::string all;
        std::istringstream lines(text_of_file("/dev/kmsg").substr(expected.size()));
        for (std::string line; std::getline(lines, line);) {
            // The line was read without its newline, which counts towards the 1024 bytes.
            EXPECT_LT(line.size(), 1024u);
            EXPECT_TRUE(line.starts_with(head(30) + "unit: ")) << line;
            line.erase(0, head(30).size() + strlen("unit: "));
            // Inside a character, UTF-8 bytes begin with the bits 10. A piece that starts with
            // such a byte would have cut an "ä" in two.
            EXPECT_NE(line.front() & 0xc0, 0x80);
            all += line;
        }
        // The pieces without their heads have to give the whole text again, with nothing lost or
        // doubled.
        EXPECT_EQ(all, text);
    });
}

TEST_F(Log, KernelLogIsLimited) {
    with_own_devices([] {
        ASSERT_EQ(log_set_target_and_open(LOG_TARGET_KMSG), 0);
        for (int i = 0; i < 300; i++)
            log_info("hello %i", i);
        const std::string written = text_of_file("/dev/kmsg");
        // 200 messages and a single notice; the other 100 are dropped without a word.
        EXPECT_EQ(std::ranges::count(written, '\n'), 201);
        EXPECT_TRUE(written.ends_with(": Too many messages being logged to kmsg, ignoring\n"));
    });
}

TEST_F(Log, TargetSettings) {
    log_set_target(LOG_TARGET_SYSLOG_OR_KMSG);
    // Changes the target that is already set, and also those set later, until it is turned off.
    log_set_upgrade_syslog_to_journal(true);
    EXPECT_EQ(log_get_target(), LOG_TARGET_JOURNAL_OR_KMSG);
    log_set_target(LOG_TARGET_SYSLOG);
    EXPECT_EQ(log_get_target(), LOG_TARGET_JOURNAL);
    log_set_upgrade_syslog_to_journal(false);

    struct stat status;
    ASSERT_EQ(fstat(STDERR_FILENO, &status), 0);
    // Device and inode of standard error, as in "5:12". The variable has to match entirely:
    // "5:121", "15:12" and "5:12:" mean another stream.
    const std::string here = std::to_string(status.st_dev) + ":" + std::to_string(status.st_ino);
    const std::pair<std::string, LogTarget> streams[] = {
        {here, LOG_TARGET_JOURNAL_OR_KMSG}, {here + "1", LOG_TARGET_CONSOLE},
        {"1" + here, LOG_TARGET_CONSOLE},   {here + ":", LOG_TARGET_CONSOLE},
        {"", LOG_TARGET_CONSOLE},
    };
    for (const auto &[stream, target] : streams) {
        setenv("JOURNAL_STREAM", stream.c_str(), true);
        // Settling replaces the automatic target with a definite one, so it has to be set again
        // for each case.
        log_set_target(LOG_TARGET_AUTO);
        log_settle_target();
        EXPECT_EQ(log_get_target(), target) << stream;
    }
    unsetenv("JOURNAL_STREAM");
}

TEST_F(Log, ProcessOneIsSettledOnTheJournal) {
    run_isolated({.namespaces = CLONE_NEWPID}, [] {
        EXPECT_EQ(log_emergency_level(), LOG_EMERG);
        // Without sockets the journal can't be used, so the kernel log is what remains for process
        // 1.
        log_set_prohibit_ipc(true);
        log_set_target(LOG_TARGET_AUTO);
        log_settle_target();
        EXPECT_EQ(log_get_target(), LOG_TARGET_KMSG);
    });
    EXPECT_EQ(log_emergency_level(), LOG_ERR);
}

// Strangers can fill the socket, too.
TEST_F(Log, ProcessOneHardlyWaitsForALogDaemonAndCountsWhatIsLost) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID, .empty = {"/run"}}, [] {
        become_service_manager();
        LogDaemon daemon("/run/corvane/journal/socket");
        log_set_target(LOG_TARGET_JOURNAL);
        ASSERT_GE(log_open(), 0);
        const auto say_much = [] {
            for (int i = 0; i < 2000; i++)
                log_error("busy");
        };
        // Nobody reads, so the socket fills up. Waiting just 1 ms for each of the 2000 messages
        // would take 2 seconds already.
        EXPECT_LT(seconds_of(say_much), 0.9);
        int n = 0;
        // Counts what did arrive and makes room, so that the next message gets through.
        while (!daemon.receive(0).empty())
            n++;
        log_error("again");
        EXPECT_EQ(JournalRecord(daemon.receive())["MESSAGE"], "again");
        // The notice follows the first message that gets through, and its number is the
        // difference: with 300 received it says 1700.
        EXPECT_THAT(JournalRecord(daemon.receive())["MESSAGE"],
                    testing::StartsWith(std::to_string(2000 - n) + " messages got lost"));
    });
}

TEST_F(Log, ConsoleSurvivesNewStandardStreams) {
    const std::string output = errors_of([] {
        // Gives the logger a descriptor of its own, so the message below arrives although standard
        // error is closed.
        ASSERT_EQ(log_dup_console(), 0);
        const int saved = dup(STDERR_FILENO);
        close(STDERR_FILENO);
        log_error("still here");
        dup2(saved, STDERR_FILENO);
        close(saved);
        log_close();
        // The logger is closed and isn't told to open when needed, so this message is lost and is
        // missing from the output.
        log_error("closed");
        EXPECT_EQ(log_open(), 0);
    });
    EXPECT_EQ(output, "still here\n");
}

TEST_F(Log, ProcessOneOpensTheConsoleAgainAfterAHangUp) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWPID}, [] {
        const auto make_console = [](const PseudoTerminal &terminal) {
            // A terminal that is known only by its descriptor can be mounted through its path in
            // /proc. The mount is seen in this namespace alone.
            const std::string path = "/proc/self/fd/" + std::to_string(terminal.terminal());
            ASSERT_EQ(mount(path.c_str(), "/dev/console", nullptr, MS_BIND, nullptr), 0);
        };
        auto first = std::make_unique<PseudoTerminal>();
        make_console(*first);
        log_set_always_reopen_console(true);
        // The logger has to be closed first, so that opening takes the new console and not what it
        // already had.
        log_close();
        ASSERT_EQ(log_open(), 0);
        log_error("one");
        // The terminal itself turns a newline into "\r\n".
        EXPECT_EQ(first->output(), "one\r\n");

        // Ending the first terminal hangs up the logger's console. The logger isn't opened again
        // by hand: it has to notice this while writing "two" and find the second terminal under
        // the same path.
        first.reset();
        ASSERT_EQ(umount2("/dev/console", MNT_DETACH), 0);
        PseudoTerminal second;
        make_console(second);
        log_error("two");
        EXPECT_EQ(second.output(), "two\r\n");
    });
}

TEST_F(Log, ASlowConsoleGetsAllThatTheServiceManagerSays) {
    run_isolated({.namespaces = CLONE_NEWPID}, [] {
        constexpr int N_LINES = 2000;
        PseudoTerminal terminal;
        ASSERT_EQ(dup2(terminal.terminal(), STDERR_FILENO), STDERR_FILENO);
        become_service_manager();
        ASSERT_EQ(log_open(), 0);
        std::string seen;
        std::thread reader([&] {
            wait_until([&] {
                // The pause makes the reader slow. Each line has 102 bytes with its line end, so
                // 2000 of them are about 200 kB, more than a terminal holds, and the logger has to
                // wait instead of dropping lines.
                usleep(100000);
                return (seen += terminal.output()).ends_with("the end\r\n");
            });
        });
        for (int i = 0; i < N_LINES; i++)
            log_error("%0100i", i);
        log_error("the end");
        reader.join();
        // The closing line counts too. The string may be read here because the thread that filled
        // it is joined.
        EXPECT_EQ(std::ranges::count(seen, '\n'), N_LINES + 1);
    });
}

// Containers run any program as process 1.
TEST_F(Log, OtherFirstProgramsLogWhereTheirStandardErrorGoes) {
    const ScratchFolder folder;
    run_isolated({.namespaces = CLONE_NEWPID}, [&] {
        const PseudoTerminal terminal;
        ASSERT_EQ(dup2(terminal.terminal(), STDERR_FILENO), STDERR_FILENO);
        ASSERT_EQ(log_open(), 0);
        const OwnedFd file(open(folder.file("log").c_str(), O_WRONLY | O_CLOEXEC));
        // Standard error changes after the logger was opened. The message must follow it into the
        // file, and not stay with the terminal as it would with a console of the logger's own.
        ASSERT_EQ(dup2(file.get(), STDERR_FILENO), STDERR_FILENO);
        log_error("there");
    });
    // Where the isolated case can't run, the test is skipped and the file stays empty.
    if (!IsSkipped()) {
        EXPECT_EQ(text_of_file(folder.path("log")), "there\n");
    }
}

// GoogleTest runs suites whose names end in DeathTest before the others, which is why the fixture
// has this second name.
TEST_F(LogDeathTest, FailedChecks) {
    EXPECT_DEATH(check(errno == -1),
                 "^Assertion 'errno == -1' failed at tests/basic/log/log-test.cpp:[0-9]+, function "
                 "TestBody\\(\\)\\. Aborting\\.");
    EXPECT_DEATH(check_not_reached(), "^Code should not be reached at .*\\. Aborting\\. 💥");
    // The first value past the valid targets, just as 8 below is the first past the levels.
    EXPECT_DEATH(log_set_target(_LOG_TARGET_MAX), "target < _LOG_TARGET_MAX");
    EXPECT_DEATH(log_set_max_level(8), "Aborting");

    const auto soft = []() -> int {
        // Leaves the surrounding function with the given value instead of ending the process. Its
        // message is expected at the debug level, which is set for that below.
        check_return(errno == -1, -EINVAL);
        return 0;
    };
    log_set_max_level(LOG_DEBUG);
    EXPECT_THAT(errors_of([&] { EXPECT_EQ(soft(), -EINVAL); }), HasSubstr("Ignoring."));
}

} // namespace
