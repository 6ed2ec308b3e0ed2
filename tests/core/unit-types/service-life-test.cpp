// What becomes of services whose processes end, run out of memory or tell something.
#include "core/unit-types/service.h"
#include "core/units/unit-states.h"
#include "shared/collections/descriptor-set.h"
#include "tests/core/support/test-manager.h"

#include <gmock/gmock.h>
#include <sys/wait.h>

namespace {

// Each test works on services loaded from short settings, whose fields are then set to the moment
// in question before the matching handler of the unit's vtable is called directly.
struct ServiceLife : TestManager {
    int loaded = 0;
    // The counter names the units s0.service, s1.service and so on, so that cases looped over
    // within one test never share a unit. The settings follow the common lines and so can add to
    // them.
    Service *service(const std::string &settings) {
        return as<Service>(load("s" + std::to_string(loaded++) + ".service",
                                "[Service]\nExecStart=/bin/true\nNotifyAccess=all\n" + settings + "\n"));
    }
    // No such process exists. The same number, 4711, is stored and reported, so the handler takes
    // the event for the end of the main process.
    static void end_main_process(Service *s, int code, int status) {
        s->state = SERVICE_RUNNING;
        s->main_pid.pid = 4711;
        s->main_pid_known = true;
        UNIT_VTABLE(&s->meta)->sigchld_event(&s->meta, 4711, code, status);
    }
    // The sender is this test process, which the service never started, so the message counts only
    // because of NotifyAccess=all.
    static void tell(Service *s, const char *line) {
        const ucred sender = {getpid(), 0, 0};
        const char *const lines[] = {line, nullptr};
        UNIT_VTABLE(&s->meta)->notify_message(&s->meta, &sender, const_cast<char *const *>(lines),
                                              OwnedFDSet(fdset_new()).get());
    }
    // The vtable reports an absolute time on the monotonic clock, and 1 when there is one, so the
    // present is taken off.
    static usec_t time_left(Service *s) {
        usec_t time = 0;
        EXPECT_EQ(UNIT_VTABLE(&s->meta)->get_timeout(&s->meta, &time), 1);
        return time - now(CLOCK_MONOTONIC);
    }
};

TEST_F(ServiceLife, RestartsAsTheSettingsSay) {
    // The status is an exit code after CLD_EXITED and a signal number otherwise. Exit code 1 is a
    // failure until SuccessExitStatus=1 makes it a success, and SIGTERM counts as a clean end, so
    // on-failure leaves it alone. RestartForceExitStatus= works without any Restart= line.
    static constexpr struct {
        const char *settings;
        int code, status;
        bool restarts;
    } cases[] = {
        {"Restart=on-success", CLD_EXITED, 0, true},
        {"Restart=on-success", CLD_EXITED, 1, false},
        {"Restart=on-success\nSuccessExitStatus=1", CLD_EXITED, 1, true},
        {"Restart=on-failure", CLD_EXITED, 0, false},
        {"Restart=on-failure", CLD_EXITED, 1, true},
        {"Restart=on-failure", CLD_KILLED, SIGTERM, false},
        {"Restart=on-failure\nRestartPreventExitStatus=1", CLD_EXITED, 1, false},
        {"Restart=on-abnormal", CLD_EXITED, 1, false},
        {"Restart=on-abnormal", CLD_KILLED, SIGKILL, true},
        {"Restart=on-abort", CLD_EXITED, 1, false},
        {"Restart=on-abort", CLD_DUMPED, SIGSEGV, true},
        {"Restart=on-watchdog", CLD_KILLED, SIGKILL, false},
        {"RestartForceExitStatus=SIGKILL", CLD_KILLED, SIGKILL, true},
    };
    for (const auto &c : cases) {
        Service *s = service(c.settings);
        end_main_process(s, c.code, c.status);
        EXPECT_EQ(s->state == SERVICE_AUTO_RESTART, c.restarts) << c.settings << " after " << c.status;
    }
}

// Commands that were to follow the one at work don't begin any more.
TEST_F(ServiceLife, AStopBreaksOffTheStart) {
    // With the line from the fixture there are two ExecStart= and two ExecStartPre= commands, so
    // either round has a next command that must not run.
    for (const bool main : {true, false}) {
        Service *s =
            service("Type=oneshot\nExecStart=/bin/true\nExecStartPre=/bin/true\nExecStartPre=/bin/true");
        s->state = SERVICE_STOP_SIGTERM;
        (main ? s->main_pid : s->control_pid).pid = 4711;
        s->main_pid_known = main;
        (main ? s->main_command : s->control_command) =
            s->exec_command[main ? SERVICE_EXEC_START : SERVICE_EXEC_START_PRE];
        s->control_command_id = SERVICE_EXEC_START_PRE;
        UNIT_VTABLE(&s->meta)->sigchld_event(&s->meta, 4711, CLD_EXITED, 0);
        // Exit status 0 would otherwise lead on to the second command. Here the last process is
        // gone, so the stop is finished within the same call.
        EXPECT_EQ(s->state, SERVICE_DEAD) << main;
    }
}

TEST_F(ServiceLife, WaitsLongerForEachRestart) {
    Service *s = service("Restart=always\nRestartSec=1s\nRestartSteps=2\nRestartMaxDelaySec=100s");
    // The delay grows by equal factors from 1 s to 100 s in two steps, so each step multiplies by
    // 10: 1, 10, 100. Further restarts stay at the maximum.
    for (const usec_t seconds : {1, 10, 100, 100}) {
        end_main_process(s, CLD_EXITED, 0);
        EXPECT_NEAR(double(time_left(s)), double(seconds * USEC_PER_SEC), USEC_PER_SEC / 2);
        // Nothing is really restarted here, so the count that the delay depends on has to be
        // raised by hand.
        s->n_restarts++;
    }
}

TEST_F(ServiceLife, MemoryThatRanOutMayEndIt) {
    for (const auto &[policy, ends] : {std::pair{"continue", false}, {"stop", true}, {"kill", true}}) {
        Service *s = service(std::string("OOMPolicy=") + policy);
        s->state = SERVICE_RUNNING;
        UNIT_VTABLE(&s->meta)->notify_cgroup_oom(&s->meta, false);
        EXPECT_EQ(s->state != SERVICE_RUNNING, ends) << policy;
        EXPECT_EQ(s->result, ends ? SERVICE_FAILURE_OOM_KILL : SERVICE_SUCCESS) << policy;
    }
}

TEST_F(ServiceLife, AFrozenOneNeedsToGiveNoSigns) {
    m->service_watchdogs = true;
    Service *s = service("Type=notify");
    s->state = SERVICE_RUNNING;
    // The frozen round must come first, since both share one service and the second leaves a
    // failure in its result.
    for (const FreezerState state : {FREEZER_FROZEN, FREEZER_RUNNING}) {
        s->meta.freezer_state = state;
        tell(s, "WATCHDOG_USEC=1000");
        // The watchdog was set to 1 ms, so after 5 ms it is overdue in both rounds and only the
        // freezer state makes the difference.
        usleep(5000);
        turn();
        EXPECT_EQ(s->result, state == FREEZER_FROZEN ? SERVICE_SUCCESS : SERVICE_FAILURE_WATCHDOG);
    }
}

TEST_F(ServiceLife, AConditionSkipsOrFails) {
    // Status 1 means that the condition doesn't hold, which ends the service without a failure,
    // while 255 says that the check itself failed.
    for (const auto &[status, state] : {std::pair{1, SERVICE_DEAD}, {255, SERVICE_FAILED}}) {
        Service *s = service("ExecCondition=/bin/false");
        s->state = SERVICE_CONDITION;
        s->control_command_id = SERVICE_EXEC_CONDITION;
        s->control_command = s->exec_command[SERVICE_EXEC_CONDITION];
        s->control_pid.pid = 4711;
        UNIT_VTABLE(&s->meta)->sigchld_event(&s->meta, 4711, CLD_EXITED, status);
        EXPECT_EQ(s->state, state) << status;
    }
}

TEST_F(ServiceLife, AReloadEndsWithTheService) {
    Service *s = service("Type=notify\nExecReload=/bin/false");
    s->state = SERVICE_RELOAD;
    s->notify_state = NOTIFY_RELOADING;
    // With main_pid.pid still 0 this says that the main process has ended, so there is nothing to
    // return to running once the reload command is over.
    s->main_pid_known = true; // and gone
    s->control_pid.pid = 4711;
    UNIT_VTABLE(&s->meta)->sigchld_event(&s->meta, 4711, CLD_EXITED, 1);
    EXPECT_EQ(s->state, SERVICE_DEAD);
    s->state = SERVICE_RELOAD_NOTIFY;
    // An empty cgroup has nobody left to send READY=1, so waiting for the reload to finish must
    // end too.
    UNIT_VTABLE(&s->meta)->notify_cgroup_empty(&s->meta);
    EXPECT_EQ(s->state, SERVICE_DEAD);
}

TEST_F(ServiceLife, DoesWhatItsProcessesTell) {
    static constexpr struct {
        const char *line;
        ServiceState before, after;
    } cases[] = {
        {"READY=1", SERVICE_START, SERVICE_RUNNING},
        {"RELOADING=1", SERVICE_RUNNING, SERVICE_RELOAD_NOTIFY},
        {"READY=1", SERVICE_RELOAD_NOTIFY, SERVICE_RUNNING},
        {"STOPPING=1", SERVICE_RUNNING, SERVICE_STOP_SIGTERM},
    };
    for (const auto &c : cases) {
        Service *s = service("Type=notify");
        s->state = c.before;
        // The parent is a living process other than the sender.
        s->main_pid.pid = getppid();
        s->main_pid_known = true;
        tell(s, c.line);
        EXPECT_EQ(s->state, c.after) << c.line;
        // Cleared so that nothing later takes the real parent process for one of this service.
        s->main_pid.pid = 0;
        s->state = SERVICE_DEAD;
    }
    Service *s = service("Type=notify");
    s->state = SERVICE_START;
    // The timer has only one second to go, so more than 50 seconds left below can only come from
    // the message.
    ASSERT_EQ(unit_arm_timer(&s->meta, &s->timer_event_source, true, USEC_PER_SEC, nullptr), 0);
    tell(s, "EXTEND_TIMEOUT_USEC=60000000");
    EXPECT_GT(time_left(s), 50 * USEC_PER_SEC);
    s->state = SERVICE_RUNNING;
    tell(s, "WATCHDOG_USEC=30000000");
    EXPECT_TRUE(s->watchdog_event_source);
    tell(s, "ERRNO=2");
    tell(s, "NOTIFYACCESS=none");
    // The sender is the same as before, but the service has just shut its ears, so the 2 stays.
    tell(s, "ERRNO=3");
    EXPECT_EQ(s->status_errno, 2);
}

} // namespace
