/*
 * Checks what can be told from the path of a group, and how the path of a process is found. The
 * first two tests work mostly on strings: a table of paths with the unit, slice, session and owner
 * expected from each, and the specifications that tools accept. The others start a real process in
 * a group, or lay out plain files like a legacy system. text_of turns a result or an error into
 * text, so that one table column can hold either.
 */
#include "basic/cgroup/placement.h"

#include "basic/process/process-reference.h"
#include "tests/support/isolated-case.h"
#include "tests/support/own-groups.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mount.h>
#include <unistd.h>

namespace {

// What a function writes, or the name of its error.
std::string text_of(auto function, auto... arguments) {
    // Stays null when a function succeeds without giving a text, which is then shown as "(none)".
    char *text = nullptr;
    const int r = function(arguments..., &text);
    const std::string result = r < 0 ? strerrorname_np(-r) : text ? text : "(none)";
    free(text);
    return result;
}

TEST(GroupPlacement, OfPaths) {
    const std::string manager = "/user.slice/user-1000.slice/user@1000.service";
    const struct {
        std::string path, unit, unit_path, slice, session;
        // A long, so that -1 can stand for no owner beside any 32-bit uid.
        long owner;
        std::string user_unit, user_slice;
    } cases[] = {
        {"/system.slice/foo.service/bar", "foo.service", "/system.slice/foo.service", "system.slice", "ENXIO",
         -1, "ENXIO", "ENXIO"},
        {"/", "ENXIO", "ENXIO", "-.slice", "ENXIO", -1, "ENXIO", "ENXIO"},
        {"", "ENXIO", "ENXIO", "-.slice", "ENXIO", -1, "ENXIO", "ENXIO"},
        {manager + "/app.slice/x.service", "user@1000.service", manager, "user-1000.slice", "ENXIO", 1000,
         "x.service", "app.slice"},
        {manager, "user@1000.service", manager, "user-1000.slice", "ENXIO", 1000, "ENXIO", "-.slice"},
        {"/user.slice/user-1000.slice/session-c1.scope", "session-c1.scope",
         "/user.slice/user-1000.slice/session-c1.scope", "user-1000.slice", "c1", 1000, "ENXIO", "-.slice"},
        {"/a.slice/a-b.slice/a-b-c.slice/x@1.service", "x@1.service",
         "/a.slice/a-b.slice/a-b-c.slice/x@1.service", "a-b-c.slice", "ENXIO", -1, "ENXIO", "ENXIO"},
        {"/_cpu.slice/_foo.service", "foo.service", "/_cpu.slice/_foo.service", "cpu.slice", "ENXIO", -1,
         "ENXIO", "ENXIO"},
        {"/x@.service", "ENXIO", "ENXIO", "-.slice", "ENXIO", -1, "ENXIO", "ENXIO"},
        {"/x@y.slice", "ENXIO", "/x@y.slice", "-.slice", "ENXIO", -1, "ENXIO", "ENXIO"},
        {"/user-4294967295.slice/user@x.service/a.service", "user@x.service",
         "/user-4294967295.slice/user@x.service", "user-4294967295.slice", "ENXIO", -1, "ENXIO", "ENXIO"},
        {"/" + std::string(300, 'a') + ".service", "ENXIO", "ENXIO", "-.slice", "ENXIO", -1, "ENXIO",
         "ENXIO"},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.path);
        const char *path = c.path.c_str();
        EXPECT_EQ(text_of(cg_path_get_unit, path), c.unit);
        EXPECT_EQ(text_of(cg_path_get_unit_path, path), c.unit_path);
        EXPECT_EQ(text_of(cg_path_get_slice, path), c.slice);
        EXPECT_EQ(text_of(cg_path_get_session, path), c.session);
        EXPECT_EQ(text_of(cg_path_get_user_unit, path), c.user_unit);
        EXPECT_EQ(text_of(cg_path_get_user_slice, path), c.user_slice);
        uid_t owner = 0;
        EXPECT_EQ(cg_path_get_owner_uid(path, &owner), c.owner < 0 ? -ENXIO : 0);
        // After a failure the 0 from above is still there.
        EXPECT_EQ(owner, c.owner < 0 ? 0u : c.owner);
    }
    EXPECT_EQ(text_of(cg_path_decode_unit, "_foo.service/bar"), "foo.service");
    // A null result pointer is allowed and only asks whether the path belongs to a session.
    EXPECT_EQ(cg_path_get_session("/session-4.scope", nullptr), 0);
}

TEST(GroupPlacement, SpecificationsOfTools) {
    for (const auto &[spec, controller, path] :
         std::initializer_list<std::tuple<const char *, std::string, std::string>>{
             {"cpu", "cpu", "(none)"},
             {"cpu:", "cpu", "(none)"},
             {"cpu:/a/b/", "cpu", "/a/b"},
             {"/a", "(none)", "/a"},
             {"name=x:/", "name=x", "/"},
             {"cpu:a", "EINVAL", "EINVAL"},
             {"bad name:/a", "EINVAL", "EINVAL"},
             {"/a/../b", "EINVAL", "EINVAL"},
             {"", "EINVAL", "EINVAL"}}) {
        // Each call asks for one half and passes null for the other, yet a fault in either half
        // fails both: "bad name:/a" has a good path and still gives EINVAL for it.
        EXPECT_EQ(text_of([&](char **ret) { return cg_split_spec(spec, ret, nullptr); }), controller) << spec;
        EXPECT_EQ(text_of([&](char **ret) { return cg_split_spec(spec, nullptr, ret); }), path) << spec;
    }
    EXPECT_EQ(text_of(cg_mangle_path, "/sys/fs/cgroup//x/"), "/sys/fs/cgroup/x");
    run_in_own_groups([] {
        EXPECT_EQ(text_of(cg_mangle_path, "/x"), "/sys/fs/cgroup/x");
        // A word without a slash names a controller, and in these groups the controllers share one
        // root.
        EXPECT_EQ(text_of(cg_mangle_path, "memory"), "/sys/fs/cgroup");
    });
}

