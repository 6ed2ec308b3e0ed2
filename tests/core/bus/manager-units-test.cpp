// The manager's methods on units and jobs.
#include "basic/io/descriptor.h"
#include "core/control-groups/cgroup-accounting.h"
#include "core/execution/execution-records.h"
#include "core/jobs/job-life.h"
#include "core/unit-types/scope.h"
#include "core/unit-types/service.h"
#include "core/unit-types/slice.h"
#include "core/units/unit-queues.h"
#include "core/units/unit-states.h"
#include "libcorvane/cv-id128/identifier.h"
#include "tests/core/bus/manager-calls.h"
#include "tests/core/bus/manager-on-bus.h"
#include "tests/support/own-groups.h"

#include <fstream>
#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>

using testing::HasSubstr;
using testing::StartsWith;

struct ManagerUnits : ManagerCalls {
    static constexpr char service[] = "[Unit]\nDefaultDependencies=no\n[Service]\nExecStart=/bin/true\n";
};

TEST_F(ManagerUnits, AreFoundByTheirNames) {
    add_file("a.service", service);
    EXPECT_EQ(call("GetUnit", "s", "a.service"), "NoSuchUnit: Unit a.service not loaded.");
    EXPECT_EQ(call("LoadUnit", "s", "a.service"), UNIT("a_2eservice"));
    EXPECT_EQ(call("GetUnit", "s", "a.service"), UNIT("a_2eservice"));
    EXPECT_EQ(call("LoadUnit", "s", "none.service"), UNIT("none_2eservice"));
    EXPECT_EQ(call("LoadUnit", "s", "a"), "InvalidArgs: Unit name a is not valid.");

    EXPECT_EQ(call("GetUnit", "s", ""), "NoSuchUnit: Client not member of any unit.");
    load("init.scope"); // this process plays the manager and its client
    EXPECT_EQ(call("GetUnit", "s", ""), UNIT("init_2escope"));
    EXPECT_EQ(call("LoadUnit", "s", ""), UNIT("init_2escope"));
}

TEST_F(ManagerUnits, AreFoundByTheirProcesses) {
    const std::string self = std::to_string(getpid());
    const OwnedFd pidfd(static_cast<int>(syscall(SYS_pidfd_open, getpid(), 0))), no_pidfd(open("/", O_PATH));
    if (!pidfd)
        GTEST_SKIP() << "the kernel has no pidfds";
    EXPECT_EQ(call("GetUnitByPID", "u", getpid()),
              "NoUnitForPID: PID " + self + " does not belong to any loaded unit.");
    EXPECT_EQ(call("GetUnitByPIDFD", "h", pidfd.get()),
              "NoUnitForPID: PID " + self + " does not belong to any loaded unit.");
    EXPECT_EQ(call("GetUnitByInvocationID", "ay", 0),
              "NoSuchUnit: Client " + self + " not member of any unit.");

    Unit *u = load("init.scope");
    EXPECT_EQ(call("GetUnitByPID", "u", 0), UNIT("init_2escope"));
    EXPECT_EQ(call("GetUnitByPID", "u", getpid()), UNIT("init_2escope"));
    EXPECT_EQ(call("GetUnitByPID", "u", UINT32_MAX), "InvalidArgs: Invalid PID -1");
    EXPECT_EQ(call("GetUnitByPIDFD", "h", pidfd.get()),
              UNIT("init_2escope") " 'init.scope' [0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0]");
    EXPECT_THAT(call("GetUnitByPIDFD", "h", no_pidfd.get()), HasSubstr("Failed to get PID from PIDFD: "));

    EXPECT_THAT(call("GetUnitByInvocationID", "ay", 0), StartsWith("NoMemory: ")) << "it has no such path";
    ASSERT_EQ(cv_id128_from_string("000102030405060708090a0b0c0d0eff", &u->invocation_id), 0);
    cv_id128_to_string(u->invocation_id, u->invocation_id_string);
    EXPECT_EQ(call("GetUnitByInvocationID", "ay", 0), UNIT("_3000102030405060708090a0b0c0d0eff"));
}

