/*
 * Compares what the process functions read about other processes with what the tests have set up.
 * Child is a fork that has prepared itself, Program a shell with chosen arguments and variables;
 * both hold still until their destructor kills and reaps them. text_from() turns any text getter's
 * result into one string to compare. Tests that change limits, ids, scores or the personality do
 * so in child processes, because such changes stay with a process.
 */
#include "basic/process/child-process.h"
#include "basic/process/process-facts.h"
#include "basic/text/string-vector.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"
#include "tests/support/waiting.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>
#include <sys/personality.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// A child that has set itself up and then waits for its end.
class Child {
public:
    // Returns only after the child has run `set_up` and sent a byte, so its new state can be read
    // at once.
    explicit Child(const std::function<void()> &set_up = [] {}) {
        int ready[2];
        EXPECT_EQ(pipe2(ready, O_CLOEXEC), 0);
        pid = fork();
        if (pid == 0) {
            set_up();
            (void) !write(ready[1], "x", 1);
            for (;;)
                pause();
        }
        char c;
        // Without this the read below would never end if the child died in `set_up`, as the parent
        // itself would still hold a writer.
        close(ready[1]);
        EXPECT_EQ(read(ready[0], &c, 1), 1);
        close(ready[0]);
    }
    ~Child() { sigkill_wait(pid); }

    pid_t pid;
};

// A shell that waits for input, with exactly these arguments and variables.
class Program {
public:
    Program(std::vector<const char *> arguments, std::vector<const char *> environment) {
        // The arguments of the caller follow the command and become $0, $1 and so on, which `read
        // x` ignores. Tests therefore see \"sh -c read x\" in front of their own.
        arguments.insert(arguments.begin(), {"sh", "-c", "read x"});
        arguments.push_back(nullptr);
        environment.push_back(nullptr);
        EXPECT_EQ(pipe2(input_, O_CLOEXEC), 0);
        pid = vfork();
        if (pid == 0) {
            // The parent keeps the writing end open and writes nothing, so the shell blocks in
            // `read`. The copy made by dup2() lacks the close-on-exec flag and survives execve().
            dup2(input_[0], STDIN_FILENO);
            execve("/bin/sh", const_cast<char **>(arguments.data()), const_cast<char **>(environment.data()));
            // After vfork() the child still uses the parent's memory, so it must not return or run
            // exit handlers.
            _exit(1);
        }
        // vfork() comes back before the new arguments are in place.
        OwnedStrings ready;
        // State S shows that the shell is past its start and sleeps.
        wait_until(
            [&] { return pid_get_cmdline_strv(pid, {}, Out(ready)) >= 0 && get_process_state(pid) == 'S'; });
    }
    ~Program() {
        sigkill_wait(pid);
        close(input_[0]);
        close(input_[1]);
    }

    pid_t pid;

private:
    int input_[2];
};

std::string text_from(const std::function<int(char **)> &get) {
    char *text = nullptr;
    const int r = get(&text);
    // Three outcomes stay apart: \"error 3\" for a failure with code 3, the text itself, or
    // \"none\" if the call succeeded but gave no string.
    const std::string result = r < 0 ? "error " + std::to_string(-r) : text ? text : "none";
    free(text);
    return result;
}

TEST(ProcessFacts, ANameCannotPretendOtherFacts) {
    // The kernel's stat line has the name in parentheses before the state and the parent's number.
    // Read up to its first bracket, the fourth name would claim state S and parent 1. Its 15 bytes
    // are the most a name can have.
    for (const char *name : {") ", ")", "a) b (c", ") S 1 1 1 1025\n", "\n"}) {
        const Child child([=] { prctl(PR_SET_NAME, name); });
        pid_t parent = 0;
        EXPECT_EQ(get_process_ppid(child.pid, &parent), 0) << name;
        EXPECT_EQ(parent, getpid()) << name;
        // The child may still be running on its way from write() to pause(), so R is as good as S.
        EXPECT_TRUE(strchr("RS", get_process_state(child.pid))) << name;
        EXPECT_EQ(pid_is_kernel_thread(child.pid), 0) << name;
        EXPECT_EQ(pid_is_my_child(child.pid), 1) << name;
    }
}

