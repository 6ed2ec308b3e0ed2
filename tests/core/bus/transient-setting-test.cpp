// Values of each kind that clients give to new units: refused, or taken as the unit's file has them.
#include "core/bus/transient-units.h"
#include "core/unit-types/service.h"
#include "shared/conditions/start-conditions.h"
#include "tests/core/bus/bus-settings.h"

// Gives a service one setting at a time and compares what comes back: the lines added to its file,
// or the error text if it was refused. set_message wraps the value in the message form that
// clients use, passes it to bus_unit_set_properties and returns the difference between the file
// before and after. The tests then look into the Service to see that the value in memory fits the
// line. Settings pile up within a test, so later expectations can rest on earlier calls.
struct TransientSettings : NewUnit {
    Service *s = make<Service>("a.service");
    const ExecContext &execution = s->exec_context;

    // Also those that every type of unit has.
    std::string set_message(const char *name, cv_bus_message *value) override {
        // The variant takes the value's full signature, and the copy moves everything in it, so
        // value can be of any type, such as "a(sbbs)".
        OwnedMessage request;
        EXPECT_EQ(cv_bus_message_new_signal(buses.client.get(), Out(request), "/", "a.b", "C"), 0);
        EXPECT_GE(cv_bus_message_open_container(request.get(), 'a', "(sv)"), 0);
        EXPECT_GE(cv_bus_message_open_container(request.get(), 'r', "sv"), 0);
        EXPECT_GE(cv_bus_message_append(request.get(), "s", name), 0);
        EXPECT_GE(
            cv_bus_message_open_container(request.get(), 'v', cv_bus_message_get_signature(value, true)), 0);
        EXPECT_GE(cv_bus_message_copy(request.get(), value, true), 0);
        for (int i = 0; i < 3; i++)
            EXPECT_GE(cv_bus_message_close_container(request.get()), 0);
        EXPECT_GE(cv_bus_message_seal(request.get(), 1, 0), 0);

        // The file is only added to, so all that lies beyond the old length comes from this call.
        const std::string before = text();
        BusError error;
        const int r = bus_unit_set_properties(u, request.get(), UNIT_RUNTIME, false, &error);
        const std::string added = text().substr(before.size());
        // A refused setting must leave no part of a line in the file.
        EXPECT_TRUE(r >= 0 || added.empty()) << added;
        // A section header may come before the new line, and it is cut off up to its "]\n". From
        // "[Service]\nUser=1000\n" only "User=1000\n" remains.
        return r < 0 ? error.message
                     : added.substr(added.find("]\n") == added.npos ? 0 : added.find("]\n") + 2);
    }
    std::string text() {
        // Lines may still be in the stream's buffer, and text_of_file would miss them.
        fflush(u->transient_file);
        return text_of_file(u->fragment_path);
    }
};

TEST_F(TransientSettings, TextsStayOneSetting) {
    // A percent sign starts a specifier in unit files, so the line has it doubled while the unit
    // keeps the plain text.
    EXPECT_EQ(set("TTYPath", "s", "/dev/50%"), "TTYPath=/dev/50%%\n");
    EXPECT_STREQ(execution.tty_path, "/dev/50%");
    EXPECT_EQ(set("TTYPath", "s", "tty1"), "Invalid TTYPath setting: tty1");
    // Written as it is, the line break would make User=root a setting of its own.
    EXPECT_EQ(set("TTYPath", "s", "/a\nUser=root"), "Invalid TTYPath setting: /a\nUser=root");
    // A blank after the equals sign is dropped when a unit file is read, so this name could not
    // come back unchanged.
    EXPECT_EQ(set("PAMName", "s", " a"), "Invalid PAMName setting:  a");
    // The refused values in between have left the first one in place.
    EXPECT_STREQ(execution.tty_path, "/dev/50%");
    // An empty text resets the setting, and the line without a value does the same for a reader of
    // the file.
    EXPECT_EQ(set("TTYPath", "s", ""), "TTYPath=\n");
    EXPECT_EQ(execution.tty_path, nullptr);
    EXPECT_EQ(set("User", "s", "1000"), "User=1000\n");
    EXPECT_EQ(set("User", "s", "a:b"), "Invalid User setting: a:b");
}