TEST_F(ManagerUnits, AreFoundByTheirRuns) {
    const auto find = [&](uint8_t last, int size = 16) {
        OwnedMessage question, answer;
        const uint8_t id[16] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, last};
        EXPECT_GE(cv_bus_message_new_method_call(buses.client.get(), Out(question), nullptr, BUS_MANAGER_PATH,
                                                 BUS_MANAGER_NAME ".Manager", "GetUnitByInvocationID"),
                  0);
        EXPECT_GE(cv_bus_message_append_array(question.get(), 'y', id, size), 0);
        const auto keep = [](cv_bus_message *message, void *place, cv_bus_error *) {
            static_cast<OwnedMessage *>(place)->reset(cv_bus_message_ref(message));
            return 1;
        };
        EXPECT_GE(cv_bus_call_async(buses.client.get(), nullptr, question.get(), keep, &answer, 0), 0);
        EXPECT_TRUE(buses.settle());
        return text_of(answer.get());
    };
    Unit *u = load("a.service", service);
    ASSERT_EQ(cv_id128_from_string("0102030405060708090a0b0c0d0e0fff", &u->invocation_id), 0);
    cv_id128_to_string(u->invocation_id, u->invocation_id_string);
    ASSERT_GE(hashmap_ensure_put(&m->units_by_invocation_id, &id128_hash_ops, &u->invocation_id, u), 0);
    EXPECT_EQ(find(255), UNIT("_30102030405060708090a0b0c0d0e0fff"));
    EXPECT_EQ(find(254), "NoUnitForInvocationID: No unit with the specified invocation ID "
                         "0102030405060708090a0b0c0d0e0ffe known.");
    EXPECT_EQ(find(255, 15), "InvalidArgs: Invalid invocation ID");
}

TEST_F(ManagerUnits, AreFoundByTheirGroups) {
    Unit *u = load("a.service", service);
    u->cgroup_path = strdup("/own/a.service");
    ASSERT_GE(hashmap_ensure_put(&m->cgroup_unit, &path_hash_ops, u->cgroup_path, u), 0);
    free(m->cgroup_root);
    m->cgroup_root = strdup("/own");
    load("-.slice");
    const auto find = [&](const char *group) { return call("GetUnitByControlGroup", "s", group); };
    EXPECT_EQ(find("/own/a.service"), UNIT("a_2eservice"));
    EXPECT_EQ(find("/own/a.service/b/c"), UNIT("a_2eservice"));
    EXPECT_EQ(find("/own/b"), UNIT("_2d_2eslice"));
    EXPECT_EQ(find("/other/b"),
              "NoSuchUnit: Control group '/other/b' is not valid or not managed by this instance");
    EXPECT_EQ(find("own"), "InvalidArgs: Control group path is not absolute: own");
    EXPECT_EQ(find("/a//b"), "InvalidArgs: Control group path is not normalized: /a//b");
}

// A broker drops the connection of a manager that answers with more than 32 MiB.
TEST(ManagerProcesses, FitIntoOneAnswer) {
    run_in_own_groups([] {
        ManagerWithClient client;
        Unit *u = client.load("a.service", ManagerUnits::service);
        free(u->cgroup_path);
        u->cgroup_path = strdup("/a.service");
        ASSERT_EQ(mkdir("/sys/fs/cgroup/a.service", 0755), 0);
        ASSERT_EQ(mkdir("/sys/fs/cgroup/a.service/below", 0755), 0);
        const std::string much(120000, 'x');
        std::vector<const char *> command{"sh", "-c", "kill -STOP $$"};
        command.resize(18, much.c_str());
        command.push_back(nullptr);
        std::vector<pid_t> pids(24);
        for (pid_t &pid : pids) {
            ASSERT_EQ(
                posix_spawnp(&pid, "sh", nullptr, nullptr, const_cast<char **>(command.data()), environ), 0);
            std::ofstream(pid % 2 ? "/sys/fs/cgroup/a.service/cgroup.procs"
                                  : "/sys/fs/cgroup/a.service/below/cgroup.procs")
                << pid;
        }
        const std::string answer = client.call("GetUnitProcesses", "s", "a.service");
        EXPECT_GT(answer.size(), 10u << 20);
        EXPECT_LT(answer.size(), 31u << 20);
        for (const pid_t pid : pids) {
            EXPECT_NE(
                answer.find((pid % 2 ? "'/a.service' " : "'/a.service/below' ") + std::to_string(pid) + " "),
                std::string::npos);
            kill(pid, SIGKILL);
            waitpid(pid, nullptr, 0);
        }
    });
}

