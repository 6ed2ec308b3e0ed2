#include "core/bus/property-helpers.h"

#include "shared/conditions/start-conditions.h"
#include "shared/images/partition-designators.h"
#include "tests/core/bus/bus-settings.h"

struct PropertyHelpers : BusSettings {
    Unit *u = load("a.service", "[Service]\nExecStart=/bin/true\n");
    Service *s = as<Service>(u);

    PropertyHelpers() { EXPECT_EQ(unit_make_transient(u), 0); }

    template <typename Field, typename... Values>
    std::string set(int (*setter)(Unit *, const char *, Field *, cv_bus_message *, UnitWriteFlags,
                                  cv_bus_error *),
                    const char *name, Field *field, const char *types, Values... values) {
        return outcome(u, message(types, values...).get(),
                       [&](cv_bus_message *m, UnitWriteFlags flags, cv_bus_error *error) {
                           return setter(u, name, field, m, flags, error);
                       });
    }
};

TEST_F(PropertyHelpers, TextsStayOneSetting) {
    char *&path = s->exec_context.tty_path;
    EXPECT_EQ(set(bus_set_transient_path, "TTYPath", &path, "s", "/dev/50%"), "TTYPath=/dev/50%%\n");
    EXPECT_STREQ(path, "/dev/50%");
    EXPECT_EQ(set(bus_set_transient_path, "TTYPath", &path, "s", "tty1"), "Invalid TTYPath setting: tty1");
    EXPECT_EQ(set(bus_set_transient_path, "TTYPath", &path, "s", "/a\nUser=root"),
              "Invalid TTYPath setting: /a\nUser=root");
    EXPECT_EQ(set(bus_set_transient_string, "TTYPath", &path, "s", " a"), "Invalid TTYPath setting:  a");
    EXPECT_STREQ(path, "/dev/50%");
    EXPECT_EQ(set(bus_set_transient_path, "TTYPath", &path, "s", ""), "TTYPath=\n");
    EXPECT_EQ(path, nullptr);

    char *&user = s->exec_context.user;
    EXPECT_EQ(set(bus_set_transient_user_relaxed, "User", &user, "s", "1000"), "User=1000\n");
    EXPECT_EQ(set(bus_set_transient_user_relaxed, "User", &user, "s", "a:b"), "Invalid User setting: a:b");
}

TEST_F(PropertyHelpers, NumbersAndNames) {
    bool flag = false;
    int number = -1;
    mode_t mode = 0;
    usec_t span = 0;
    uint64_t capabilities = 0;
    EXPECT_EQ(set(bus_set_transient_bool, "A", &flag, "b", 1), "A=yes\n");
    EXPECT_EQ(set(bus_set_transient_tristate, "A", &number, "b", 0), "A=no\n");
    EXPECT_TRUE(flag);
    EXPECT_EQ(number, 0);
    EXPECT_EQ(set(bus_set_transient_mode_t, "Mode", &mode, "u", 7u), "Mode=0007\n");
    EXPECT_EQ(set(bus_set_transient_capability, "Set", &capabilities, "t", uint64_t(3)),
              "Set=cap_chown cap_dac_override\n");
    EXPECT_EQ(set(bus_set_transient_exit_status, "A", &number, "i", -5), "A=\n");
    EXPECT_EQ(number, -1);
    EXPECT_EQ(set(bus_set_transient_exit_status, "A", &number, "i", 256),
              "Exit status must be in range 0…255 or negative.");

    const auto set_span = [&](const char *name, bool fix_0, uint64_t value) {
        return outcome(u, message("t", value).get(), [&](auto *m, UnitWriteFlags flags, cv_bus_error *error) {
            return bus_set_transient_usec_internal(u, name, &span, fix_0, m, flags, error);
        });
    };
    EXPECT_EQ(set_span("RuntimeMaxUSec", false, 90 * USEC_PER_SEC), "RuntimeMaxSec=1min 30s\n");
    EXPECT_EQ(span, 90 * USEC_PER_SEC);
    EXPECT_EQ(set_span("TimeoutUSec", true, 0), "TimeoutSec=0\n");
    EXPECT_EQ(span, USEC_INFINITY);

    JobMode job_mode = JOB_FAIL;
    EmergencyAction action = EMERGENCY_ACTION_NONE;
    EXPECT_EQ(set(bus_set_transient_job_mode, "OnFailureJobMode", &job_mode, "s", "isolate"),
              "OnFailureJobMode=isolate\n");
    EXPECT_EQ(job_mode, JOB_ISOLATE);
    EXPECT_EQ(set(bus_set_transient_job_mode, "X", &job_mode, "s", "often"), "Invalid X setting: often");
    EXPECT_EQ(set(bus_set_transient_emergency_action, "X", &action, "s", "reboot"), "X=reboot\n");
    m->runtime_scope = RUNTIME_SCOPE_USER;
    EXPECT_EQ(set(bus_set_transient_emergency_action, "X", &action, "s", "reboot-force"),
              "X setting invalid for manager type: reboot-force");
    EXPECT_EQ(action, EMERGENCY_ACTION_REBOOT);
    m->runtime_scope = RUNTIME_SCOPE_SYSTEM;
}