TEST(ProcessFacts, OfProcessesThatAreGone) {
    pid_t gone;
    {
        const Child child;
        gone = child.pid;
        EXPECT_EQ(pid_is_alive(gone), 1);
        kill(gone, SIGKILL);
        siginfo_t status;
        // WNOWAIT leaves the dead child unreaped, so that it can be examined as a zombie: not
        // alive any more, but still waiting to be collected. The destructor reaps it at the end of
        // the block.
        EXPECT_EQ(waitid(P_PID, static_cast<id_t>(gone), &status, WEXITED | WNOWAIT), 0);
        EXPECT_EQ(get_process_state(gone), 'Z');
        EXPECT_EQ(pid_is_alive(gone), 0);
        EXPECT_EQ(pid_is_unwaited(gone), 1);
    }
    EXPECT_EQ(pid_is_alive(gone), 0);
    EXPECT_EQ(pid_is_unwaited(gone), 0);
    uid_t uid;
    mode_t mask;
    // Once it is reaped, every getter must give this same error, whichever file of /proc it reads.
    EXPECT_EQ(get_process_state(gone), -ESRCH);
    EXPECT_EQ(get_process_ppid(gone, nullptr), -ESRCH);
    EXPECT_EQ(pid_get_uid(gone, &uid), -ESRCH);
    EXPECT_EQ(get_process_umask(gone, &mask), -ESRCH);
    EXPECT_EQ(get_process_threads(gone), -ESRCH);
    const std::string error = "error " + std::to_string(ESRCH);
    using Getter = int (*)(pid_t, char **);
    for (const Getter get :
         {Getter{pid_get_comm}, Getter{get_process_exe}, Getter{get_process_cwd}, Getter{get_process_root},
          Getter{get_process_environ}, Getter{get_process_capeff}})
        EXPECT_EQ(text_from([=](char **ret) { return get(gone, ret); }), error);
    EXPECT_EQ(text_from([=](char **ret) { return pid_get_cmdline(gone, SIZE_MAX, {}, ret); }), error);
    EXPECT_EQ(text_from([=](char **ret) { return getenv_for_pid(gone, "PATH", ret); }), error);
}

TEST(ProcessFacts, OfTheCallerAndOfProcessOne) {
    pid_t parent;
    // 0 stands for the calling process.
    EXPECT_EQ(get_process_ppid(0, &parent), 0);
    EXPECT_EQ(parent, getppid());
    // Process 1 has no parent that could be named here, which is an error of its own and not a
    // parent 0.
    EXPECT_EQ(get_process_ppid(1, &parent), -EADDRNOTAVAIL);
    // The caller is running while it reads its own state.
    EXPECT_EQ(get_process_state(getpid()), 'R');
    EXPECT_EQ(pid_is_alive(1), 1);
    EXPECT_EQ(pid_is_alive(-1), -ESRCH);
    EXPECT_EQ(pid_is_kernel_thread(-1), -EINVAL);
    EXPECT_EQ(pid_from_same_root_fs(0), 1);
    EXPECT_GE(get_process_threads(0), 1);
    char path[4096];
    EXPECT_EQ(text_from([](char **ret) { return get_process_cwd(0, ret); }), getcwd(path, sizeof(path)));
}

TEST(ProcessFacts, StatusFields) {
    const Child child([] {
        umask(0137);
        // The group ids must go first, since giving up the user id also takes away the right to
        // change groups. The child has no other way to report a failure, so it changes its umask
        // to 0136, which the parent takes as a reason to skip.
        if (setresgid(12, 13, 14) < 0 || setresuid(65535, 3, 4) < 0)
            umask(0136);
    });
    mode_t mask;
    EXPECT_EQ(get_process_umask(child.pid, &mask), 0);
    if (mask == 0136)
        GTEST_SKIP() << "no right to change the ids of a process";
    EXPECT_EQ(mask, 0137u);
    uid_t uid;
    gid_t gid;
    EXPECT_EQ(pid_get_uid(child.pid, &uid), 0);
    // The three ids differ to show which one is read: it is the real one, not the effective 3 or
    // the saved 4. 65535 is -1 in 16 bits and must still pass as an ordinary id.
    EXPECT_EQ(uid, 65535u);
    EXPECT_EQ(get_process_gid(child.pid, &gid), 0);
    EXPECT_EQ(gid, 12u);
    // Changing from root to other ids clears the effective capabilities.
    EXPECT_EQ(text_from([&](char **ret) { return get_process_capeff(child.pid, ret); }), "0");
}

TEST(ProcessFacts, ADeletedProgramKeepsItsName) {
    const ScratchFolder folder;
    const std::string program = folder.path("program");
    ASSERT_EQ(system(("cp /bin/sleep " + program).c_str()), 0);
    const pid_t pid = fork();
    if (pid == 0) {
        execl(program.c_str(), "sleep", "60", nullptr);
        _exit(1);
    }
    const auto exe = [&] { return text_from([&](char **ret) { return get_process_exe(pid, ret); }); };
    // Until execl() is done, the link still names the test program.
    wait_until([&] { return exe() == program; });
    unlink(program.c_str());
    // The kernel adds \" (deleted)\" to the link of a removed program, and that must not reach the
    // caller.
    EXPECT_EQ(exe(), program);
    sigkill_wait(pid);
}