TEST(WaitingForFreezers, EndsWithTheUnitAndWhenSomebodyThawsIt) {
    run_in_own_groups([] {
        make_group("/init.scope"); // tells what the kernel can do
        make_group("/a.service");
        const auto keep = [](cv_bus_message *message, void *place, cv_bus_error *) {
            *static_cast<cv_bus_message **>(place) = cv_bus_message_ref(message);
            return 1;
        };
        for (const bool goes : {false, true}) {
            ManagerWithClient manager;
            BusPair &buses = manager.buses;
            Unit *u = manager.load("a.service", ManagerUnits::service);
            cv_bus_message *answer = nullptr;
            OwnedSlot freezer;
            ASSERT_GE(
                cv_bus_add_filter(buses.server.get(), Out(freezer), keep, &u->pending_freezer_invocation), 0);
            ASSERT_GE(cv_bus_call_method_async(buses.client.get(), nullptr, nullptr, BUS_MANAGER_PATH,
                                               BUS_MANAGER_NAME ".Manager", "FreezeUnit", keep, &answer, "s",
                                               u->id),
                      0);
            EXPECT_TRUE(buses.settle());
            ASSERT_TRUE(u->pending_freezer_invocation);
            if (goes)
                unit_free(u);
            else { // somebody else thaws it before it is frozen, and the kernel says nothing
                u->cgroup_path = strdup("/a.service");
                u->cgroup_realized = true;
                u->freezer_state = FREEZER_FREEZING;
                EXPECT_EQ(unit_cgroup_freezer_action(u, FREEZER_THAW), 0);
            }
            EXPECT_TRUE(buses.settle());
            EXPECT_EQ(text_of(OwnedMessage(answer).get()), "FreezeCancelled: Freeze operation aborted");
        }
    });
}

// Users may mount something at paths with any bytes.
TEST_F(ManagerUnits, AreListedWhateverTheirPathsAre) {
    load("x-\\xff.mount", "[Mount]\nWhat=tmpfs\n");
    load("a@\\xff.service", "[Unit]\nDescription=Of %I\n[Service]\nExecStart=/bin/true\n");
    EXPECT_THAT(call("ListUnits"), AllOf(HasSubstr("'/x/\ufffd'"), HasSubstr("'Of \ufffd'")));
    EXPECT_THAT(call("Dump"), HasSubstr("Where: /x/\ufffd"));
}

// ---- Jobs ----

TEST_F(ManagerUnits, GetJobsOfEveryType) {
    // It runs, so that every type has something to do.
    Unit *u = load("a.service", std::string(service) + "ExecReload=/bin/true\n");
    const auto type_after = [&](const char *method) {
        as<Service>(u)->state = SERVICE_RUNNING;
        EXPECT_THAT(call(method, "ss", "a.service", "replace"),
                    StartsWith("'/org/freedesktop/corvane1/job/"));
        const std::string type = u->job ? job_type_to_string(u->job->type) : "none";
        EXPECT_EQ(call("ClearJobs"), "");
        EXPECT_EQ(u->job, nullptr);
        as<Service>(u)->state = SERVICE_DEAD;
        return type;
    };
    EXPECT_EQ(type_after("StopUnit"), "stop");
    EXPECT_EQ(type_after("ReloadUnit"), "reload");
    EXPECT_EQ(type_after("RestartUnit"), "restart");
    EXPECT_EQ(type_after("TryRestartUnit"), "restart");
    EXPECT_EQ(type_after("ReloadOrRestartUnit"), "reload");
    EXPECT_EQ(type_after("ReloadOrTryRestartUnit"), "reload");

    EXPECT_EQ(call("StartUnit", "ss", "a.service", "often"), "InvalidArgs: Job mode often invalid");
    EXPECT_EQ(call("StartUnitWithFlags", "sst", "a.service", "fail", uint64_t(1)),
              "InvalidArgs: Invalid 'flags' parameter '1'");
    news();
    const std::string job = call("StartUnitWithFlags", "sst", "a.service", "fail", uint64_t(0));
    EXPECT_EQ(job, "'/org/freedesktop/corvane1/job/" + std::to_string(u->job->id) + "'");
    EXPECT_THAT(news(), HasSubstr("JobNew(" + std::to_string(u->job->id) + " " + job + " 'a.service')"));
}

