/*
 * Drives the signal handler and the emergency actions of a test manager, and checks the two ways
 * they can answer: a job for a target, or a new objective that ends the main loop. Signals are
 * never raised; send() writes a signalfd record into a pipe and calls the handler directly.
 * started() reads the jobs and clears them, so each case begins with an empty queue. The emergency
 * tests build on the same fixture, because their orderly actions start the same targets.
 */
#include "core/manager/signal-handling.h"

#include "basic/io/descriptor.h"
#include "basic/log/log.h"
#include "basic/system/virtualization.h"
#include "core/bus/run-space.h"
#include "core/unit-types/target.h"
#include "tests/core/support/test-manager.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"

#include <gmock/gmock.h>
#include <sys/epoll.h>
#include <sys/signalfd.h>
#include <unistd.h>

// The manager reads signals from a pipe, and all targets are there to be started.
struct Signals : TestManager {
    int write_end;

    Signals() {
        int ends[2];
        // The read end must not block, as one test calls the handler with nothing in the pipe.
        if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) < 0)
            abort();
        m->signal_fd = ends[0];
        write_end = ends[1];
        // Without default dependencies, starting one of these brings in no other units, so a case
        // can expect a single job. Isolation is allowed for targets that are started that way.
        for (const char *name : {"default", "rescue", "emergency", "halt", "poweroff", "reboot", "kexec",
                                 "soft-reboot", "exit", "ctrl-alt-del", "kbrequest", "sigpwr", "shutdown"})
            add_file(std::string(name) + ".target", "[Unit]\nAllowIsolate=yes\nDefaultDependencies=no\n");
    }
    ~Signals() override { safe_close(write_end); }

    // Code and value matter for queued signals, which carry a number along with them.
    void send(int signal, int code = SI_USER, int value = 0) {
        signalfd_siginfo info = {};
        info.ssi_signo = static_cast<uint32_t>(signal);
        info.ssi_code = code;
        info.ssi_int = value;
        ASSERT_EQ(write(write_end, &info, sizeof info), static_cast<ssize_t>(sizeof info));
        EXPECT_EQ(manager_dispatch_signal_fd(nullptr, m->signal_fd, EPOLLIN, m), 0);
    }
    // The units with jobs, which are forgotten.
    std::string started() {
        // The text is made before the jobs are cleared, as it takes names from them. With several
        // jobs the order would be that of the map, so callers expect one at most.
        std::string all;
        for (const Job *j : values<Job>(m->jobs))
            all += (all.empty() ? "" : " ") + std::string(j->unit->id) + "/" + job_type_to_string(j->type);
        manager_clear_jobs(m);
        return all;
    }
};

TEST_F(Signals, StartTargetsAndEndTheLoop) {
    constexpr auto system = RUNTIME_SCOPE_SYSTEM, user = RUNTIME_SCOPE_USER;
    // Starting a target leaves the objective alone, and setting an objective adds no job. The
    // scope decides as well: SIGINT means ctrl-alt-del for the system but exit for a user, and
    // SIGRTMIN+24 ends only a user manager.
    struct {
        int signal;
        RuntimeScope scope;
        const char *job;
        ManagerObjective objective;
    } cases[] = {
        {SIGTERM, user, "exit.target/start", MANAGER_OK},
        {SIGINT, user, "exit.target/start", MANAGER_OK},
        {SIGINT, system, "ctrl-alt-del.target/start", MANAGER_OK},
        {SIGWINCH, system, "kbrequest.target/start", MANAGER_OK},
        {SIGWINCH, user, "", MANAGER_OK},
        {SIGPWR, system, "sigpwr.target/start", MANAGER_OK},
        {SIGRTMIN, system, "default.target/start", MANAGER_OK},
        {SIGRTMIN + 4, system, "poweroff.target/start", MANAGER_OK},
        {SIGRTMIN + 7, system, "soft-reboot.target/start", MANAGER_OK},
        {SIGRTMIN + 13, system, "", MANAGER_HALT},
        {SIGRTMIN + 15, system, "", MANAGER_REBOOT},
        {SIGRTMIN + 17, system, "", MANAGER_SOFT_REBOOT},
        {SIGRTMIN + 24, system, "", MANAGER_OK},
        {SIGRTMIN + 24, user, "", MANAGER_EXIT},
        {SIGRTMIN + 25, system, "", MANAGER_REEXECUTE},
    };
    for (const auto &c : cases) {
        m->runtime_scope = c.scope;
        // An objective set by the previous row would otherwise still be there for rows that expect
        // none.
        m->objective = MANAGER_OK;
        send(c.signal);
        EXPECT_EQ(started(), c.job) << "signal " << c.signal;
        EXPECT_EQ(m->objective, c.objective) << "signal " << c.signal;
    }
    m->runtime_scope = system;
}

