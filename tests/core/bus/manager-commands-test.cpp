// What the manager itself is told to do.
#include "basic/system/system-facts.h"
#include "core/execution/dynamic-users.h"
#include "tests/core/bus/manager-calls.h"
#include "tests/support/captured-output.h"
#include "tests/support/isolated-case.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/stat.h>

using testing::HasSubstr;
using testing::StartsWith;

struct ManagerCommands : ManagerCalls {};
struct UserManagerCommands : ManagerCalls {
    UserManagerCommands() : ManagerCalls(RUNTIME_SCOPE_USER) {}
};

// ---- Reload, and the room for it ----

// A machine where /run has as much room as that.
static void with_room(const char *size, const std::function<void(ManagerWithClient &)> &body) {
    // The mount stays within a mount namespace of the case's own. The size is pasted into the
    // mount options, so more of them can follow a comma: "20M,nr_inodes=50" becomes
    // "size=20M,nr_inodes=50". The manager is built after the mount and thus finds the small file
    // system from its start.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [&] {
        ASSERT_EQ(mkdir("/run/corvane", 0755), 0);
        ASSERT_EQ(mount("tmpfs", "/run/corvane", "tmpfs", 0, (std::string("size=") + size).c_str()), 0);
        ManagerWithClient client;
        body(client);
    });
}

TEST(ManagerReload, IsAnsweredWhenItIsDone) {
    with_room("20M", [](ManagerWithClient &client) {
        Manager *m = client.m;
        // The reply is held back in pending_reload_message, and the call itself just records the
        // objective. No reload runs in this test.
        EXPECT_EQ(client.call("Reload"), "no answer");
        EXPECT_EQ(m->objective, MANAGER_RELOAD);
        ASSERT_NE(m->pending_reload_message, nullptr);
        // Setting the objective back by hand plays the part of a finished reload. One round of the
        // loop then lets go of the held message.
        m->objective = MANAGER_OK;
        client.work_off_queues();
        EXPECT_EQ(m->pending_reload_message, nullptr);

        EXPECT_EQ(client.call("Reexecute"), "no answer");
        EXPECT_EQ(m->objective, MANAGER_REEXECUTE);

        m->objective = MANAGER_OK;
        // Replacing the whole limit also forgets the Reload made above. With a burst of 1 an hour,
        // the next call uses up the allowance and the one after it is refused.
        m->reload_ratelimit = {.interval = USEC_PER_HOUR, .burst = 1, .num = 0, .begin = 0};
        EXPECT_EQ(client.call("Reload"), "no answer");
        m->objective = MANAGER_OK;
        errors_of([&] {
            EXPECT_EQ(client.call("Reload"), "LimitsExceeded: Reload() request rejected due to rate limit.");
        });
        // The objective was put back to MANAGER_OK before the refused call, so this shows that a
        // refusal leaves it alone.
        EXPECT_EQ(m->objective, MANAGER_OK);
    });
}

TEST(ManagerReload, IsRefusedWithoutRoomForTheState) {
    with_room("10M", [](ManagerWithClient &client) {
        // The fresh tmpfs is empty, so its full 10.0M are free, which is less than the buffer of
        // 16.0M. The 20M of the test above lie over it and pass.
        const std::string reason =
            ", not enough space available on /run/corvane/. Currently, 10.0M are free, but a "
            "safety buffer of 16.0M is enforced.";
        EXPECT_EQ(client.call("Reload"), "DiskFull: Refusing to reload" + reason);
        EXPECT_EQ(client.call("Reexecute"), "DiskFull: Refusing to reexecute" + reason);
        EXPECT_EQ(client.m->objective, MANAGER_OK);
        // The warning must get past the log level to be captured below.
        log_set_max_level(LOG_WARNING);
        // Unlike the two calls before, a soft reboot goes ahead without the room: it warns in the
        // log, answers with an empty reply and sets its objective.
        EXPECT_THAT(
            errors_of([&] { EXPECT_EQ(client.call("SoftReboot", "s", ""), ""); }),
            HasSubstr("Dangerously low amount of free space on /run/corvane/, soft reboot may fail."));
        EXPECT_EQ(client.m->objective, MANAGER_SOFT_REBOOT);
    });
    // Here 20M satisfy the check for space, and the 50 inodes are what runs short. The expected
    // text stops before the number, which depends on how many are already in use.
    with_room("20M,nr_inodes=50", [](ManagerWithClient &client) {
        EXPECT_THAT(client.call("Reexecute"),
                    StartsWith("DiskFull: Refusing to reexecute, /run/corvane/ has room for only "));
    });
}

// ---- The end ----

