/*
 * Checks settings that change while the manager runs: overrides, the confirmation terminal, unit
 * defaults, and the count of units that use a user id. An override is kept beside the configured
 * value and wins until it is withdrawn. The reference tests create shared memory for a made-up
 * user and watch when the manager removes it. The last test reads id maps from files and needs no
 * manager.
 */
#include "core/manager/run-time-settings.h"

#include "basic/log/log.h"
#include "core/manager/id-references.h"
#include "core/manager/taint.h"
#include "core/manager/unit-defaults.h"
#include "tests/core/jobs/jobs-by-hand.h"
#include "tests/support/isolated-case.h"
#include "tests/support/scratch-folder.h"

#include <sys/ipc.h>
#include <sys/shm.h>
#include <unistd.h>

struct RunTimeSettings : JobsByHand {
    // These values stand for "no override"; a plain zero would count as one and hide what a test
    // configures.
    RunTimeSettings() {
        for (int type = 0; type < _WATCHDOG_TYPE_MAX; type++)
            m->watchdog_overridden[type] = USEC_INFINITY;
        m->show_status_overridden = _SHOW_STATUS_INVALID;
    }
};

TEST_F(RunTimeSettings, OverridesGiveWayToWhatWasConfigured) {
    // Showing status leaves a flag file under /run, so the test gets a private, empty one and does
    // not touch that of the machine.
    run_isolated({.namespaces = CLONE_NEWNS, .empty = {"/run"}}, [&] {
        ASSERT_EQ(mkdir("/run/corvane", 0755), 0);
        const auto flag = [] { return access("/run/corvane/show-status", F_OK) == 0; };
        manager_override_show_status(m, SHOW_STATUS_YES, "test");
        // While the override holds, this value is only stored. It takes effect when the override
        // is withdrawn, and then the flag file has to go too.
        manager_set_show_status(m, SHOW_STATUS_ERROR, "test");
        EXPECT_TRUE(manager_get_show_status_on(m) && flag());
        manager_override_show_status(m, _SHOW_STATUS_INVALID, "test");
        EXPECT_FALSE(manager_get_show_status_on(m) || flag());

        manager_set_watchdog(m, WATCHDOG_REBOOT, 5);
        manager_override_watchdog(m, WATCHDOG_REBOOT, 7);
        EXPECT_EQ(manager_get_watchdog(m, WATCHDOG_REBOOT), 7u);
        // Withdrawing brings back the 5 set before, so the override of 7 did not replace it.
        manager_override_watchdog(m, WATCHDOG_REBOOT, USEC_INFINITY);
        EXPECT_EQ(manager_get_watchdog(m, WATCHDOG_REBOOT), 5u);

        log_set_max_level(LOG_ERR);
        manager_override_log_level(m, LOG_CRIT);
        // A second override must not take the first for the original: restoring gives LOG_ERR, not
        // LOG_CRIT.
        manager_override_log_level(m, LOG_ALERT);
        manager_restore_original_log_level(m);
        EXPECT_EQ(log_get_max_level(), LOG_ERR);

        // For a user manager the watchdog is off whatever was configured, and even an override
        // does not show status.
        m->runtime_scope = RUNTIME_SCOPE_USER;
        EXPECT_EQ(manager_get_watchdog(m, WATCHDOG_REBOOT), USEC_INFINITY);
        manager_override_show_status(m, SHOW_STATUS_YES, "test");
        EXPECT_FALSE(manager_get_show_status_on(m) || flag());
    });
}

TEST_F(RunTimeSettings, OnlyATerminalAsksForConfirmation) {
    // No path means no questions. A device is kept as named, even /dev/null, while a regular file
    // or a missing path falls back to the console.
    for (const auto &[path, expected] :
         std::initializer_list<std::pair<const char *, const char *>>{{nullptr, nullptr},
                                                                      {"/dev/console", "/dev/console"},
                                                                      {"/dev/null", "/dev/null"},
                                                                      {"/etc/passwd", "/dev/console"},
                                                                      {"/nowhere", "/dev/console"}}) {
        m->confirm_spawn = path;
        EXPECT_STREQ(manager_get_confirm_spawn(m), expected) << (path ? path : "nothing");
    }
}