TEST_F(ManagerUnits, JobsCanBeAskedFor) {
    add_file("b.service", service);
    Unit *a =
        load("a.service", "[Unit]\nDefaultDependencies=no\nWants=b.service\nAfter=b.service\n[Service]\n"
                          "ExecStart=/bin/true\n");
    EXPECT_THAT(call("EnqueueUnitJob", "sss", "a.service", "start", "replace"),
                HasSubstr("'a.service' " UNIT("a_2eservice") " 'start' [("));
    const uint32_t id = a->job->id, other = manager_get_unit(m, "b.service")->job->id;
    const std::string path = "'/org/freedesktop/corvane1/job/" + std::to_string(id) + "'";
    const std::string row =
        "(" + std::to_string(id) + " 'a.service' 'start' 'waiting' " + path + " " + UNIT("a_2eservice") ")";
    EXPECT_EQ(call("GetJob", "u", id), path);
    EXPECT_THAT(call("ListJobs"), HasSubstr(row));
    EXPECT_EQ(call("GetJobAfter", "u", other), "[" + row + "]");
    EXPECT_EQ(call("GetJobAfter", "u", id), "[]");
    EXPECT_THAT(call("GetJobBefore", "u", id), HasSubstr("'b.service' 'start'"));
    EXPECT_THAT(call("ListUnitsByNames", "as", 1, "a.service"),
                HasSubstr(" " + std::to_string(id) + " 'start' " + path));

    EXPECT_EQ(call("CancelJob", "u", id), "");
    for (const char *method : {"GetJob", "GetJobBefore", "CancelJob"})
        EXPECT_EQ(call(method, "u", id), "NoSuchJob: Job " + std::to_string(id) + " does not exist.");

    // Another unit instead of one that hasn't started yet.
    EXPECT_EQ(call("StartUnitReplace", "sss", "a.service", "c.target", "replace"),
              "NoSuchJob: No job queued for unit a.service");
    load("c.target", "[Unit]\nDefaultDependencies=no\n");
    EXPECT_THAT(call("StartUnitReplace", "sss", "b.service", "c.target", "replace"), HasSubstr("/job/"));
    EXPECT_NE(manager_get_unit(m, "c.target")->job, nullptr);
}

TEST_F(ManagerUnits, AreRestartedWhenTheyAreMarked) {
    EXPECT_EQ(call("EnqueueMarkedJobs"), "[]");
    Unit *a = load("a.service", std::string(service) + "ExecReload=/bin/true\n"),
         *b = load("b.service", service),
         *c = load("c.service", "[Unit]\nRefuseManualStart=yes\n[Service]\nExecStart=/bin/true\n");
    for (Unit *u : {a, b, c})
        as<Service>(u)->state = SERVICE_RUNNING;
    a->markers = 1u << UNIT_MARKER_NEEDS_RELOAD;
    b->markers = 1u << UNIT_MARKER_NEEDS_RELOAD | 1u << UNIT_MARKER_NEEDS_RESTART;
    const std::string paths = call("EnqueueMarkedJobs");
    ASSERT_TRUE(a->job && b->job) << paths;
    EXPECT_THAT(paths, HasSubstr("/job/" + std::to_string(a->job->id) + "'"));
    EXPECT_EQ(a->job->type, JOB_RELOAD);
    EXPECT_EQ(b->job->type, JOB_RESTART);

    EXPECT_EQ(call("ClearJobs"), "");
    c->markers = 1u << UNIT_MARKER_NEEDS_RESTART;
    EXPECT_THAT(call("EnqueueMarkedJobs"), HasSubstr("Failed to enqueue some jobs, see logs for details: "));
    EXPECT_TRUE(a->job && b->job) << "one refusal kept the others from their jobs";
    for (Unit *u : {a, b, c})
        as<Service>(u)->state = SERVICE_DEAD;
}

