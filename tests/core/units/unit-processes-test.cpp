/*
 * Covers how units and processes belong together: who watches a process, which ones can't be
 * attached, and whom a signal reaches when a client asks or a unit is stopped. The signal tests
 * run real children in control groups of their own. Inhabitants enters them in the service, the
 * code under test sends its signals, and ends tells what became of each child and clears away the
 * survivors.
 */
#include "core/units/unit-processes.h"

#include "libcorvane/cv-bus/bus-error.h"
#include "tests/core/units/units-by-name.h"
#include "tests/support/failing-allocations.h"
#include "tests/support/own-groups.h"

#include <signal.h>
#include <unistd.h>

struct UnitProcesses : UnitsByName {
    static std::string watchers(pid_t pid) {
        const PidRef process = {.pid = pid};
        // One watcher has its place in watch_pids, further ones in an array in watch_pids_more
        // that ends with a null pointer. The dash stands for an empty first place, so "-
        // c.service" means that c is found only through the array.
        const auto *first = hashmap_get<Unit>(m->watch_pids, &process);
        std::string all = first ? first->id : "-";
        for (Unit **u = hashmap_get<Unit *>(m->watch_pids_more, &process); u && *u; u++)
            all += std::string(" ") + (*u)->id;
        return all;
    }
};

TEST_F(UnitProcesses, SeveralUnitsWatchOneProcess) {
    const pid_t pid = getpid();
    Unit *a = make("a.service"), *b = make("b.service"), *c = make("c.service");
    for (Unit *u : {a, b, c})
        for (FailingAllocation nth; nth.again();) { // what failed can be asked for again
            const int r = unit_watch_pid(u, pid, false);
            ASSERT_EQ(r < 0, nth.failed());
            // The comparison is with a truth value taken as a number: a failed try must leave 0
            // entries in the set, a good one exactly 1.
            ASSERT_EQ(set_size(u->pids), r >= 0);
        }
    EXPECT_EQ(unit_watch_pid(b, pid, false), 0);
    EXPECT_EQ(watchers(pid), "a.service b.service c.service");
    unit_unwatch_pid(a, pid);
    // Nobody moves up from the array when the first place becomes free.
    EXPECT_EQ(watchers(pid), "- b.service c.service");
    unit_unwatch_all_pids(b); // whose reference was the key
    EXPECT_EQ(watchers(pid), "- c.service");
    // a takes the free first place again and does not join the array behind c.
    EXPECT_EQ(unit_watch_pid(a, pid, false), 1);
    EXPECT_EQ(watchers(pid), "a.service c.service");
    // The last argument asks for the process to be watched by this unit alone, so a loses it, in
    // its own set as well.
    EXPECT_EQ(unit_watch_pid(c, pid, true), 1);
    EXPECT_EQ(watchers(pid), "c.service");
    EXPECT_TRUE(set_isempty(a->pids));
    unit_unwatch_pid(c, pid);
    EXPECT_TRUE(hashmap_isempty(m->watch_pids) && hashmap_isempty(m->watch_pids_more));
}

// The owner of a bus name may not be visible from here.
TEST_F(UnitProcesses, NobodyIsNotWatched) {
    Unit *u = make("a.service");
    const PidRef nobody = PIDREF_NULL;
    EXPECT_EQ(unit_watch_pidref(u, &nobody, false), -ESRCH);
    // Nothing was ever watched, so this has to cope with a unit that has no processes.
    unit_unwatch_all_pids(u);
}

TEST_F(UnitProcesses, SomeBelongToNoUnit) {
    Unit *u = make("a.service");
    // 0 is no process, 1 and the test itself count as managers, and INT32_MAX is far above the
    // highest number that Linux gives out.
    for (const auto &[pid, message] : std::initializer_list<std::pair<pid_t, const char *>>{
             {0, "Process identifier is not valid."},
             {1, "Process 1 is a manager process, refusing."},
             {getpid(), "is a manager process, refusing."},
             {INT32_MAX, "does not exist."}}) {
        const PidRef process = {.pid = pid};
        BusError error;
        EXPECT_LT(unit_pid_attachable(u, &process, &error), 0);
        EXPECT_THAT(error.message, testing::HasSubstr(message));
    }
}

// A service with a main process, a control process and one more.
struct Inhabitants {
    Service *s;
    pid_t pids[3];

