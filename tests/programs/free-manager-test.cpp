// Whatever others do, process 1 has time for everybody else.
#include "basic/io/descriptor.h"
#include "basic/net/socket-helpers.h"
#include "tests/programs/manager-calls.h"
#include "tests/support/fair-time.h"
#include "tests/support/lingering-connection.h"
#include "tests/support/pseudo-terminal.h"
#include "tests/support/silent-file.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/un.h>
#include <termios.h>

static void notify(const std::string &text, std::vector<int> fds) {
    const OwnedFd client(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const sockaddr_un manager = {AF_UNIX, "/run/corvane/notify"};
    const iovec data = {const_cast<char *>(text.data()), text.size()};
    EXPECT_GT(send_many_fds_iov_sa(client.get(), fds.data(), fds.size(), &data, 1,
                                   reinterpret_cast<const sockaddr *>(&manager), sizeof manager, 0),
              0);
}

TEST(FreeManager, ProgramsStartWhileDescriptorsOfOthersNeverClose) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("hello.service", "[Service]\nExecStart=/bin/sh -c 'echo hello > /srv/hello'\n");
        machine.boot("");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([] {
            const SilentFile file("/run/silent");
            if (!file.fd)
                GTEST_SKIP() << "no file systems in user space: " << strerror(errno);
            for (int i = 0; i < 20; i++)
                notify("X=1", std::vector<int>(10, file.fd.get()));
            call_manager("StartUnit", "ss", "hello.service", "replace");
            EXPECT_TRUE(wait_until([] { return access("/srv/hello", F_OK) == 0; }));
        });
    });
}

// Each change of the table means to read all of it.
TEST(FreeManager, MountsStartAmongAThousandOthers) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("run-new.mount", "[Mount]\nWhat=tmpfs\nWhere=/run/new\nType=tmpfs\n");
        machine.boot("");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([] {
            const std::string place = "/run/others";
            for (int i = 0; i < 1500; i++) {
                std::filesystem::create_directories(place + std::to_string(i));
                ASSERT_EQ(mount("/dev/null", (place + std::to_string(i)).c_str(), "tmpfs", 0, nullptr), 0);
            }
            call_manager("StartUnit", "ss", "run-new.mount", "replace");
            EXPECT_TRUE(wait_until([&] {
                EXPECT_EQ(umount((place + "0").c_str()), 0);
                EXPECT_EQ(mount("/dev/null", (place + "0").c_str(), "tmpfs", 0, nullptr), 0);
                usleep(20000);
                return text_of_file("/proc/mounts").find(" /run/new ") != std::string::npos;
            }));
        });
    });
}

static OwnedFd connect_to(const char *path) {
    OwnedFd fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    EXPECT_EQ(connect_unix_path(fd.get(), AT_FDCWD, path), 0) << path;
    return fd;
}

static unsigned count_failed_units() {
    const OwnedMessage all = call_manager("ListUnitsByPatterns", "asas", 1, "failed", 0);
    unsigned n = 0;
    EXPECT_GT(cv_bus_message_enter_container(all.get(), 'a', "(ssssssouso)"), 0);
    while (cv_bus_message_skip(all.get(), "(ssssssouso)") > 0)
        n++;
    return n;
}

TEST(FreeManager, CallersOfSocketsLeaveNothingInIt) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("fails.socket", "[Socket]\nListenStream=/run/fails\nAccept=yes\nMaxConnections=3\n");
        machine.unit("fails@.service", "[Service]\nExecStart=/bin/false\n");
        machine.unit("full.socket", "[Socket]\nListenStream=/run/full\nAccept=yes\nMaxConnections=1\n");
        machine.unit("full@.service", "[Service]\nExecStart=/bin/sleep 1000\n");
        machine.boot("fails.socket full.socket");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([&] {
            for (int i = 0; i < 10; i++) {
                char byte;
                EXPECT_EQ(read(connect_to("/run/fails").get(), &byte, 1), 0);
                if (i == 4)
                    call_manager("Reload", "");
            }
            wait_until([] { return count_failed_units() <= 4; });
            EXPECT_THAT(count_failed_units(), testing::AllOf(testing::Ge(3u), testing::Le(4u)));

            // The last copy of a descriptor waits in a connection that is refused.
            const OwnedFd first = connect_to("/run/full");
            if (fork() == 0) {
                const LingeringConnection connection;
                _exit(send_one_fd(connect_to("/run/full").get(), connection.fd.get(), 0));
            }
            alarm(60);
            call_manager("GetDefaultTarget", "");
        });
        EXPECT_TRUE(machine.logs("Too many incoming connections"));
    });
}

TEST(FreeManager, PortsOpenThoughTheirGroupStandsStill) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("still.slice", "[Unit]\nDescription=Frozen again and again\n");
        machine.unit("port.socket", "[Socket]\nListenStream=4660\nSlice=still.slice\n");
        machine.unit("port.service", "[Service]\nExecStart=/bin/true\n");
        machine.boot("still.slice");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([] {
            const pid_t freezer = fork();
            while (freezer == 0)
                std::ofstream("/sys/fs/cgroup/still.slice/cgroup.freeze") << 1 << std::flush;
            call_manager("StartUnit", "ss", "port.socket", "replace");
            EXPECT_TRUE(wait_until([] {
                return text_of_file("/proc/net/tcp6").find(":1234 ") != std::string::npos; // it listens
            }));
            kill(freezer, SIGKILL);
        });
    });
}

// As an administrator does, or the kernel when memory runs out.
static void kill_background_work_for(int milliseconds) {
    for (int i = 0; i < milliseconds; i++, usleep(1000))
        for (const auto &process : std::filesystem::directory_iterator("/proc"))
            if (text_of_file(process.path() / "comm") == "(cv-background)\n")
                kill(std::stoi(process.path().filename()), SIGKILL);
}