TEST_F(TransientSettings, NumbersAndNames) {
    EXPECT_EQ(set("PrivateTmp", "b", 1), "PrivateTmp=yes\n");
    EXPECT_EQ(set("UMask", "u", 7u), "UMask=0007\n");
    // Masks are octal, in the line as in the error. 010000 is one more than 07777, the highest
    // mode with all its bits.
    EXPECT_EQ(set("UMask", "u", 010000u), "Invalid UMask setting: 10000");
    EXPECT_EQ(set("SuccessActionExitStatus", "i", 3), "SuccessActionExitStatus=3\n");
    // Any negative number means that no status is set: -5 is kept as -1, and the line is empty.
    EXPECT_EQ(set("SuccessActionExitStatus", "i", -5), "SuccessActionExitStatus=\n");
    EXPECT_EQ(u->success_action_exit_status, -1);
    EXPECT_EQ(set("SuccessActionExitStatus", "i", 256), "Exit status must be in range 0…255 or negative.");

    // The property counts microseconds and ends in USec, while the line ends in Sec and has the
    // time in readable units.
    EXPECT_EQ(set("RuntimeMaxUSec", "t", 90 * USEC_PER_SEC), "RuntimeMaxSec=1min 30s\n");
    EXPECT_EQ(s->runtime_max_usec, 90 * USEC_PER_SEC);
    // Zero stands for no timeout. The line keeps the 0, but the unit holds USEC_INFINITY.
    EXPECT_EQ(set("JobTimeoutUSec", "t", usec_t(0)), "JobTimeoutSec=0\n");
    EXPECT_EQ(u->job_running_timeout, USEC_INFINITY);

    EXPECT_EQ(set("OnFailureJobMode", "s", "isolate"), "OnFailureJobMode=isolate\n");
    EXPECT_EQ(u->on_failure_job_mode, JOB_ISOLATE);
    EXPECT_EQ(set("OnFailureJobMode", "s", "often"), "Invalid OnFailureJobMode setting: often");
    EXPECT_EQ(set("FailureAction", "s", "reboot"), "FailureAction=reboot\n");
    // Whether an action is allowed depends on the scope: reboot-force is refused for a user
    // manager, and the reboot from before stays.
    m->runtime_scope = RUNTIME_SCOPE_USER;
    EXPECT_EQ(set("FailureAction", "s", "reboot-force"),
              "FailureAction setting invalid for manager type: reboot-force");
    EXPECT_EQ(u->failure_action, EMERGENCY_ACTION_REBOOT);
    m->runtime_scope = RUNTIME_SCOPE_SYSTEM;
}

TEST_F(TransientSettings, ExitStatuses) {
    // Each array is given as its length and then its elements, so 2, 7, 9, 2, SIGTERM, SIGRTMIN +
    // 1 are two exit statuses and two signals.
    const auto set_codes = [&](auto... values) { return set("SuccessExitStatus", "(aiai)", values...); };
    EXPECT_EQ(
        set_codes(2, 7, 9, 2, SIGTERM, SIGRTMIN + 1),
        "SuccessExitStatus=7\nSuccessExitStatus=9\nSuccessExitStatus=TERM\nSuccessExitStatus=RTMIN+1\n");
    EXPECT_TRUE(exit_status_set_test(&s->success_status, CLD_EXITED, 9));
    EXPECT_TRUE(exit_status_set_test(&s->success_status, CLD_KILLED, SIGTERM));
    // Exit statuses fit in one byte, so 256 and -1 are the first values outside on either side.
    EXPECT_EQ(set_codes(1, 256, 0), "Invalid status code in SuccessExitStatus: 256");
    EXPECT_EQ(set_codes(1, -1, 0), "Invalid status code in SuccessExitStatus: -1");
    EXPECT_EQ(set_codes(0, 1, 70), "Invalid signal in SuccessExitStatus: 70");
    // Two empty arrays clear the whole set, statuses and signals alike.
    EXPECT_EQ(set_codes(0, 0), "SuccessExitStatus=\n");
    EXPECT_TRUE(exit_status_set_is_empty(&s->success_status));
}

TEST_F(TransientSettings, Conditions) {
    // The two booleans of an entry become the signs | and ! before the parameter; with both at 0
    // it stands alone.
    EXPECT_EQ(set("Conditions", "a(sbbs)", 2, "ConditionPathExists", 1, 1, "/x", "ConditionHost", 0, 0, "x"),
              "ConditionPathExists=|!/x\nConditionHost=x\n");
    ASSERT_NE(u->conditions, nullptr);
    // New conditions go to the front of the list, so the one given last is its head.
    EXPECT_EQ(u->conditions->type, CONDITION_HOST);
    EXPECT_EQ(set("Conditions", "a(sbbs)", 1, "ConditionPathExists", 0, 0, "x"),
              "Path in condition ConditionPathExists is not absolute: x");
    EXPECT_EQ(set("Conditions", "a(sbbs)", 1, "ConditionPathExists", 0, 0, "/a/../b"),
              "Invalid ConditionPathExists setting: /a/../b"); // the reader takes none
    // The names differ between the two lists: Asserts takes AssertHost, not ConditionHost.
    EXPECT_EQ(set("Asserts", "a(sbbs)", 1, "ConditionHost", 0, 0, "x"),
              "Invalid condition type: ConditionHost");
    EXPECT_EQ(set("Conditions", "a(sbbs)", 1, "ConditionHost", 0, 0, ""),
              "Condition parameter in ConditionHost is empty");
    set("Conditions", "a(sbbs)", 0);
    EXPECT_EQ(u->conditions, nullptr);

    // "/x" is absolute, so types that insist on a path accept it as well. Nothing is cleared
    // between the rounds, as the newest assertion is the one at the head.
    for (int type = 0; type < _CONDITION_TYPE_MAX; type++) {
        const char *const name = assert_type_to_string(ConditionType(type));
        EXPECT_EQ(set("Asserts", "a(sbbs)", 1, name, 0, 0, "/x"), std::string(name) + "=/x\n");
        ASSERT_TRUE(u->asserts);
        EXPECT_EQ(u->asserts->type, type);
    }
}