    explicit Inhabitants(Unit *u) : s(as<Service>(u)) {
        // Tests build several of these for one unit, so the path of the previous one is freed
        // first.
        free(u->cgroup_path);
        u->cgroup_path = strdup("/a.service");
        for (pid_t &pid : pids)
            pid = start_in_group("/a.service");
        // The third process is entered nowhere and can be found only through the control group.
        s->main_pid = {.pid = pids[0]};
        s->control_pid = {.pid = pids[1]};
    }
    // "TERM KILL -": by what each one ended.
    std::string ends(const std::string &expected) const {
        std::istringstream words(expected);
        std::string all, word;
        for (const pid_t pid : pids) {
            words >> word;
            // The expected word only decides whether to wait for an end; a process that should
            // survive would never give one. What is returned is still what really happened.
            const int signal = signal_that_ended(pid, word != "-");
            all += (all.empty() ? "" : " ") + std::string(signal < 0 ? "-" : sigabbrev_np(signal));
            if (signal < 0) {
                // Survivors are killed and waited for, so that the next case starts with an empty
                // group.
                kill(pid, SIGKILL);
                signal_that_ended(pid);
            }
        }
        return all;
    }
};

TEST_F(UnitProcesses, ClientsSignalThoseTheyName) {
    run_in_own_groups([] {
        Unit *u = make("a.service");
        // In the last row SI_QUEUE reaches the main and the control process, but not the third
        // one, which SI_USER does reach.
        for (const auto &[who, code, ends] : std::initializer_list<std::tuple<KillWho, int, const char *>>{
                 {KILL_MAIN, SI_USER, "TERM - -"},
                 {KILL_CONTROL_FAIL, SI_USER, "- TERM -"},
                 {KILL_ALL, SI_USER, "TERM TERM TERM"},
                 {KILL_ALL, SI_QUEUE, "TERM TERM -"}}) {
            const Inhabitants all(u);
            EXPECT_EQ(unit_kill(u, who, SIGTERM, code, 0, nullptr), 0);
            EXPECT_EQ(all.ends(ends), ends);
        }
        // The children are all gone and the references cleared. KILL_ALL takes that for success,
        // while KILL_ALL_FAIL and KILL_MAIN make it an error.
        as<Service>(u)->main_pid = as<Service>(u)->control_pid = PIDREF_NULL;
        for (const auto &[unit, who, message] :
             std::initializer_list<std::tuple<Unit *, KillWho, const char *>>{
                 {u, KILL_ALL, nullptr},
                 {u, KILL_ALL_FAIL, "No matching processes to kill"},
                 {u, KILL_MAIN, "No main process to kill"},
                 {make("a.socket"), KILL_MAIN, "socket units have no main processes"},
                 {make("a.target"), KILL_ALL, "Unit type does not support process killing."}}) {
            BusError error;
            EXPECT_EQ(unit_kill(unit, who, SIGTERM, SI_USER, 0, &error) < 0, message != nullptr);
            EXPECT_STREQ(error.message, message);
        }
    });
}

TEST_F(UnitProcesses, TheKillModeSaysWhoIsStopped) {
    run_in_own_groups([] {
        Unit *u = make("a.service");
        KillContext c = {};
        kill_context_init(&c);
        // Each phase has a signal of its own, so the ends show which phase was served; TERM is
        // left from kill_context_init.
        c.final_kill_signal = SIGKILL;
        c.restart_kill_signal = SIGINT;
        // The last column is the result, 1 if there is an end to wait for. KILL_MIXED spares the
        // third process while terminating and takes it in the final phase.
        for (const auto &[mode, phase, ends, waits] :
             std::initializer_list<std::tuple<KillMode, KillPhase, const char *, int>>{
                 {KILL_NONE, KILL_PHASE_FINAL, "- - -", 0},
                 {KILL_PROCESS, KILL_PHASE_FINAL, "KILL KILL -", 1},
                 {KILL_MIXED, KILL_PHASE_TERMINATE, "TERM TERM -", 1},
                 {KILL_MIXED, KILL_PHASE_FINAL, "KILL KILL KILL", 1},
                 {KILL_CONTROL_GROUP, KILL_PHASE_RESTART, "INT INT INT", 1}}) {
            const Inhabitants all(u);
            c.kill_mode = mode;
            EXPECT_EQ(unit_kill_context(u, &c, phase, &all.s->main_pid, &all.s->control_pid, false), waits);
            EXPECT_EQ(all.ends(ends), ends) << kill_mode_to_string(mode);
        }

        // Nobody would tell of the end of somebody else's child.
        const Inhabitants all(u);
        c.kill_mode = KILL_PROCESS;
        // The last argument marks the main process as no child of the manager: it still gets its
        // TERM, but the result is 0, so nobody waits for it.
        EXPECT_EQ(unit_kill_context(u, &c, KILL_PHASE_TERMINATE, &all.s->main_pid, nullptr, true), 0);
        // The control and the third process were spared, yet the result is 1: it says that
        // something is left, not how much. Only after ends has cleared them away is it 0.
        EXPECT_EQ(unit_warn_leftover_processes(u, unit_log_leftover_process_stop), 1);
        EXPECT_EQ(all.ends("TERM - -"), "TERM - -");
        EXPECT_EQ(unit_warn_leftover_processes(u, unit_log_leftover_process_start), 0);
    });
}