TEST(CommandLines, ForDisplayAndForShells) {
    // One argument for each difficulty: an empty one, one with a space, one with a control
    // character followed by a d, and a letter of two bytes.
    const Program program({"", "a b", "c\ad", "\xc3\xa4"}, {});
    const auto line = [&](size_t columns, ProcessCmdlineFlags flags) {
        return text_from([&](char **ret) { return pid_get_cmdline(program.pid, columns, flags, ret); });
    };
    // Unquoted, the empty argument shows only as a second space, and the control character is
    // written as an escape.
    EXPECT_EQ(line(SIZE_MAX, {}), "sh -c read x  a b c\\x07d \xc3\xa4");
    // Nine characters and the ellipsis, which is one column wide, fill the ten columns.
    EXPECT_EQ(line(10, {}), "sh -c rea\xe2\x80\xa6");
    EXPECT_EQ(line(SIZE_MAX, PROCESS_CMDLINE_QUOTE), "sh -c \"read x\" \"\" \"a b\" \"c\\ad\" \xc3\xa4");
    EXPECT_EQ(line(SIZE_MAX, PROCESS_CMDLINE_QUOTE_POSIX), "sh -c $'read x' \"\" $'a b' $'c\\ad' \xc3\xa4");

    OwnedStrings arguments;
    ASSERT_EQ(pid_get_cmdline_strv(program.pid, {}, Out(arguments)), 0);
    // The list keeps the arguments raw and apart, including the empty one.
    EXPECT_TRUE(
        strv_equal(arguments.get(), strv_new("sh", "-c", "read x", "", "a b", "c\ad", "\xc3\xa4").get()));
}

TEST(CommandLines, LongerThanAPage) {
    // Far more than the 4096 bytes of a page, so an answer cut off after one page would be
    // noticed.
    const std::string argument(100000, 'x');
    const Program program({argument.c_str()}, {});
    EXPECT_EQ(text_from([&](char **ret) { return pid_get_cmdline(program.pid, SIZE_MAX, {}, ret); }),
              "sh -c read x " + argument);
}

TEST(CommandLines, ZombiesHaveOnlyTheirName) {
    const Child child([] { prctl(PR_SET_NAME, "worn out"); });
    kill(child.pid, SIGKILL);
    siginfo_t status;
    EXPECT_EQ(waitid(P_PID, static_cast<id_t>(child.pid), &status, WEXITED | WNOWAIT), 0);
    const auto line = [&](size_t columns, ProcessCmdlineFlags flags) {
        return text_from([&](char **ret) { return pid_get_cmdline(child.pid, columns, flags, ret); });
    };
    // A zombie has lost its memory and with it the arguments. The flag asks for the name in
    // brackets instead; without it there is an error.
    EXPECT_EQ(line(SIZE_MAX, PROCESS_CMDLINE_COMM_FALLBACK), "[worn out]");
    EXPECT_EQ(line(SIZE_MAX, {}), "error " + std::to_string(ENOENT));
}

TEST(Environments, OfAnotherProcess) {
    // NAMES stands before NAME, so comparing only the beginning would find the wrong one. \"odd\"
    // has no equals sign and so has no value.
    const Program program({}, {"NAMES=many", "NAME=a\nb", "EMPTY=", "odd"});
    const auto value = [&](const char *name) {
        return text_from([&](char **ret) { return getenv_for_pid(program.pid, name, ret); });
    };
    EXPECT_EQ(value("NAME"), "a\nb");
    EXPECT_EQ(value("EMPTY"), "");
    EXPECT_EQ(value("NAM"), "none");
    EXPECT_EQ(value("odd"), "none");
    // Here each variable ends with a newline, so the newline inside NAME is escaped.
    // getenv_for_pid() above gives it unchanged.
    EXPECT_EQ(text_from([&](char **ret) { return get_process_environ(program.pid, ret); }),
              "NAMES=many\nNAME=a\\nb\nEMPTY=\nodd\n");
}

TEST(Containers, LeadersComeFromTheRegistry) {
    // An empty /run of its own keeps real entries out of the test and the test's entries out of
    // the system.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        const auto leader = [](const char *name) {
            pid_t pid = -1;
            const int r = container_get_leader(name, &pid);
            // Errors are negative and process numbers positive, so one number can carry both.
            return r < 0 ? r : pid;
        };
        EXPECT_EQ(leader(".host"), 1);
        // Refused as a name, while the valid name below merely has no entry yet.
        EXPECT_EQ(leader("../x"), -EINVAL);
        EXPECT_EQ(leader("box"), -EHOSTDOWN);
        mkdir("/run/corvane", 0755);
        mkdir("/run/corvane/machines", 0755);
        const struct {
            const char *text;
            int result;
        } cases[] = {
            {"LEADER=77\nCLASS=container\n", 77},
            {"LEADER=1\nCLASS=container\n", -EIO},
            {"LEADER=77\nCLASS=vm\n", -EIO},
            {"CLASS=container\n", -EIO},
            {"LEADER=77\n", -EIO},
            {"LEADER=x\nCLASS=container\n", -EINVAL},
        };
        // An entry counts only with a leader other than 1 and the class container. Missing or
        // unsuitable fields give -EIO, a leader that is no number gives -EINVAL.
        for (const auto &[text, result] : cases) {
            FILE *f = fopen("/run/corvane/machines/box", "w");
            fputs(text, f);
            fclose(f);
            EXPECT_EQ(leader("box"), result) << text;
        }
    });
}