// They go while the manager does other things, and the next run waits for that.
TEST(FreeManager, ServicesWithManyGroupsStartAgain) {
    in_small_machine([](SmallMachine &machine) {
        machine.unit("many.service", "[Service]\nType=oneshot\nRemainAfterExit=yes\nDelegate=yes\n"
                                     "ExecStart=/bin/bash -c 'cd /sys/fs/cgroup/system.slice/many.service && "
                                     "mkdir {1..30} {1..30}/{1..20} && echo run >> /srv/runs'\n");
        machine.boot("many.service");
        std::string runs;
        for (int i = 0; i < 3; i++) {
            EXPECT_TRUE(machine.writes("runs", runs += "run\n"));
            machine.inside([&] {
                call_manager("RestartUnit", "ss", "many.service", "replace");
                kill_background_work_for(i * 20);
            });
        }
        EXPECT_TRUE(machine.writes("runs", runs + "run\n"));
        machine.inside([] { call_manager("StopUnit", "ss", "many.service", "replace"); });
        EXPECT_TRUE(machine.loses("/sys/fs/cgroup/system.slice/many.service"));
    });
}

// Somebody has typed Ctrl-S there. Log lines and states of units go there, too.
TEST(FreeManager, AStoppedConsoleKeepsNoMachineFromGoingOff) {
    for (const int signal : {SIGRTMIN + 4, SIGRTMIN + 14}) // a power-off, and one at once
        in_small_machine([&](SmallMachine &machine) {
            const PseudoTerminal console;
            ASSERT_EQ(tcflow(console.terminal(), TCOOFF), 0);
            machine.confine = [&] {
                const int terminal = open(console.path().c_str(), O_RDWR | O_NOCTTY);
                if (mount(console.path().c_str(), "/dev/console", nullptr, MS_BIND, nullptr) < 0 ||
                    dup2(terminal, STDOUT_FILENO) < 0 || dup2(terminal, STDERR_FILENO) < 0)
                    _exit(EXIT_FAILURE);
            };
            machine.unit("login.service", "[Service]\nStandardInput=tty\nTTYReset=yes\nTTYVTDisallocate=yes\n"
                                          "ExecStart=/bin/sh -c 'echo yes > /srv/login; exec sleep 1000'\n");
            machine.boot("login.service");
            EXPECT_TRUE(machine.writes("login", "yes"));
            machine.send(SIGRTMIN + 20); // shows what units do
            machine.send(signal);
            EXPECT_EQ(machine.end(), SIGINT);
        });
}

// ---- Floods ----

static double slowest_answer(double seconds) {
    double slowest = 0;
    for (double passed = 0; passed < seconds; passed += 0.02, usleep(20000)) {
        const double answer = seconds_of([] { call_manager("GetDefaultTarget", ""); }, 1);
        slowest = std::max(slowest, answer);
        passed += answer;
    }
    return slowest;
}

// While an ordinary user does something again and again, in some processes of his.
static void stays_free_under(int n_processes, void (*knock)()) {
    (void) setpriority(PRIO_PROCESS, 0, -15); // other tests don't count
    in_small_machine([&](SmallMachine &machine) {
        machine.unit("healthy.service", "[Service]\nType=notify\nWatchdogSec=1\n"
                                        "ExecStart=" READY_SERVICE " 0 WATCHDOG=1 0.2\n");
        machine.unit("late.service", "[Service]\nType=notify\nExecStart=" READY_SERVICE "\n"
                                     "ExecStartPost=/bin/sh -c 'echo yes > /srv/late'\n");
        machine.boot("healthy.service");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([&] {
            const auto start_late = [] {
                unlink("/srv/late");
                call_manager("RestartUnit", "ss", "late.service", "replace");
                wait_until([] { return access("/srv/late", F_OK) == 0; });
            };
            const double usual = slowest_answer(0.2), usual_start = seconds_of(start_late, 1);
            std::vector<pid_t> users;
            for (int i = 0; i < n_processes; i++)
                if (users.push_back(fork()); users.back() == 0) {
                    const rlimit processes = {500, 500}; // as for everybody who logs in
                    if (setpriority(PRIO_PROCESS, 0, 0) < 0 || setrlimit(RLIMIT_NPROC, &processes) < 0 ||
                        setgid(65534) < 0 || setuid(65534) < 0)
                        _exit(1);
                    prctl(PR_SET_PDEATHSIG, SIGKILL);
                    for (;;)
                        knock();
                }
            EXPECT_LT(slowest_answer(0.7), 0.3 + 5 * usual);
            EXPECT_LT(seconds_of(start_late, 1), 1 + 5 * usual_start);
            EXPECT_LT(slowest_answer(0.7), 0.3 + 5 * usual);
            for (const pid_t user : users)
                kill(user, SIGKILL);
        });
        EXPECT_EQ(machine.text("log").find("Watchdog timeout"), std::string::npos);
    });
}

TEST(FreeManager, WaitsForNobody) {
    stays_free_under(8, [] {
        static const LingeringConnection connection; // without a network there is none
        notify("X=1", std::vector<int>(250, connection.fd ? connection.fd.get() : 0));
        notify("not\0for us", {});
    });
}

TEST(FreeManager, LeavesToOthersWhatTheyMakeWithoutEnd) {
    stays_free_under(8, [] {
        if (const pid_t child = fork(); child == 0) {
            for (int i = 0; i < 200; i++) // orphans, for process 1 to collect
                if (vfork() == 0)
                    _exit(0);
            _exit(0);
        } else
            waitpid(child, nullptr, 0);
    });
}
