/*
 * Checks what is prepared before a unit's command runs: the control group it is placed in, the
 * environment read from files, and the start of the executor. The fixture puts /bin/echo in the
 * executor's place, so starting a command prints the arguments that the executor would get. Each
 * start that succeeds leaves a child that the test has to wait for.
 */
#include "core/execution/command-hand-off.h"

#include "basic/process/child-process.h"
#include "basic/text/string-vector.h"
#include "core/manager/manager.h"
#include "tests/support/scratch-folder.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

using testing::MatchesRegex;

TEST(ExecParams, PlaceCommandsOfADelegatedGroupBelowIt) {
    struct Case {
        unsigned flags;
        const char *subgroup, *path;
    };
    // Without delegation the path stays as it is. With it, a control command goes to .control if
    // there is a subgroup or EXEC_CONTROL_CGROUP is set, and another command goes to the subgroup,
    // if there is one.
    for (const auto &[flags, subgroup, path] : std::initializer_list<Case>{
             {0, "main", "/a"},
             {EXEC_CGROUP_DELEGATE, nullptr, "/a"},
             {EXEC_CGROUP_DELEGATE, "main", "/a/main"},
             {EXEC_CGROUP_DELEGATE | EXEC_IS_CONTROL, "main", "/a/.control"},
             {EXEC_CGROUP_DELEGATE | EXEC_CONTROL_CGROUP | EXEC_IS_CONTROL, nullptr, "/a/.control"},
             {EXEC_CGROUP_DELEGATE | EXEC_CONTROL_CGROUP, nullptr, "/a"},
             {EXEC_CGROUP_DELEGATE | EXEC_IS_CONTROL, nullptr, "/a"},
         }) {
        ExecParameters p = {};
        p.flags = static_cast<ExecFlags>(flags);
        CGroupContext c = {};
        c.delegate_subgroup = const_cast<char *>(subgroup);
        OwnedString group;
        EXPECT_EQ(exec_params_get_cgroup_path(&p, &c, Out(group)), -EINVAL);
        p.cgroup_path = const_cast<char *>("/a");
        // The result is 1 when something was appended and 0 for the bare "/a", which is two
        // characters long.
        EXPECT_EQ(exec_params_get_cgroup_path(&p, &c, Out(group)), strlen(path) > 2) << flags;
        EXPECT_STREQ(group.get(), path) << flags;
    }
}

// Units of a manager whose executor program prints its arguments.
struct HandOff : testing::Test {
    HandOff() {
        manager.executor_fd = open("/bin/echo", O_PATH | O_CLOEXEC);
        manager.test_run_flags = TEST_RUN_MINIMAL;
        manager.unit_log_field = "UNIT=";
        manager.unit_log_format_string = "UNIT=%s";
        manager.invocation_log_field = "INVOCATION_ID=";
        manager.invocation_log_format_string = "INVOCATION_ID=%s";
        unit.manager = &manager;
        unit.id = const_cast<char *>("a.target");
        unit.type = UNIT_TARGET;
        exec_context_init(&context);
        cgroup_context_init(&group);
        EXPECT_EQ(exec_command_set(&command, "/bin/true", nullptr), 0);
    }
    ~HandOff() {
        exec_context_done(&context);
        exec_command_done(&command);
        exec_params_shallow_clear(&params);
        cgroup_context_done(&group);
        close(manager.executor_fd);
    }
    int spawn() {
        // Drops what an earlier start left in the parameters, such as the variables read from
        // files.
        exec_params_shallow_clear(&params);
        return exec_spawn(&unit, &command, &context, &params, nullptr, &group, &pid);
    }
    Manager manager{};
    Unit unit{};
    ExecContext context;
    ExecCommand command{};
    ExecParameters params{};
    CGroupContext group;
    pid_t pid = 0;
};

TEST_F(HandOff, StartsTheExecutorOnTheState) {
    // The child inherits standard output, so capturing has to begin before the start and end after
    // the child. The result is checked later, so that a failed start does not leave the capture
    // open.
    testing::internal::CaptureStdout();
    const int r = spawn();
    if (r >= 0)
        wait_for_terminate_and_check("echo", pid, {});
    const std::string output = testing::internal::GetCapturedStdout();
    ASSERT_EQ(r, 0);
    EXPECT_THAT(output, MatchesRegex("--deserialize [0-9]+ --log-level [a-z]+ --log-target kmsg\n"));
    EXPECT_EQ(command.exec_status.pid, pid);
}

TEST_F(HandOff, ReadsEnvironmentFiles) {
    ScratchFolder folder;
    const std::string path = folder.path();
    folder.file("b.env", "A=2\nB=2\n");
    folder.file("a.env", "A=1\nC=1\n");
    // A leading dash forgives a relative path and a missing file. The last pattern reads its
    // matches in sorted order, so A=2 from b.env replaces A=1, though b.env was written first.
    for (const std::string &pattern : {std::string("-relative"), "-" + path + "/none", path + "/*.env"})
        ASSERT_EQ(strv_extend(&context.environment_files, pattern.c_str()), 0);
    ASSERT_EQ(spawn(), 0);
    wait_for_terminate_and_check("echo", pid, {});
    ASSERT_TRUE(params.files_env);
    const std::vector<std::string> got(params.files_env, params.files_env + strv_length(params.files_env));
    EXPECT_THAT(got, testing::UnorderedElementsAre("A=2", "B=2", "C=1"));
}

TEST_F(HandOff, FailsWithoutAnEnvironmentFileThatMustBeThere) {
    const ScratchFolder folder;
    const std::string fifo = folder.path("fifo"); // which nobody writes to
    ASSERT_EQ(mkfifo(fifo.c_str(), 0600), 0);
    const std::string huge = folder.file("huge", ""); // more than any command can take
    // Extending the file this way gives it 100 MiB without writing them to the disk.
    ASSERT_EQ(truncate(huge.c_str(), 100 << 20), 0);
    for (const auto &[pattern, result] :
         {std::pair("relative", -EINVAL), std::pair("/nonexistent", -ENOENT),
          std::pair(fifo.c_str(), -EBADFD), std::pair(huge.c_str(), -E2BIG)}) {
        // Leaves one pattern per round, since the first bad one would otherwise decide the later
        // results too.
        context.environment_files = strv_free(context.environment_files);
        ASSERT_EQ(strv_extend(&context.environment_files, pattern), 0);
        EXPECT_EQ(spawn(), result);
    }
}