// ---- What a unit's own object does, too ----

TEST_F(ManagerUnits, PassCallsOnToTheirObjects) {
    load("a.service", service);
    load("a.target", "[Unit]\nDefaultDependencies=no\n");
    add_file("later.service", service);
    const auto bind = [&](const char *name) {
        return call("BindMountUnit", "sssbb", name, "/a", "relative", 0, 0);
    };
    const auto image = [&](const char *name) {
        return call("MountImageUnit", "sssbba(ss)", name, "relative", "/a", 0, 0, 0);
    };
    const auto set = [&](const char *name) {
        return call("SetUnitProperties", "sba(sv)", name, 1, 1, "Nonsense", "b", 1);
    };
    const std::string not_loaded = "NoSuchUnit: Unit later.service not loaded.";
    EXPECT_EQ(call("KillUnit", "ssi", "later.service", "", 15), not_loaded);
    EXPECT_EQ(call("KillUnit", "ssi", "a.service", "nobody", 15),
              "InvalidArgs: Invalid who argument: nobody");
    EXPECT_THAT(call("QueueSignalUnit", "ssii", "a.service", "", 15, 1),
                HasSubstr("only accepted for realtime"));
    EXPECT_EQ(call("FreezeUnit", "s", "later.service"), not_loaded);
    EXPECT_EQ(call("FreezeUnit", "s", "a.target"),
              "NotSupported: Unit 'a.target' does not support freezing.");
    EXPECT_EQ(call("ThawUnit", "s", "a.target"), "NotSupported: Unit 'a.target' does not support freezing.");
    EXPECT_EQ(call("UnrefUnit", "s", "a.service"), "NotReferenced: Unit has not been referenced yet.");
    EXPECT_EQ(call("GetUnitProcesses", "s", "a.service"), "[]");
    EXPECT_EQ(call("AttachProcessesToUnit", "ssau", "a.service", "x", 0),
              "InvalidArgs: Control group path is not absolute: x");
    EXPECT_EQ(bind("later.service"), not_loaded);
    EXPECT_EQ(bind("a.service"), "InvalidArgs: Destination path must be absolute and normalized.");
    EXPECT_EQ(image("a.service"), "InvalidArgs: Source path must be absolute and normalized.");
    EXPECT_EQ(call("DumpUnitFileDescriptorStore", "s", "a.target"),
              "InvalidArgs: Unit is not of type .service");
    EXPECT_EQ(call("DumpUnitFileDescriptorStore", "s", "a.service"),
              "FileDescriptorStoreDisabled: File descriptor store not enabled for a.service.");
    EXPECT_EQ(call("AbandonScope", "s", "a.service"),
              "InvalidArgs: Unit 'a.service' is not a scope unit, refusing.");
    load("a.scope");
    EXPECT_EQ(call("AbandonScope", "s", "a.scope"),
              "ScopeNotRunning: Scope a.scope is not running, cannot abandon.");

    // These load the unit first, and need one that is in order.
    EXPECT_EQ(call("CleanUnit", "sas", "later.service", 1, "attic"),
              "InvalidArgs: Invalid resource type: attic");
    EXPECT_THAT(set("later.service"), StartsWith("PropertyReadOnly: Cannot set property Nonsense"));
    EXPECT_EQ(set("none.service"), "NoSuchUnit: Unit none.service not found.");
    EXPECT_EQ(call("RefUnit", "s", "none.service"), "NoSuchUnit: Unit none.service not found.");

    as<Service>(load("a.service"))->state = SERVICE_FAILED;
    EXPECT_EQ(call("ResetFailedUnit", "s", "a.service"), "");
    EXPECT_EQ(as<Service>(load("a.service"))->state, SERVICE_DEAD);
    as<Service>(load("a.service"))->state = SERVICE_FAILED;
    EXPECT_EQ(call("ResetFailed"), "");
    EXPECT_EQ(as<Service>(load("a.service"))->state, SERVICE_DEAD);
    EXPECT_THAT(call("CreateSnapshot", "sb", "a", 0), StartsWith("NotSupported: "));
}