TEST_F(ManagerCommands, EndTheSystem) {
    // The calls record an objective and nothing acts on it, as the loop is not run. Each one
    // overwrites the objective of the one before, so no reset is needed between them.
    for (const auto &[method, objective] :
         std::initializer_list<std::pair<const char *, ManagerObjective>>{{"Exit", MANAGER_EXIT},
                                                                          {"Reboot", MANAGER_REBOOT},
                                                                          {"PowerOff", MANAGER_POWEROFF},
                                                                          {"Halt", MANAGER_HALT},
                                                                          {"KExec", MANAGER_KEXEC}}) {
        EXPECT_EQ(call(method), "");
        EXPECT_EQ(m->objective, objective) << method;
    }
    // A byte travels through variable arguments as an int, so a plain 7 fits "y".
    EXPECT_EQ(call("SetExitCode", "y", 7), "");
    EXPECT_EQ(property("ExitCode"), "<7>");
}

TEST_F(UserManagerCommands, LeaveTheSystemAlone) {
    EXPECT_EQ(call("Reboot"), "NotSupported: Reboot is only supported for system managers.");
    EXPECT_EQ(call("PowerOff"), "NotSupported: Powering off is only supported for system managers.");
    EXPECT_EQ(call("Halt"), "NotSupported: Halt is only supported for system managers.");
    EXPECT_EQ(call("KExec"), "NotSupported: KExec is only supported for system managers.");
    EXPECT_EQ(call("GetDynamicUsers"),
              "NotSupported: Dynamic users are only supported in the system instance.");
    // Has to stand before Exit, the one call here that a user's manager accepts and that changes
    // the objective.
    EXPECT_EQ(m->objective, MANAGER_OK);
    EXPECT_EQ(call("Exit"), "");
    EXPECT_EQ(m->objective, MANAGER_EXIT);
}

// ---- A new root ----

TEST(ManagerRoot, IsCheckedBeforeTheSwitch) {
    // With 20M the room is above the buffer of 16.0M, so a refusal below comes from the checks of
    // the root and not from a full /run/corvane.
    with_room("20M", [](ManagerWithClient &client) {
        const auto switch_to = [&](const std::string &root, const char *init = "") {
            return client.call("SwitchRoot", "ss", root.c_str(), init);
        };
        const std::string root = client.folder.folder("root");
        // The checks are met one after another: each path gets past those before it and fails at
        // the next. The last one exists and is a proper folder, so being outside the initrd is
        // what stops it.
        EXPECT_EQ(switch_to("root"), "InvalidArgs: New root path 'root' is not absolute.");
        EXPECT_EQ(switch_to("/"), "InvalidArgs: New root directory cannot be the old root directory.");
        EXPECT_THAT(switch_to(root + "/none"), HasSubstr("Failed to check if new root directory"));
        EXPECT_EQ(switch_to(root), "InvalidArgs: Not in initrd, refusing switch-root operation.");

        // From here on the requests get past the initrd check and reach the contents of the new
        // root.
        in_initrd_force(true);
        EXPECT_THAT(switch_to(root),
                    HasSubstr("does not seem to be an OS tree. os-release file is missing."));
        // The os-release file is what makes the folder count as an OS tree. The init file beside
        // it is made without the right to execute, so that the refusal for that can be seen before
        // chmod grants it.
        client.folder.file("root/etc/os-release", "ID=test\n");
        client.folder.file("root/init", "");
        // The init path must be absolute but is looked up inside the new root: "/init" means the
        // file root/init of the test's folder.
        EXPECT_EQ(switch_to(root, "init"), "InvalidArgs: Path to init binary 'init' not absolute.");
        EXPECT_EQ(switch_to(root, "/init"), "InvalidArgs: Init binary /init is not executable.");
        EXPECT_THAT(switch_to(root, "/none"), HasSubstr("Could not resolve init executable /none: "));
        // None of the refusals so far has touched the objective, so the switch below is what sets
        // it.
        EXPECT_EQ(client.m->objective, MANAGER_OK);
        ASSERT_EQ(chmod(client.folder.path("root/init").c_str(), 0755), 0);
        EXPECT_EQ(switch_to(root, "/init"), "");
        EXPECT_EQ(client.m->objective, MANAGER_SWITCH_ROOT);
        EXPECT_STREQ(client.m->switch_root_dir, root.c_str());
        EXPECT_STREQ(client.m->switch_root_init, "/init");

        EXPECT_EQ(client.call("SoftReboot", "s", "root"),
                  "InvalidArgs: New root directory path 'root' is not absolute.");
        // SoftReboot takes "/next" although the test made no such folder: the path has to be
        // absolute, but its contents go unchecked here. It replaces the root that SwitchRoot
        // stored, and an empty path clears it to null.
        EXPECT_EQ(client.call("SoftReboot", "s", "/next"), "");
        EXPECT_STREQ(client.m->switch_root_dir, "/next");
        EXPECT_EQ(client.call("SoftReboot", "s", ""), "");
        EXPECT_EQ(client.m->switch_root_dir, nullptr);
    });
}

// ---- Variables and status lines ----

