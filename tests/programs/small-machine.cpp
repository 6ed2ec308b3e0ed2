/*
 * Runs a service manager as process 1 of new namespaces, so that a test can write units, boot it
 * and wait for what it does. in_small_machine first asks for groups of its own and a mount
 * namespace with writable /etc and /usr/lib, since the constructor and unit() write to the real
 * paths. boot() clones a child that sets up its mounts in become_manager and then executes the
 * manager. From then on both sides meet in the scratch folder, /srv inside, where the log lies too
 * and which writes() polls. Either end() or the destructor collects the process.
 */
#include "tests/programs/small-machine.h"

#include "tests/support/isolated-case.h"
#include "tests/support/own-groups.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <signal.h>
#include <string.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

static constexpr char UNITS[] = "/etc/corvane/system/";

// The targets that every system has.
SmallMachine::SmallMachine(const std::vector<std::string> &hierarchies) : hierarchies_(hierarchies) {
    chmod(folder.path().c_str(), 0777);
    mkdir("/etc/corvane", 0755);
    mkdir(UNITS, 0755);
    unit("sysinit.target", "[Unit]\nDescription=Basics\nDefaultDependencies=no\n");
    unit("basic.target", "[Unit]\nDescription=More basics\nRequires=sysinit.target\nAfter=sysinit.target\n");
    for (const char *name : {"shutdown", "umount", "final", "sockets", "timers", "paths", "local-fs", "swap"})
        unit(name + std::string(".target"), "[Unit]\nDescription=Of every system\nDefaultDependencies=no\n");
    unit("poweroff.target",
         "[Unit]\nDefaultDependencies=no\nRequires=poweroff.service\nAfter=poweroff.service\n");
    unit("poweroff.service",
         "[Unit]\nDefaultDependencies=no\nRequires=shutdown.target\nAfter=shutdown.target\n"
         "SuccessAction=poweroff-force\n[Service]\nType=oneshot\nExecStart=/bin/true\n");
}

SmallMachine::~SmallMachine() {
    // manager_ is 0 before boot() and after end(), and kill() with 0 would hit the test's own
    // process group. Killing process 1 takes the rest of its PID namespace along.
    if (manager_ > 0) {
        kill(manager_, SIGKILL);
        waitpid(manager_, nullptr, 0);
    }
    if (testing::Test::HasFailure())
        printf("--- The manager's messages:\n%s\n", text("log").c_str());
}

void SmallMachine::unit(const std::string &name, const std::string &text) {
    std::ofstream(UNITS + name) << text;
}

static void must(const char *what, long result) {
    if (result < 0) {
        fprintf(stderr, "%s: %s\n", what, strerror(errno));
        _exit(EXIT_FAILURE);
    }
}

static void mount_new(const char *type, const char *place, const char *options = nullptr) {
    must(place, mount(type, place, type, MS_NOSUID, options));
}

// One hierarchy for everything, or one for the manager and others for the controllers.
static void mount_groups(const std::vector<std::string> &hierarchies) {
    const std::string root = "/sys/fs/cgroup";
    if (hierarchies.empty())
        return mount_new("cgroup2", root.c_str());
    mount_new("tmpfs", root.c_str(), "mode=0755");
    mkdir((root + "/unified").c_str(), 0755);
    mount_new("cgroup2", (root + "/unified").c_str());
    for (const std::string &options : hierarchies) {
        // The directory is named after what follows the first "=", so "name=test" goes to "test".
        // Without one, find gives npos, which plus 1 wraps to 0, and "cpu" is kept whole.
        const std::string place = root + "/" + options.substr(options.find('=') + 1);
        mkdir(place.c_str(), 0755);
        must(options.c_str(), mount("cgroup", place.c_str(), "cgroup", MS_NOSUID, options.c_str()));
    }
}

// What was built may lie there, and stays.
static void mount_new_shared(const char *place) {
    const std::string build = std::filesystem::canonical(IMAGE "/..");
    // Holds on to the build before the tmpfs hides it. A build in /tmp/build is opened for "/tmp",
    // while "/var/tmp" gives -1; the added slash keeps /tmpfoo from counting as below /tmp.
    const int fd = build.starts_with(place + std::string("/")) ? open(build.c_str(), O_PATH | O_CLOEXEC) : -1;
    mount_new("tmpfs", place, "mode=1777");
    if (fd < 0)
        return;
    std::filesystem::create_directories(build);
    // The old path now leads into the new tmpfs, but the descriptor still names the covered
    // directory. This needs /proc to be mounted already.
    const std::string source = "/proc/self/fd/" + std::to_string(fd);
    must("the build", mount(source.c_str(), build.c_str(), nullptr, MS_BIND, nullptr));
}