// ---- New units ----

TEST_F(ManagerUnits, CanBeMadeByClients) {
    const auto start = [&](const char *name, const char *mode = "replace",
                           const char *second = "beside.slice", const char *property = "Description") {
        return call("StartTransientUnit", "ssa(sv)a(sa(sv))", name, mode, 2, "DefaultDependencies", "b", 0,
                    property, "s", "New", 1, second, 1, "Description", "s", "Beside");
    };
    load("a.service", service);
    EXPECT_EQ(start("new.slice", "often"), "InvalidArgs: Job mode often is invalid.");
    EXPECT_EQ(start("new"), "InvalidArgs: Invalid unit name or type.");
    EXPECT_EQ(start("new.device"), "InvalidArgs: Unit type device does not support transient units.");
    EXPECT_EQ(start("a.service"), "UnitExists: Unit a.service was already loaded or has a fragment file.");
    EXPECT_THAT(start("new.slice", "replace", "beside.slice", "Nonsense"), StartsWith("PropertyReadOnly: "));
    EXPECT_EQ(start("new.slice", "replace", "new.slice"),
              "UnitExists: Unit new.slice was already loaded or has a fragment file.");

    // What a refused request left is out of the way of the next one.
    work_off_queues();
    EXPECT_EQ(manager_get_unit(m, "new.slice"), nullptr);
    EXPECT_THAT(start("new.slice"), HasSubstr("/job/"));
    const Unit *made = manager_get_unit(m, "new.slice"), *beside = manager_get_unit(m, "beside.slice");
    ASSERT_TRUE(made && beside);
    EXPECT_EQ(made->load_state, UNIT_LOADED);
    EXPECT_STREQ(made->description, "New");
    EXPECT_STREQ(beside->description, "Beside");
    EXPECT_TRUE(made->job && !beside->job);

    // A slice in use stays so.
    as<Slice>(load("used.slice"))->state = SLICE_ACTIVE;
    EXPECT_THAT(start("used.slice", "replace", "beside.slice", "Nonsense"), StartsWith("PropertyReadOnly: "));
    EXPECT_TRUE(manager_get_unit(m, "used.slice")->job);

    // Also when another unit keeps it.
    load("b.target", "[Unit]\nDefaultDependencies=no\nWants=named.service\n")->perpetual = true;
    const auto start_named = [&](bool hold, const char *type = "simple", const char *second = "") {
        return call("StartTransientUnit", "ssa(sv)a(sa(sv))", "named.service", "replace", 5, "Type", "s",
                    type, "DefaultDependencies", "b", 0, "After", "as", 1, "b.target", "ExecStart", "a(sasb)",
                    1, "/bin/true", 1, "true", 0, "AddRef", "b", int{hold}, *second ? 1 : 0, second, 0);
    };
    EXPECT_THAT(start_named(true), StartsWith("InvalidArgs: ")); // only clients of a broker can hold units
    EXPECT_EQ(start_named(false, "dbus"), "BadUnitSetting: Unit named.service has a bad unit file setting.");
    EXPECT_EQ(start_named(false, "simple", "empty.service"),
              "BadUnitSetting: Unit empty.service has a bad unit file setting.");
    work_off_queues();
    Unit *const named = manager_get_unit(m, "named.service");
    ASSERT_TRUE(named);
    EXPECT_EQ(named->load_state, UNIT_NOT_FOUND);
    EXPECT_FALSE(folder.has("transient/named.service"));

    // Somebody's service goes on running without its file.
    as<Service>(named)->state = SERVICE_RUNNING;
    EXPECT_THAT(start_named(false), StartsWith("UnitExists: "));
    ASSERT_EQ(manager_get_unit(m, "named.service"), named);
    as<Service>(named)->state = SERVICE_DEAD;
    EXPECT_THAT(start_named(false), HasSubstr("/job/"));
    EXPECT_EQ(as<Service>(load("named.service"))->exec_command[SERVICE_EXEC_START]->command.next, nullptr);

    ASSERT_EQ(symlink("/dev/full", folder.path("transient/full.slice").c_str()), 0);
    EXPECT_THAT(start("full.slice"),
                HasSubstr("Failed to write the file of unit full.slice: No space left on device"));
}

