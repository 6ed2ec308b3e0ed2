// The manager where others decide what it may do: each case takes away what a kind of container does.
#include "shared/process/control-signal.h"
#include "tests/programs/manager-calls.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <linux/audit.h>
#include <linux/capability.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <stddef.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>
#include <syslog.h>
#include <unistd.h>

// As engines do it: the call fails with the error, for the manager and all that it starts.
static void refuse(const std::vector<int> &calls, unsigned error) {
    std::vector<sock_filter> program = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
    for (const int call : calls) {
        program.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, static_cast<unsigned>(call), 0, 1));
        program.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | error));
    }
    program.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    const sock_fprog filter = {static_cast<unsigned short>(program.size()), program.data()};
    if (prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) < 0)
        _exit(EXIT_FAILURE);
}

static void keep_capabilities(unsigned long kept) {
    for (int capability = 0; capability <= CAP_LAST_CAP; capability++)
        if (!(kept >> capability & 1))
            (void) prctl(PR_CAPBSET_DROP, capability);
    __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
    const unsigned low = static_cast<unsigned>(kept), high = static_cast<unsigned>(kept >> 32);
    const __user_cap_data_struct sets[] = {{low, low, low}, {high, high, high}};
    if (syscall(SYS_capset, &header, sets) < 0)
        _exit(EXIT_FAILURE);
}

// What engines leave to a container that asks for nothing special.
static constexpr unsigned long USUAL_CAPABILITIES =
    1ul << CAP_CHOWN | 1ul << CAP_DAC_OVERRIDE | 1ul << CAP_FSETID | 1ul << CAP_FOWNER | 1ul << CAP_MKNOD |
    1ul << CAP_NET_RAW | 1ul << CAP_SETGID | 1ul << CAP_SETUID | 1ul << CAP_SETFCAP | 1ul << CAP_SETPCAP |
    1ul << CAP_NET_BIND_SERVICE | 1ul << CAP_SYS_CHROOT | 1ul << CAP_KILL | 1ul << CAP_AUDIT_WRITE;

// The devices that engines make.
static void hide_console() {
    if (mount("tmpfs", "/dev", "tmpfs", MS_NOSUID, "mode=0755") < 0)
        _exit(EXIT_FAILURE);
    const mode_t old = umask(0);
    for (const auto &[name, major, minor] :
         {std::tuple("null", 1, 3), std::tuple("zero", 1, 5), std::tuple("full", 1, 7),
          std::tuple("random", 1, 8), std::tuple("urandom", 1, 9), std::tuple("tty", 5, 0)})
        (void) mknod((std::string("/dev/") + name).c_str(), S_IFCHR | 0666, makedev(major, minor));
    umask(old);
    for (const char *folder : {"/dev/shm", "/dev/pts", "/dev/mqueue"})
        mkdir(folder, 0755);
    (void) mount("devpts", "/dev/pts", "devpts", MS_NOSUID | MS_NOEXEC,
                 "newinstance,ptmxmode=0666,mode=0620");
    (void) !symlink("pts/ptmx", "/dev/ptmx");
}

// On hosts with older groups the manager may make no hierarchy of its own, nor a folder for one.
static void keep_older_groups(bool has_unified) {
    const std::string groups = "/sys/fs/cgroup", unified = groups + "/unified";
    if (mount("tmpfs", groups.c_str(), "tmpfs", 0, nullptr) < 0 ||
        (has_unified && (mkdir(unified.c_str(), 0755) < 0 ||
                         mount("cgroup2", unified.c_str(), "cgroup2", 0, nullptr) < 0)) ||
        mount(nullptr, groups.c_str(), nullptr, MS_REMOUNT | MS_RDONLY, nullptr) < 0)
        _exit(EXIT_FAILURE);
}

static void keep_mounts_private() { (void) mount(nullptr, "/", nullptr, MS_PRIVATE | MS_REC, nullptr); }

// Root of 65,536 users of its own. Somebody outside has to say which.
static void enter_user_namespace() {
    int ready[2];
    if (pipe(ready) < 0)
        _exit(EXIT_FAILURE);
    const std::string process = "/proc/" + std::to_string(getpid());
    const pid_t outside = fork();
    if (outside == 0) {
        char word;
        (void) !read(ready[0], &word, 1);
        for (const char *map : {"/uid_map", "/gid_map"})
            std::ofstream(process + map) << "0 0 65536" << std::flush;
        _exit(EXIT_SUCCESS);
    }
    if (unshare(CLONE_NEWUSER | CLONE_NEWNS | CLONE_NEWIPC | CLONE_NEWUTS | CLONE_NEWNET | CLONE_NEWCGROUP) <
            0 ||
        write(ready[1], "", 1) != 1 || waitpid(outside, nullptr, 0) != outside)
        _exit(EXIT_FAILURE);
    close(ready[0]);
    close(ready[1]);
}