TEST_F(PropertyHelpers, ExitStatuses) {
    const auto set_codes = [&](auto... values) {
        return set(bus_set_transient_exit_status_set, "X", &s->success_status, "(aiai)", values...);
    };
    EXPECT_EQ(set_codes(2, 7, 9, 2, SIGTERM, SIGRTMIN + 1), "X=7\nX=9\nX=TERM\nX=RTMIN+1\n");
    EXPECT_TRUE(exit_status_set_test(&s->success_status, CLD_EXITED, 9));
    EXPECT_TRUE(exit_status_set_test(&s->success_status, CLD_KILLED, SIGTERM));
    EXPECT_EQ(set_codes(1, 256, 0), "Invalid status code in X: 256");
    EXPECT_EQ(set_codes(1, -1, 0), "Invalid status code in X: -1");
    EXPECT_EQ(set_codes(0, 1, 70), "Invalid signal in X: 70");
    EXPECT_EQ(set_codes(0, 0), "X=\n");
    EXPECT_TRUE(exit_status_set_is_empty(&s->success_status));
}

TEST_F(PropertyHelpers, Conditions) {
    const auto set_conditions = [&](bool is_condition, const char *types, auto... values) {
        return outcome(u, message(types, values...).get(),
                       [&](auto *m, UnitWriteFlags flags, cv_bus_error *error) {
                           return bus_set_transient_conditions(u, "Conditions", &u->conditions, is_condition,
                                                               m, flags, error);
                       });
    };
    EXPECT_EQ(
        set_conditions(true, "a(sbbs)", 2, "ConditionPathExists", 1, 1, "/x", "ConditionHost", 0, 0, "x"),
        "ConditionPathExists=|!/x\nConditionHost=x\n");
    ASSERT_NE(u->conditions, nullptr);
    EXPECT_EQ(u->conditions->type, CONDITION_HOST);
    EXPECT_EQ(set_conditions(true, "a(sbbs)", 1, "ConditionPathExists", 0, 0, "x"),
              "Path in condition ConditionPathExists is not absolute: x");
    EXPECT_EQ(set_conditions(false, "a(sbbs)", 1, "ConditionHost", 0, 0, "x"),
              "Invalid condition type: ConditionHost");
    EXPECT_EQ(set_conditions(true, "a(sbbs)", 1, "ConditionHost", 0, 0, ""),
              "Condition parameter in ConditionHost is empty");
    EXPECT_EQ(set_conditions(true, "a(sbbs)", 0), "ConditionNull=\n");
    EXPECT_EQ(u->conditions, nullptr);
}

// What is written must make the same commands when the unit is loaded again.
TEST_F(PropertyHelpers, CommandsComeBackAsTheyWere) {
    ExecCommand *&list = s->exec_command[SERVICE_EXEC_START];
    EXPECT_EQ(set(bus_set_transient_exec_command, "ExecStart", &list, "a(sasb)", 0), "ExecStart=\n");
    EXPECT_EQ(list, nullptr);
    EXPECT_EQ(set(bus_set_transient_exec_command, "ExecStart", &list, "a(sasb)", 1, "/bin/echo", 2, "echo",
                  "a b", 1),
              "ExecStart=\nExecStart=-@/bin/echo \"echo\" \"a b\"\n");
    EXPECT_EQ(set(bus_set_transient_exec_command, "ExecStartEx", &list, "a(sasas)", 2, "/bin//sh", 2,
                  "/bin/sh", "$a", 2, "privileged", "no-env-expand", "/opt/my $tool", 2, "x",
                  "%n \"$HOME\"\n;\\", 0),
              "ExecStart=\nExecStart=-@/bin/echo \"echo\" \"a b\"\nExecStart=:+\"/bin/sh\" \"$a\"\n"
              "ExecStart=@\"/opt/my $tool\" \"x\" \"%%n \\\"$$HOME\\\"\\n;\\\\\"\n");

    const std::string lines = written(u);
    Unit *copy = load("copy.service", "[Service]\nType=oneshot\n" + lines);
    const ExecCommand *read = as<Service>(copy)->exec_command[SERVICE_EXEC_START];
    for (const ExecCommand *c = list; c; c = c->command.next, read = read->command.next) {
        ASSERT_NE(read, nullptr);
        EXPECT_STREQ(read->path, c->path);
        EXPECT_EQ(read->flags, c->flags);
        ASSERT_EQ(strv_length(read->argv), strv_length(c->argv));
        if (c->command.next) { // "$$" is one dollar only when the command is run
            EXPECT_TRUE(strv_equal(read->argv, c->argv));
        }
    }
    EXPECT_EQ(read, nullptr);

    EXPECT_EQ(set(bus_set_transient_exec_command, "ExecStart", &list, "a(sasb)", 1, "a/b", 1, "b", 0),
              "\"a/b\" is neither a valid executable name nor an absolute path");
    EXPECT_EQ(set(bus_set_transient_exec_command, "ExecStart", &list, "a(sasb)", 1, "/b", 0, 0),
              "\"ExecStart\" argv cannot be empty");
}