// ---- Lists ----

TEST_F(ManagerUnits, AreListedOnceAndAsWanted) {
    add_file("a.service", "[Unit]\nDescription=A\n[Service]\nExecStart=/bin/true\n");
    ASSERT_EQ(symlink("a.service", folder.path("units/alias.service").c_str()), 0);
    load("alias.service");
    load("b.target", "[Unit]\nDescription=B\n");
    as<Service>(load("c.service", service))->state = SERVICE_FAILED;

    const std::string a = "('a.service' 'A' 'loaded' 'inactive' 'dead' '' " UNIT("a_2eservice") " 0 '' '/')";
    const std::string all = call("ListUnits");
    EXPECT_THAT(all, HasSubstr(a));
    EXPECT_THAT(all, HasSubstr("('b.target' "));
    EXPECT_THAT(all, testing::Not(HasSubstr("alias")));
    EXPECT_THAT(call("ListUnitsFiltered", "as", 1, "failed"), StartsWith("[('c.service' "));
    EXPECT_EQ(call("ListUnitsFiltered", "as", 0), all);
    EXPECT_EQ(call("ListUnitsByPatterns", "asas", 1, "dead", 2, "a.*", "c.*"), "[" + a + "]");
    EXPECT_THAT(call("ListUnitsByPatterns", "asas", 0, 1, "*.target"), StartsWith("[('b.target' "));
    EXPECT_THAT(call("ListUnitsByPatterns", "asas", 0, 1, std::string(300 << 10, '*').c_str()),
                StartsWith("LimitsExceeded: "));
    EXPECT_EQ(call("ListUnitsByNames", "as", 2, "no unit", "alias.service"), "[" + a + "]");
    EXPECT_EQ(call("ListUnitsByNames", "as", 2, "a.service", "a@.service"),
              "InvalidArgs: Unit name a@.service is missing the instance name.");
    as<Service>(load("c.service"))->state = SERVICE_DEAD;
}

// ---- Dumps ----

TEST_F(ManagerUnits, AreDescribed) {
    load("a.service", service);
    load("b.service", service);
    EXPECT_THAT(call("Dump"), testing::AllOf(HasSubstr("Unit a.service"), HasSubstr("Manager: ")));
    const std::string one = call("DumpUnitsMatchingPatterns", "as", 1, "b.*");
    EXPECT_THAT(one, HasSubstr("Unit b.service"));
    EXPECT_THAT(one, testing::Not(HasSubstr("Unit a.service")));
    EXPECT_EQ("'" + call("DumpUnitsMatchingPatternsByFileDescriptor", "as", 1, "b.*") + "'", one);
    EXPECT_THAT(call("DumpByFileDescriptor"), HasSubstr("Manager: "));
}

// ---- Through a broker ----

struct ManagerSubscribers : ManagerOnBus {
    template <typename... Values>
    std::string ask(const OwnedBus &client, const char *method, const char *types = "", Values... values) {
        std::string answer;
        do // the manager may still have to get its name
            answer = text_of(
                call(client.get(), BUS_MANAGER_PATH, BUS_MANAGER_NAME ".Manager", method, types, values...)
                    .get());
        while (answer.starts_with("ServiceUnknown"));
        return answer;
    }
};