TEST(GroupPlacement, OfProcesses) {
    run_in_own_groups([] {
        const pid_t service = start_in_group("/system.slice/foo.service/worker");
        EXPECT_EQ(text_of(cg_get_root_path), "/");
        EXPECT_EQ(text_of(cg_pid_get_path, nullptr, service), "/system.slice/foo.service/worker");
        EXPECT_EQ(text_of(cg_pid_get_path, "no such", service), "EINVAL");
        EXPECT_EQ(text_of(cg_pid_get_unit, service), "foo.service");
        EXPECT_EQ(text_of(cg_pid_get_unit, 0), "ENXIO");
        // The prefix is cut only at the end of a component and only when something is left:
        // /system is no parent of /system.slice, and the whole path as prefix cuts nothing.
        EXPECT_EQ(text_of(cg_pid_get_path_shifted, service, "/system.slice"), "/foo.service/worker");
        EXPECT_EQ(text_of(cg_pid_get_path_shifted, service, "/system"), "/system.slice/foo.service/worker");
        EXPECT_EQ(text_of(cg_pid_get_path_shifted, service, "/system.slice/foo.service/worker"),
                  "/system.slice/foo.service/worker");

        std::filesystem::create_directories("/run/corvane/machines");
        std::filesystem::create_symlink("box", "/run/corvane/machines/unit:foo.service");
        EXPECT_EQ(text_of(cg_pid_get_machine_name, service), "box");
        std::filesystem::remove("/run/corvane/machines/unit:foo.service");
        EXPECT_EQ(text_of(cg_pid_get_machine_name, service), "ENOENT");

        OwnedPidRef reference;
        ASSERT_EQ(pidref_set_pid(&reference, service), 0);
        EXPECT_EQ(text_of(cg_pidref_get_unit, &reference), "foo.service");

        // A zombie keeps the name of a group that is gone.
        kill(service, SIGKILL);
        siginfo_t info;
        // WNOWAIT leaves the ended child as a zombie. It no longer keeps its group from being
        // removed, but /proc still names the group.
        ASSERT_EQ(waitid(P_PID, static_cast<id_t>(service), &info, WEXITED | WNOWAIT), 0);
        ASSERT_EQ(rmdir("/sys/fs/cgroup/system.slice/foo.service/worker"), 0);
        EXPECT_EQ(group_of(service), "/system.slice/foo.service/worker (deleted)");
        EXPECT_EQ(text_of(cg_pidref_get_path, nullptr, &reference), "/system.slice/foo.service/worker");
        EXPECT_EQ(signal_that_ended(service), SIGKILL);
        // The call before has collected the zombie, so no process stands behind the reference any
        // more.
        EXPECT_EQ(text_of(cg_pidref_get_path, nullptr, &reference), "ESRCH");
        EXPECT_EQ(text_of(cg_pid_get_path, nullptr, service), "ESRCH");
        EXPECT_EQ(text_of(cg_pidref_get_unit, &PIDREF_NULL), "ESRCH");
    });
}

TEST(GroupPlacement, InLegacyHierarchies) {
    // /proc is replaced as well, so /proc/self/cgroup is a plain file with whatever text the test
    // needs.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/sys", "/proc"}}, [] {
        for (const char *folder : {"/sys/fs/cgroup", "/sys/fs/cgroup/corvane"}) {
            std::filesystem::create_directories(folder);
            ASSERT_EQ(mount("tmpfs", folder, "tmpfs", 0, nullptr), 0);
        }
        for (const char *process : {"/proc/1", "/proc/self"})
            std::filesystem::create_directories(process);
        std::ofstream("/proc/1/cgroup") << "1:name=corvane:/box/init.scope\n";
        // The line without fields must be skipped, cpu and cpuacct share a line, and the path /m:1
        // has a colon of its own.
        std::ofstream("/proc/self/cgroup")
            << "garbage\n5:cpu,cpuacct:/c\n4:memory:/m:1\n1:name=corvane:/box/a.service\n"
               "0::/unified\n";
        // The root is the group of process 1 with init.scope cut off. The null root below stands
        // for the same, so /box/a.service becomes /a.service.
        EXPECT_EQ(text_of(cg_get_root_path), "/box");
        EXPECT_EQ(text_of(cg_pid_get_path, "_corvane", 0), "/box/a.service");
        EXPECT_EQ(text_of(cg_pid_get_path_shifted, 0, nullptr), "/a.service");
        EXPECT_EQ(text_of(cg_pid_get_path, "cpuacct", 0), "/c");
        EXPECT_EQ(text_of(cg_pid_get_path, "memory", 0), "/m:1");
        // cp is only the start of cpu, and a controller has to match as a whole name.
        EXPECT_EQ(text_of(cg_pid_get_path, "cp", 0), "ENODATA");
        EXPECT_EQ(text_of(cg_pid_get_path, "cpu", 77), "ESRCH");
    });
}

} // namespace