[[noreturn]] static void become_manager(const std::string &folder, const std::string &log_target,
                                        const std::vector<std::string> &hierarchies,
                                        const std::function<void()> &confine) {
    must("dying with the test", prctl(PR_SET_PDEATHSIG, SIGKILL));
    // Writing 0 moves the writing process itself. That must happen before the unshare, which makes
    // the group the process is in at that moment the root of what the manager sees.
    std::ofstream(make_group("/machine") + "/cgroup.procs") << 0 << std::flush;
    must("a root group", unshare(CLONE_NEWCGROUP));
    const int log = open((folder + "/log").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0644);
    // dup2 gives -1 on failure and -1 survives the OR, so one check covers all three; success
    // gives 0 | 1 | 2 = 3.
    must("standard streams", dup2(open("/dev/null", O_RDONLY), 0) | dup2(log, 1) | dup2(log, 2));
    must("no other descriptors", close_range(3, ~0u, 0));
    must("/srv", mount(folder.c_str(), "/srv", nullptr, MS_BIND, nullptr));
    mount_new("proc", "/proc");
    mount_new("sysfs", "/sys");
    mount_groups(hierarchies);
    for (const char *changing : {"/run", "/var/lib", "/var/cache", "/var/log"})
        mount_new("tmpfs", changing, "mode=0755");
    for (const char *shared : {"/tmp", "/var/tmp"})
        mount_new_shared(shared);
    must("passing on mounts", mount(nullptr, "/", nullptr, MS_SHARED | MS_REC, nullptr)); // as on any machine
    // Runs after the mounts, so that what it takes away can't hinder them.
    confine();
    const std::string credential = std::string("corvane.set_credential=system.machine_id:") + MACHINE_ID;
    const std::string target = "--log-target=" + log_target;
    // "splash" is a word for the kernel.
    const char *const arguments[] = {"corvane", target.c_str(), "--log-level=debug", "--show-status=no",
                                     "--",      "splash",       credential.c_str(),  nullptr};
    const char *const environment[] = {"container=test", "PATH=/usr/sbin:/usr/bin:/sbin:/bin", nullptr};
    must("the manager", execve("/usr/lib/corvane/corvane", const_cast<char **>(arguments),
                               const_cast<char **>(environment)));
    _exit(EXIT_FAILURE);
}

void SmallMachine::boot(const std::string &units) {
    unit("default.target", "[Unit]\nDescription=All of the test\nRequires=basic.target\nAfter=basic.target\n"
                           "AllowIsolate=yes\nWants=" +
                               units + "\n");
    fflush(nullptr);
    const int namespaces = CLONE_NEWPID | CLONE_NEWNS | CLONE_NEWUTS | CLONE_NEWIPC | CLONE_NEWNET;
    // Without a stack of its own the child goes on from here as after fork, with 0 as the result.
    // SIGCHLD makes it an ordinary child for waitpid.
    manager_ = static_cast<pid_t>(syscall(SYS_clone, namespaces | SIGCHLD, nullptr, nullptr, nullptr, 0));
    if (manager_ == 0)
        become_manager(folder.path(), log_target, hierarchies_, confine);
    ASSERT_GT(manager_, 0) << strerror(errno);
}

// Searches the whole file from its start, so a text that was there before counts at once. To wait
// for a repetition, ask for both, as in "daemon\ndaemon\n".
bool SmallMachine::writes(const std::string &file, const std::string &text) {
    if (wait_until([&] { return this->text(file).find(text) != std::string::npos; }))
        return true;
    ADD_FAILURE() << file << " has no \"" << text << "\", but:\n" << (file == "log" ? "" : this->text(file));
    return false;
}

bool SmallMachine::loses(const std::string &path) {
    struct stat status;
    const std::string seen = "/proc/" + std::to_string(manager_) + "/root" + path;
    return wait_until([&] { return lstat(seen.c_str(), &status) < 0 && errno == ENOENT; });
}

void SmallMachine::send(int signal) { ASSERT_EQ(kill(manager_, signal), 0) << strerror(errno); }

void SmallMachine::inside(const std::function<void()> &body) {
    run_in_child([&] {
        // One pidfd stands for all three namespaces of the manager. Joining happens in a child, so
        // the test itself stays where it is.
        const int manager = static_cast<int>(syscall(SYS_pidfd_open, manager_, 0));
        ASSERT_EQ(setns(manager, CLONE_NEWPID | CLONE_NEWNS | CLONE_NEWNET), 0) << strerror(errno);
        run_in_child(body); // only children are in the PID namespace
    });
}

int SmallMachine::end() {
    int status = 0;
    if (!wait_until([&] { return waitpid(manager_, &status, WNOHANG) == manager_; })) {
        ADD_FAILURE() << "process 1 still runs";
        return 0;
    }
    // Keeps the destructor from killing a process number that the system may have given away
    // since.
    manager_ = 0;
    // Death by SIGINT gives 2, exit status 1 gives -1. Exit status 0 gives 0, as does the timeout
    // above, which also records a failure.
    return WIFSIGNALED(status) ? WTERMSIG(status) : -WEXITSTATUS(status);
}

void in_small_machine(const std::function<void(SmallMachine &)> &body,
                      const std::vector<std::string> &hierarchies) {
    run_in_own_groups(
        [&] {
            run_isolated({.namespaces = CLONE_NEWNS, .writable = {"/etc", "/usr/lib"}}, [&] {
                // Other users may not get to where it was built.
                const char *const built = "/usr/lib/corvane-built";
                std::filesystem::create_directories("/usr/lib/corvane");
                ASSERT_EQ(mkdir(built, 0755), 0);
                ASSERT_EQ(mount(IMAGE "/usr/lib/corvane", built, nullptr, MS_BIND, nullptr), 0);
                for (const auto &file : std::filesystem::directory_iterator(built))
                    std::filesystem::create_symlink(file.path(), "/usr/lib/corvane" / file.path().filename());
                SmallMachine machine(hierarchies);
                body(machine);
            });
        },
        hierarchies);
}