void expect_priority(rlim_t limit, int start, int wanted, int result, int end) {
    run_in_child([=] {
        const struct rlimit nice = {limit, limit};
        // The order matters: limit and start value are set while the process may still have the
        // rights for it, and after setuid() to an ordinary user the limit applies.
        if (setrlimit(RLIMIT_NICE, &nice) < 0 || setpriority(PRIO_PROCESS, 0, start) < 0 || setuid(1234) < 0)
            GTEST_SKIP() << "no right to change limits";
        EXPECT_EQ(setpriority_closest(wanted), result);
        EXPECT_EQ(getpriority(PRIO_PROCESS, 0), end);
    });
}

TEST(Priorities, StayWhereNothingIsAllowed) {
    // A limit of 0 permits no nice value below 20, so the wish for -5 changes nothing. Going up to
    // 7 needs no permission and gives 1, for a wish fulfilled.
    expect_priority(0, 0, -5, 0, 0);
    expect_priority(0, 0, 7, 1, 7);
}

TEST(Priorities, AsNearAsTheLimitAllows) {
    // The lowest nice value is 20 minus the limit: 20 - 25 = -5. So -10 ends at -5 with result 0,
    // while -3 is reached exactly. A limit of 100 covers the whole range down to -20.
    expect_priority(25, 10, -10, 0, -5);
    expect_priority(25, 10, -3, 1, -3);
    expect_priority(100, 5, -20, 1, -20);
}

TEST(OomScore, ReadAndWritten) {
    run_in_child([] {
        int value = 0;
        EXPECT_EQ(set_oom_score_adjust(500), 0);
        EXPECT_EQ(get_oom_score_adjust(&value), 0);
        EXPECT_EQ(value, 500);
        // Scores go from -1000 to 1000, so this is the first one beyond the end.
        EXPECT_LT(set_oom_score_adjust(1001), 0);
        EXPECT_FALSE(oom_score_adjust_is_valid(1001));
        EXPECT_TRUE(oom_score_adjust_is_valid(-1000));
    });
}

TEST(Names, OfPoliciesClassesAndPersonalities) {
    const auto policy = [](int value) {
        return text_from([=](char **ret) { return sched_policy_to_string_alloc(value, ret); });
    };
    EXPECT_EQ(policy(SCHED_IDLE), "idle");
    // A number without a name is written in digits, and sched_policy_from_string() accepts digits
    // in turn. A negative one is refused.
    EXPECT_EQ(policy(4), "4");
    EXPECT_EQ(policy(-1), "error " + std::to_string(ERANGE));
    EXPECT_EQ(sched_policy_from_string("rr"), SCHED_RR);
    EXPECT_EQ(sched_policy_from_string("7"), 7);
    EXPECT_EQ(sched_policy_from_string("x"), -EINVAL);
    EXPECT_EQ(ioprio_class_from_string("8"), 8);
    // 8 is the last class number accepted, whereas priorities within a class end at 7.
    EXPECT_EQ(ioprio_class_from_string("9"), -EINVAL);
    int priority;
    EXPECT_EQ(ioprio_parse_priority("8", &priority), -EINVAL);
    EXPECT_EQ(ioprio_parse_priority("7", &priority), 0);
    EXPECT_STREQ(sigchld_code_to_string(CLD_DUMPED), "dumped");
    EXPECT_EQ(sigchld_code_to_string(0), nullptr);
    EXPECT_EQ(sigchld_code_from_string("stopped"), CLD_STOPPED);

    EXPECT_EQ(personality_from_string("x86"), static_cast<unsigned long>(PER_LINUX32));
    // A known architecture, but none that this machine can run as, so it has no personality here.
    EXPECT_EQ(personality_from_string("arm"), PERSONALITY_INVALID);
    EXPECT_STREQ(personality_to_string(PER_LINUX), "x86-64");
    run_in_child([] {
        unsigned long current;
        // The call returns the previous personality, so success shows as PER_LINUX and the new
        // value has to be read back separately.
        EXPECT_EQ(safe_personality(PER_LINUX32), PER_LINUX);
        EXPECT_EQ(opinionated_personality(&current), 0);
        EXPECT_EQ(current, static_cast<unsigned long>(PER_LINUX32));
    });
}

} // namespace