TEST_F(TransientSettings, Commands) {
    // The last member of the struct is the flag to ignore failures, written as "-". The "@" is
    // there because the first argument, "echo", differs from the path "/bin/echo".
    EXPECT_EQ(set("ExecStart", "a(sasb)", 1, "/bin/echo", 2, "echo", "a b", 1),
              "ExecStart=-@/bin/echo \"echo\" \"a b\"\n");
    // /bin//sh is simplified to /bin/sh, which equals its first argument, so this line needs no
    // "@". In the other command the percent sign is doubled, and quotes, line break and backslash
    // are escaped.
    EXPECT_EQ(set("ExecStartEx", "a(sasas)", 2, "/bin//sh", 2, "/bin/sh", "$a", 2, "privileged",
                  "no-env-expand", "/opt/my $tool", 2, "x", "%n \"$HOME\"\n;\\", 0),
              "ExecStart=:+\"/bin/sh\" \"$a\"\n"
              "ExecStart=@\"/opt/my $tool\" \"x\" \"%%n \\\"$HOME\\\"\\n;\\\\\"\n");
    // Commands are added at the end, across both calls, because a service runs them in the order
    // given. These pointers are good only until the list is cleared below.
    const ExecCommand *const echo = s->exec_command[SERVICE_EXEC_START], *const shell = echo->command.next,
                             *const tool = shell->command.next;
    EXPECT_STREQ(echo->path, "/bin/echo");
    EXPECT_STREQ(echo->argv[0], "echo");
    EXPECT_EQ(echo->flags, EXEC_COMMAND_IGNORE_FAILURE);
    EXPECT_STREQ(shell->path, "/bin/sh");
    EXPECT_EQ(shell->flags, EXEC_COMMAND_FULLY_PRIVILEGED | EXEC_COMMAND_NO_ENV_EXPAND);
    EXPECT_STREQ(tool->path, "/opt/my $tool");
    EXPECT_STREQ(tool->argv[1], "%n \"$HOME\"\n;\\"); // variables are for the start

    EXPECT_EQ(set("ExecStart", "a(sasb)", 1, "a/b", 1, "b", 0),
              "\"a/b\" is neither a valid executable name nor an absolute path");
    // Without arguments there would be no argv[0] for the program.
    EXPECT_EQ(set("ExecStart", "a(sasb)", 1, "/b", 0, 0), "\"ExecStart\" argv cannot be empty");
    EXPECT_EQ(set("ExecStart", "a(sasb)", 0), "ExecStart=\n");
    EXPECT_EQ(s->exec_command[SERVICE_EXEC_START], nullptr);
}

TEST_F(TransientSettings, DescriptorsAreKept) {
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
    // The message holds its own copy of the descriptor, so the test can close the pipe's end and
    // the writing below still works.
    const OwnedMessage m = message("h", ends[1]);
    close(ends[1]);
    // Calls the unit's handler directly so that the flags can be chosen. Each call reads the
    // message to its end, hence the rewind.
    const auto set_output = [&](UnitWriteFlags flags) {
        cv_bus_message_rewind(m.get(), true);
        return UNIT_VTABLE(u)->bus_set_property(u, "StandardOutputFileDescriptor", m.get(), flags, nullptr);
    };
    // 1 means that the property is known and valid. Without UNIT_RUNTIME nothing may be stored
    // yet.
    EXPECT_EQ(set_output({}), 1);
    EXPECT_FALSE(execution.stdio_as_fds);
    EXPECT_EQ(set_output(UNIT_RUNTIME), 1);
    EXPECT_TRUE(execution.stdio_as_fds);
    char c = 0;
    // The byte has to arrive at the other end of the pipe, which shows that stdout_fd is still
    // open and is the descriptor that was sent.
    EXPECT_EQ(write(s->stdout_fd, "x", 1), 1);
    EXPECT_EQ(read(ends[0], &c, 1), 1);
    close(ends[0]);
}
