/*
 * Tells an automount that its mount has failed, and checks that a lack of resources lets it wait
 * for the next access while a failed command ends it.
 */
#include "core/unit-types/automount.h"

#include "core/unit-types/mount.h"
#include "tests/core/support/test-manager.h"

struct Automounts : TestManager {};

TEST_F(Automounts, OutliveALackOfProcesses) {
    add_file("srv.mount", "[Mount]\nWhat=tmpfs\nWhere=/srv\nType=tmpfs\n");
    Automount *a = as<Automount>(load("srv.automount", "[Automount]\nWhere=/srv\n"));
    Mount *mount = as<Mount>(manager_get_unit(m, "srv.mount"));
    a->state = AUTOMOUNT_RUNNING;
    mount->state = MOUNT_FAILED;
    mount->meta.start_limit_hit = true;
    // The start limit counts as hit in both rounds, so the result alone decides. The second round
    // begins in the waiting state that the first one left.
    for (const auto &[result, state] : {std::pair{MOUNT_FAILURE_RESOURCES, AUTOMOUNT_WAITING},
                                        {MOUNT_FAILURE_EXIT_CODE, AUTOMOUNT_FAILED}}) {
        mount->result = result;
        UNIT_VTABLE(&a->meta)->trigger_notify(&a->meta, &mount->meta);
        EXPECT_EQ(a->state, state);
    }
}