namespace {
struct Container {
    const char *name;
    std::function<void()> confine;
    int end = SIGINT;
};
void PrintTo(const Container &c, std::ostream *out) { *out << c.name; }
struct Containers : testing::TestWithParam<Container> {};
} // namespace

TEST_P(Containers, StartUnitsAndEnd) {
    in_small_machine([](SmallMachine &machine) {
        machine.confine = GetParam().confine;
        machine.unit("plain.service",
                     "[Service]\nType=oneshot\nExecStart=/bin/sh -c 'echo ran > /srv/plain'\n");
        machine.unit(
            "hardened.service",
            "[Service]\nType=oneshot\nUser=daemon\nRuntimeDirectory=%p\nPrivateTmp=yes\nPrivateDevices=yes\n"
            "ProtectSystem=full\nProtectHome=yes\nProtectHostname=yes\nPrivateIPC=yes\nPrivateUsers=yes\n"
            "PrivateNetwork=yes\nKeyringMode=shared\nOOMScoreAdjust=-100\nIOSchedulingClass=realtime\n"
            "CPUSchedulingPolicy=rr\nCPUSchedulingPriority=5\n"
            "SystemCallFilter=@system-service\nStandardOutput=journal+console\n"
            "SetCredential=word:secret\nExecStart=/bin/sh -c 'cat $$CREDENTIALS_DIRECTORY/word > "
            "/srv/hardened'\n");
        machine.unit("door.socket",
                     "[Socket]\nListenStream=/run/door\nListenStream=[::]:7\nSocketUser=daemon\n");
        machine.unit("door.service", "[Service]\nExecStart=/bin/cat\n");
        machine.unit("forks.service", "[Service]\nType=forking\nExecStart=/bin/sh -c 'sleep 100 &'\n");
        machine.unit("daemon.service",
                     "[Service]\nType=forking\nUser=daemon\nRuntimeDirectory=%p\nPIDFile=/run/%p/pid\n"
                     "ExecStart=/bin/sh -c 'sleep 100 & echo $$! > /run/%p/pid'\n");
        machine.boot("plain.service hardened.service door.socket forks.service daemon.service");
        EXPECT_TRUE(machine.logs("door.socket: Changed start-chown -> listening"));
        EXPECT_TRUE(machine.writes("plain", "ran"));
        EXPECT_TRUE(machine.writes("hardened", "secret"));
        EXPECT_TRUE(machine.logs("forks.service: Changed start -> running"));
        EXPECT_TRUE(machine.logs("daemon.service: Changed start -> running"));
        EXPECT_TRUE(machine.logs("default.target: Job"));
        machine.send(SIGRTMIN + 4);
        EXPECT_EQ(machine.end(), GetParam().end);
    });
}

static const Container containers[] = {
    {"NoConsole", hide_console},
    {"PrivateMounts", keep_mounts_private},
    {"NoRoomForKeys",
     [] {
         refuse({SYS_add_key, SYS_keyctl}, EDQUOT);
     }},
    {"UserNamespace", enter_user_namespace, EXIT_SUCCESS},
    {"GroupsOfOthers",
     [] {
         for (const char *file : {"/sys/fs/cgroup", "/sys/fs/cgroup/cgroup.procs"})
             (void) !chown(file, 100000, 100000);
         enter_user_namespace();
     },
     EXIT_SUCCESS},
    {"ReadOnlyGroups",
     [] { (void) mount(nullptr, "/sys/fs/cgroup", nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr); }},
    {"OlderGroups", [] { keep_older_groups(true); }},
    {"OnlyOlderGroups", [] { keep_older_groups(false); }},
    {"UsualFilter",
     [] {
         hide_console();
         keep_mounts_private();
         refuse({SYS_clone3}, ENOSYS);
         refuse({SYS_add_key,       SYS_keyctl,    SYS_request_key,   SYS_mount,      SYS_umount2,
                 SYS_unshare,       SYS_setns,     SYS_bpf,           SYS_pivot_root, SYS_mount_setattr,
                 SYS_move_mount,    SYS_open_tree, SYS_fsopen,        SYS_fsmount,    SYS_sethostname,
                 SYS_setdomainname, SYS_quotactl,  SYS_set_mempolicy, SYS_kcmp,       SYS_reboot},
                EPERM);
         keep_capabilities(USUAL_CAPABILITIES);
     },
     EXIT_SUCCESS},
};
INSTANTIATE_TEST_SUITE_P(All, Containers, testing::ValuesIn(containers),
                         [](const auto &c) { return std::string(c.param.name); });