TEST_F(Signals, ReloadsNeedRoomForTheState) {
    // An empty /run of its own keeps the result from depending on how full that of the machine is.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [&] {
        ASSERT_EQ(mkdir("/run/corvane", 0755), 0);
        send(SIGHUP);
        EXPECT_EQ(m->objective, MANAGER_RELOAD);
    });
}

TEST_F(Signals, LogSettingsComeBack) {
    // Log level and target belong to the whole process, so the changes stay in a child.
    run_in_child([&] {
        // The queued number 0x104 selects level 4, which is LOG_WARNING; 0x203 below picks the
        // null target.
        send(SIGRTMIN + 18, SI_QUEUE, 0x104);
        EXPECT_EQ(log_get_max_level(), LOG_WARNING);
        send(SIGRTMIN + 22);
        EXPECT_EQ(log_get_max_level(), LOG_DEBUG);
        // This goes back past both changes to LOG_ERR, not one step to LOG_WARNING.
        send(SIGRTMIN + 23);
        EXPECT_EQ(log_get_max_level(), LOG_ERR);
        // Level and target are restored by separate signals, so the target is noted before it is
        // changed.
        const LogTarget target = log_get_target();
        send(SIGRTMIN + 18, SI_QUEUE, 0x203);
        EXPECT_EQ(log_get_target(), LOG_TARGET_NULL);
        send(SIGRTMIN + 29);
        EXPECT_EQ(log_get_target(), target);
    });
}

TEST_F(Signals, BadRecordsAreIgnored) {
    log_set_max_level(LOG_WARNING);
    EXPECT_EQ(manager_dispatch_signal_fd(nullptr, m->signal_fd, EPOLLIN, m), 0); // nothing there
    // One byte is less than a record. The handler reads it and thereby leaves the pipe empty for
    // the send() further down.
    ASSERT_EQ(write(write_end, "x", 1), 1);
    EXPECT_THAT(errors_of([&] { manager_dispatch_signal_fd(nullptr, m->signal_fd, EPOLLIN, m); }),
                testing::HasSubstr("Truncated read from signal fd (1 bytes)"));
    // A hangup without input is reported before anything is read.
    EXPECT_THAT(errors_of([&] { manager_dispatch_signal_fd(nullptr, m->signal_fd, EPOLLHUP, m); }),
                testing::HasSubstr("unexpected events"));
    EXPECT_THAT(errors_of([&] { send(SIGRTMIN + 9); }), testing::HasSubstr("unhandled signal <RTMIN+9>"));
}

TEST_F(Signals, ManyKeyPressesBecomeAnAction) {
    // The same eight presses lead to a reboot below, but here no such action has been set.
    for (int i = 0; i < 8; i++)
        send(SIGINT);
    EXPECT_EQ(m->objective, MANAGER_OK);
    // Clearing the start of the window makes the next press the first of a new one, so the eight
    // above do not count any more.
    m->ctrl_alt_del_ratelimit.begin = 0;
    m->cad_burst_action = EMERGENCY_ACTION_REBOOT_FORCE;
    for (int i = 0; i < 7; i++)
        send(SIGINT);
    EXPECT_EQ(m->objective, MANAGER_OK);
    // Seven presses are within the limit and only start the target; the eighth exceeds it and
    // triggers the forced action.
    send(SIGINT);
    EXPECT_EQ(m->objective, MANAGER_REBOOT);
}

// ---- Emergency actions ----