TEST_F(PropertyHelpers, MountOptions) {
    OwnedMountOptions list;
    OwnedString text = copy_text("usr:rw");
    const auto read = [&](auto... values) -> std::string {
        BusError error;
        const int r =
            bus_read_mount_options(message("a(ss)", values...).get(), &error, InOut(list), InOut(text), " ");
        return r < 0 ? error.message : text.get();
    };
    EXPECT_EQ(read(0), "usr:rw");
    EXPECT_EQ(read(2, "root", "ro,x:y", "home", "nodev"), "usr:rw root:ro,x\\:y home:nodev");
    EXPECT_EQ(read(2, "root", "ro", "rooot", "ro"), "Invalid partition name rooot");
    EXPECT_EQ(read(1, "rooot", "r o"), "Invalid mount options string, contains whitespace character(s): r o");
    EXPECT_STREQ(text.get(), "usr:rw root:ro,x\\:y home:nodev");
    ASSERT_TRUE(list && list->mount_options.next);
    EXPECT_STREQ(list->options, "ro,x:y");
    EXPECT_EQ(list->mount_options.next->partition_designator, PARTITION_HOME);
    EXPECT_EQ(list->mount_options.next->mount_options.next, nullptr);
}

TEST_F(PropertyHelpers, DescriptorsAreKept) {
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
    const OwnedMessage m = message("h", ends[1]);
    close(ends[1]);
    int fd = -EBADF;
    bool is_set = false;
    EXPECT_EQ(bus_set_transient_std_fd(u, "X", &fd, &is_set, m.get(), {}, nullptr), 1);
    EXPECT_FALSE(is_set);
    cv_bus_message_rewind(m.get(), true);
    EXPECT_EQ(bus_set_transient_std_fd(u, "X", &fd, &is_set, m.get(), UNIT_RUNTIME, nullptr), 1);
    EXPECT_TRUE(is_set);
    char c = 0;
    EXPECT_EQ(write(fd, "x", 1), 1);
    EXPECT_EQ(read(ends[0], &c, 1), 1);
    close(fd);
    close(ends[0]);
}

TEST_F(PropertyHelpers, CommandsAreReported) {
    ExecCommand *&list = s->exec_command[SERVICE_EXEC_START];
    list->flags = EXEC_COMMAND_IGNORE_FAILURE | EXEC_COMMAND_NO_ENV_EXPAND;
    list->exec_status.pid = 42;
    OwnedMessage m;
    ASSERT_EQ(cv_bus_message_new_signal(buses.client.get(), Out(m), "/", "a.b", "C"), 0);
    EXPECT_GE(bus_property_get_exec_command_list(nullptr, "", "", "", m.get(), &list, nullptr), 0);
    EXPECT_GE(bus_property_get_exec_ex_command_list(nullptr, "", "", "", m.get(), &list, nullptr), 0);
    ExecCommand none = {};
    EXPECT_GE(bus_property_get_exec_command(nullptr, "", "", "", m.get(), &none, nullptr), 0);
    ASSERT_GE(cv_bus_message_seal(m.get(), 1, 0), 0);

    const char *path;
    int ignore;
    uint32_t pid;
    EXPECT_EQ(cv_bus_message_enter_container(m.get(), 'a', "(sasbttttuii)"), 1);
    EXPECT_EQ(cv_bus_message_enter_container(m.get(), 'r', "sasbttttuii"), 1);
    EXPECT_EQ(cv_bus_message_read(m.get(), "s", &path), 1);
    EXPECT_EQ(cv_bus_message_skip(m.get(), "as"), 1);
    EXPECT_EQ(cv_bus_message_read(m.get(), "b", &ignore), 1);
    EXPECT_EQ(cv_bus_message_skip(m.get(), "tttt"), 1);
    EXPECT_EQ(cv_bus_message_read(m.get(), "u", &pid), 1);
    EXPECT_EQ(cv_bus_message_skip(m.get(), "ii"), 1);
    EXPECT_GE(cv_bus_message_exit_container(m.get()), 0);
    EXPECT_GE(cv_bus_message_exit_container(m.get()), 0);
    EXPECT_STREQ(path, "/bin/true");
    EXPECT_EQ(ignore, 1);
    EXPECT_EQ(pid, 42u);

    OwnedStrings flags;
    EXPECT_EQ(cv_bus_message_enter_container(m.get(), 'a', "(sasasttttuii)"), 1);
    EXPECT_EQ(cv_bus_message_enter_container(m.get(), 'r', "sasasttttuii"), 1);
    EXPECT_EQ(cv_bus_message_skip(m.get(), "sas"), 1);
    EXPECT_EQ(cv_bus_message_read_strv(m.get(), Out(flags)), 1);
    EXPECT_EQ(std::string(strv_join(flags.get(), " ").get()), "ignore-failure no-env-expand");
}