TEST_F(ManagerCommands, ChangeTheVariablesOfUnits) {
    // An array is passed as its length followed by its elements, so "as" with 2 takes the next two
    // strings.
    EXPECT_EQ(call("SetEnvironment", "as", 2, "A=1", "B=2"), "");
    EXPECT_THAT(property("Environment"), HasSubstr("'A=1' 'B=2'"));
    // A bare name removes the variable whatever its value, while an assignment removes it only on
    // an exact match. So "A" goes, and "B=3" leaves B=2 in place.
    EXPECT_EQ(call("UnsetEnvironment", "as", 2, "A", "B=3"), "");
    EXPECT_THAT(property("Environment"), testing::AllOf(HasSubstr("'B=2'"), testing::Not(HasSubstr("A="))));
    // The first array holds what to unset, the second what to set.
    EXPECT_EQ(call("UnsetAndSetEnvironment", "asas", 1, "B", 1, "C=4"), "");
    EXPECT_THAT(property("Environment"), testing::AllOf(HasSubstr("'C=4'"), testing::Not(HasSubstr("B="))));
    // "A" lacks the equals sign that setting needs, though it would do as a name for unsetting.
    // The "-" below is neither a name nor an assignment.
    EXPECT_EQ(call("SetEnvironment", "as", 1, "A"), "InvalidArgs: Invalid environment assignments");
    EXPECT_EQ(call("UnsetEnvironment", "as", 1, "-"),
              "InvalidArgs: Invalid environment variable names or assignments");
}

TEST(ManagerStatusLines, CanBeSwitched) {
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [] {
        ASSERT_EQ(mkdir("/run/corvane", 0755), 0);
        ManagerWithClient client;
        // The starting value is not fixed by the test, so it is remembered to be compared with at
        // the end.
        const std::string before = client.property("ShowStatus");
        EXPECT_EQ(client.call("SetShowStatus", "s", "true"), "");
        EXPECT_EQ(client.property("ShowStatus"), "<true>");
        EXPECT_EQ(client.call("SetShowStatus", "s", "maybe"), "InvalidArgs: Invalid show status 'maybe'");
        // "error" is a valid setting, but the property is a boolean and shows it as false. The
        // empty string further down withdraws the setting and brings back the first value.
        EXPECT_EQ(client.call("SetShowStatus", "s", "error"), "");
        EXPECT_EQ(client.property("ShowStatus"), "<false>");
        EXPECT_EQ(client.call("SetShowStatus", "s", ""), "");
        EXPECT_EQ(client.property("ShowStatus"), before);
    });
}

// ---- Users that exist only while a unit needs them ----

TEST(DynamicUsersOnBus, AreFoundBothWays) {
    run_isolated({.namespaces = CLONE_NEWNS | CLONE_NEWIPC, .empty = {"/run"}}, [] {
        ASSERT_EQ(mkdir("/run/corvane", 0755), 0);
        ManagerWithClient client;
        DynamicCreds *web = nullptr, *later = nullptr;
        uid_t uid;
        gid_t gid;
        ASSERT_EQ(dynamic_creds_make(client.m, "web", "web", &web), 0);
        // Made but not realized, so it has no user ID yet. That is why the lookup by name fails
        // and the list below holds "web" alone.
        ASSERT_EQ(dynamic_creds_make(client.m, "later", nullptr, &later), 0);
        ASSERT_EQ(dynamic_creds_realize(web, nullptr, &uid, &gid), 0);
        const std::string number = std::to_string(uid);
        EXPECT_EQ(client.call("LookupDynamicUserByName", "s", "web"), number);
        EXPECT_EQ(client.call("LookupDynamicUserByUID", "u", uid), "'web'");
        EXPECT_EQ(client.call("GetDynamicUsers"), "[(" + number + " 'web')]");
        EXPECT_EQ(client.call("LookupDynamicUserByName", "s", "later"),
                  "NoSuchDynamicUser: Dynamic user later does not exist.");
        // A malformed name is an invalid argument, unlike a well-formed one that no dynamic user
        // bears. The IDs below differ in the same way: 1000 is valid but not in use here, while
        // 4294967295 is (uid_t) -1, which stands for no user.
        EXPECT_EQ(client.call("LookupDynamicUserByName", "s", "a/b"), "InvalidArgs: User name invalid: a/b");
        EXPECT_EQ(client.call("LookupDynamicUserByUID", "u", 1000),
                  "NoSuchDynamicUser: Dynamic user ID 1000 does not exist.");
        EXPECT_EQ(client.call("LookupDynamicUserByUID", "u", UINT32_MAX),
                  "InvalidArgs: User ID invalid: 4294967295");
        // Both must be given back while the manager that they were made with still exists; it goes
        // at the end of this block.
        dynamic_creds_destroy(web);
        dynamic_creds_destroy(later);
    });
}