TEST_F(RunTimeSettings, DefaultsAreCopiedWhole) {
    UnitDefaults defaults;
    ASSERT_EQ(unit_defaults_init(&defaults, RUNTIME_SCOPE_SYSTEM), 0);
    EXPECT_EQ(defaults.tasks_max.value, 15u);
    rlimit files{.rlim_cur = 10, .rlim_max = 20};
    defaults.rlimit[RLIMIT_NOFILE] = &files;
    char root[] = "/", label[] = "label";
    // A label of "/" counts as none and arrives as null, unlike the real label set further down.
    defaults.smack_process_label = root;
    ASSERT_EQ(manager_set_unit_defaults(m, &defaults), 0);
    EXPECT_EQ(m->defaults.smack_process_label, nullptr);
    defaults.smack_process_label = label;
    ASSERT_EQ(manager_set_unit_defaults(m, &defaults), 0);
    EXPECT_STREQ(m->defaults.smack_process_label, "label");
    EXPECT_EQ(m->defaults.rlimit[RLIMIT_NOFILE]->rlim_max, 20u);
    // Only the copy held by the manager is released. The local defaults point at variables on the
    // stack and must not be passed here.
    unit_defaults_done(&m->defaults);
}

// ---- Who uses an id ----

struct IdReferences : RunTimeSettings {
    // Removing memory by owner hits whatever that user has, so the id is far from usual ones and
    // differs between concurrent runs: pid 100 gives 1234669.
    const uid_t user = 1234569 + static_cast<uid_t>(getpid()); // whose things all go
    ~IdReferences() override { hashmap_free(m->uid_refs); }

    // Memory of the user that lies around.
    int leave_memory() const {
        // The segment is created by root and then given away. Its status is read first, so that
        // setting it changes the owner and keeps the mode.
        const int id = shmget(IPC_PRIVATE, 4096, IPC_CREAT | 0600);
        shmid_ds status;
        EXPECT_EQ(shmctl(id, IPC_STAT, &status), 0);
        status.shm_perm.uid = user;
        EXPECT_EQ(shmctl(id, IPC_SET, &status), 0);
        return id;
    }
    static bool is_there(int id) {
        shmid_ds status;
        return shmctl(id, IPC_STAT, &status) == 0;
    }
};

TEST_F(IdReferences, MemoryGoesWithTheLastUnit) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to give memory away";
    const int memory = leave_memory();
    // Root is accepted but not counted: this reference is never returned, yet the map is empty at
    // the end.
    EXPECT_GE(manager_ref_uid(m, 0, true), 0);
    EXPECT_GE(manager_ref_uid(m, user, true), 0);
    EXPECT_GE(manager_ref_uid(m, user, false), 0);
    // Two references were taken, so the first return leaves one and the memory stays; the second
    // removes both the memory and the entry.
    manager_unref_uid(m, user, true);
    EXPECT_TRUE(is_there(memory));
    manager_unref_uid(m, user, true);
    EXPECT_FALSE(is_there(memory));
    EXPECT_EQ(hashmap_size(m->uid_refs), 0u);
}

TEST_F(IdReferences, AReloadLeavesTimeToTakeThemUpAgain) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to give memory away";
    const int memory = leave_memory();
    ASSERT_GE(manager_ref_uid(m, user, true), 0);
    // Without the last argument the count drops to zero but entry and memory stay, so a unit can
    // take the id again. Vacuuming then clears what nobody took up.
    manager_unref_uid(m, user, false);
    EXPECT_TRUE(is_there(memory));
    manager_vacuum_uid_refs(m);
    EXPECT_FALSE(is_there(memory));
    EXPECT_EQ(hashmap_size(m->uid_refs), 0u);
}

TEST(Taint, IdMapsHaveToReachNobody) {
    ScratchFolder folder;
    // The last number is the length of the range. From 0, a length of 65535 reaches id 65534, the
    // usual nobody; 65534 stops at 65533 and is short.
    for (const auto &[map, is_short] :
         std::initializer_list<std::pair<const char *, bool>>{{"0 0 4294967295\n", false},
                                                              {"0 100000 65535\n", false},
                                                              {"0 100000 65534\n", true},
                                                              {"0 0 1\n", true}})
        EXPECT_EQ(short_uid_range(folder.file("map", map).c_str()), is_short) << map;
}
