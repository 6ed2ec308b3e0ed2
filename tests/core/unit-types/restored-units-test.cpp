// Units whose surroundings failed while the manager was replaced, or that come back in the middle of something.
#include "core/unit-types/automount.h"
#include "core/unit-types/device.h"
#include "core/unit-types/scope.h"
#include "tests/core/support/test-manager.h"

#include <sys/wait.h>

namespace {

struct RestoredUnits : TestManager {
    template <typename Type> Type *unit(const char *name) {
        Unit *u = nullptr;
        EXPECT_EQ(unit_new_for_name(m, sizeof(Type), name, &u), 0);
        u->load_state = UNIT_LOADED;
        return as<Type>(u);
    }
};

TEST_F(RestoredUnits, DevicesStayWhileNobodyCanListThem) {
    for (const bool listed : {false, true}) {
        auto *d = unit<Device>(listed ? "dev-a.device" : "dev-b.device");
        d->deserialized_state = DEVICE_PLUGGED;
        d->deserialized_found = DEVICE_FOUND_VORN;
        m->devices_listed = listed;
        EXPECT_EQ(UNIT_VTABLE(&d->meta)->coldplug(&d->meta), 0);
        UNIT_VTABLE(&d->meta)->catchup(&d->meta);
        EXPECT_EQ(d->state, listed ? DEVICE_DEAD : DEVICE_PLUGGED);
    }
}

// With its pipe gone, nothing may be left that a later start or the end of the unit trips over.
TEST_F(RestoredUnits, AutomountsThatNobodyCanServeAreOver) {
    auto *a = unit<Automount>("nowhere-at-all.automount");
    a->deserialized_state = AUTOMOUNT_WAITING;
    ASSERT_EQ(UNIT_VTABLE(&a->meta)->deserialize_item(&a->meta, "token", "7", nullptr), 0);
    EXPECT_EQ(UNIT_VTABLE(&a->meta)->coldplug(&a->meta), 0);
    EXPECT_EQ(a->state, AUTOMOUNT_DEAD);
    EXPECT_LT(a->pipe_fd, 0);
}

// It waits for the process that gives its group to a user, not for any that it is to take in.
TEST_F(RestoredUnits, ScopesWaitForTheirHelperAlone) {
    auto *s = unit<Scope>("a.scope");
    s->deserialized_state = SCOPE_START_CHOWN;
    s->meta.state_change_timestamp.monotonic = now(CLOCK_MONOTONIC);
    s->control_pid.pid = 4711;
    EXPECT_EQ(UNIT_VTABLE(&s->meta)->coldplug(&s->meta), 0);
    usec_t limit;
    EXPECT_EQ(UNIT_VTABLE(&s->meta)->get_timeout(&s->meta, &limit), 1);
    UNIT_VTABLE(&s->meta)->sigchld_event(&s->meta, 4712, CLD_EXITED, 1);
    EXPECT_EQ(s->state, SCOPE_START_CHOWN);
    UNIT_VTABLE(&s->meta)->sigchld_event(&s->meta, 4711, CLD_EXITED, 1);
    EXPECT_EQ(s->state, SCOPE_FAILED);
}

} // namespace