// Others may have used up what there is: no reason to do without the protection.
TEST(FullMachine, StartsNothingWithoutItsNamespace) {
    in_small_machine([](SmallMachine &machine) {
        machine.confine = [] {
            enter_user_namespace();
            for (const char *kind : {"user", "net", "ipc", "uts", "mnt"})
                std::ofstream(std::string("/proc/sys/user/max_") + kind + "_namespaces") << 0;
        };
        const std::pair<const char *, const char *> cases[] = {{"PrivateNetwork", "225/NETWORK"},
                                                               {"PrivateIPC", "226/NAMESPACE"},
                                                               {"ProtectHostname", "226/NAMESPACE"},
                                                               {"PrivateTmp", "226/NAMESPACE"}};
        std::string all;
        for (const auto &[setting, status] : cases) {
            machine.unit(std::string(setting) + ".service",
                         std::string("[Service]\nExecStart=/bin/touch /srv/ran\n") + setting + "=yes\n");
            all += std::string(" ") + setting + ".service";
        }
        // Hardened machines allow no user namespace for good, so there a unit goes without.
        machine.unit("users.service",
                     "[Service]\nExecStart=/bin/sh -c 'echo ran > /srv/users'\nPrivateUsers=yes\n");
        machine.boot(all + " users.service");
        EXPECT_TRUE(machine.writes("users", "ran"));
        for (const auto &[setting, status] : cases)
            EXPECT_TRUE(machine.logs(std::string(setting) +
                                     ".service: Main process exited, code=exited, status=" + status));
        EXPECT_NE(access(machine.folder.path("ran").c_str(), F_OK), 0);
    });
}

// Engines differ in what they allow, up to all devices of the host with its kernel's log.
static void forbid_chroot() {
    hide_console();
    (void) prctl(PR_CAPBSET_DROP, CAP_SYS_CHROOT);
}
static void allow_everything() {}

// Whoever runs a container reads what the manager writes, so that is where services write, too. They go on
// when somebody wants to end all processes.
TEST(ContainerLog, HasTheOutputOfServices) {
    for (void (*const confine)() : {hide_console, forbid_chroot, allow_everything})
        in_small_machine([&](SmallMachine &machine) {
            machine.confine = confine;
            machine.log_target = "auto";
            machine.unit(
                "talk.service",
                "[Service]\nExecStart=/bin/sh -c 'seq 20000; seq -s, 800; kill -TERM $(grep -l ^@cv-output "
                "/proc/[0-9]*/cmdline | cut -d/ -f3); echo more; echo less >&2'\n");
            machine.unit("file.service",
                         "[Service]\nUser=daemon\nExecStart=/bin/sh -c 'echo anew > /proc/self/fd/2'\n");
            machine.boot("talk.service file.service");
            for (const char *line : {"sh: 1\n", "sh: 20000\n", ",799,800\n", "sh: more\n", "sh: less\n",
                                     "sh: anew\n", "Startup finished"})
                EXPECT_TRUE(machine.logs(line));
        });
}

// As with Ctrl-S: the terminal takes no more, somewhere in a line.
static void stop_terminal() {
    hide_console();
    const int reader = posix_openpt(O_RDWR | O_NOCTTY);
    if (reader < 0 || unlockpt(reader) < 0)
        _exit(EXIT_FAILURE);
    const int terminal = open(ptsname(reader), O_RDWR | O_NOCTTY);
    if (terminal < 0 || dup2(terminal, STDOUT_FILENO) < 0 || dup2(terminal, STDERR_FILENO) < 0)
        _exit(EXIT_FAILURE);
    if (fork() == 0)
        for (;;)
            pause();
    close(terminal);
    close(reader);
}

TEST(ContainerLog, StopsNoServiceWithItsTerminal) {
    in_small_machine([](SmallMachine &machine) {
        machine.confine = stop_terminal;
        machine.unit("talk.service", "[Service]\nExecStart=/bin/sh -c 'seq 20000; echo done > /srv/talk'\n");
        machine.boot("talk.service");
        EXPECT_TRUE(machine.writes("talk", "done"));
    });
}

// Otherwise the next file that the manager opens gets its number, and its lines.
TEST(ContainerLog, StaysOpenOverAReexecution) {
    if (access("/dev/kmsg", W_OK) < 0)
        GTEST_SKIP() << "the kernel's log is closed: " << strerror(errno);
    in_small_machine([](SmallMachine &machine) {
        machine.unit("once.service",
                     "[Service]\nType=oneshot\nExecStart=/bin/sh -c 'echo ran > /srv/once'\n");
        machine.log_target = "kmsg";
        machine.boot("once.service");
        EXPECT_TRUE(machine.writes("once", "ran"));
        machine.inside([] {
            sigval info;
            info.sival_int = COMMAND_LOG_LEVEL_BASE + LOG_INFO;
            EXPECT_EQ(sigqueue(1, SIGRTMIN + 18, info), 0);
            EXPECT_EQ(kill(1, SIGTERM), 0);
            wait_until(
                [] { return text_of_file("/proc/1/cmdline").find("--deserialize") != std::string::npos; });
            call_manager("GetDefaultTarget", "");
            std::vector<std::string> open_files;
            for (const auto &file : std::filesystem::directory_iterator("/proc/1/fd")) {
                std::error_code gone;
                open_files.push_back(std::filesystem::read_symlink(file, gone));
            }
            EXPECT_THAT(open_files, testing::Contains("/dev/kmsg"));
        });
    });
}