struct EmergencyActions : Signals {
    // Resets the objective first, so that a check sees the result of this call alone. An exit
    // status of -1 means that none is given.
    void act(EmergencyAction action, EmergencyActionFlags flags = {}, int exit_status = -1) {
        m->objective = MANAGER_OK;
        emergency_action(m, action, flags, nullptr, exit_status, "test");
    }
};

TEST_F(EmergencyActions, OrderlyOrAtOnce) {
    // Only in a container is there something to exit to; elsewhere both kinds of exit become a
    // poweroff.
    const bool can_exit = detect_container() > 0;
    struct {
        EmergencyAction action;
        const char *job;
        ManagerObjective objective;
    } cases[] = {
        {EMERGENCY_ACTION_NONE, "", MANAGER_OK},
        {EMERGENCY_ACTION_REBOOT, "reboot.target/start", MANAGER_OK},
        {EMERGENCY_ACTION_REBOOT_FORCE, "", MANAGER_REBOOT},
        {EMERGENCY_ACTION_HALT, "halt.target/start", MANAGER_OK},
        {EMERGENCY_ACTION_KEXEC_FORCE, "", MANAGER_KEXEC},
        {EMERGENCY_ACTION_EXIT, can_exit ? "exit.target/start" : "poweroff.target/start", MANAGER_OK},
        {EMERGENCY_ACTION_EXIT_FORCE, "", can_exit ? MANAGER_EXIT : MANAGER_POWEROFF},
    };
    for (const auto &c : cases) {
        act(c.action);
        EXPECT_EQ(started(), c.job) << emergency_action_to_string(c.action);
        EXPECT_EQ(m->objective, c.objective) << emergency_action_to_string(c.action);
    }
    // The status is kept in eight bits, so 300 becomes 300 - 256 = 44. The second call gives no
    // status and must leave that value as it is.
    act(EMERGENCY_ACTION_EXIT_FORCE, {}, 300);
    act(EMERGENCY_ACTION_EXIT_FORCE);
    EXPECT_EQ(m->return_value, 44);
}

TEST_F(EmergencyActions, WaitForNobodyButAShutdown) {
    act(EMERGENCY_ACTION_REBOOT_FORCE, EMERGENCY_ACTION_IS_WATCHDOG);
    EXPECT_EQ(m->objective, MANAGER_OK); // watchdogs are off
    m->service_watchdogs = true;
    act(EMERGENCY_ACTION_REBOOT_FORCE, EMERGENCY_ACTION_IS_WATCHDOG);
    EXPECT_EQ(m->objective, MANAGER_REBOOT);

    // Pretends that a shutdown is under way. An orderly reboot then adds no job to disturb it, but
    // a forced one still takes effect.
    as<Target>(load("shutdown.target"))->state = TARGET_ACTIVE;
    act(EMERGENCY_ACTION_REBOOT);
    EXPECT_EQ(started(), "");
    act(EMERGENCY_ACTION_REBOOT_FORCE);
    EXPECT_EQ(m->objective, MANAGER_REBOOT);
}

TEST(EmergencyActionNames, UsersKeepOffTheMachine) {
    EmergencyAction action = EMERGENCY_ACTION_NONE;
    // For a user manager, known names that would act on the machine give -EOPNOTSUPP and unknown
    // ones -EINVAL. The order of the rows matters: "explode" comes after "halt" and fails, so the
    // check below shows that a failure leaves the result untouched.
    for (const auto &[name, result] :
         std::initializer_list<std::pair<const char *, int>>{{"reboot", -EOPNOTSUPP},
                                                             {"poweroff-immediate", -EOPNOTSUPP},
                                                             {"none", 0},
                                                             {"exit", 0},
                                                             {"halt", 0},
                                                             {"explode", -EINVAL}})
        EXPECT_EQ(parse_emergency_action(name, RUNTIME_SCOPE_USER, &action), result) << name;
    EXPECT_EQ(action, EMERGENCY_ACTION_HALT);
    EXPECT_EQ(parse_emergency_action("reboot", RUNTIME_SCOPE_SYSTEM, &action), 0);
}