TEST_F(ManagerSubscribers, JoinAndLeaveOnce) {
    ASSERT_EQ(bus_init_api(m), 0);
    const OwnedBus client = connect_to(broker.address()), direct = connect_directly();
    EXPECT_EQ(ask(client, "Unsubscribe"), "NotSubscribed: Client is not subscribed.");
    EXPECT_EQ(ask(client, "Subscribe"), "");
    EXPECT_EQ(ask(client, "Subscribe"), "AlreadySubscribed: Client is already subscribed.");
    EXPECT_EQ(cv_bus_track_count(m->subscribed), 1u);
    EXPECT_EQ(ask(client, "Unsubscribe"), "");
    EXPECT_EQ(cv_bus_track_count(m->subscribed), 0u);
    for (const char *method : {"Subscribe", "Subscribe", "Unsubscribe"})
        EXPECT_EQ(ask(direct, method), "") << "who has a connection of his own hears everything";
}

// The broker would end the manager's connection.
TEST_F(ManagerSubscribers, GetNoMoreThanTheBrokerTakes) {
    ASSERT_EQ(bus_init_api(m), 0);
    const OwnedBus client = connect_to(broker.address());
    EXPECT_EQ(ask(client, "Subscribe"), "");
    OwnedMessage question;
    ASSERT_EQ(cv_bus_message_new_method_call(client.get(), Out(question), BUS_MANAGER_NAME, BUS_MANAGER_PATH,
                                             BUS_MANAGER_NAME ".Manager", "ListUnitsByNames"),
              0);
    std::vector<char *> names(300000, const_cast<char *>("a.service"));
    names.push_back(nullptr);
    ASSERT_GE(cv_bus_message_append_strv(question.get(), names.data()), 0);
    std::string answer;
    const auto keep = [](cv_bus_message *message, void *text, cv_bus_error *) {
        *static_cast<std::string *>(text) = text_of(message);
        return 1;
    };
    ASSERT_GE(cv_bus_call_async(client.get(), nullptr, question.get(), keep, &answer, 0), 0);
    EXPECT_TRUE(until([&] { return !answer.empty(); }, {client.get()}));
    EXPECT_EQ(answer, "EMSGSIZE: Message too long");
    EXPECT_EQ(ask(client, "Unsubscribe"), "");
}

struct ManagerStrangers : ManagerSubscribers {
    PrivateBus open{"<allow user='*'/><allow send_destination='*' eavesdrop='true'/><allow eavesdrop='true'/>"
                    "<allow own='*'/>"};
};
TEST_F(ManagerStrangers, MayNotDoAsTheyLike) {
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can be another user";
    setenv("DBUS_SESSION_BUS_ADDRESS", open.address().c_str(), 1);
    ASSERT_EQ(bus_init_api(m), 0);
    const std::string path = open.address().substr(strlen("unix:path="));
    ASSERT_EQ(chmod(path.substr(0, path.rfind('/')).c_str(), 0755), 0);
    ASSERT_EQ(chmod(path.c_str(), 0777), 0);
    ASSERT_EQ(seteuid(65534), 0);
    const OwnedBus stranger = connect_to(open.address());
    ASSERT_EQ(seteuid(0), 0);
    const uint8_t code = m->return_value;
    EXPECT_THAT(ask(stranger, "SetExitCode", "y", 77), StartsWith("AccessDenied"));
    EXPECT_EQ(m->return_value, code);
    for (int i = 0; i < 10; i++)
        EXPECT_THAT(ask(stranger, "Dump"), StartsWith("'Manager: "));
    EXPECT_THAT(ask(stranger, "Dump"),
                StartsWith("LimitsExceeded: Dump request rejected due to rate limit on unprivileged callers, "
                           "blocked for 9min 5"));
    const OwnedBus root = connect_to(open.address());
    EXPECT_THAT(ask(root, "Dump"), StartsWith("'Manager: "));
}