// As login prompts do it before they write.
TEST(ContainerLog, GoesOnWhereSomebodyHungUpTheTerminal) {
    in_small_machine([](SmallMachine &machine) {
        machine.confine = [] {
            const int log = dup(STDERR_FILENO), reader = posix_openpt(O_RDWR | O_NOCTTY);
            const int terminal = unlockpt(reader) < 0 ? -1 : open(ptsname(reader), O_RDWR | O_NOCTTY);
            if (dup2(terminal, STDERR_FILENO) < 0)
                _exit(EXIT_FAILURE);
            if (fork() == 0)
                for (char text[4096];; usleep(1000))
                    if (const ssize_t n = read(reader, text, sizeof text); n > 0)
                        (void) !write(log, text, static_cast<size_t>(n));
            close_range(STDERR_FILENO + 1, ~0u, 0);
        };
        machine.unit("talk.service", "[Service]\nExecStart=/bin/sh -c 'echo first; exec sleep 100'\n"
                                     "ExecReload=/bin/echo here\n");
        machine.unit("lost.service", "[Service]\nExecStart=/nowhere/program\n");
        machine.boot("talk.service");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.inside([] {
            const int terminal = open("/proc/1/fd/2", O_RDWR | O_NOCTTY);
            EXPECT_EQ(ioctl(terminal, TIOCVHANGUP), 0) << strerror(errno);
        });
        machine.send(SIGHUP);
        EXPECT_TRUE(machine.logs("Reloading."));
        machine.inside([] { call_manager("ReloadUnit", "ss", "talk.service", "replace"); });
        EXPECT_TRUE(machine.logs("echo: here"));
        EXPECT_TRUE(machine.logs("Reloaded talk.service.")); // a full terminal would lose the next reason
        machine.inside([] { call_manager("StartUnit", "ss", "lost.service", "replace"); });
        EXPECT_TRUE(machine.logs("lost.service: Unable to locate executable '/nowhere/program'"));
    });
}

// The samples are all that many images have.
TEST(SampleSystem, EndsInEachWay) {
    for (const auto &[order, end] : {std::pair(SIGRTMIN + 3, SIGINT), {SIGRTMIN + 5, SIGHUP}})
        in_small_machine([&](SmallMachine &machine) {
            machine.confine = hide_console; // on which somebody would be asked for a password
            for (const auto &file : std::filesystem::directory_iterator(SAMPLES "/sample-system"))
                machine.unit(file.path().filename(), text_of_file(file.path()));
            machine.boot("");
            EXPECT_TRUE(machine.logs("default.target: Job"));
            machine.send(SIGRTMIN + 1);
            EXPECT_TRUE(machine.logs("rescue.target changed dead -> active"));
            machine.send(order);
            EXPECT_EQ(machine.end(), end);
        });
}

// Containers share what root can have of them, and an upgrade gives back what the manager had.
TEST(FullMachine, TheNextManagerGoesOnWithoutInotifyInstances) {
    in_small_machine([](SmallMachine &machine) {
        machine.confine = enter_user_namespace;
        machine.unit("lack.service",
                     "[Service]\nType=oneshot\n"
                     "ExecStart=/bin/sh -c 'echo 0 > /proc/sys/user/max_inotify_instances'\n");
        machine.unit("ends.service", "[Service]\nExitType=cgroup\nExecStart=/bin/sh -c 'sleep 0.3 &'\n"
                                     "ExecStopPost=/bin/touch /srv/ended\n");
        machine.boot("lack.service");
        EXPECT_TRUE(machine.logs("Startup finished"));
        machine.send(SIGTERM);
        EXPECT_TRUE(machine.logs("Reexecuting."));
        machine.inside([] {
            EXPECT_EQ(mount("tmpfs", "/mnt", "tmpfs", 0, nullptr), 0);
            call_manager("StartUnit", "ss", "ends.service", "replace");
        });
        EXPECT_TRUE(machine.logs("mnt.mount: Changed dead -> mounted"));
        EXPECT_TRUE(machine.logs("ends.service: Changed stop-post -> dead"));
    });
}
